/** Which code blocks can be run, what to ask about first, and what a command does in plain words. */
import { singleSpaced } from '../../../shared/basics/words'
import { hasGap } from '../../markdown/visibleText'

const SHELL_LANGS: ReadonlySet<string> = new Set(['bash', 'sh', 'zsh', 'shell', 'console', 'terminal'])

/**
 * All but line feeds. In a terminal these are keys: a tab completes a name, and others wipe the line that shows or run
 * what follows.
 */
// oxlint-disable-next-line no-control-regex -- they are what it looks for
const OTHER_KEYS = /[\u0000-\u0009\u000B-\u001F\u007F-\u009F]/

const PROMPT = /^\s*\$\s+/

/** The command that a code block holds, one or more lines of it; nothing when the block can't be run. */
export const shellCommand = (language: string | undefined, block: string): string | undefined => {
  const text = block.replaceAll('\r\n', '\n').replace(/\n+$/, '')
  if (!text.trim() || OTHER_KEYS.test(text) || hasGap(text)) return undefined
  const isCommand = language ? SHELL_LANGS.has(language.toLowerCase()) : readsAsCommand(text)
  if (!isCommand) return undefined
  const lines = text.split('\n').map(line => line.replace(PROMPT, ''))
  return lines.join('\n').trim()
}

const LONGEST_GUESS = 400

/** Whether a text of unknown kind is one line that a shell would take. */
const readsAsCommand = (text: string): boolean => {
  const line = text.trim()
  const isSentence = /^[A-Z][a-z]+\s[a-z]+/.test(line) && /[.!?]$/.test(line)
  return (
    !text.includes('\n') &&
    line.length <= LONGEST_GUESS &&
    !/^[{[<"'#]/.test(line) &&
    /^(?:\$\s+)?(?:sudo\s+)?[\w./~-]+(?:\s|$)/.test(line) &&
    !isSentence
  )
}

/** The place where a command begins. */
const START = String.raw`(?:^|[;&|(] *)`

const RISKS: readonly (readonly [risk: RegExp, reason: string])[] = [
  [new RegExp(String.raw`${START}sudo\b`), 'It runs as administrator (sudo).'],
  [new RegExp(String.raw`${START}rm\b`), 'It deletes files (rm).'],
  [/\bgit push\b.*(?:--force\b| -f\b| \+[^ ])/, "It force-pushes, which can overwrite the remote's history."],
  [
    new RegExp(
      String.raw`${START}(?:ditto|cp|mv|rsync|ln|tar|unzip)\b[^;&|]* /Applications\b|> */Applications\b`,
    ),
    "It writes into /Applications, replacing what's there.",
  ],
  [new RegExp(String.raw`${START}(?:dd|mkfs|diskutil)\b`), 'It changes a disk.'],
  [
    /\bgit +(?:reset +--hard|clean +-\w*[fdx]|checkout +-- |restore\b(?!.*--staged))/,
    'It throws away uncommitted changes.',
  ],
  [/\bfind\b.* -delete\b/, 'It deletes files (find -delete).'],
  [/(?<!>)>(?!>) *(?!\/dev\/null\b)[^& ]/, 'It overwrites a file.'],
]

/** Why the person is asked before a command runs; nothing when it may run at once. */
export const stepAsk = (command: string): string | undefined => {
  // Each line is a command of its own, and some go on over several.
  const forms = [command, ...command.split('\n')].map(singleSpaced)
  return RISKS.find(([risk]) => forms.some(form => risk.test(form)))?.[1]
}

/** Where one command ends and the next begins. */
const NEXT = /\n|\s*(?:&&|\|\||;)\s*|\s\|\s/

/** What a command does, as a sentence. Of several it is the one that the person is asked about, or the first line. */
export const explainCommand = (command: string): string => {
  const text = command.trim()
  const risk = stepAsk(text)
  const asked = risk && text.split(NEXT).find(part => stepAsk(part) === risk)
  const line = singleSpaced(asked ?? text.split('\n')[0] ?? '')
  const plain = line.replace(/^sudo /, '')
  return `${deedOf(plain)}${plain === line ? '' : ', as administrator'}.`
}

const args = (line: string): readonly string[] =>
  line.split(/\s+/).filter(word => word && !word.startsWith('-'))

const base = (path: string | undefined): string =>
  path === undefined ? 'it' : path.replace(/\/+$/, '').split('/').at(-1) || path

const deedOf = (line: string): string => {
  const [program, ...given] = args(line)
  const [first, second] = given
  const last = given.length > 1 ? given.at(-1) : undefined
  switch (program) {
    case undefined:
      return 'Runs a command'
    case 'rm':
      return `Deletes ${given.map(base).join(', ') || 'files'}${/ -\w*r/.test(line) ? ', and everything inside' : ''}`
    case 'ditto':
    case 'cp':
    case 'rsync':
      if (!last) return 'Copies files'
      return `Copies ${base(first)} to ${last.startsWith('/Applications') ? 'Applications, replacing the one there' : base(last)}`
    case 'mv':
      return last ? `Moves ${base(first)} to ${base(last)}` : 'Moves files'
    case 'git':
      if (first === 'pull') return 'Gets the latest commits from the remote'
      if (first !== 'push') return words('Runs git', first)
      return /--force| -f\b/.test(line)
        ? 'Overwrites the remote branch with your local one'
        : 'Sends your commits to the remote'
    case 'npm':
    case 'pnpm':
    case 'yarn':
      if (first === 'i' || first === 'install' || first === 'ci') return "Installs the project's packages"
      if (first === 'test' || second === 'test') return 'Runs the tests'
      if (first === 'run' && second) return `Runs the project's "${second}" script`
      return words('Runs', program, first)
    case 'open':
      return `Opens ${base(first)}`
    case 'mkdir':
      return `Makes the folder ${base(first)}`
    case 'ls':
      return 'Lists the files here'
    case 'cd':
      return `Goes to ${base(first)}`
    default:
      return `Runs ${program}`
  }
}

const words = (...parts: readonly (string | undefined)[]): string => parts.filter(Boolean).join(' ')
