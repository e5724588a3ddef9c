/** What each screen says of the project, by the functions that it is drawn from. */
import type { AgentInfo } from '../../../src/shared/agents/agents'
import { oncePer } from '../../../src/shared/basics/oncePer'
import type { BoardCard } from '../../../src/shared/board/board'
import { cardsById } from '../../../src/shared/board/cardIndex'
import { jobState } from '../../../src/shared/focused/jobs/jobState'
import { simpleStatus } from '../../../src/shared/focused/jobs/simpleBoard'
import type { WindowEvent } from '../../../src/shared/channels/officeEvents'
import { cardState } from '../../../src/shared/planning/phaseView'
import { entriesOf, runLive } from '../../../src/shared/planning/run/runRules'
import { boardLinkLine } from '../../../src/shared/planning/runLines'
import { countNeeds, runBlockers } from '../../../src/shared/planning/runWords'
import { planForYou } from '../../../src/shared/standing/projectNeeds'
import { asItStands, endedWord } from '../../../src/shared/standing/taskWords'
import { findTask } from '../../../src/shared/tasks/taskStates'
import { trayRows } from '../../../src/shared/tasks/trayRows'
import { agentState } from '../../../src/window/agents/agentState'
import { agentsPage } from '../../../src/window/agents/page/agentsPage'
import { officeFrom, type OfficeState, reduce } from '../../../src/window/app/state/officeState'
import { standingsOf } from '../../../src/window/app/state/standings'
import { taskTone } from '../../../src/window/board/draftCard'
import { NO_FILTERS, shownCards } from '../../../src/window/board/screen/filters'
import { askOfCard, rowOfCard, officeNeeds } from '../../../src/window/focused/needs/officeNeeds'
import { statusLook } from '../../../src/window/focused/people/status'
import { summarize } from '../../../src/window/home/summary'
import { cardFacts } from '../../../src/window/markdown/cardFacts'
import { autopilotMark } from '../../../src/window/sidebar/autopilotMark'
import type { Shop } from './shop'

/**
 * `seen` is how many of the computer's events are already worked into `office`, so that the next
 * look starts right after them.
 */
type Copy = { readonly office: OfficeState; readonly seen: number }

/** What the window has made of the events since the app was opened. */
const copies = new WeakMap<Shop['office'], Copy>()

/** The office as the window has it. */
export const inWindow = ({ office: engine, computer: { events } }: Shop): OfficeState => {
  // The first look at an engine takes its snapshot and counts all events so far as seen, because
  // replaying them on top of the snapshot would apply them twice. With 40 events at the first look
  // and 43 at the next, only the last three are reduced.
  const { office, seen } = copies.get(engine) ?? {
    office: officeFrom(engine.snapshot()),
    seen: events.length,
  }
  // Without new events this gives back the very same object, so what is worked out once per office
  // needn't be worked out again.
  const now = events.slice(seen).reduce((state, event) => reduce(state, event as WindowEvent), office)
  // Both go in together: a new office with an old count would apply the same events again at the
  // next look.
  copies.set(engine, { office: now, seen: events.length })
  return now
}

/**
 * Several lists and checks below read this page for the same office. It is kept by the office
 * object, which is why `inWindow` must not hand out a fresh copy when nothing has happened.
 */
const pageOf = oncePer((office: OfficeState) => agentsPage(standingsOf(office), doing))

const doing = (agent: AgentInfo): string | undefined => agentState(agent).detail

type List = (office: OfficeState, shop: Shop) => readonly string[]

/** The screens that list what needs the person: the ids of the cards there. */
export const LISTS = {
  'the board': office => shownCards(office, { ...NO_FILTERS, status: 'input' }).map(({ id }) => id),
  'the Agents page': office => pageOf(office).stopped.map(({ card }) => card.id),
  "the Focused view's home": office =>
    office.board.flatMap(card => ((rowOfCard(office, card.id) ?? askOfCard(office, card)) ? card.id : [])),
  'the stand-up': (_, shop) => [...shop.office.needsOfPerson().keys()],
} satisfies Readonly<Record<string, List>>

