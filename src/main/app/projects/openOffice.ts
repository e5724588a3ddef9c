/** Turns a listed project into a live office, and decides what becomes of everything it announces. */
import type { Project } from '../../../shared/app/projects'
import { messageOf } from '../../../shared/basics/messageOf'
import type { EngineEvent, OfficeEvent, WindowEvent } from '../../../shared/channels/officeEvents'
import { WrittenJson, writeRecord } from '../../../shared/channels/wire'
import { markOut, noteClaudeLimits, plans } from '../../accounts/plans'
import type { Note } from '../../../shared/documents/notes'
import { stateFile } from '../../files/dataDir'
import { takeTrustAlong } from '../../files/project/folderTrust'
import { folderMark, soughtPlace } from '../../files/projectPlace'
import { devStop } from '../../checks/devServers'
import { stopEditorServers } from '../../ipc/editor'
import { Office } from '../../office/office'
import { postMessage } from '../../server/chat'
import { forwardOfficeEvent } from '../../server/codrive'
import { refreshTeamSpend } from '../../server/projectRules'
import { requestReview, startProjectSync } from '../../server/teamSync'
import { recordUsage } from '../../server/usage'
import { checkConnection } from '../announceConnection'
import { attentionGate, handleAttention } from '../attention/attention'
import { migrateDataFolder } from '../formerNames'
import { saveAccount } from '../saveAccount'
import { send } from '../send'
import { app, mcpHost, offices, unopened } from '../state'
import { browserFor } from './browsers'
import { otherFolders, saveProjects } from './projects'
import { teamOf } from './roster'

/**
 * Opens a project: from now on its agents can work, and the window hears of it. What the opening sets off waits until
 * `mayWork`.
 */
export const openOffice = (project: Project, mayWork: Promise<unknown> = Promise.resolve()): void => {
  const { id, folder, name } = project
  migrateDataFolder(folder)
  const listed = (): Project => app.projects.find(project => project.id === id) ?? project
  let opened: Office | undefined
  /** Another office has taken its place, and what it still says would pass for that one's. */
  const isOver = (): boolean => opened !== undefined && (offices.get(id) ?? opened) !== opened
  const office = new Office({
    projectId: id,
    projectName: name,
    shownName: () => listed().name,
    folder,
    stateFile: stateFile(id),
    loadRoster: options => teamOf(listed(), options),
    emit: event => {
      if (!isOver()) announce(id, event)
    },
    browser: browserFor(id),
    mcpHost,
    plans,
    settled: Promise.all([offices.settled, mayWork]).then(() => undefined),
    runner: () => listed().runner,
    isShared: () => listed().share !== undefined,
    otherProjects: () => app.projects.flatMap(other => (other.id === id ? [] : other.folder)),
    knownProjects: () => otherFolders(id),
  })
  opened = office
  // What hit a plan's limit here counts in every project.
  for (const [runtime, until] of office.limitUntil) markOut(runtime, until)
  offices.set(id, office)
  notesSent.set(office, office.notes)
  if (app.selfUpdater?.holdsTurns) office.holdTurns(true)
  office.startDrive()
}

/**
 * Has a project go on in another folder, which was its own under another name or in another place: as after a quit, but at
 * once, and in the same window.
 */
export const goOnIn = (project: Project, folder: string): Project => {
  const { id } = project
  const moved: Project = { ...project, folder, mark: folderMark(folder), isAway: undefined }
  const programsEnded = offices.get(id)?.leaveFor(folder)
  offices.delete(id)
  app.projects = app.projects.map(listed => (listed.id === id ? moved : listed))
  // They read and serve the files by where these were.
  void devStop(id)
  void stopEditorServers(id)
  attentionGate.forget(id)
  try {
    openOffice(moved, programsEnded)
    unopened.delete(id)
  } catch (error) {
    console.error(`Couldn't open project ${project.name}`, error)
    unopened.set(id, error)
  }
  saveProjects()
  send('dev:changed', id)
  void startProjectSync(moved)
  return moved
}

/** Looks for the folder of an open project, and has it go on there. */
const followFolder = (project: Project): void => {
  const folder = soughtPlace(project.folder)
  if (folder === undefined) return
  takeTrustAlong(project.folder, folder)
  goOnIn(project, folder)
}

