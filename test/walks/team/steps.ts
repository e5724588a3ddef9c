/** What people of a team do with one board, and what becomes of their networks meanwhile. */
import { MINUTE } from '../../../src/shared/basics/durations'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { ENDS } from '../core/ends'
import { step, type Step } from '../core/walk'
import { withLine } from '../core/withLine'
import type { Crew } from './crew'
import type { Seat } from './seat'

/**
 * The two fields of a card that hold several lines. The same name serves to read the text and, as
 * a computed key, to save it.
 */
const TEXTS = ['description', 'doneWhen'] as const

/** Each card that somebody sees, with each place where they can write in it. */
const placesToWrite = (crew: Crew) =>
  crew
    .cards()
    .flatMap(([seat, card]) =>
      TEXTS.flatMap(field => [true, false].map(isAbove => ({ seat, card, field, isAbove }))),
    )

/**
 * Cards in doing are left out, because moving one of them back ends work under way and has a step
 * of its own among the runs. The column that a card is in already stays among the three choices,
 * so a card in To do can be moved to To do.
 */
const moves = (crew: Crew) =>
  crew
    .cards(({ column }) => column !== 'doing')
    .flatMap(([seat, card]) => (['backlog', 'todo', 'done'] as const).map(column => ({ seat, card, column })))

const titled = ({ title }: Pick<BoardCard, 'title'>): string => `“${title}”`

/**
 * The filter looks at how each seat is right now, so a choice has to be worked out anew after each
 * step.
 */
const seats = (crew: Crew, isMeant: (seat: Seat) => boolean): readonly Seat[] => crew.seats.filter(isMeant)

/**
 * In each step the first function lists what could be done as the crew stands, and the second does
 * one of these things and returns the sentence that tells of it. A seat's cards come from its own
 * board, which may lag behind the others.
 */
const BOARD_STEPS: readonly Step<Crew>[] = [
  step(
    crew => crew.seats,
    async (crew, seat) => {
      // The letter tells the kinds apart: c for plain cards, j and h for jobs, n for notes. If the
      // crew's next number is 7, this card is c7 and its title “Card c7”.
      const id = `c${crew.next()}`
      const title = `Card ${id}`
      const description = crew.word(seat, id)
      await crew.act(seat, { type: 'card_save', card: { id, title, description } })
      return `${seat.name} writes down “${title}”: ${description}`
    },
    3,
  ),
  step(
    placesToWrite,
    async (crew, { seat, card, field, isAbove }) => {
      const word = crew.word(seat, card.id)
      // The text starts from what this seat sees, which may be older than what others have. A
      // field that was never filled counts as empty text.
      const text = withLine(card[field] ?? '', word, isAbove)
      // Only the id and the one field are sent, so that a change of the other field or of the
      // title, made elsewhere meanwhile, isn't overwritten with what this seat last saw.
      await crew.act(seat, { type: 'card_save', card: { id: card.id, [field]: text } })
      return `${seat.name} adds “${word}” ${isAbove ? 'above' : 'below'} the ${field} of ${titled(card)}.`
    },
    8,
  ),
  step(
    crew => crew.cards(),
    async (crew, [seat, card]) => {
      const title = `Card ${crew.next()}`
      await crew.act(seat, { type: 'card_save', card: { id: card.id, title } })
      return `${seat.name} renames ${titled(card)} to “${title}”.`
    },
    2,
  ),
  step(
    moves,
    async (crew, { seat, card, column }) => {
      // Whoever moves a card that is done takes its approval back. The column has to be read from
      // the card as it was chosen, from before the move.
      if (card.column === 'done') crew.approved.delete(card.id)
      await crew.act(seat, { type: 'card_move', id: card.id, column })
      return `${seat.name} moves ${titled(card)} to ${column}.`
    },
    3,
  ),
  step(
    crew => crew.cards(),
    async (crew, [seat, card]) => {
      // The crew hears of the deletion before the app does it, so its books are up to date by the
      // time the act has run.
      crew.deleteCard(card)
      await crew.act(seat, { type: 'card_delete', id: card.id })
      return `${seat.name} deletes ${titled(card)}.`
    },
  ),
]

