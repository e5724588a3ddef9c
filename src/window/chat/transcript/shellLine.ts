/** Takes a command line apart, as far as it matters for saying what it does. */
import { base } from './stepWords'

export type ShellCommand = {
  readonly program: string
  /** What it is told to do, and to what: neither options nor their values. */
  readonly plain: readonly string[]
  readonly options: readonly string[]
  /** The file that its output goes to. */
  readonly writes?: string | undefined
}

/** The commands of a line in order, whether they follow one another or read one another's output. */
export const shellCommands = (line: string): readonly ShellCommand[] => {
  const commands: { words: string[]; writes?: string }[] = [{ words: [] }]
  let next: 'word' | 'output' | 'errors' = 'word'
  for (const { 0: token, groups = {} } of withoutProse(line).matchAll(TOKEN)) {
    const command = commands.at(-1)
    if (!command || groups.skip !== undefined) continue
    if (groups.end !== undefined) commands.push({ words: [] })
    if (groups.to !== undefined) next = token.startsWith('2') ? 'errors' : 'output'
    if (groups.end !== undefined || groups.to !== undefined) continue
    const word = token.replaceAll(QUOTED, (_, ...found: (string | undefined)[]) => found.slice(0, 3).join(''))
    if (next === 'word') command.words.push(word)
    if (next === 'output' && word !== '/dev/null') command.writes = word
    next = 'word'
  }
  return commands.flatMap(({ words, writes }) => {
    const [program, ...given] = unwrapped(words)
    return program === undefined ? [] : { program: base(program), ...sorted(base(program), given), writes }
  })
}

const QUOTED = /'([^']*)(?:'|$)|"((?:[^"\\]|\\[^])*)(?:"|$)|\\([^])/g

/** A file behind "<" is read like any other, and "2>&1" goes nowhere new. A line may be cut short within quotes. */
const TOKEN =
  /(?<skip>\d?>&\d|<+)|(?<to>[12&]?>{1,2}\|?)|(?<end>&&|\|\|?|[;&\n()`])|(?:'[^']*(?:'|$)|"(?:[^"\\]|\\[^])*(?:"|$)|\\[^]|[^\s'"\\<>|;&()`])+/g

/** Without notes, and without the texts that a line holds for a program to read. */
const withoutProse = (line: string): string =>
  line
    .replaceAll(/(?<!<)<<-?\s*(['"]?)(\w+)\b\1([^\n]*)\n[^]*?(?:\n[ \t]*\2(?=[ \t]*(?:\n|$))|$)/g, '$3')
    .replaceAll(/^\s*#.*$/gm, '')

/** What stands before a program and leaves it what it is. */
const WRAPPERS: readonly RegExp[] = [
  /^\w+=\S*(?: |$)/,
  /^(?:env|nohup|sudo|time|xargs|npx|pnpx|bunx|timeout(?: -\S+)* \S+)(?: -\S+)* /,
  /^(?:npm exec|pnpm exec|pnpm dlx|yarn dlx|bun x|uv run|poetry run|python3? -m)(?: --?\S*)* /,
]

const unwrapped = (words: readonly string[]): readonly string[] => {
  // A word with blanks in it is one still.
  let line = words.map(word => word.replaceAll(/\s/g, '_')).join(' ')
  let at = 0
  for (;;) {
    const before = WRAPPERS.map(wrapper => wrapper.exec(line)?.[0]).find(Boolean)
    if (!before) return words.slice(at)
    at += before.trim().split(' ').length
    line = line.slice(before.length)
  }
}

/** The options that take the next word for their value. */
const TAKES_VALUE: ReadonlyMap<string, RegExp> = new Map([
  ['git', /^(?:-[Cc]|--git-dir|--work-tree)$/],
  ['grep', /^-\w*[ABCfm]$/],
  ['rg', /^-\w*[ABCfgmtT]$/],
  ['head', /^-[cn]$/],
  ['tail', /^-[cn]$/],
  ['make', /^-[Cf]$/],
  ...['npm', 'pnpm', 'yarn', 'bun'].map(
    runner => [runner, /^(?:-[CFw]|--cwd|--dir|--filter|--prefix|--workspace)$/] as const,
  ),
])

const sorted = (program: string, given: readonly string[]): Pick<ShellCommand, 'plain' | 'options'> => {
  const takes = TAKES_VALUE.get(program)
  const isOption = (word: string | undefined): boolean => word !== undefined && /^-./.test(word)
  return {
    options: given.filter(isOption),
    plain: given.filter((word, at) => !isOption(word) && !(at > 0 && takes?.test(given[at - 1] ?? ''))),
  }
}
