/** The window's copy of every project's office, and how events keep it current. */
import type { Project } from '../../../shared/app/projects'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import type { AppSnapshot } from '../../../shared/channels/app'
import type { Snapshot, WindowEvent } from '../../../shared/channels/officeEvents'
import { idleRun } from '../../../shared/planning/run/runRules'
import { idRecord, withEntry, withoutEntry } from './idRecord'
import type { IdRecord } from './idRecord'
import { putTask } from './taskList'

/** What an office has even before its first snapshot. */
type FromTheStart = Pick<
  Snapshot,
  | 'me'
  | 'agents'
  | 'messages'
  | 'olderMessages'
  | 'permissions'
  | 'tasks'
  | 'board'
  | 'sprints'
  | 'autopilot'
  | 'proposals'
  | 'notes'
  | 'handoffs'
  | 'turns'
  | 'commands'
  | 'outputs'
  | 'worktrees'
  | 'spendToday'
  | 'spendInAll'
  | 'tokensToday'
>

/**
 * One project's office in the window. A field keeps its identity until something in it changes, so views
 * compare fields to know whether to redraw.
 */
export type OfficeState = FromTheStart &
  Partial<Omit<Snapshot, keyof FromTheStart>> & {
    /** The document an agent opened last, to be shown beside its chat. */
    readonly docOpened?: { readonly agentId: string; readonly docId: string; readonly at: Timestamp }
  }

/** The window's live state of all projects. */
export type AppState = {
  /** False until the first snapshot is here. */
  readonly loaded: boolean
  readonly projects: readonly Project[]
  readonly offices: IdRecord<OfficeState>
  /** Some offices are still on their way, which takes a moment after a start. */
  readonly isPart?: boolean
  readonly problems?: AppSnapshot['problems']
  readonly build?: AppBuild
}

/** Which app this is: its version, whether it meters costs and updates itself from its source, and its start page. */
export type AppBuild = Pick<AppSnapshot, 'version' | 'dev' | 'selfUpdate' | 'browserHome'>

/** An event, and the id of the project it happened in. */
export type OfficeChange = readonly [projectId: string, event: WindowEvent]

/** An office that has had no snapshot yet. */
export const emptyOffice: OfficeState = {
  me: 'me',
  agents: [],
  messages: idRecord(),
  olderMessages: idRecord(),
  permissions: [],
  tasks: [],
  board: [],
  sprints: [],
  autopilot: idleRun,
  proposals: [],
  notes: [],
  handoffs: [],
  turns: [],
  commands: [],
  outputs: [],
  worktrees: idRecord(),
  spendToday: 0,
  spendInAll: 0,
  tokensToday: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
}

/** An office as a snapshot gives it. Nothing of an earlier state is left. */
export const officeFrom = (snapshot: Snapshot): OfficeState => ({
  ...snapshot,
  messages: idRecord(snapshot.messages),
  olderMessages: idRecord(snapshot.olderMessages),
  olderTasks: snapshot.olderTasks && idRecord(snapshot.olderTasks),
  worktrees: idRecord(snapshot.worktrees),
})

/** The state after a batch of events. */
export const applyEvents = (state: AppState, changes: readonly OfficeChange[]): AppState => {
  const offices = idRecord(state.offices)
  for (const [projectId, event] of changes) {
    offices[projectId] = reduce(offices[projectId] ?? emptyOffice, event)
  }
  return { ...state, offices }
}

