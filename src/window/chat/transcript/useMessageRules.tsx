/** What a chat view gives its transcript: how messages are drawn, which open a turn, and how replies name cards. */
import { useContext, useMemo } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { ChatMessage } from '../../../shared/chat/chat'
import { saidChanges } from '../../../shared/chat/work'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { useSame } from '../../app/state/stable'
import { tasksById } from '../../app/state/taskList'
import type { MessageRules } from './drawing'
import type { Lookup } from './Message'
import { Message } from './Message'
import { inProject } from './stepLabels'
import type { StartsTurn } from './turns'

type Chat = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  /** Both keep their identity. */
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (agentId: string) => void
}

/** Each rule changes only when something that it reads does, so that most events redraw nothing. */
export const useMessageRules = ({
  agent,
  office,
  act,
  onOpenAgent,
}: Chat): MessageRules & { readonly startsTurn: StartsTurn } => {
  const { folder } = useContext(OfficeContext)
  const { board, proposals, sprints, turns, worktrees } = office
  const { id: chatId, name } = agent
  // `samePortraits` doesn't compare the status, so it is read from `agent` here and not from
  // `agents`.
  const busy = agent.status !== 'idle'
  const agents = useSame(office.agents, samePortraits)
  const tasks = useMemo(() => tasksById(office.tasks), [office.tasks])
  // `office.tasks` may change without a change in whose tasks they are. Comparing the ids keeps
  // `startsTurn` the same function then. `groupTurns` reuses no group untouched when it gets
  // another `startsTurn`, so a new set for each task event would have the whole chat cut again.
  const ownTasks = useSame(
    useMemo(
      () => new Set(office.tasks.flatMap(({ id, agentId }) => (agentId === chatId ? id : []))),
      [office.tasks, chatId],
    ),
    sameSet,
  )

  // The lookups and `renderOther` are made together because they read the same things.
  // `renderOther` has to keep its identity: replies with cards in them build their insets anew
  // when it changes.
  const drawn = useMemo(() => {
    const sprint = sprints.find(({ status }) => status === 'active')
    const lookups = {
      tasksById: tasks,
      agentsById: byId(agents),
      proposalsById: byId(proposals),
      act,
      onOpenAgent,
    }
    const renderOther = (m: ChatMessage) => <Message m={m} {...lookups} chatId={chatId} sprint={sprint} />
    return { lookups, renderOther }
  }, [tasks, agents, proposals, sprints, act, onOpenAgent, chatId])

  const { lookups, renderOther } = drawn
  // Apart from `renderOther`, because the agent's name and whether it is busy only matter to the
  // person's messages. An agent that starts to work then leaves the other drawing function as it
  // was.
  const renderUser = useMemo(
    () => (m: ChatMessage) => <Message m={m} {...lookups} owner={{ name, busy }} />,
    [lookups, name, busy],
  )
  // A task opens a turn only in the chat of the agent that has it; in another chat it is one more
  // item. A note opens one when it reads like a report, such as `Juno finished "Login page"`.
  const startsTurn = useMemo<StartsTurn>(
    () => message =>
      message.kind === 'task'
        ? ownTasks.has(message.taskId)
        : message.kind === 'note' && isReport(message.text),
    [ownTasks],
  )
  const cardKeys = useMemo(() => cardKeysOf({ tasks, board, proposals }), [tasks, board, proposals])
  // Adds up per turn, so a file that two of the turns changed counts twice. Paths outside the
  // project folder and the worktrees are left out, while `more` is added as it is: 3 paths, one of
  // them outside, and 2 more make 4.
  const filesChanged = useMemo(() => {
    const roots = [folder, ...Object.values(worktrees).map(({ path }) => path)]
    return (turnIds: readonly string[]): number =>
      turns
        .filter(({ id }) => turnIds.includes(id))
        .map(saidChanges)
        .reduce((sum, { paths, more }) => sum + paths.filter(path => inProject(path, roots)).length + more, 0)
  }, [folder, worktrees, turns])

  return { renderUser, renderOther, startsTurn, cardKeys, filesChanged }
}

/** What the engine hands a lead when someone it sent to work reports back. */
const isReport = (text: string): boolean =>
  /^.+? (?:finished|couldn't finish) "/.test(text) || /^(?:Final report|Update) from /.test(text)

type Cards = Pick<OfficeState, 'board' | 'proposals'> & { readonly tasks: ReturnType<typeof tasksById> }

/**
 * Gives null for a message that replies can't name a card by, also when its task, card or proposal
 * isn't found.
 */
const cardKeysOf =
  ({ tasks, board, proposals }: Cards) =>
  (message: ChatMessage): readonly string[] | null => {
    switch (message.kind) {
      case 'task': {
        const task = tasks.get(message.taskId)
        // A task gives its board card's id as well, and a card below gives its task's, so that the
        // two lists share both ids when the two belong together.
        return task ? [task.id, task.title, board.find(({ taskId }) => taskId === task.id)?.id ?? ''] : null
      }
      case 'card': {
        const card = board.find(({ id }) => id === message.cardId)
        return card ? [card.id, card.title, card.taskId ?? ''] : null
      }
      case 'proposal': {
        const proposal = proposals.find(({ id }) => id === message.proposalId)
        // A proposal that shows in the sidebar, or is of one of these two kinds, has no card here
        // to name. The others go by their agent's name alone.
        const shown = proposal && !proposal.inSidebar && !['roster', 'autopilot'].includes(proposal.kind)
        return shown ? [proposal.agent.name] : null
      }
      default:
        return null
    }
  }

type Identified = { readonly id: string }

/**
 * If two things had the same id, the later one would win.
 */
const byId = <Thing extends Identified>(things: readonly Thing[]): Lookup<Thing> =>
  new Map(things.map(thing => [thing.id, thing]))

/** Whether agents look the same. Most of their events only tell what they do. */
const samePortraits = (before: readonly AgentInfo[], now: readonly AgentInfo[]): boolean =>
  before.length === now.length &&
  before.every((agent, at) => {
    const other = now[at]
    // Compares place by place, so agents in another order count as changed.
    return other !== undefined && PORTRAIT.every(part => agent[part] === other[part])
  })

/**
 * The parts of an agent whose change makes the messages draw again. One that the drawing of a
 * message comes to read has to be added here, or it may show an old value.
 */
const PORTRAIT = ['id', 'name', 'role', 'color', 'icon', 'orchestrator'] as const

/**
 * With equal sizes, one direction is enough: a set holds no value twice, so none can be left over
 * in `before`.
 */
const sameSet = (before: ReadonlySet<string>, now: ReadonlySet<string>): boolean =>
  before.size === now.size && [...now].every(id => before.has(id))