/** Gives the title of the job. */
const writeJob = async (crew: Crew, seat: Seat, id: string, people: Partial<BoardCard>): Promise<string> => {
  // For the id j4 this makes “Job j4” with the file j4.md, so two jobs don't name the same file.
  // The brief is spread after the people and can't be replaced by them. The card goes straight to
  // To do, where the steps below look for work to start.
  const title = `Job ${id}`
  const brief = { problem: `${title} is missing.`, solution: `Make ${title}.`, doneWhen: 'It is there.' }
  const card = { id, title, ...people, ...brief, files: [`${id}.md`], column: 'todo' } as const
  await crew.act(seat, { type: 'card_save', card })
  return title
}

const RUN_STEPS: readonly Step<Crew>[] = [
  step(
    crew =>
      crew.seats.flatMap(seat =>
        ['ada', 'joe'].flatMap(assignee => [undefined, 'me'].map(reviewer => ({ seat, assignee, reviewer }))),
      ),
    async (crew, { seat, assignee, reviewer }) => {
      // Each seat has four choices here: two assignees, each with and without a review by the
      // person. With three seats that makes twelve.
      const title = await writeJob(crew, seat, `j${crew.next()}`, { assignee, reviewer })
      const review = reviewer ? ', and is to review it' : ''
      return `${seat.name} writes down “${title}” for ${seat.office.nameOf(assignee)}${review}.`
    },
    2,
  ),
  step(
    crew => crew.seats,
    async (crew, seat) => {
      const id = `h${crew.next()}`
      // The crew notes whose hire the job is meant for before the card exists, so there is no
      // moment at which the card is on a board and its owner unknown.
      crew.forOwnHire.set(id, seat)
      // Agents are looked up by name in this seat's own office, since each may have a Mia with
      // another id. If there is none, the job is written without an assignee, and the step that
      // starts cards passes it over.
      const mia = [...seat.office.agents.values()].find(({ info }) => info.name === 'Mia')
      const title = await writeJob(crew, seat, id, { assignee: mia?.info.id })
      return `${seat.name} writes down “${title}” for the Mia whom they hired.`
    },
    3,
  ),
  step(
    crew => seats(crew, ({ office }) => office.board.idsIn('todo').length > 0),
    async (crew, seat) => {
      await crew.act(seat, { type: 'autopilot_start' })
      return `${seat.name} has Autopilot plan what is in To do.`
    },
    2,
  ),
  step(
    crew => crew.cards(({ column, assignee }) => column === 'todo' && assignee !== undefined),
    async (crew, [seat, card]) => {
      // This has to come before the start, as it judges by the turns under way at this moment. If
      // another member who can be reached is already at work on the card, and this seat's line is
      // up, no further run is counted. Otherwise the number asked for goes up by one, say from 1
      // to 2.
      crew.runs.start(crew, seat, card.id)
      // Why it can't start would stand below the button.
      void seat.at(() => seat.office.startCardFromBoard(card.id)).catch(() => undefined)
      // The start isn't awaited above, so this is what the step waits for before it tells what
      // happened.
      await crew.settle()
      return `${seat.name} starts ${titled(card)}.`
    },
    5,
  ),
  step(
    crew => crew.turns,
    async (crew, { seat, turn }) => {
      const { name = 'Somebody', task, item } = turn.call.asker ?? {}
      // A turn that reviews a card has to end in a verdict, any other just ends. The reply runs
      // inside the seat's home, so that what follows from it uses that computer's line and clock.
      seat.at(() => turn.reply(item?.reviewCardId ? 'VERDICT: PASS' : 'Done.'))
      await crew.settle()
      return `${seat.name}'s ${name} is done${task ? ` with “${task.title}”` : ''}.`
    },
    5,
  ),
  step(
    crew => crew.cards(({ column }) => column === 'doing'),
    async (crew, [seat, card]) => {
      // This is the move that the board's own steps leave out. Any seat that sees the card in
      // doing can make it, not just the one whose agent is at work.
      await crew.act(seat, { type: 'card_move', id: card.id, column: 'todo' })
      return `${seat.name} moves ${titled(card)} back to To do.`
    },
    2,
  ),
  step(
    crew => crew.turns,
    async (crew, { seat, turn }) => {
      // What is stopped is the agent, not the turn: the action carries only the agent's id.
      const { agentId = '', name } = turn.call.asker ?? {}
      await crew.act(seat, { type: 'stop', agentId })
      return `${seat.name} stops ${name}.`
    },
  ),
  step(
    crew => crew.cards(({ column }) => column === 'review'),
    async (crew, [seat, card]) => {
      // Somebody may have asked for a change that they haven't heard of. That counts, and can still be made.
      const isAsked = crew.seats.some(({ office }) => {
        // This is asked before the approval, which may change the reviews. Suppose this seat sees
        // a review from time 100 and another board has a failed one from 160: the times differ, so
        // a change was asked for that this seat hasn't heard of. With equal times it has, and
        // approves in spite of it.
        const { review } = office.board.get(card.id) ?? {}
        return review?.verdict === 'fail' && review.at !== card.review?.at
      })
      await crew.act(seat, { type: 'card_review', id: card.id, decision: 'approve' })
      // The board is read again, because the card in hand is from before the approval. An approval
      // is noted only if the task is in this seat's office, the card did get to done, no unheard
      // change is asked for, and the seat is still a member.
      const isOwnWork = seat.office.taskById(card.taskId) && seat.office.board.get(card.id)?.column === 'done'
      if (isOwnWork && !isAsked && crew.members.includes(seat)) crew.approved.set(card.id, seat)
      return `${seat.name} approves ${titled(card)}.`
    },
  ),
  step(
    crew => crew.cards(({ column }) => column === 'review'),
    async (crew, [seat, card]) => {
      // Sending a card back makes an agent work on it once more, so it counts as a start. Without
      // this the extra run would show up as surplus.
      crew.runs.start(crew, seat, card.id)
      crew.approved.delete(card.id)
      await crew.act(seat, { type: 'card_review', id: card.id, decision: 'send_back', note: 'Shorter.' })
      return `${seat.name} sends ${titled(card)} back.`
    },
  ),
]