/** The office after one event. All that the event doesn't touch keeps its identity. */
export const reduce = (office: OfficeState, event: WindowEvent): OfficeState => {
  switch (event.type) {
    case 'snapshot':
      return officeFrom(event.snapshot)
    case 'agent':
      return { ...office, agents: replace(office.agents, event.agent) }
    case 'message': {
      const { agentId, message } = event
      const chat = (office.messages[agentId] ?? []).concat(message)
      return { ...office, messages: withEntry(office.messages, agentId, chat) }
    }
    case 'message_update': {
      const { agentId, message } = event
      const chat = replace(office.messages[agentId] ?? [], message)
      return { ...office, messages: withEntry(office.messages, agentId, chat) }
    }
    case 'messages_older': {
      const { agentId, messages, more } = event
      const chat = [...messages, ...(office.messages[agentId] ?? [])]
      return {
        ...office,
        messages: withEntry(office.messages, agentId, chat),
        olderMessages: withEntry(office.olderMessages, agentId, more),
      }
    }
    case 'task': {
      const { task } = event
      const { olderTasks } = office
      const tasks = putTask(office.tasks, task)
      return olderTasks && Object.hasOwn(olderTasks, task.id)
        ? { ...office, tasks, olderTasks: withoutEntry(olderTasks, task.id) }
        : { ...office, tasks }
    }
    case 'permission':
      return { ...office, permissions: [...office.permissions, event.request] }
    case 'permission_resolved':
      return { ...office, permissions: office.permissions.filter(request => request.id !== event.id) }
    case 'proposal': {
      const { proposal } = event
      const known = office.proposals.some(({ id }) => id === proposal.id)
      return {
        ...office,
        proposals: known ? replace(office.proposals, proposal) : [...office.proposals, proposal],
      }
    }
    case 'board':
      return { ...office, board: event.cards }
    case 'cards': {
      const { cards, ids } = event
      return { ...office, board: ids ? listed(ids, office.board, cards) : replaceCards(office.board, cards) }
    }
    case 'sprints':
      return { ...office, sprints: event.sprints, startedHere: event.startedHere ?? office.startedHere }
    case 'autopilot':
      return { ...office, autopilot: event.autopilot }
    case 'doc_opened':
      return { ...office, docOpened: { agentId: event.agentId, docId: event.docId, at: Date.now() } }
    case 'notes_changed':
      return { ...office, notes: listed(event.ids, office.notes, event.notes) }
    case 'unsaved_notes':
      return { ...office, unsavedNotes: event.ids }
    case 'changelog': {
      const { changelog = [], changelogCount = changelog.length } = office
      return { ...office, changelog: [...changelog, event.entry], changelogCount: changelogCount + 1 }
    }
    case 'inbox':
      return { ...office, taskInbox: event.items }
    case 'handoffs':
      return { ...office, handoffs: event.handoffs }
    case 'output': {
      const others = office.outputs.filter(output => output.path !== event.output.path)
      return { ...office, outputs: [...others, event.output] }
    }
    case 'spend':
      return { ...office, spendToday: event.today, spendInAll: event.total }
    case 'tokens':
      return { ...office, tokensToday: event.today }
    case 'work': {
      const { turns, commands, outputs, worktrees }: Partial<Snapshot> = event
      return {
        ...office,
        turns: turns ?? office.turns,
        commands: commands ?? office.commands,
        outputs: outputs ?? office.outputs,
        worktrees: worktrees ? idRecord(worktrees) : office.worktrees,
      }
    }
    // The window follows a planning step by the run itself, and keeps streamed text elsewhere.
    case 'autopilot_step':
    case 'delta':
    case 'delta_clear':
      return office
    default:
      // A kind that this window doesn't know can't concern it.
      event satisfies never
      return office
  }
}

type WithId = { readonly id: string }

/**
 * The list with an item in place of the one with its id; the very same list when there is none. What changes
 * in a long chat is near its end, so the search begins there.
 */
const replace = <Item extends WithId>(list: readonly Item[], item: Item): readonly Item[] => {
  const place = list.findLastIndex(({ id }) => id === item.id)
  return place < 0 ? list : list.with(place, item)
}

/** The items with these ids in their order, each as it is among the newer ones, or else as it was before. */
const listed = <Item extends WithId>(
  ids: readonly string[],
  before: readonly Item[],
  newer: readonly Item[],
): readonly Item[] => {
  const known = new Map([...before, ...newer].map(item => [item.id, item]))
  return ids.flatMap(id => known.get(id) ?? [])
}

const replaceCards = (board: readonly BoardCard[], changed: readonly BoardCard[]): readonly BoardCard[] => {
  const newer = new Map(changed.map(card => [card.id, card]))
  return board.map(card => newer.get(card.id) ?? card)
}
