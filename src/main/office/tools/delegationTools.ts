/** The tools by which a lead hands out work, and follows what becomes of it. */
import { z } from 'zod'
import type { Proposal } from '../../../shared/agents/proposals'
import { isAre } from '../../../shared/basics/words'
import { briefFrom } from '../../../shared/board/briefs'
import { difficultyOfSize } from '../../../shared/board/jobs'
import { isPerson, personName } from '../../../shared/board/people'
import { onlyFolders } from '../../../shared/board/touches'
import type { Task } from '../../../shared/tasks/tasks'
import { BRIEF_FIELDS } from '../../tools/briefFields'
import { listing, refusal } from '../../tools/toolReply'
import { omittedNote, taskViews, thatFit } from '../../tools/workspaceQueries'
import type { LiveAgent } from '../agents/liveAgent'
import type { Office } from '../office'
import { OPEN } from '../state/projectState'
import { maybeText, texts } from './inputs'
import { defineTool } from './tool'

/**
 * The checks come before createTask, so a proposal that is refused leaves no task behind. A
 * follow-up to existing work also ends the call early, with no new task.
 */
export const proposeTask = defineTool({
  name: 'propose_task',
  description:
    'Propose a task for one of your specialists. The user sees it as a card and approves or declines it. Nothing runs until they approve.',
  input: {
    agent: z
      .string()
      .describe('Id of someone on your team (see the team list in your latest context, or call list_team)'),
    title: z.string().describe('Short task title, under 60 characters'),
    ...BRIEF_FIELDS,
    after: texts
      .optional()
      .describe(
        'Task or card ids that have to be done first, when this task needs their output. It waits and starts by itself.',
      ),
    newTask: z
      .boolean()
      .optional()
      .describe("True only when it's separate work, though the app found a similar task"),
    cardId: maybeText(
      'The card this plans, when the app handed you one to plan: the proposal takes over that card instead of adding a new one',
    ),
    suggest: z
      .enum(['run', 'todo', 'backlog'])
      .optional()
      .describe(
        'The choice filled in on the draft card: "run" when the user asked for the change, "todo" for your own suggestion or an idea from the discussion, "backlog" when the user said to park it',
      ),
  },
  alwaysLoad: true,
  run: ({ office, agent: lead }, { agent: agentId, context, newTask, sensitive, ...work }) => {
    const { title, problem, solution, files } = work
    // An empty string counts as no card, so that a model which fills in every field with "" can
    // still propose new work.
    const cardId = work.cardId || undefined
    // A card can be taken over only while it has no task. An id that is unknown, or whose card
    // already has a task, is refused; otherwise one card could end up with two tasks.
    const planned = office.board.get(cardId)
    if (cardId && (!planned || planned.taskId)) {
      return refusal(`No unplanned card ${cardId}. Leave cardId out to propose new work.`)
    }
    // Looks for similar work that this could be added to. It is skipped when the lead says that
    // the task is separate, or plans an existing card. It runs before the check of the agent id,
    // so a match is answered even if that id is wrong.
    const followUp =
      !newTask && !planned && office.routeFollowUp({ title, text: `${problem} ${solution}`, files })
    if (followUp) return { text: followUp }
    const team = office.reportsOf(lead.info.id)
    // Searched only among those who report to the calling lead, so an agent from another lead's
    // team is refused just like an unknown id. The refusal lists the valid ids, which lets the
    // lead correct the call.
    const hire = team.find(({ info }) => info.id === agentId)
    if (!hire) {
      const ids = team.map(({ info }) => info.id).join(', ') || 'nobody yet'
      return refusal(`No one with id "${agentId}" on your team. Your team: ${ids}.`)
    }
    // The lead may mix task ids and card ids. They are brought to card ids first, so that the
    // checks below and the new task all work with one kind.
    const after = office.cardIds(work.after ?? [])
    const unknown = office.unknownWork(after)
    if (unknown.length) return refusal(`No task or card ${unknown.join(', ')}.`)
    // Needed only for a card that exists already: other cards may be waiting for it, so new
    // blockers could close a circle. Nothing can be waiting yet for a card that is still to be
    // made.
    const loop = cardId && office.blockerProblem(cardId, after)
    if (loop) return refusal(loop)

    // The order in this object matters: after and cardId follow the spread, so the converted ids
    // replace the raw input. A difficulty that was given wins, and otherwise it follows from the
    // size. The context was taken out of work above, and reaches the task only through the brief.
    const task = office.createTask({
      ...work,
      agentId,
      fromId: lead.info.id,
      brief: briefFrom({ ...work, context }),
      difficulty: work.difficulty ?? difficultyOfSize(work.size),
      sensitive: sensitive || undefined,
      after,
      cardId,
    })
    return { text: proposedText(office, task, hire) }
  },
})

/**
 * Builds the reply from sentences that each depend on the state of things. Those that don't apply
 * are falsy and filtered out before joining, so no gaps or stray words are left. The blockers and
 * files are read from the created task, not from the lead's input.
 */
const proposedText = (office: Office, { id, after, files = [] }: Task, hire: LiveAgent): string => {
  const { name } = hire.info
  return [
    `Proposed task ${id} for ${name}.`,
    office.settings.autoApproveTasks
      ? 'This project approves tasks by itself, so the user is not asked.'
      : "It's waiting for the user's approval in the app.",
    after && `It starts once ${office.titles(after)} ${isAre(after)} done.`,
    office.startHolds(hire) &&
      `${name} is still getting started, so once approved the job waits until their Getting started list is done (the owner answers it on ${name}'s chat, or presses Start work anyway there) and then starts by itself. Say it that way; there's no other button for it.`,
    onlyFolders(files) &&
      'Its files are only folders: name the specific files it will change (board_update_card), so it can run beside other cards.',
    "Don't do the work yourself; continue the conversation.",
  ]
    .filter(Boolean)
    .join(' ')
}

