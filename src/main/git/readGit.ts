/** Asks git about a folder without changing anything there. */
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** What git prints. It fails where there is no repository. */
export const readGit = async (folder: string, args: readonly string[], timeout = 10_000): Promise<string> => {
  // A repository's own settings could name a program that git would start here, and a lock would be in an agent's way.
  const harmless = ['-c', 'core.fsmonitor=false', '--no-optional-locks']
  const options = { cwd: folder, windowsHide: true, maxBuffer: 50 * 1024 * 1024, timeout }
  return (await promisify(execFile)('git', [...harmless, ...args], options)).stdout
}

/** The entries that a command with "-z" lists; only so does git leave names as they are. */
export const gitEntries = async (folder: string, args: readonly string[]): Promise<readonly string[]> =>
  (await readGit(folder, args)).split('\0').filter(Boolean)
