/** What the manager and the team put to the owner that isn't about one job. */
import type { AgentInfo } from '../../agents/agents'
import type { Proposal } from '../../agents/proposals'
import { suggestedHire } from '../../agents/roleOf'
import { SYSTEM } from '../../app/systemWords'
import { andList, asSentence, plural, quoted, withArticle } from '../../basics/words'
import { type BoardCard, byPlace } from '../../board/board'
import { cardsById } from '../../board/cardIndex'
import { isPerson } from '../../board/people'
import type { Snapshot } from '../../channels/officeEvents'
import { ASK_USER_TOOL, readQuestions } from '../../chat/askUser'
import type { PermissionRequest } from '../../permissions/permissions'
import { permissionTitle } from '../../permissions/stepExplain'
import type { AutopilotRun } from '../../planning/autopilot'
import { pausedByHand } from '../../planning/run/runRules'
import { findTask } from '../../tasks/taskStates'
import { somethingRunning, startProgress, tasksUnderWay } from '../jobs/atWork'
import { isAboutToRun, type Plan, planSteps, type PlanSource, suggestedSpecialists } from '../plan'
import { nameIn, plainWords } from '../plainWords'
import { addTitle, forJob, line, type NeedButton, type NeedsYouItem } from './items'

type Items = readonly NeedsYouItem[]
type Team = PlanSource & Pick<Snapshot, 'agents'> & Partial<Pick<Snapshot, 'former'>>

/**
 * The id is fixed, so there is one plan item however many steps the plan has, and a plan without
 * steps gives none.
 */
export const planNeed = ({ steps }: Plan, manager: AgentInfo | undefined): Items =>
  steps.length
    ? [
        {
          id: 'plan',
          kind: 'plan',
          title: `${manager?.name || 'The manager'}'s plan`,
          sentence: line(plural(steps.length, 'step'), 'Starts when you say go'),
          buttons: [{ label: 'See the plan', open: 'plan' }],
        },
      ]
    : []

/**
 * A proposal that carries a new team is left out here because hiringNeeds makes its item; listing
 * it in both would ask the owner twice. The second button opens a talk and decides nothing, so the
 * proposal stays open.
 */
export const setupNeed = (proposal: Proposal): Items => {
  const { id, kind, areas, newTeam } = proposal
  if (kind !== 'setup' || !areas?.length || newTeam) return []
  return [
    {
      id: `setup:${id}`,
      kind: 'setup',
      title: 'Proposed setup',
      sentence: "Here's how I'd organize the business.",
      setup: areas,
      buttons: [decide(proposal, 'Set it up', true), { label: 'Change something', talk: true }],
    },
  ]
}

/** Standing jobs that came due while nothing can be saved. They start by themselves, but not before somebody makes room. */
export const unsavedNeed = ({ unsavedStarts = [] }: Partial<Pick<Snapshot, 'unsavedStarts'>>): Items =>
  unsavedStarts.length
    ? [
        {
          id: 'unsaved',
          kind: 'account',
          title: 'Nothing can be saved',
          sentence: unsavedSentence(unsavedStarts),
          buttons: [],
        },
      ]
    : []

/**
 * The verb follows the number of titles: one job "starts by itself", two or more "start by
 * themselves".
 */
export const unsavedSentence = (titles: readonly string[]): string => {
  const jobs = andList(titles.map(title => quoted(title)))
  const start = titles.length > 1 ? 'start by themselves' : 'starts by itself'
  return `Your ${SYSTEM.computer} can't save anything, perhaps because its disk is full. ${jobs} ${start} once it can.`
}

/** A run that the owner paused. What else pauses one has an item of its own. */
export const pausedNeed = (run: AutopilotRun): Items =>
  pausedByHand(run)
    ? [
        {
          id: 'paused',
          kind: 'checkin',
          title: 'The plan is paused',
          sentence: 'Nothing new starts until you say so',
          buttons: [{ label: 'Keep going', action: { type: 'autopilot_resume' } }],
        },
      ]
    : []

