/** What travels between computers comes to the same everywhere, whatever gets lost or comes late. */
import { play, step, type Step } from './core/walk'
import { withLine } from './core/withLine'
import { MINUTE } from '../../src/shared/basics/durations'
import type { BoardCard } from '../../src/shared/board/board'
import { card as newCard } from '../kit/card'
import { Crowd } from './sync/crowd'
import type { Desk } from './sync/desk'

/**
 * A card that three desks have is found three times, once with each desk, since a step changes one
 * desk's own copy.
 */
const cards = (crowd: Crowd) =>
  crowd.desks.flatMap(desk => desk.office.board.list.map(card => ({ desk, card })))
const sprints = (crowd: Crowd) =>
  crowd.desks.flatMap(desk => desk.office.sprints.map(sprint => ({ desk, sprint })))

/**
 * Each of these changes a single desk. What the others make of it shows only once the change has
 * travelled.
 */
const EDITS: readonly Step<Crowd>[] = [
  step(
    crowd => crowd.desks,
    async (crowd, desk) => {
      // Numbers come from the crowd and not from the desk, so two desks don't make the same id.
      const id = `c${crowd.next()}`
      const word = crowd.write()
      const at = Date.now()
      desk.save(newCard(id, { description: word, createdAt: at, updatedAt: at }))
      return `${desk.name} writes down “${id}”: ${word}`
    },
    2,
  ),
  step(
    crowd => cards(crowd).flatMap(found => [true, false].map(isAbove => ({ ...found, isAbove }))),
    async (crowd, { desk, card, isAbove }) => {
      // Each addition is a new line with a word of its own, so two desks can add to the same card
      // at once and both words have to survive.
      const word = crowd.write()
      desk.save({ ...card, description: withLine(card.description, word, isAbove) })
      return `${desk.name} adds “${word}” ${isAbove ? 'above' : 'below'} what “${card.id}” says.`
    },
    6,
  ),
  step(cards, async (crowd, { desk, card }) => {
    // Titles aren't among the words that have to last: of two new ones, either may win, as long as
    // every desk shows the same.
    const title = `T${crowd.next()}`
    desk.save({ ...card, title })
    return `${desk.name} renames “${card.id}” to “${title}”.`
  }),
  step(
    crowd =>
      cards(crowd).flatMap(found =>
        (['todo', 'backlog', 'done'] as const).map(column => ({ ...found, column })),
      ),
    async (_, { desk, card, column }) => {
      desk.save({ ...card, column })
      return `${desk.name} moves “${card.id}” to ${column}.`
    },
  ),
  step(cards, async (crowd, { desk, card }) => {
    // Just the words in this desk's copy are forgotten. A word that another desk has added and
    // this one hasn't got yet is still expected to turn up.
    crowd.forget(card.description)
    desk.delete(card.id)
    return `${desk.name} deletes “${card.id}”.`
  }),
  step(
    crowd => crowd.desks,
    async (crowd, desk) => {
      const id = `s${crowd.next()}`
      desk.saveSprint({ id, goal: id, status: 'planning', createdAt: Date.now(), cardIds: [], burndown: [] })
      return `${desk.name} plans the sprint “${id}”.`
    },
  ),
  step(
    sprints,
    async (crowd, { desk, sprint }) => {
      // Budget and days are changed by separate steps, each saving the desk's whole copy with one
      // field new. The fresh number makes it visible if desks end up with different values.
      const budgetUsd = crowd.next()
      desk.saveSprint({ ...sprint, budgetUsd })
      return `${desk.name} gives the sprint “${sprint.id}” $${budgetUsd}.`
    },
    2,
  ),
  step(
    sprints,
    async (crowd, { desk, sprint }) => {
      const days = crowd.next()
      desk.saveSprint({ ...sprint, days })
      return `${desk.name} gives the sprint “${sprint.id}” ${days} days.`
    },
    2,
  ),
]

const notes = (crowd: Crowd) => crowd.desks.flatMap(desk => desk.office.notes.map(note => ({ desk, note })))

