/** Whose work a repository holds. What it says of itself may be anybody's word, so only the person's own settings count. */
import { repositoryPlace } from '../../shared/permissions/webHosts'
import { repositoryOf } from '../files/gitSettings'
import { tryGit } from './git'
import { originUrl } from './repository'

/**
 * Whether the person has committed there on this computer, with an address that they have in all their repositories. A
 * commit that came with a clone may bear that address too, so git's record of what was done here counts.
 */
export const hasOwnCommits = async (folder: string): Promise<boolean> => {
  if (!repositoryOf(folder)) return false
  const linesOf = async (...command: readonly string[]) =>
    (await tryGit(folder, command)).split('\n').flatMap(line => line.trim().toLowerCase() || [])
  const addresses = await linesOf('config', '--global', '--includes', '--get-all', 'user.email')
  if (!addresses.length) return false
  const done = await linesOf('log', '--walk-reflogs', '--all', '--no-show-signature', '--format=%ge %gs')
  return done.some(line =>
    addresses.some(address => COMMITTED.test(line.slice(address.length)) && line.startsWith(address)),
  )
}

/** As in "commit: Add soup" and "commit (initial): Add soup". A pull, a switch or a merge may lead to anybody's. */
const COMMITTED = /^ commit(?: \([a-z]+\))?: /

/** Where a repository says that it was copied from: "github.com/shop/site". */
export const copiedFrom = async (folder: string): Promise<string | undefined> =>
  repositoryPlace((await originUrl(folder)) ?? '')
