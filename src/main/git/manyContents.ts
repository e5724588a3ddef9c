/** Asks git about the contents of many files at once: to start it for each takes far longer than its answers. */
import { unique } from '../../shared/basics/lists'
import { git, tryGit } from './git'
import { literal } from './names'

/** Contents by the names that git has for them, with every byte as a letter of its own. Those it can't give are missing. */
export const textsOf = async (top: string, ids: readonly string[]): Promise<ReadonlyMap<string, string>> =>
  answered(unique(ids), async asked => {
    const input = asked.map(id => `${id}\n`).join('')
    const said = await git(top, ['cat-file', '--batch'], { input, encoding: 'latin1' })
    let at = 0
    return asked.map(() => {
      // "<id> blob 12", and then the content on lines of its own, or "<id> missing".
      const start = said.indexOf('\n', at) + 1
      const [, kind, size] = / (\w+) (\d+)\n$/.exec(said.slice(at, start)) ?? []
      const end = start + Number(size ?? 0)
      at = size === undefined ? start : end + 1
      return kind === 'blob' ? said.slice(start, end) : undefined
    })
  })

/**
 * The names that git would give to some files as they are on disk, were they staged now. Those for which it has to run a
 * filter are missing: that may be slow, and git would run one after the other.
 */
export const idsOnDisk = async (
  top: string,
  files: readonly string[],
): Promise<ReadonlyMap<string, string>> => {
  const filters = await answered(files, async asked => {
    const input = asked.map(file => `${file}\0`).join('')
    const said = (await git(top, ['check-attr', '-z', '--stdin', 'filter'], { input })).split('\0')
    // Each is three entries: the path, "filter", and which.
    return asked.map((_, at) => said[at * 3 + 2])
  })
  const plain = files.filter(file => /^un(?:specified|set)$/.test(filters.get(file) ?? ''))
  return answered(plain, async asked => {
    const input = asked.map(file => `${JSON.stringify(file)}\n`).join('')
    return (await git(top, ['hash-object', '--stdin-paths'], { input })).split('\n')
  })
}

/** The names of what a commit has of some files. */
export const idsIn = async (
  top: string,
  commit: string,
  files: readonly string[],
): Promise<ReadonlyMap<string, string>> => {
  if (!files.length) return new Map()
  const listed = await tryGit(top, ['ls-tree', '-z', commit, '--', ...files.map(literal)])
  // "100644 blob <id>", a tab, and the path.
  return new Map(
    listed.split('\0').map(entry => {
      const tab = entry.indexOf('\t')
      return [entry.slice(tab + 1), entry.slice(0, tab).split(' ')[2] ?? '']
    }),
  )
}

/** Gives git some contents as they are, and tells their names there. Those it couldn't take are missing. */
export const storeTexts = async (
  top: string,
  texts: readonly string[],
): Promise<ReadonlyMap<string, string>> =>
  answered(unique(texts), async asked => {
    const input = asked.map(
      (text, at) => `blob\nmark :${at + 1}\ndata ${text.length}\n${text}\nget-mark :${at + 1}\n`,
    )
    const args = ['fast-import', '--quiet']
    return (await git(top, args, { input: Buffer.from(input.join(''), 'latin1') })).split('\n')
  })

/**
 * What git answers to each of some questions. Where it fails, each half is asked alone: one of them may be at fault, or all
 * too much at once.
 */
const answered = async (
  questions: readonly string[],
  ask: (questions: readonly string[]) => Promise<readonly (string | undefined)[]>,
): Promise<ReadonlyMap<string, string>> => {
  if (!questions.length) return new Map()
  try {
    const answers = await ask(questions)
    return new Map(
      questions.flatMap((question, at) => {
        const answer = answers[at]
        return answer === undefined ? [] : [[question, answer]]
      }),
    )
  } catch {
    if (questions.length === 1) return new Map()
    const half = Math.ceil(questions.length / 2)
    const parts = [questions.slice(0, half), questions.slice(half)]
    const found = await Promise.all(parts.map(part => answered(part, ask)))
    return new Map(found.flatMap(answers => [...answers]))
  }
}
