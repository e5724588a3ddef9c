/**
 * The servers that the project's work may go to by itself. Not every program asks before an agent's step, and one that
 * gave origin another address would have the next landing send all work there.
 */
import { repositoryPlace } from '../../../shared/permissions/webHosts'
import { tryGit } from '../../git/git'
import { pushAddress } from '../../git/remote'
import type { WorktreeRecord } from '../../../shared/chat/work'
import { placesNamed } from '../../steps/pushed'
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

  /** The person has pushed there, or opens the project for the first time. */
  async seeOrigin(this: Office): Promise<void> {
    const place = await originPlace(this.folder)
    if (!this.disposed) this.seePlaces(place === undefined ? [] : [place])
  },

  async pushLandedBase(this: Office, base: string): Promise<void> {
    await this.checkOrigin()
    await landingOps.pushBase(this.folder, base)
  },

  async pushCard(this: Office, record: WorktreeRecord): Promise<void> {
    await this.checkOrigin()
    await landingOps.pushBranch(record)
  },

  /** Fails when origin leads to a place that the person hasn't seen. */
  async checkOrigin(this: Office): Promise<void> {
    if (!this.state.pushPlaces) return this.seeOrigin()
    const place = await originPlace(this.folder)
    if (place === undefined || this.state.pushPlaces.includes(place)) return
    // A first origin, to which the person has pushed in a terminal.
    if (!this.state.pushPlaces.length && (await tryGit(this.folder, OWN_WORK_THERE)))
      return this.seePlaces([place])
    throw new Error(
      `origin leads to ${place} now, where this project's work hasn't gone before. If that's right, press Push in the Changes pane once, or have an agent push and allow it.`,
    )
  },
}

/** Origin's branches whose newest commit is one of the project's own. */
const OWN_WORK_THERE = ['for-each-ref', '--merged', 'HEAD', 'refs/remotes/origin']

/** The server and repository that a push to origin reaches; nothing without one, or where it is a folder here. */
const originPlace = async (folder: string) => repositoryPlace((await pushAddress(folder, 'origin')) ?? '')
