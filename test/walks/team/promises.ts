/** What holds for a team, whatever its members do at the same time. */
import type { BoardCard } from '../../../src/shared/board/board'
import type { Note } from '../../../src/shared/documents/notes'
import type { Vow } from '../core/walk'
import type { Crew } from './crew'

/** What a person sees of a card, but for the people on it: "me" is somebody else on each computer. */
const shownOf = ({ id, title, description, column, assignee, doneWhen, sprintId }: BoardCard) => ({
  id,
  title,
  description,
  column,
  assignee,
  doneWhen,
  sprintId,
})

const noteOf = ({ id, title, body, cardIds }: Note) => ({ id, title, body: body.trim(), cardIds })

/** In words that can be compared. */
const lines = (things: readonly object[]): readonly string[] =>
  things.map(thing => JSON.stringify(thing)).toSorted()

export const PROMISES: readonly Vow<Crew>[] = [
  {
    says: 'When all is quiet, everybody sees the same.',
    broken: ({ isQuiet, seats }) => {
      const [first, ...others] = seats
      if (!isQuiet || !first) return []
      return others.flatMap(other => {
        const [hers, theirs] = [first, other].map(({ office: { board, teamNotes } }) => [
          ...lines(board.list.map(shownOf)),
          ...lines(teamNotes.map(noteOf)),
        ])
        if (!hers || !theirs) return []
        const differs = [
          ...hers.filter(line => !theirs.includes(line)).map(line => `${first.name} has ${line}`),
          ...theirs.filter(line => !hers.includes(line)).map(line => `${other.name} has ${line}`),
        ]
        return differs.length ? [differs.join('\n  ')] : []
      })
    },
  },
  {
    says: 'Whatever somebody typed is there until somebody deletes it.',
    broken: ({ isQuiet, seats, words }) => {
      if (!isQuiet) return []
      const shown = seats.map(({ name, office: { board, teamNotes } }) => ({
        name,
        texts: JSON.stringify([board.list, teamNotes]),
      }))
      return [...words].flatMap(([word, writer]) => {
        const without = shown.flatMap(({ name, texts }) => (texts.includes(word) ? [] : name))
        return without.length
          ? [`“${word}”, which ${writer} wrote, is missing for ${without.join(', ')}.`]
          : []
      })
    },
  },
]
