/** Whose work a repository holds. What it says of itself may be anybody's word, so only the person's own settings count. */
import { repositoryPlace } from '../../shared/permissions/webHosts'
import { repositoryOf } from '../files/gitSettings'
import { tryGit } from './git'
import { originUrl } from './repository'

/** Whether some of the commits are the person's own, by the addresses that they have in all their repositories. */
export const hasOwnCommits = async (folder: string): Promise<boolean> => {
  if (!repositoryOf(folder)) return false
  const addresses = (await tryGit(folder, ['config', '--global', '--includes', '--get-all', 'user.email']))
    .split('\n')
    .flatMap(address => address.trim() || [])
  if (!addresses.length) return false
  const authors = addresses.map(address => `--author=<${address}>`)
  const options = ['--all', '--max-count=1', '--format=%H', '--fixed-strings', '--regexp-ignore-case']
  return Boolean(await tryGit(folder, ['log', '--no-mailmap', ...options, ...authors]))
}

/** Where a repository says that it was copied from: "github.com/shop/site". */
export const copiedFrom = async (folder: string): Promise<string | undefined> =>
  repositoryPlace((await originUrl(folder)) ?? '')
