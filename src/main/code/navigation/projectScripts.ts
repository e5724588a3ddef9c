/** What lies in a folder for a TypeScript server, and which of it is the project's own code rather than a copy. */
import { ignoredIn } from '../../git/repository'
import { SCRIPT_FILE } from '../scripts'
import { type FileMarks, markFiles } from '../servers/fileChanges'
import { TS_SERVER } from './tsServer'

export type ProjectScripts = {
  /** Of all that the server may have read, its settings too. */
  readonly marks: FileMarks
  /** The scripts that are worth a search. */
  readonly own: readonly string[]
  /** Whether a file is where copies lie: ignored by git, or in a hidden folder, as other tools' checkouts are. */
  readonly mayBeCopy: (path: string) => boolean
}

const NEVER_OWN = new Set(['node_modules', '.git'])
const SKIPPED = new Set([...NEVER_OWN, 'dist', 'out', 'build', 'coverage'])

export const isInSkippedFolder = (path: string): boolean => path.split('/').some(name => SKIPPED.has(name))

export const projectScripts = async (root: string): Promise<ProjectScripts> => {
  const ignored = new Set(await ignoredIn(root).catch(() => [])) // Not every project is a repository.
  const isIgnored = (path: string): boolean =>
    ignored.has(path) || [...path.matchAll(/\//g)].some(({ index }) => ignored.has(path.slice(0, index + 1)))
  // A "build" that people write in has callers too.
  const marks = await markFiles(
    root,
    TS_SERVER.files,
    (name, { path }) => NEVER_OWN.has(name) || (SKIPPED.has(name) && isIgnored(`${path}/`)),
  )
  return {
    marks,
    own: [...marks.keys()].filter(
      path => SCRIPT_FILE.test(path) && !isInSkippedFolder(path) && !isIgnored(path),
    ),
    mayBeCopy: path => /(?:^|\/)\.[^/]*\//.test(path) || isIgnored(path),
  }
}