/** Some events are the engine's own; all others go to the window, in order, and to a teammate who drives along. */
const announce = (projectId: string, event: OfficeEvent): void => {
  switch (event.type) {
    case 'notes':
      return announceNotes(projectId, event.notes)
    case 'account':
    case 'usage':
    case 'chat_reply':
    case 'review_request':
    case 'attention':
    case 'attention_resolved':
    case 'busy':
    case 'account_refused':
    case 'folder_lost':
      return keep(projectId, event)
    default: {
      // The window has no use for an office that is still opening, or that has closed.
      const office = offices.get(projectId)
      if (!office) return
      send('office:event', projectId, event.type === 'snapshot' ? written(office, event) : event)
      forwardOfficeEvent(projectId, event)
    }
  }
}

/** A large team's chats take long to write, and most are as they were the last time. */
const written = (
  office: Office,
  { type, snapshot }: Extract<OfficeEvent, { type: 'snapshot' }>,
): WrittenJson<WindowEvent> =>
  new WrittenJson(writeRecord({ type, snapshot: new WrittenJson(office.snapshotJson(snapshot)) }))

/** The notes that each office's window has, or has newer: a large project's would take long to send each time. */
const notesSent = new WeakMap<Office, readonly Note[]>()

const announceNotes = (projectId: string, notes: readonly Note[]): void => {
  const office = offices.get(projectId)
  if (!office) return
  const known = new Set(notesSent.get(office))
  notesSent.set(office, notes)
  const changed = notes.filter(note => !known.has(note))
  announce(projectId, { type: 'notes_changed', ids: notes.map(({ id }) => id), notes: changed })
}

const keep = (projectId: string, event: Exclude<EngineEvent, { type: 'notes' }>): void => {
  const project = app.projects.find(({ id }) => id === projectId)
  if (!project) return // A removed project's agents may still be on their way out.
  const agentName = (agentId: string): string | undefined =>
    offices.get(projectId)?.agents.get(agentId)?.info.name
  switch (event.type) {
    case 'account':
      return noteAccount(event.account)
    case 'usage':
      return noteUsage(project, event)
    case 'chat_reply': {
      const { agentId, channelId, text } = event
      const asAgent = { agent: agentName(agentId) ?? 'Agent', project: project.name }
      // The answer itself stands in the agent's chat.
      return void postMessage(channelId, text, [], asAgent).catch((error: unknown) => {
        console.error("Couldn't post the agent's reply", error)
        const reason = messageOf(error)
        const note = `Couldn't post this answer to the team's chat: ${reason}`
        offices.get(projectId)?.addMessage(agentId, { kind: 'note', tone: 'error', text: note })
      })
    }
    case 'review_request':
      return logFailure("Couldn't message the reviewer", requestReview(project, event))
    case 'attention':
      return handleAttention({ ...event, project, agentName: agentName(event.agentId) ?? event.agentId })
    case 'attention_resolved':
      return attentionGate.resolve(projectId, event.key)
    case 'busy':
      return attentionGate.setBusy(projectId, event.busy)
    case 'account_refused':
      return checkConnection()
    case 'folder_lost':
      return followFolder(project)
  }
}

/** Takes over what a turn learned of the person's account. */
const noteAccount = (account: Extract<EngineEvent, { type: 'account' }>['account']): void => {
  app.account = { ...app.account, ...account }
  if (account.limits) noteClaudeLimits(account.limits)
  saveAccount()
  send('account:changed', app.account)
}

/** Only what is used in a shared project counts toward a team's month. */
const noteUsage = (project: Project, used: Extract<EngineEvent, { type: 'usage' }>): void => {
  const { share } = project
  if (!share) return
  const { agentName: agent, costUsd, tokens } = used
  const recorded = recordUsage({ teamId: share.teamId, projectId: share.remoteId, agent, costUsd, tokens })
  void recorded.then(() => refreshTeamSpend(project))
}

const logFailure = (what: string, work: Promise<unknown>): void =>
  void work.catch((error: unknown) => console.error(what, error))
