/** The site as a finished card has left it, while the project's folder is on a branch without that. */
import { inTemporaryCheckout } from '../../git/onBranch'
import { placeIn } from '../../git/checkouts/places'
import { setUpCheckout } from '../../git/checkouts/setup'
import { pathFromRoot } from '../../git/repository'
import { stopPreviewIn } from './previews'

type LandedSite = {
  readonly commit: string
  readonly path: Promise<string>
  readonly leave: () => void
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
  let leave = (): void => undefined
  const left = new Promise<void>(resolve => (leave = resolve))
  const path = new Promise<string>((resolve, reject) => {
    inTemporaryCheckout(folder, { branch: 'site', detachedAt: commit }, async top => {
      const place = placeIn(top, await pathFromRoot(folder))
      await setUpCheckout(folder, place, setup)
      resolve(place.path)
      await left
      await stopPreviewIn(place.path)
    }).catch(reject)
  })
  sites.set(projectId, { commit, path, leave })
  path.catch(() => sites.delete(projectId))
  before?.leave()
  return path
}

export const leaveLandedSite = (projectId: string): void => {
  sites.get(projectId)?.leave()
  sites.delete(projectId)
}