/**
 * A sprint that several seats know comes up once for each of them, with the status that this seat
 * has. Two people can therefore both start a sprint if one hasn't heard of the other's start.
 */
const sprints = (crew: Crew, isMeant: (sprint: Sprint) => boolean = () => true) =>
  crew.seats.flatMap(seat => seat.office.sprints.filter(isMeant).map(sprint => ({ seat, sprint })))

const SPRINT_STEPS: readonly Step<Crew>[] = [
  step(
    crew => crew.seats,
    async (crew, seat) => {
      const goal = crew.word(seat, 'sprint')
      // The plan is made directly in the office, in the lead's name and without cards. The sprint
      // has no id yet when its goal is worded, hence the fixed word above.
      seat.at(() => seat.office.createSprintPlan(seat.office.leadId, { goal, cards: [] }))
      await crew.settle()
      return `${seat.name} plans the sprint “${goal}”`
    },
  ),
  step(
    crew => sprints(crew),
    async (crew, { seat, sprint: { id, goal } }) => {
      const budgetUsd = crew.next()
      await crew.act(seat, { type: 'sprint_save', sprint: { id, budgetUsd } })
      return `${seat.name} gives the sprint “${goal}” $${budgetUsd}.`
    },
  ),
  step(
    crew => sprints(crew, ({ status }) => status === 'planning'),
    async (crew, { seat, sprint: { id, goal } }) => {
      await crew.act(seat, { type: 'sprint_start', id })
      return `${seat.name} starts the sprint “${goal}”`
    },
  ),
  step(
    crew => sprints(crew, ({ status }) => status === 'active'),
    async (crew, { seat, sprint: { id, goal } }) => {
      await crew.act(seat, { type: 'sprint_close', id })
      return `${seat.name} closes the sprint “${goal}”`
    },
  ),
]

const MEMBER_STEPS: readonly Step<Crew>[] = [
  step(
    // The first owns the team.
    crew => crew.members.slice(1),
    async (crew, seat) => {
      // Members come from the crew's list and those to take back from its list of people who are
      // out, so the two steps undo each other.
      await crew.remove(seat)
      return `${seat.name} is removed from the team.`
    },
  ),
  step(
    crew => [...crew.out],
    async (crew, seat) => {
      await crew.takeBack(seat)
      return `${seat.name} is taken back into the team.`
    },
    4,
  ),
  step(
    crew => crew.seats.slice(0, 1),
    async (crew, seat) => {
      // The number makes each rule a new one, so that it can be told from those forbidden before.
      // Only the first seat can do this.
      const command = `Bash(command${crew.next()})`
      await crew.forbid(seat, command)
      return `${seat.name} forbids all agents ${command}.`
    },
  ),
  step(
    crew => crew.seats.flatMap(seat => ENDS.map(how => ({ seat, how }))),
    async (crew, { seat, how }) => {
      // The way to end is both what the restart gets and the verb of the sentence. The seat has a
      // new line and a newly loaded app afterwards, so neither may be kept from before.
      await seat.restart(how)
      await crew.settle()
      return `${seat.name} ${how} the app, and starts it again.`
    },
  ),
]