/**
 * The screens have tones and words of their own. They can be compared only once each is brought
 * down to one of these three.
 */
type Said = 'needs you' | 'failed' | 'quiet'

/**
 * The keys come from more than one set of tones, so several lead to the same word. A tone that is
 * new on some screen has to be added here if it calls the person or tells of a failure, or it
 * counts as quiet.
 */
const BY_TONE: Readonly<Record<string, Said>> = {
  needs: 'needs you',
  warn: 'needs you',
  'needs-you': 'needs you',
  danger: 'failed',
  error: 'failed',
  blocked: 'failed',
}

/**
 * A missing tone counts as quiet too. That differs from the undefined that a screen gives for a
 * card it doesn't show, so callers check for a missing row, item or task first.
 */
const said = (tone: string | undefined): Said => BY_TONE[tone ?? ''] ?? 'quiet'

type Words = Readonly<Record<string, (card: BoardCard, office: OfficeState) => Said | undefined>>

/** The screens that tell how a card stands, in a word and a colour; nothing where a card isn't shown. */
export const WORDS: Words = {
  "the sidebar's list of tasks": ({ id }, office) => {
    const row = trayRows(standingsOf(office), doing).find(({ card }) => card.id === id)
    // It leads to the card in its way, which may need the person in its place.
    if (row?.blocked && rowOfCard(office, row.blocked.cardId)) return undefined
    // What is asked or in the way goes before the tone: a row with the tone `danger` and a blocker
    // says "needs you", not "failed".
    return row && ((row.asks ?? row.blocked) ? 'needs you' : said(row.tone))
  },
  "the sidebar's inbox": (card, office) => {
    const item = office.taskInbox?.find(({ cardId }) => cardId === card.id)
    return item && said(endedWord(item, card, standingsOf(office)).tone)
  },
  'the list of tasks and the chats': (card, office) => {
    const task = findTask(office.tasks, card.taskId)
    return task && said(taskTone(asItStands(task, card, standingsOf(office))))
  },
  'a link to it': ({ id }, office) => said(cardFacts(standingsOf(office), id)?.status),
  'its page in the Focused view': (card, office) => said(jobState(card, standingsOf(office)).dot),
  "the Focused view's board": (card, office) => {
    // This screen gives a sentence instead of a tone, so its wording decides. It can't say
    // "failed" here: any sentence without one of these phrases is quiet, and a change to those
    // phrases has to be made here as well.
    const words = simpleStatus(card, findTask(office.tasks, card.taskId), standingsOf(office))
    return /waiting on you|for you to/i.test(words) ? 'needs you' : 'quiet'
  },
  'the plan of the run': (card, office) => {
    const { autopilot, board } = office
    // Only a live run has entries to tell of. After it, or for a card that isn't in the plan or
    // has left the board, this screen has no say.
    const entry = runLive(autopilot) ? entriesOf(autopilot.plan).get(card.id) : undefined
    if (!entry || !cardsById(board).get(card.id)) return undefined
    const state = cardState(entry, standingsOf(office))
    // What the person left out isn't the run's to tell.
    if (state === 'excluded') return undefined
    return state === 'waiting on you' ? 'needs you' : 'quiet'
  },
}

/** What two screens can't both be right about, and whether they say it now. */
type Contradiction<Of extends readonly unknown[]> = {
  /**
   * For agents this is the end of a sentence that begins with the agent; for counts it is a
   * sentence by itself.
   */
  readonly what: string
  /**
   * True means that the screens contradict each other now, so false is the good case.
   */
  readonly isSaid: (...of: Of) => boolean
}

