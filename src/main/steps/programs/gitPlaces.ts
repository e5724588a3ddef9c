/** Commands that tell git of another place to send the work to from now on: the person's next push would go there. */
import { isSamePlace, repositoryPlace } from '../../../shared/permissions/webHosts'
import { remoteAddresses } from '../../files/gitSettings'
import { gitFolder, gitSubcommand } from '../commandLine/gitSubcommand'
import type { Ground } from '../scene'
import { plainOf, programArguments } from './programArguments'

/** Whether git's arguments do so. The same place by another way, as by SSH in place of HTTPS, is no other one. */
export const movesWork = (args: readonly string[], ground: Ground): boolean => {
  const at = gitSubcommand(args)
  const given = args.slice(at + 1)
  const isElsewhere = (address: string, remote?: string) => {
    if (/[$`]/.test(address)) return true
    const place = repositoryPlace(address)
    if (place === undefined) return false
    ground.allowance.spend('question', CALLS_TO_FIND)
    const known =
      remote === undefined ? [] : remoteAddresses(gitFolder(args.slice(0, at), ground.folder), remote)
    return !known.some(each => isSamePlace(repositoryPlace(each), place))
  }
  switch (args[at]) {
    case 'remote': {
      const [action = '', name, address] = programArguments(given, 't:m:', ['track', 'master']).plain
      return action === 'rename' || (/^(?:add|set-url)$/.test(action) && isElsewhere(address ?? '', name))
    }
    case 'submodule':
      return plainOf(given)[0] === 'set-url'
    case 'config':
      return (
        given.some(arg => REWRITES.test(arg)) ||
        given.slice(0, -1).some((name, place) => {
          const value = given[place + 1] ?? ''
          const [, to] = /^url\.(.*)\.(?:push)?insteadof$/is.exec(name) ?? []
          if (to !== undefined) return !isSamePlace(repositoryPlace(to), repositoryPlace(value))
          const [, remote] = /^remote\.(.+)\.(?:push)?url$/is.exec(name) ?? []
          return (remote !== undefined || NAMES_REMOTE.test(name)) && isElsewhere(value, remote)
        })
      )
    default:
      return false
  }
}

const CALLS_TO_FIND = 4

/** With these, the line doesn't tell which setting it changes. */
const REWRITES = /^(?:-e|(?:--)?(?:edit|rename-section))$/

/** These settings take the name of a remote, or an address in its place. */
const NAMES_REMOTE = /^(?:remote\.pushdefault|branch\..+\.(?:push)?remote|submodule\..+\.url)$/is
