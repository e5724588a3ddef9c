/** The site as a finished card has left it, while the project's folder is on a branch without that. */
import { inTemporaryCheckout } from '../../git/onBranch'
import { placeIn } from '../../git/checkouts/places'
import { setUpCheckout } from '../../git/checkouts/setup'
import { pathFromRoot } from '../../git/repository'
import { stopPreviewIn } from './previews'

type LandedSite = {
  readonly commit: string
  readonly path: Promise<string>
  /** Completes when its folder has gone. */
  readonly leave: () => Promise<void>
}

/** Each project's newest: it has one dev server. */
const sites = new Map<string, LandedSite>()

/** A folder that has a commit's files, and lasts until another site of the project is asked for. */
export const landedSite = (
  projectId: string,
  folder: string,
  commit: string,
  setup: string,
): Promise<string> => {
  const before = sites.get(projectId)
  if (before?.commit === commit) return before.path
  let end = (): void => undefined
  const ended = new Promise<void>(resolve => (end = resolve))
  let gone = Promise.resolve()
  const path = new Promise<string>((resolve, reject) => {
    gone = inTemporaryCheckout(folder, { branch: 'site', detachedAt: commit }, async top => {
      const place = placeIn(top, await pathFromRoot(folder))
      await setUpCheckout(folder, place, setup)
      resolve(place.path)
      await ended
      await stopPreviewIn(place.path)
    }).catch(reject)
  })
  const leave = (): Promise<void> => {
    end()
    return gone
  }
  sites.set(projectId, { commit, path, leave })
  path.catch(() => sites.delete(projectId))
  void before?.leave()
  return path
}

export const leaveLandedSite = async (projectId: string): Promise<void> => {
  const site = sites.get(projectId)
  sites.delete(projectId)
  await site?.leave()
}

export const leaveLandedSites = async (): Promise<void> => {
  await Promise.all(Array.from(sites.keys(), leaveLandedSite))
}