export const checkpointNeed = ({ status, checkpoint }: AutopilotRun): Items => {
  // Both are needed: a checkpoint left over under another status must not ask the owner again.
  if (status !== 'checkpoint' || !checkpoint) return []
  const { cards, title, at } = checkpoint
  // With one finished card its title is quoted, with three it reads "3 jobs so far", and with none
  // the checkpoint's own title is used without "so far".
  const finished = cards[0]
    ? `${cards.length === 1 ? quoted(cards[0].title) : `${cards.length} jobs`} so far`
    : quoted(plainWords(title))
  return [
    {
      id: 'checkin',
      cause: String(at),
      kind: 'checkin',
      title: 'Part of the plan is done',
      sentence: line(`Finished ${finished}`, 'Have a look, then keep going'),
      buttons: [
        { label: 'Keep going', action: { type: 'autopilot_continue' } },
        { label: 'Look first', open: 'board' },
      ],
    },
  ]
}

export const replanNeed = (proposal: Proposal, board: readonly BoardCard[]): Items => {
  const { changedCardId, changes = [] } = proposal.autopilot ?? {}
  // An item needs both the card that changed and at least one job to update; with an empty list of
  // changes there would be nothing to decide.
  if (proposal.kind !== 'autopilot' || !changedCardId || !changes[0]) return []
  // Gives undefined for a card that is no longer on the board, so each use brings its own fallback
  // words.
  const titleOf = (cardId: string): string | undefined => {
    const card = cardsById(board).get(cardId)
    return card && quoted(card.title)
  }
  // Three changes read "the 3 jobs after it"; a single one is named by its title, or called "the
  // next job" if its card is gone.
  const next =
    changes.length > 1
      ? `the ${changes.length} jobs after it`
      : (titleOf(changes[0].cardId) ?? 'the next job')
  return [
    {
      id: `replan:${proposal.id}`,
      kind: 'checkin',
      title: `${titleOf(changedCardId) ?? 'A job'} changed approach`,
      sentence: line('Done differently than planned', `Your manager suggests updating ${next} to match`),
      cardId: changedCardId,
      buttons: [decide(proposal, 'Update the jobs', true), decide(proposal, 'Skip those jobs', false)],
    },
  ]
}

/**
 * The planned cards that nobody can do. While anything runs, and doesn't itself wait for the owner, one may still be
 * picked up; and while a run is planned, each is being given to somebody.
 */
export const cardsWithNobody = (office: Team, { steps }: Plan = planSteps(office)): readonly BoardCard[] => {
  // The steps come from planSteps unless the caller passes a plan it already has. The early
  // returns come first: while a run is being planned, or while work is going on, the answer is an
  // empty list whatever the board holds.
  const { agents, former = [], board, tasks, sprints, autopilot, myReviews } = office
  if (autopilot.status === 'planning' || autopilot.updating || isAboutToRun(autopilot)) return []
  // An agent that waits for the owner can't pick up a card until it is answered, so its tasks
  // don't count as work under way.
  const asking = new Set(agents.flatMap(({ id, status }) => (status === 'needs_you' ? id : [])))
  const atWork = tasksUnderWay(tasks).filter(({ agentId }) => !asking.has(agentId))
  if (somethingRunning({ agents, tasks: atWork })) return []
  // The sets allow undefined so that an optional assignee, sprint or task id can be looked up
  // directly. No agent has an undefined id, so an unassigned card counts as outside the team.
  const team = new Set<string | undefined>(agents.map(({ id }) => id))
  const me = myReviews?.userId
  // Tells hires let go here from unknown ids. In a shared project an unknown assignee is taken for
  // a teammate's agent, while a former hire's card still counts as having nobody.
  const formerIds = new Set<string | undefined>(former.map(({ id }) => id))
  // Ids of plan steps and of sprints still in planning. A card is left out if its own id, its
  // sprint or its task is among them, since it waits for the owner's go and not for somebody to do
  // it.
  const awaitsGo = new Set<string | undefined>([
    ...steps.map(({ id }) => id),
    ...sprints.flatMap(({ id, status }) => (status === 'planning' ? id : [])),
  ])
  /**
   * In a shared project the agent may be a teammate's, or a teammate or their manager noted the card, or a teammate answers
   * for it. Whoever was let go here is nobody's.
   */
  const isTeammates = ({ assignee, owner = 'me', createdBy = 'me', plannedBy = me }: BoardCard): boolean =>
    me !== undefined &&
    ((assignee !== undefined && !formerIds.has(assignee)) ||
      owner !== 'me' ||
      plannedBy !== me ||
      (isPerson(createdBy) && createdBy !== 'me'))
  // From the planned column this drops merged cards and those held by a current hire or a person,
  // then those awaiting a go, then those whose task is merely proposed or that belong to a
  // teammate. The rest are in board order, so the first one is the one nobodyNeed names.
  return board
    .filter(
      ({ column, mergedInto, assignee }) =>
        column === 'todo' && !mergedInto && !team.has(assignee) && !isPerson(assignee),
    )
    .filter(({ id, sprintId, taskId }) => ![id, sprintId, taskId].some(named => awaitsGo.has(named)))
    .filter(card => findTask(tasks, card.taskId)?.status !== 'proposed' && !isTeammates(card))
    .toSorted(byPlace)
}