const NOTE_STEPS: readonly Step<Crew>[] = [
  step(
    crew => crew.seats,
    async (crew, seat) => {
      const id = `n${crew.next()}`
      const body = crew.word(seat, id)
      await crew.act(seat, { type: 'note_save', isNew: true, note: { id, title: `Note ${id}`, body } })
      return `${seat.name} writes the note “Note ${id}”: ${body}`
    },
  ),
  step(
    crew => crew.notes().flatMap(([seat, note]) => [true, false].map(isAbove => ({ seat, note, isAbove }))),
    async (crew, { seat, note: { id, title, body: before }, isAbove }) => {
      const word = crew.word(seat, id)
      // Unlike a card, a note is saved along with the body that this seat started from, which
      // tells its own change from what others wrote meanwhile.
      await crew.act(seat, { type: 'note_save', note: { id, body: withLine(before, word, isAbove) }, before })
      return `${seat.name} adds “${word}” ${isAbove ? 'above' : 'below'} the note “${title}”.`
    },
    5,
  ),
  step(
    crew => crew.notes(),
    async (crew, [seat, note]) => {
      crew.deleteNote(note)
      await crew.act(seat, { type: 'note_delete', id: note.id })
      return `${seat.name} deletes the note “${note.title}”.`
    },
  ),
]

const NETWORK_STEPS: readonly Step<Crew>[] = [
  step(
    crew => seats(crew, ({ line }) => line.state === 'up'),
    async (crew, { name, line }) => {
      line.set('cut')
      await crew.settle()
      return `${name} has no network.`
    },
    3,
  ),
  step(
    crew => seats(crew, ({ line }) => line.state === 'up'),
    async (crew, { name, line }) => {
      // Unlike a cut line, this one fails in one direction: the server's words don't arrive. Both
      // states end in the next step.
      line.set('deaf')
      await crew.settle()
      return `Nothing that the server says gets to ${name} any more.`
    },
  ),
  step(
    crew => seats(crew, ({ line }) => line.state !== 'up'),
    async (crew, { name, line }) => {
      line.set('up')
      // Here time goes on by a quarter of a minute, 15 seconds, where other steps just settle.
      await crew.pass(MINUTE / 4)
      return `${name} has a network again.`
    },
    3,
  ),
  step(
    crew => seats(crew, ({ line }) => line.state === 'up'),
    async (_, { name, line }) => {
      // One step serves both ways, and the sentence below reads the state after the switch.
      line.setLate(!line.isLate)
      return line.isLate ? `What others change gets to ${name} late.` : `It gets to ${name} now.`
    },
    2,
  ),
  step(
    crew => crew.seats.flatMap(seat => [-5, 0, 5].map(minutes => ({ seat, minutes }))),
    async (_, { seat, minutes }) => {
      // The seat adds its own small offset to this. Even at 0 minutes a name that begins with A
      // stays 65 × 7 = 455 milliseconds ahead. A clock that is slow reads as “-5 minutes fast”.
      seat.ahead = minutes * MINUTE
      return `${seat.name}'s clock is ${minutes} minutes fast.`
    },
  ),
  step(
    crew => [crew],
    async crew => {
      await crew.becalm()
      return 'Everybody has a network, and all is quiet for a few minutes.'
    },
    4,
  ),
]

/**
 * The groups aren't exported, so a new one takes part only once it is spread here.
 */
export const STEPS: readonly Step<Crew>[] = [
  ...BOARD_STEPS,
  ...RUN_STEPS,
  ...SPRINT_STEPS,
  ...NOTE_STEPS,
  ...MEMBER_STEPS,
  ...NETWORK_STEPS,
]
