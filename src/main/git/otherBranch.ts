/** Files of a project as a branch or a commit has them that isn't checked out. Paths are from the project's folder. */
import { git, gitAgrees, tryGit } from './git'
import { literal, localRef } from './names'

/** Which of these files a branch has. */
export const filesOn = async (
  folder: string,
  branch: string,
  files: readonly string[],
): Promise<ReadonlySet<string>> => {
  // A name with a line end would be two questions.
  const asked = files.filter(file => !/[\r\n]/.test(file))
  if (!asked.length) return new Set()
  const input = asked.map(file => `${localRef(branch)}:./${file}\n`).join('')
  const answers = (await tryGit(folder, ['cat-file', '--batch-check=%(objecttype)'], { input })).split('\n')
  return new Set(asked.filter((_, at) => answers[at] === 'blob'))
}

/** Whether a branch has changed a file since it and the checked-out one parted, and the two differ in it now. */
export const changesFile = async (folder: string, branch: string, file: string): Promise<boolean> => {
  const isSame = (between: string): Promise<boolean> =>
    gitAgrees(folder, ['diff', '--quiet', between, '--', literal(file)])
  const ref = localRef(branch)
  return !(await isSame(`HEAD..${ref}`)) && !(await isSame(`HEAD...${ref}`))
}

/** What a file held in a commit. */
export const committedFile = async (folder: string, commit: string, file: string): Promise<Buffer> =>
  Buffer.from(
    await git(folder, ['cat-file', 'blob', `${commit}:./${file}`], { encoding: 'latin1' }),
    'latin1',
  )
