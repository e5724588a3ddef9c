/**
 * The servers that the project's work may go to by itself. Not every program asks before an agent's step, and one that
 * gave origin another address would have the next landing send all work there.
 */
import { isSamePlace, repositoryPlace } from '../../../shared/permissions/webHosts'
import { tryGit } from '../../git/git'
import { pushAddress } from '../../git/remote'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { placesNamed, pushedBy } from '../../steps/pushed'
import type { StepInput, StepScene } from '../../steps/scene'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { SET_BY_STEP } from '../permissions/permissions'
import { landingOps } from './landingOps'

export const pushPlacesMethods = {
  /** The person has seen that the work goes to these places. */
  seePlaces(this: Office, places: readonly string[]): void {
    // It can wait for the next save.
    this.state.pushPlaces = [...new Set([...(this.state.pushPlaces ?? []), ...places])]
  },

  /** The person has allowed a step, and read in it where it pushes or has others push. */
  async seeStep(this: Office, agent: LiveAgent, input: StepInput, scene: StepScene): Promise<void> {
    const place = await this.pushPlace(agent, input, scene)
    const places = [
      ...placesNamed(input, scene),
      ...(place === undefined || place === SET_BY_STEP ? [] : [place]),
    ]
    if (places.length) this.seePlaces(places)
  },

  /** An agent's push has gone through about which the person's mode or rules had nobody asked. */
  async seePush(this: Office, agent: LiveAgent, command: string): Promise<void> {
    const { runner, runtime } = agent.turn ?? {}
    // Others may give origin another address unasked, and a failed push can look like one that went through.
    const isFree = runtime === 'claude' || this.liveMode(agent) === 'bypassPermissions'
    if (runner || !isFree || !/\bpush\b/.test(command)) return
    const scene = this.sceneOf(agent)
    const pushed = scene.allowance.within(() => pushedBy({ command }, scene), undefined)
    const place = pushed && repositoryPlace((await pushAddress(pushed.folder, pushed.to)) ?? '')
    if (place !== undefined && !this.disposed) this.seePlaces([place])
  },

  /** The person has pushed there, or opens the project for the first time. */
  async seeOrigin(this: Office): Promise<void> {
    const places = await originPlaces(this.folder)
    if (!this.disposed) this.seePlaces(places)
  },

  async pushLandedBase(this: Office, base: string): Promise<void> {
    await this.checkOrigin()
    await landingOps.pushJoined(this.folder, base)
  },

  async pushCard(this: Office, record: WorktreeRecord): Promise<void> {
    await this.checkOrigin()
    await landingOps.pushBranch(record)
  },

  /** Fails when origin leads to a place that the person hasn't seen. */
  async checkOrigin(this: Office): Promise<void> {
    if (!this.state.pushPlaces) return this.seeOrigin()
    const seen = this.state.pushPlaces
    const places = await originPlaces(this.folder)
    const place = places.find(each => !seen.some(known => isSamePlace(known, each)))
    if (place === undefined) return
    // A first origin, to which the person has pushed in a terminal.
    if (!seen.length && (await hasOwnWork(this.folder))) return this.seePlaces(places)
    throw new Error(
      `origin leads to ${place} now, and no work goes there by itself until you have confirmed it. If that's right, press Push in the Changes pane once, or have an agent push and allow it.`,
    )
  },
}

/** Whether one of origin's branches has begun as the project did. Others may have merged there since. */
const hasOwnWork = async (folder: string): Promise<boolean> => {
  const [first] = (await tryGit(folder, ['rev-list', '--max-parents=0', 'HEAD'])).split('\n', 1)
  return Boolean(
    first && (await tryGit(folder, ['for-each-ref', '--contains', first, 'refs/remotes/origin'])),
  )
}

/** The servers' repositories that a push to origin reaches; none without one, or where it is a folder here. */
const originPlaces = async (folder: string): Promise<readonly string[]> =>
  (await tryGit(folder, ['remote', 'get-url', '--push', '--all', 'origin']))
    .split('\n')
    .flatMap(address => repositoryPlace(address) ?? [])
