/** Lending agents: hosts those that the person lent to teammates, and follows those that teammates lent them. */
import type { Project } from '../../shared/app/projects'
import type { WindowEvent } from '../../shared/channels/officeEvents'
import type { DriveGrant } from '../../shared/server/teamServer'
import { send } from '../app/send'
import { app, offices } from '../app/state'
import { after } from '../basics/timers'
import { activeGrants, grantDrive, revokeDrive, watchGrants } from './codriveGrants'
import { type DriveHost, hostDrive, joinDrive } from './codriveRooms'
import { agentSnapshot, driveEvent, type GrowingReply, growingReply } from './drivenAgent'
import { keepLoan, loansMadeHere } from './loansMadeHere'

/** An agent of this computer that a teammate may drive. */
type Hosted = {
  readonly grant: DriveGrant
  readonly projectId: string
  readonly agentId: string
  readonly host: DriveHost
  readonly cancelEnd: () => void
  readonly reply: GrowingReply
}

let grants: readonly DriveGrant[] = []
const hosted = new Map<string, Hosted>()
/** What leaves the room of each agent that the person drives, by the grant's id. */
const joined = new Map<string, () => void>()
let endWatch: (() => void) | undefined

/** Each sign-in and change of the team state comes here. What runs goes on. */
export const startCodrive = (): void => {
  endWatch?.()
  endWatch = watchGrants(refreshSoon)
  refreshSoon()
}

export const stopCodrive = (): void => {
  endWatch?.()
  endWatch = undefined
  for (const id of hosted.keys()) stopHosting(id, 'Signed out.')
  for (const id of joined.keys()) leave(id)
  dropReads()
  takeGrants([])
}

export const listGrants = (): readonly DriveGrant[] => grants

/** Lends an agent of a shared project to a teammate. */
export const grant = async (
  project: Project,
  driverId: string,
  agentId: string,
  minutes: number,
): Promise<DriveGrant> => {
  const { share } = project
  if (!share) throw new Error('Share the project with your team first.')
  if (offices.get(project.id)?.getWorkspaceRules()?.allowCodrive === false) {
    throw new Error("Your team's rules don't allow co-drive.")
  }
  const made = await grantDrive(share.remoteId, driverId, agentId, minutes)
  dropReads()
  keepLoan(made, grants)
  takeGrants([...grants.filter(({ id }) => id !== made.id), made])
  return made
}

export const revoke = async (id: string): Promise<void> => {
  await revokeDrive(id)
  stopHosting(id, 'Access revoked.', { stopsTurn: true })
  dropReads()
  takeGrants(grants.filter(grant => grant.id !== id))
}

/**
 * For a copy that no project here follows any more. Were it followed again, its agents would still be lent. What the
 * person lent from another computer goes on there.
 */
export const revokeAll = async (projectRemoteId: string): Promise<void> => {
  const madeHere = loansMadeHere()
  const lent = grants.filter(
    grant => grant.mine && grant.projectRemoteId === projectRemoteId && madeHere.includes(grant.id),
  )
  await Promise.all(lent.map(({ id }) => revoke(id)))
}

/** Has the window follow an agent that a teammate lends the person. A window that loaded again starts afresh. */
export const join = (id: string): void => {
  leave(id)
  joined.set(
    id,
    joinDrive(id, event => send('drive:event', id, event)),
  )
}

export const leave = (id: string): void => {
  joined.get(id)?.()
  joined.delete(id)
}

let reads = 0
let latest = 0

/** Reads the grants again. What a later reading overtook is dropped, and those that can't be read stay as they are. */
const refresh = async (): Promise<void> => {
  const read = (reads += 1)
  const found = await activeGrants()
  if (read < latest) return
  latest = read
  takeGrants(found)
}

const refreshSoon = (): void =>
  void refresh().catch((error: unknown) => console.error("Couldn't refresh who drives which agent", error))

/** Readings under way don't know yet what has just changed. */
const dropReads = (): void => {
  latest = reads + 1
}

const takeGrants = (found: readonly DriveGrant[]): void => {
  grants = found
  send('drive:grants', grants)
  hostGrants()
}