const NOTES: readonly Step<Crowd>[] = [
  step(
    crowd => crowd.desks,
    async (crowd, desk) => {
      const id = `n${crowd.next()}`
      const word = crowd.write()
      desk.saveNote({ id, body: word })
      return `${desk.name} writes the note “${id}”: ${word}`
    },
  ),
  step(
    crowd => notes(crowd).flatMap(found => [true, false].map(isAbove => ({ ...found, isAbove }))),
    async (crowd, { desk, note: { id, body }, isAbove }) => {
      const word = crowd.write()
      desk.saveNote({ id, body: withLine(body, word, isAbove) })
      return `${desk.name} adds “${word}” ${isAbove ? 'above' : 'below'} the note “${id}”.`
    },
    4,
  ),
  step(notes, async (crowd, { desk, note: { id, body } }) => {
    crowd.forget(body)
    desk.deleteNote(id)
    return `${desk.name} deletes the note “${id}”.`
  }),
]

/**
 * A desk that already has this line isn't offered, so the step changes something whenever it is
 * taken.
 */
const lines = (line: Desk['line'], what: string): Step<Crowd> =>
  step(
    crowd => crowd.desks.filter(desk => desk.line !== line),
    async (_, desk) => {
      desk.line = line
      return `${desk.name} ${what}.`
    },
    2,
  )

const TROUBLE: readonly Step<Crowd>[] = [
  lines('cut', 'has no network'),
  lines('loses an answer', 'gets no answer to the next request'),
  lines('up', 'has a network'),
  step(
    crowd => crowd.desks,
    async (_, desk) => {
      desk.isLate = !desk.isLate
      return `The server's news get to ${desk.name} ${desk.isLate ? 'late' : 'now'}.`
    },
  ),
  step(
    crowd => crowd.desks.flatMap(desk => [-5, 0, 5].map(minutes => ({ desk, minutes }))),
    async (_, { desk, minutes }) => {
      // The offset is set, not added: two picks of 5 leave the clock 5 minutes fast, and 0 puts it
      // right.
      desk.ahead = minutes * MINUTE
      return `${desk.name}'s clock is ${minutes} minutes fast.`
    },
  ),
  step(
    // The first owns the team.
    crowd => crowd.desks.slice(1),
    async (_, desk) => {
      desk.setOut(!desk.isOut)
      return `${desk.name} is ${desk.isOut ? 'removed from the team' : 'taken back'}.`
    },
    2,
  ),
  step(
    crowd => crowd.desks,
    async (_, desk) => {
      await desk.start()
      return `${desk.name} quits the app, and starts it again.`
    },
  ),
  step(
    crowd => [crowd],
    async crowd => {
      await crowd.settle()
      return 'A moment passes.'
    },
    12,
  ),
  step(
    crowd => [crowd],
    async crowd => {
      // Both promises below count only while the crowd is quiet, so without this step they might
      // never be put to the test.
      await crowd.becalm()
      return 'Everybody has a network, and all is quiet.'
    },
    3,
  ),
]

/**
 * What a desk shows of its cards, notes and sprints, as one text. The entries are sorted because
 * desks may hold them in different orders, and notes are trimmed so that blank space at their ends
 * is no difference.
 */
const shown = ({ office: { board, notes: written, sprints: planned } }: Desk): string =>
  [
    ...board.list.map(
      ({ id, title, column, description }: BoardCard) => `${id} ${title} ${column}: ${description}`,
    ),
    ...written.map(({ id, body }) => `${id}: ${body.trim()}`),
    ...planned.map(({ id, budgetUsd, days }) => `${id} $${budgetUsd}, ${days} days`),
  ]
    .toSorted()
    .join('\n')

play('sync', {
  inTests: { times: 100 },
  start: seed => Crowd.gather(seed),
  steps: [...EDITS, ...NOTES, ...TROUBLE],
  promises: [
    {
      says: 'When all is quiet, everybody sees the same.',
      // Comparing with the first desk is enough: desks that equal it equal one another too.
      broken: ({ isQuiet, desks: [first, ...others] }) =>
        others.flatMap(other =>
          first && isQuiet && shown(first) !== shown(other)
            ? `${first.name} has\n${shown(first)}\nand ${other.name}\n${shown(other)}`
            : [],
        ),
    },
    {
      says: 'Whatever somebody typed is there once until somebody deletes it.',
      broken: ({ isQuiet, desks, words }) =>
        desks.flatMap(desk =>
          [...words].flatMap(word => {
            // Splitting at a word gives one piece more than the word occurs: 1 piece means 0
            // times, so it got lost, and 3 pieces mean 2, so it was doubled. This finds parts of
            // words too, so no word may be contained in another.
            const times = shown(desk).split(word).length - 1
            return isQuiet && times !== 1 ? `${desk.name} has “${word}” ${times} times.` : []
          }),
        ),
    },
  ],
})