export const assignCard = defineTool({
  name: 'assign_card',
  description:
    "For an [Assign] request: put a teammate on a card the user started from the board. It starts right away; it's already approved.",
  input: { cardId: z.string(), agentId: z.string().describe("The teammate's id") },
  alwaysLoad: true,
  run: ({ office }, { cardId, agentId }) => office.assignCard(cardId, agentId),
})

export const messageTask = defineTool({
  name: 'message_task',
  description:
    "Send a follow-up to a task that's running (it reaches the agent mid-turn) or not started yet. It's added to the card's brief either way.",
  input: { taskId: z.string(), text: z.string().describe('The follow-up, as an instruction to the agent') },
  alwaysLoad: true,
  run: ({ office }, { taskId, text: said }) => {
    // The office words the reply for both outcomes, and ok decides only whether it goes back as a
    // refusal. The input's text is renamed to said because the result has a text too.
    const { ok, text } = office.messageTask(taskId, said)
    return ok ? { text } : refusal(text)
  },
})

export const listTasks = defineTool({
  name: 'list_tasks',
  description:
    "List the tasks you've proposed: status, agent, and the card each is on with its column. Reports are one line unless full is true. Filter by status or agent.",
  input: {
    status: z
      .enum(['proposed', 'queued', 'running', 'waiting', 'input', 'done', 'declined', 'failed', 'carded'])
      .optional(),
    agent: maybeText('An agent id'),
    full: z.boolean().optional().describe("Each task's whole report, not its first line"),
  },
  readOnly: true,
  alwaysLoad: true,
  run: ({ office: { state, board, leadId }, agent }, query) => {
    // A task without a fromId counts as proposed by the project's lead, so it shows up in that
    // lead's list and in nobody else's.
    const own = state.tasks.list.filter(({ fromId = leadId }) => fromId === agent.info.id)
    // Returning an empty array from flatMap drops a card, so this filters and converts in one
    // pass: what remains are cards held by a person and not yet done. The query isn't applied
    // here, so these cards are listed whatever status or agent was asked for.
    const peoplesCards = board.list.flatMap(({ id, title, assignee, column }) =>
      isPerson(assignee) && column !== 'done'
        ? { card: id, title, person: assignee === 'me' ? 'the user' : personName(assignee), column }
        : [],
    )
    const tasks = taskViews(own, board.list, query)
    const isOpen = ({ status }: (typeof tasks)[number]): boolean => OPEN.has(status)
    // Puts the tasks in order of importance before the cut: open ones first, then the closed ones
    // from the end of the list backwards. With open A, closed B and C, and open D, the order is A,
    // D, C, B, so B is the first to go.
    const shown = thatFit([...tasks.filter(isOpen), ...tasks.filter(task => !isOpen(task)).toReversed()])
    // Filtering the original list restores its order: if A, D and C fit, the reply shows A, C, D
    // and leftOut is told of one. This relies on shown holding the same objects as tasks, so
    // copies made on the way would not be found.
    return listing({
      tasks: tasks.filter(task => shown.has(task)),
      leftOut: omittedNote(tasks.length - shown.size),
      peoplesCards,
    })
  },
})

export const listTeam = defineTool({
  name: 'list_team',
  description:
    "Read your current team (ids, roles, what each is doing) and the status of team proposals you've made. Check this before saying who is or isn't on the team.",
  input: {},
  readOnly: true,
  alwaysLoad: true,
  run: ({ office, agent: { info } }) =>
    listing({
      team: rosterFor(office, info.id),
      people: [
        'me (the user)',
        ...office.people().map(({ name, role }) => (role ? `${name} (${role})` : name)),
      ],
      proposals: proposalsFor(office.state.proposals, info.id),
    }),
})

/**
 * Goes one level below the team: a member who is a lead also gets the ids of those who report to
 * them, but nothing deeper.
 */
const rosterFor = (office: Office, leadId: string) =>
  office.reportsOf(leadId).map(({ info: { id, name, role, status, lead } }) => ({
    id,
    name,
    role,
    status,
    ...(lead && { subLead: true, team: office.reportsOf(id).map(({ info }) => info.id) }),
  }))

const proposalsFor = (proposals: readonly Proposal[], leadId: string) =>
  proposals
    .filter(({ fromId }) => fromId === leadId)
    .map(({ id, kind, status, agent, members, areas = [], createdIds }) => {
      // The names are in different fields by kind: a setup has them in its areas, a roster in its
      // members, and other kinds have one agent followed by any members. A setup with areas Sales
      // and Support gives the roles ["Sales", "Support"].
      const named = kind === 'setup' ? areas : kind === 'roster' ? members : [agent, ...members]
      return {
        id,
        kind,
        status,
        roles: named.map(({ name }) => name),
        added: createdIds?.length ? createdIds : undefined,
      }
    })

export const reportToLead = defineTool({
  name: 'report_to_lead',
  description: 'Send a progress update or your final report to the lead above you.',
  input: {
    summary: z.string().describe("What's done, where it is, what's next or blocked"),
    final: z.boolean().optional().describe('True when the whole brief is done'),
  },
  alwaysLoad: true,
  // Offered only to agents who report to someone, since a report needs a lead to go to.
  offered: ({ agent }) => Boolean(agent.config.reportsTo),
  // A report counts as a progress update unless final is set, so leaving the flag out never closes
  // the brief by accident.
  run: ({ office, agent }, { summary, final = false }) => {
    office.report(agent, summary, final)
    return { text: 'Sent.' }
  },
})
