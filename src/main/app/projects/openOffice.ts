/** Turns a listed project into a live office, and decides what becomes of everything it announces. */
import type { Project } from '../../../shared/app/projects'
import { messageOf } from '../../../shared/basics/messageOf'
import type { EngineEvent, OfficeEvent, WindowEvent } from '../../../shared/channels/officeEvents'
import { WrittenJson, writeRecord } from '../../../shared/channels/wire'
import { markOut, noteClaudeLimits, plans } from '../../accounts/plans'
import type { Note } from '../../../shared/documents/notes'
import { stateFile } from '../../files/dataDir'
import { Office } from '../../office/office'
import { postMessage } from '../../server/chat'
import { forwardOfficeEvent } from '../../server/codrive'
import { refreshTeamSpend } from '../../server/projectRules'
import { requestReview } from '../../server/teamSync'
import { recordUsage } from '../../server/usage'
import { checkConnection } from '../announceConnection'
import { attentionGate, handleAttention } from '../attention/attention'
import { migrateDataFolder } from '../formerNames'
import { saveAccount } from '../saveAccount'
import { send } from '../send'
import { app, mcpHost, offices } from '../state'
import { browserFor } from './browsers'
import { teamOf } from './roster'

/** Opens a project: from now on its agents can work, and the window hears of it. */
export const openOffice = (project: Project): void => {
  const { id, folder, name } = project
  migrateDataFolder(folder)
  const listed = (): Project => app.projects.find(project => project.id === id) ?? project
  const office = new Office({
    projectId: id,
    projectName: name,
    shownName: () => listed().name,
    folder,
    stateFile: stateFile(id),
    loadRoster: options => teamOf(listed(), options),
    emit: event => announce(id, event),
    browser: browserFor(id),
    mcpHost,
    plans,
    settled: offices.settled,
    runner: () => listed().runner,
    isShared: () => listed().share !== undefined,
    otherProjects: () => app.projects.flatMap(other => (other.id === id ? [] : other.folder)),
  })
  // What hit a plan's limit here counts in every project.
  for (const [runtime, until] of office.limitUntil) markOut(runtime, until)
  offices.set(id, office)
  notesSent.set(office, office.notes)
  if (app.selfUpdater?.holdsTurns) office.holdTurns(true)
  office.startDrive()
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
  if (!share || !app.signedIn) return
  const { agentName: agent, costUsd, tokens } = used
  const recorded = recordUsage({ teamId: share.teamId, projectId: share.remoteId, agent, costUsd, tokens })
  void recorded.then(() => refreshTeamSpend(project))
}

const logFailure = (what: string, work: Promise<unknown>): void =>
  void work.catch((error: unknown) => console.error(what, error))
