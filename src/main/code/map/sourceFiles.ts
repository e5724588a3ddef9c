/** The files of a project that people wrote as its code. */
import { plainFileReader, textInFolder } from '../../files/inFolder'
import { walkFiles } from '../../files/walkFiles'
import { projectFilesOf } from '../../git/repository'
import { SCRIPT_FILE } from '../scripts'

/** Their paths, sorted: what git knows or would take, or else what lies in the folder and isn't ignored. */
export const listFiles = async (root: string, dataPath: string | undefined): Promise<readonly string[]> => {
  const files = await projectFilesOf(root).catch(() => walk(root)) // Not every project is a repository.
  return files
    .filter(path => isSource(path) && !SKIP_DIR.test(path) && !GENERATED_NAME.test(path))
    .filter(path => !dataPath || !path.startsWith(`${dataPath}/`))
    .toSorted()
}

/** Reads the files of one pass. Gives nothing for one that is gone, a link, very large, no text, or made by a program. */
export const sourceReader = (root: string): ((path: string) => Promise<string | undefined>) => {
  const read = plainFileReader(root, MAX_BYTES)
  return path => read(path).then(sourceIn, () => undefined) // The map does without it.
}

const sourceIn = (content: Buffer): string | undefined => {
  if (content.subarray(0, 8000).includes(0)) return undefined
  const text = content.toString()
  const isMinified = text.split('\n', 20).some(line => line.length > 1000)
  return isMinified || GENERATED_MARK.test(text.slice(0, 600)) ? undefined : text
}

const MAX_BYTES = 512 * 1024
const SOURCE =
  /\.(?:py|rb|go|rs|java|kts?|swift|c|h|cc|cpp|hpp|mm?|cs|php|scala|sh|bash|zsh|lua|dart|exs?|erl|clj|vue|svelte|astro|sql|s?css|less|html|json)$/
const SKIP_DIR =
  /(?:^|\/)(?:node_modules|\.git|dist|out|build|coverage|\.next|\.turbo|vendor|__pycache__)(?:\/|$)/
const GENERATED_NAME =
  /\.(?:min|bundle|generated|gen)\.|(?:^|\/)(?:package-lock|yarn\.lock|pnpm-lock|composer\.lock)\b/
const GENERATED_MARK = /@generated|do not edit|auto-generated/i

/** More than anyone keeps in one project without git. The person's home folder, or one of many projects, has more. */
const MOST_FILES = 20_000

const isSource = (path: string): boolean => SCRIPT_FILE.test(path) || SOURCE.test(path)

const walk = (root: string): Promise<readonly string[]> => {
  const rules = gitignoreRules(textInFolder(root, '.gitignore', MAX_BYTES) ?? '')
  return walkFiles(root, {
    most: MOST_FILES,
    isSkipped: (name, { path, isFolder }) =>
      // In hidden folders lie other programs' files and caches.
      (isFolder ? name.startsWith('.') : !isSource(name)) ||
      SKIP_DIR.test(name) ||
      rules.some(rule => (isFolder || !rule.foldersOnly) && fits(rule.pattern, rule.anchored ? path : name)),
  })
}

/** The plain rules of a ".gitignore". Negations are dropped. */
const gitignoreRules = (text: string) =>
  text
    .split('\n')
    .map(line => line.trim())
    .filter(line => line && !/^[#!]/.test(line))
    .map(line => {
      const body = line.replace(/^\//, '').replace(/\/$/, '')
      return {
        foldersOnly: line.endsWith('/'),
        anchored: line.startsWith('/') || body.includes('/'),
        pattern: body.match(/\*\*|./g) ?? [],
      }
    })

/** Follows all readings of a pattern at once: as a regular expression, one with many stars could take hours. */
const fits = (pattern: readonly string[], path: string): boolean => {
  let ends = [0]
  for (const sign of pattern) {
    const next: number[] = []
    for (const at of ends) {
      if (!sign.startsWith('*')) {
        if (at < path.length && (sign === '?' ? path[at] !== '/' : path[at] === sign)) next.push(at + 1)
        continue
      }
      const slash = sign === '*' ? path.indexOf('/', at) : -1
      const last = slash < 0 ? path.length : slash
      for (let end = Math.max(at, (next.at(-1) ?? -1) + 1); end <= last; end++) next.push(end)
    }
    if (!next.length) return false
    ends = next
  }
  return ends.at(-1) === path.length
}