export const nobodyNeed = (
  cards: readonly BoardCard[],
  { agents, myReviews }: Pick<Team, 'agents' | 'myReviews'>,
): Items => {
  // Both buttons act through the manager, so without one there is nothing to offer and no item is
  // made.
  const manager = agents.find(({ orchestrator }) => orchestrator)
  const [first] = cards
  if (!first || !manager) return []
  const them = cards.length > 1 ? 'them' : 'it'
  // Also serves as the plural flag for the title. With three cards the sentence names the first
  // "and 2 more", and the title says "have"; with one card this is empty and the title says "has".
  const more = cards.length > 1 ? ` and ${cards.length - 1} more` : ''
  return [
    {
      id: 'nobody',
      // The manager may have had its turn and left the cards as they were.
      cause: String(manager.lastActiveAt),
      kind: 'nobody',
      title: `${plural(cards.length, 'planned job')} ${more ? 'have' : 'has'} nobody to do ${them}`,
      sentence: `Your manager can do ${quoted(first.title)}${more} now, or suggest a hire.`,
      buttons: [
        {
          label: `Let your manager do ${them}`,
          // Teammates see a run and leave it alone, but know nothing of a chat.
          action: myReviews?.userId
            ? { type: 'cards_delegate', ids: cards.map(({ id }) => id), agentId: manager.id }
            : {
                type: 'send',
                agentId: manager.id,
                text: leadDoMessage(cards),
                newTopic: true,
                noPlan: true,
              },
        },
        { label: 'Suggest a hire', action: { type: 'recommend_team', agentId: manager.id, sidebar: true } },
      ],
    },
  ]
}

/**
 * The chat version of handing the cards over, for when no user id of a shared project is known. It
 * passes titles and no ids, and the empty entry puts a blank line between the list and the closing
 * request.
 */
const leadDoMessage = (cards: readonly Pick<BoardCard, 'title'>[]): string =>
  [
    cards.length === 1
      ? 'Nobody on the team can do this planned card, so please do it yourself now, right here in this conversation, and move it to Done when finished:'
      : `Nobody on the team can do these ${cards.length} planned cards, so please do them yourself now, right here in this conversation, and move each to Done when finished:`,
    ...cards.map(({ title }) => `- ${title}`),
    '',
    'Tell me what you made and how to look at it.',
  ].join('\n')

/** A question or a step of a turn that waits for the answer. */
export const askNeed = (request: PermissionRequest, agents: readonly AgentInfo[]): NeedsYouItem => {
  const { id, agentId, toolName, input, job } = request
  const name = nameIn(agents, agentId)
  const who = name ?? 'A hire'
  // An asker whose name can't be found is left out of `from`, and the title falls back to "A
  // hire". The request itself still carries the agent id, which needCounts can read.
  const base = {
    id: `perm:${id}`,
    sentence: forJob(job) ?? '',
    from: name === undefined ? undefined : agentId,
  }
  // If the questions can't be read, this is undefined and the request falls through to the
  // permission item below, so it can still be allowed or refused.
  const questions = toolName === ASK_USER_TOOL ? readQuestions(input) : undefined
  if (questions) {
    const title = `${who} has ${questions.length > 1 ? 'a few questions' : 'a question'}`
    // Carries the request as `ask` and has no buttons of its own, because an answer here is more
    // than a yes or no. A permission carries it as `step` instead; needCounts looks at both to
    // find the owner of the item.
    return { ...base, kind: 'question', title, ask: request, buttons: [] }
  }
  return {
    ...base,
    kind: 'permission',
    title: permissionTitle(request, who),
    step: request,
    buttons: [
      { label: 'Allow', action: { type: 'permission_decision', id, allow: true } },
      { label: "Don't allow", action: { type: 'permission_decision', id, allow: false } },
    ],
  }
}