/** Hosts what the person lent of the projects that are open here, and nothing else. */
export const hostGrants = (): void => {
  for (const [id, { grant, agentId }] of hosted) {
    if (!grants.some(each => each.id === id) || placeOf(grant)?.agentId !== agentId) {
      // One that ran out just now isn't among them either.
      const isOver = Date.now() > grant.expiresAt
      stopHosting(id, isOver ? "Time's up." : 'Access ended.', { stopsTurn: !isOver })
    }
  }
  const now = Date.now()
  for (const each of grants) {
    if (each.mine && each.expiresAt > now && !hosted.has(each.id)) host(each)
  }
}

type Place = { readonly projectId: string; readonly agentId: string }

/** Where a lent agent is on this computer, if it is. */
const placeOf = ({ projectRemoteId, agentId }: DriveGrant): Place | undefined => {
  const project = app.projects.find(({ share }) => share?.remoteId === projectRemoteId)
  const office = project && offices.get(project.id)
  const agent = office?.agents.get(agentId ?? office.leadId)
  return project && agent && !agent.hasLeft ? { projectId: project.id, agentId: agent.info.id } : undefined
}

const host = (lent: DriveGrant): void => {
  const place = placeOf(lent)
  if (!place) return
  const { projectId, agentId } = place
  const { id, toName: driver, expiresAt } = lent
  const room = hostDrive(lent, {
    onInput: text => {
      const said = `[${driver}, co-driving] ${text}`
      offices.get(projectId)?.act({ type: 'send', agentId, text: said, viaDrive: driver })
    },
    onHello: () => sendSnapshot(id),
    isLentHere: () => loansMadeHere().includes(id),
  })
  hosted.set(id, {
    ...place,
    grant: lent,
    host: room,
    reply: growingReply(room.send),
    cancelEnd: after(Math.max(0, expiresAt - Date.now()), () => stopHosting(id, "Time's up.")),
  })
}

/** What the driver asked in time is done to its end, unless somebody took the access back. */
const stopHosting = (id: string, reason: string, { stopsTurn = false } = {}): void => {
  const ended = hosted.get(id)
  if (!ended) return
  hosted.delete(id)
  ended.cancelEnd()
  ended.host.send({ type: 'ended', reason })
  ended.host.stop()
  const { projectId, agentId, grant } = ended
  // They may have got more time by another grant.
  const goesOn = [...hosted.values()].some(
    other => other.projectId === projectId && other.agentId === agentId && other.grant.toId === grant.toId,
  )
  // What the driver sent ahead would still be paid for here.
  const why = stopsTurn ? `Stopped: ${grant.toName}'s access has ended.` : undefined
  if (!goesOn) offices.get(projectId)?.dropDriven(agentId, grant.toName, why)
}

const sendSnapshot = (id: string): void => {
  const lent = hosted.get(id)
  const office = lent && offices.get(lent.projectId)
  const snapshot = office && agentSnapshot(office, lent.agentId)
  if (!snapshot) return
  lent.host.send(snapshot)
  lent.reply.sendWhole()
}

/** Passes on what happens in a driven agent's chat. Of the rest of the office, a driver learns nothing. */
export const forwardOfficeEvent = (projectId: string, event: WindowEvent): void => {
  // The team may have changed, or the project may be shared now, or no longer.
  if (event.type === 'snapshot') hostGrants()
  for (const [id, lent] of hosted) {
    if (lent.projectId !== projectId) continue
    // A computer that slept is late with its timers.
    if (Date.now() > lent.grant.expiresAt) stopHosting(id, "Time's up.")
    // The chat may have been emptied.
    else if (event.type === 'snapshot') sendSnapshot(id)
    else forward(lent, event)
  }
}

const forward = (lent: Hosted, event: WindowEvent): void => {
  const passed = driveEvent(event, lent.agentId)
  if (!passed) return
  if (passed.type === 'delta') return lent.reply.add(passed.text)
  if (passed.type === 'delta_clear') lent.reply.clear()
  lent.host.send(passed)
}
