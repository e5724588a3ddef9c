/**
 * The servers that the project's work may go to by itself. Not every program asks before an agent's step, and one that
 * gave origin another address would have the next landing send all work there.
 */
import { andList } from '../../../shared/basics/words'
import { isSamePlace, repositoryPlace } from '../../../shared/permissions/webHosts'
import { tryGit } from '../../git/git'
import { lockWorktree } from '../../git/checkouts/lock'
import { hasPushed, pushAddress } from '../../git/remote'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { placesNamed, pushedBy } from '../../steps/pushed'
import type { StepInput, StepScene } from '../../steps/scene'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import type { CameFrom } from '../state/projectState'
import { SET_BY_STEP } from '../permissions/permissions'
import { landingOps } from './landingOps'
import { secretsAround } from '../tasks/unseenWork'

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

  /** At the first opening: the work may go to where the person has pushed from this computer. */
  async learnOrigin(this: Office): Promise<void> {
    const places = await originPlaces(this.folder)
    const isNew = places.length > 0 && !(await hasPushed(this.folder))
    if (this.disposed || this.state.pushPlaces) return
    this.state.cameFrom = isNew ? { places } : undefined
    this.seePlaces(isNew ? [] : places)
  },

  /** The person has pushed there. What they keep on this computer is still kept. */
  async seeOrigin(this: Office): Promise<void> {
    const places = await originPlaces(this.folder)
    if (this.disposed) return
    this.seePlaces(places)
    const { cameFrom } = this.state
    if (!cameFrom?.isKept && places.some(place => isAmong(cameFrom?.places, place))) this.allowPush()
  },

  /** Gives origin what has landed, if the person wants that. */
  async pushLandedBase(this: Office, base: string): Promise<void> {
    if (await this.mayPush()) return landingOps.pushBase(this.folder, base)
    this.changeCameFrom({ behind: base })
    this.askToPush()
  },

  /** Whether finished work goes to origin. It doesn't until the person has said so of where the project came from. */
  async mayPush(this: Office): Promise<boolean> {
    if (await this.checkOrigin()) return true
    // Whoever wants a pull request for each card wants them there.
    const isAnswered =
      this.settings.landing === 'pr' || (!this.state.cameFrom?.isKept && (await hasPushed(this.folder)))
    if (isAnswered) this.allowPush()
    return isAnswered
  },

  /** Whether a card has to wait for that answer before its work becomes a pull request. The person may have opened it by hand. */
  async waitsToPush(this: Office, cardId: string): Promise<boolean> {
    if (this.board.get(cardId)?.prUrl || (await this.mayPush())) return false
    this.askToPush()
    this.keepStanding(cardId, { waitsFor: 'push' })
    return true
  },

  /** The cards that wait for it. */
  waitingToPush(this: Office): readonly string[] {
    return [...this.state.worktrees].flatMap(([id, { pr }]) => (pr?.waitsFor === 'push' ? id : []))
  },

  /** Asks whether finished work goes to where the project came from, once for all of it. */
  askToPush(this: Office): void {
    const { places, askedAt = 0, isKept } = this.state.cameFrom ?? {}
    const { clearedAt = 0 } = this.state.agents.get(this.leadId) ?? {}
    if (!places || isKept || askedAt > clearedAt) return
    this.changeCameFrom({ askedAt: Date.now() })
    this.addMessage(this.leadId, { kind: 'push_offer', place: andList(places) })
  },

  /** The person has answered that. What they keep on this computer can still go there later. */
  decidePush(this: Office, messageId: string, push: boolean): void {
    const offer = this.chatOf(this.leadId).get(messageId)
    if (offer?.kind !== 'push_offer' || offer.resolved === 'pushed') return
    const behind = this.state.cameFrom?.behind
    if (push) this.allowPush()
    else {
      this.changeCameFrom({ isKept: true })
      for (const id of this.waitingToPush()) this.changeCheckout(id, { pr: undefined })
    }
    this.changeMessage(this.leadId, { ...offer, resolved: push ? 'pushed' : 'kept' })
    if (push && behind) void lockWorktree(this.folder, () => this.pushLanded(behind))
    this.retryLandings(true)
    this.soon(() => this.lookAtPullRequests())
  },

  /** From now on, finished work goes to where the project came from. */
  allowPush(this: Office): void {
    const { cameFrom } = this.state
    if (!cameFrom) return
    this.state.cameFrom = undefined
    this.seePlaces(cameFrom.places)
    this.persist()
    // They get their pull requests with the next look at GitHub.
    for (const id of this.waitingToPush()) this.keepStanding(id, { waitsFor: 'answer' })
    for (const message of this.chatOf(this.leadId).list) {
      if (message.kind !== 'push_offer' || message.resolved === 'pushed') continue
      this.changeMessage(this.leadId, { ...message, resolved: 'pushed' })
    }
  },

  changeCameFrom(this: Office, change: Partial<CameFrom>): void {
    const { cameFrom } = this.state
    if (!cameFrom || this.disposed) return
    this.state.cameFrom = { ...cameFrom, ...change }
    this.persist()
  },

  async pushCard(this: Office, record: WorktreeRecord, title: string): Promise<void> {
    await this.checkOrigin()
    await landingOps.pushBranch(record, title, await secretsAround(this.folder))
  },

  /**
   * Whether the person knows the work to go where origin leads. It fails when that is neither such a place nor where the
   * project came from.
   */
  async checkOrigin(this: Office): Promise<boolean> {
    if (!this.state.pushPlaces) await this.learnOrigin()
    const { pushPlaces: seen = [], cameFrom } = this.state
    const places = await originPlaces(this.folder)
    const isFirst = (place: string): boolean => isAmong(cameFrom?.places, place)
    const unseen = places.filter(each => !isAmong(seen, each) || (cameFrom?.isKept && isFirst(each)))
    const place = unseen.find(each => !isFirst(each))
    if (place === undefined) return !unseen.length
    // A first origin, to which the person has pushed in a terminal.
    if (!seen.length && !cameFrom && (await hasOwnWork(this.folder))) {
      this.seePlaces(places)
      return true
    }
    throw new Error(
      `origin leads to ${place} now, and no work goes there by itself until you have confirmed it. If that's right, press Push in the Changes pane once, or have an agent push and allow it.`,
    )
  },
}

const isAmong = (places: readonly string[] | undefined, place: string): boolean =>
  places?.some(known => isSamePlace(known, place)) === true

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
