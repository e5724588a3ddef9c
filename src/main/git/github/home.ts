/**
 * The repository that a project's pull requests go to. In a clone of a fork that isn't origin: cards' branches are pushed
 * to the fork, and offered to the repository that it came from.
 */
import { messageOf } from '../../../shared/basics/messageOf'
import { A_MINUTE, git } from '../git'
import { baseRef, localRef } from '../names'
import { pushIfMissing } from '../origin'
import { commitOf, root } from '../repository'
import { ghJson } from './gh'

export type Home = {
  readonly host: string
  readonly owner: string
  readonly name: string
  /** What git calls it here. */
  readonly remote: string
  /** The account whose fork origin is. */
  readonly fork?: string | undefined
}

/** By the remotes that a repository has. Which of several it is, only GitHub's program knows. */
const homes = new Map<string, Promise<Home>>()

export const homeOf = async (top: string): Promise<Home> => {
  const listed = await git(top, ['remote', '-v'])
  const key = `${top}\0${listed}`
  const home = homes.get(key) ?? findHome(top, listed)
  homes.set(key, home)
  // The next one asks again.
  home.catch(() => homes.delete(key))
  return home
}

const findHome = async (top: string, listed: string): Promise<Home> => {
  const remotes = Array.from(
    listed.matchAll(
      /^(\S+)\t(?:\S+:\/\/)?(?:\S+@)?([^/:\s]+)(?::\d+)?[:/]+([^/\s]+)\/(\S+?)(?:\.git)?\/? \(fetch\)/gm,
    ),
    ([, remote = '', host = '', owner = '', name = '']) => ({ remote, host, owner, name }),
  )
  const origin = remotes.find(({ remote }) => remote === 'origin')
  if (!origin) throw new Error('The project has no remote repository where a pull request could be opened.')
  if (remotes.length === 1 && origin.host === 'github.com') return origin
  const { owner, name, url } = await ghJson<Found>(top, ['repo', 'view'], 'owner,name,url')
  const found = { host: new URL(url).host, owner: owner.login, name }
  const isIt = (one: Pick<Home, 'owner' | 'name'>): boolean =>
    `${one.owner}/${one.name}`.toLowerCase() === `${found.owner}/${name}`.toLowerCase()
  const remote = remotes.find(isIt)?.remote ?? 'origin'
  return { ...found, remote, fork: isIt(origin) || remote === 'origin' ? undefined : origin.owner }
}

type Found = { readonly owner: { readonly login: string }; readonly name: string; readonly url: string }

/** Fetches a branch from there, and gives what git calls that place. A branch that origin lacks is pushed first. */
export const publishedBase = async (folder: string, base: string): Promise<string> => {
  const top = await root(folder)
  const { remote, fork } = await homeOf(top)
  await fetchBase(top, { base, remote }).catch(async (error: unknown) => {
    if (fork || !/couldn't find remote ref/i.test(messageOf(error))) throw error
    await pushIfMissing(top, base)
    await fetchBase(top, { base, remote })
  })
  return remote
}

/** The same for a branch that may not be there. Without a connection, what was fetched before counts. */
export const knownBase = async (folder: string, base: string): Promise<string | undefined> => {
  const top = await root(folder)
  const { remote } = await homeOf(top)
  await fetchBase(top, { base, remote }).catch(() => undefined)
  return (await commitOf(top, baseRef({ base, remote }))) && remote
}

export const fetchBase = (
  top: string,
  { base, remote }: { readonly base: string; readonly remote: string },
) => {
  const copy = `+${localRef(base)}:${baseRef({ base, remote })}`
  return git(top, ['fetch', '--quiet', '--no-tags', remote, copy], A_MINUTE)
}