export const OF_AGENTS: readonly Contradiction<[AgentInfo, OfficeState]>[] = [
  {
    what: 'is nowhere on the Agents page',
    isSaid: (agent, office) => {
      const { idle, asking, running, stopped, waiting, queued } = pageOf(office)
      // These lists hold rows, which may be without an agent, and are compared by id. `idle` and
      // `asking` hold the agents themselves and are compared as objects, so the agent must come
      // from this same office and not from an earlier copy.
      const isNamed = [...running, ...stopped, ...waiting, ...queued].some(row => row.agent?.id === agent.id)
      return !isNamed && ![...idle, ...asking].includes(agent)
    },
  },
  {
    what: 'has asked something, and the Agents page or the Focused view calls nobody',
    // One of the two staying silent is enough for this to be said.
    isSaid: (agent, office) =>
      agentState(agent).tone === 'needs' &&
      (!isUnderNeeds(agent, office) || statusLook(agent, office).dot !== 'needs'),
  },
  {
    what: 'needs the person on the Agents page or in the Focused view alone',
    // `>` binds tighter than `!==`, so the count first becomes whether there is any need at all.
    // Two needs in the Focused view give true, and this is said if the Agents page then lists the
    // agent neither as asking nor as stopped.
    isSaid: (agent, office) =>
      // The manager has what is no hire's, such as a plan.
      !agent.orchestrator &&
      !agent.builtIn &&
      isUnderNeeds(agent, office) !== (officeNeeds(office).by.get(agent.id) ?? 0) > 0,
  },
  {
    what: 'works, and is free in the Focused view',
    isSaid: (agent, office) => agent.status === 'working' && statusLook(agent, office).dot === 'free',
  },
  {
    what: 'is free, and works in the Focused view',
    // An idle agent that looks busy without any detail doesn't count; it takes both.
    isSaid: (agent, office) =>
      agent.status === 'idle' &&
      statusLook(agent, office).detail !== undefined &&
      statusLook(agent, office).dot === 'busy',
  },
]

const isUnderNeeds = (agent: AgentInfo, office: OfficeState): boolean => {
  const { asking, stopped } = pageOf(office)
  return asking.includes(agent) || stopped.some(row => row.agent?.id === agent.id)
}

export const OF_COUNTS: readonly Contradiction<[OfficeState]>[] = [
  {
    what: 'Home and the Focused view count different cards and questions',
    isSaid: office => {
      // The Focused view has one line for all drafts, and one for what holds up the whole run.
      const isGathered =
        office.tasks.some(({ status }) => status === 'proposed') ||
        runBlockers(office.autopilot).some(({ cardId }) => !cardId)
      // The plan may also be of a sprint that nobody has started, which only the Focused view asks about.
      const ofRun = [
        planForYou(office.autopilot, office.board).length ? 'plan' : [],
        office.autopilot.status === 'checkpoint' ? 'checkin' : [],
      ].flat()
      // Items of a card always count; the others only as a permission, or as a plan or check-in
      // that the run itself has. Of an item with a card, one with `perm:` and a `plan` while
      // `planForYou` is empty, two are left to compare with Home.
      const same = officeNeeds(office).items.filter(
        ({ cardId, id }) => cardId ?? (id.startsWith('perm:') || ofRun.includes(id)),
      )
      return !isGathered && summarize(office).needsYou !== same.length
    },
  },
  {
    what: 'The run counts things that wait for the person, and Home says that nothing does',
    // This and the two below look one way only: Home may well count something that the run knows
    // nothing of.
    isSaid: office => countNeeds(office.autopilot, office.board) > 0 && !summarize(office).needsYou,
  },
  {
    what: 'The sidebar marks the run as waiting for the person, and Home says that nothing does',
    isSaid: office => autopilotMark(standingsOf(office)) === 'wait' && !summarize(office).needsYou,
  },
  {
    what: 'The board says that the run waits for the person, and Home that nothing does',
    isSaid: office => {
      const { autopilot, board, tasks } = office
      const line = boardLinkLine(autopilot, board, tasks, standingsOf(office))
      // Without a line, the board says nothing of the run and can't contradict Home.
      return line?.includes('on you') === true && !summarize(office).needsYou
    },
  },
]