export const startNeed = ({ id, name, start }: AgentInfo): Items => {
  const { open, waiting, done, total } = startProgress(start)
  // The item goes away once the start is no longer open, or when nothing is left waiting for the
  // owner.
  if (!open || !waiting) return []
  return [
    {
      id: `start:${id}`,
      kind: 'start',
      title: `${name || 'A new hire'} needs ${plural(waiting, 'thing')} to get started`,
      sentence: line('New hire', `${done} of ${total} done`),
      agentId: id,
      from: id,
      buttons: [OPEN_CHAT],
    },
  ]
}

/** The teams and people that open proposals suggest. */
export const hiringNeeds = (proposals: readonly Proposal[], manager: AgentInfo | undefined): Items => {
  const suggests = `${manager?.name || 'Your manager'} suggests`
  // The new-team check comes first, so such a proposal gets a row with its own decision whatever
  // its kind. Of the others, those of kind 'team' or with a plan get a row that leads to the chat.
  const teams = proposals.flatMap((proposal): Items => {
    const { id, kind, plan, fromId, newTeam } = proposal
    if (newTeam) {
      const { firstHire: hire } = newTeam
      const first = hire && `First hire: ${suggestedHire(hire)}`
      return [
        {
          id: `newteam:${id}`,
          kind: 'team',
          title: `${suggests} ${withArticle(newTeam.name)} team`,
          sentence: line(asSentence(plainWords(newTeam.why.trim())), first),
          covers: newTeam.covers,
          hire,
          buttons: [decide(proposal, 'Set it up', true), decide(proposal, 'Not now', false)],
        },
      ]
    }
    // These are too much for one row, and are decided in the chat.
    if (kind !== 'team' && !plan) return []
    const title = `${suggests} new people`
    // The agent is whoever made the proposal, because the button opens that agent's conversation.
    return [{ id: `suggest:${id}`, kind: 'team', title, sentence: '', agentId: fromId, buttons: [OPEN_CHAT] }]
  })
  // People come one item per suggestion, with the rest merely counted and named: with two others
  // the sentence ends in "2 more after this" and their names. Adding or declining uses the actions
  // that came with the suggestion.
  const people = suggestedSpecialists(proposals).map(
    ({ proposalId, member, others, why, add, decline }): NeedsYouItem => ({
      // Each of them is a thing to decide on.
      id: `suggest:${proposalId}:${member.name}`,
      kind: 'team',
      title: addTitle(member),
      sentence: line(
        why,
        others.length > 0 && `${others.length} more after this: ${andList(others.map(({ name }) => name))}`,
      ),
      hire: member,
      buttons: [
        { label: 'Add', action: add },
        { label: 'Not now', action: decline },
      ],
    }),
  )
  // Teams come before single people, so the larger decision is listed first.
  return [...teams, ...people]
}

export const autoPauseSentence = (
  count: number | undefined,
  { tasks, agents }: Pick<Team, 'tasks' | 'agents'>,
): string => {
  // Tasks under way may have another status too, but the promise that work keeps going is made for
  // the running ones alone.
  const running = tasksUnderWay(tasks).filter(({ status }) => status === 'running')
  const name = nameIn(agents, running[0]?.agentId)
  const one = name ? `${name}'s job` : 'The job already running'
  const goesOn = running.length > 1 ? `The ${running.length} jobs already running keep` : `${one} keeps`
  // With one running job of a hire called Ada, the middle sentence begins "Ada's job keeps going;
  // nothing new starts"; with three it begins "The 3 jobs already running keep going"; with none,
  // "Nothing new starts". A count that is missing or zero reads "a lot of".
  return [
    `Your team has started ${count || 'a lot of'} things on its own today.`,
    `${running.length ? `${goesOn} going; nothing` : 'Nothing'} new starts on its own until you say so.`,
    'Keep going?',
  ].join(' ')
}

/**
 * Names no agent itself, so an item that uses this button has to set agentId, as both uses here
 * do.
 */
const OPEN_CHAT: NeedButton = { label: 'Open', open: 'agent' }

/**
 * Approving and declining are the same action with a different flag, so both buttons of an item
 * point at the same proposal.
 */
const decide = ({ id }: Proposal, label: string, approve: boolean): NeedButton => ({
  label,
  action: { type: 'proposal_decision', proposalId: id, approve },
})
