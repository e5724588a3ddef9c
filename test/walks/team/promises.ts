/** What holds for a team, whatever its members do at the same time. */
import type { BoardCard } from '../../../src/shared/board/board'
import type { Note } from '../../../src/shared/documents/notes'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { isUnderWay } from '../../../src/shared/tasks/taskStates'
import type { Vow } from '../core/walk'
import type { Crew } from './crew'
import type { Seat } from './seat'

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

/**
 * Spaces and line breaks around a body don't count as a difference, but the order of `cardIds`
 * does, since the notes are compared as JSON.
 */
const noteOf = ({ id, title, body, cardIds }: Note) => ({ id, title, body: body.trim(), cardIds })

/**
 * A field that is undefined drops out of the JSON, so a sprint without a budget equals one whose
 * budget is undefined.
 */
const sprintOf = ({ id, goal, status, days, budgetUsd }: Sprint) => ({ id, goal, status, days, budgetUsd })

/** In words that can be compared. */
const lines = (things: readonly object[]): readonly string[] =>
  things.map(thing => JSON.stringify(thing)).toSorted()

/**
 * A vow is kept as long as `broken` returns an empty list; otherwise it gives the sentences to
 * report. Vows about what everybody ends up with wait for `isQuiet`, as computers may differ while
 * changes travel. Those on hidden words, repeated runs and own hires are checked at any moment,
 * because news that comes later can't undo such a breach.
 */
export const PROMISES: readonly Vow<Crew>[] = [
  {
    says: 'When all is quiet, everybody sees the same.',
    broken: ({ isQuiet, members }) => {
      // Comparing everybody with the first member is enough: if Ben and Cleo both match Ana, they
      // match each other. A member who is alone has nobody to differ from.
      const [first, ...others] = members
      if (!isQuiet || !first) return []
      return others.flatMap(other => {
        const [hers, theirs] = [first, other].map(({ office }) => [
          ...lines(office.board.list.map(shownOf)),
          ...lines(office.teamNotes.map(noteOf)),
          ...lines(office.sprints.map(sprintOf)),
          JSON.stringify(office.workspace?.denyRules),
        ])
        if (!hers || !theirs) return []
        // A card that differs in one field shows up from both sides: if Ana has it in Doing and
        // Ben in Review, the message holds her line and his.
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
    broken: ({ isQuiet, members, words }) => {
      if (!isQuiet) return []
      const shown = members.map(seat => ({ seat, texts: textsOf(seat) }))
      return [...words].flatMap(([word, { writer, isTeams }]) => {
        // What somebody typed while out of the team is theirs alone, so it isn't looked for. Once
        // they are a member again, it has to reach everybody.
        if (!isTeams && !members.includes(writer)) return []
        // The full stop that ends a word matters here: “word1.” isn't found in “word12.”.
        const without = shown.flatMap(({ seat, texts }) => (texts.includes(word) ? [] : seat.name))
        if (!without.length) return []
        return [`“${word}”, which ${writer.name} wrote, is missing for ${without.join(', ')}.`]
      })
    },
  },
  {
    says: 'Nothing that somebody typed comes out twice.',
    broken: ({ isQuiet, members, words }) => {
      if (!isQuiet) return []
      return members.flatMap(({ name, office: { board, teamNotes } }) => {
        const texts = [...board.list.map(card => card.description), ...teamNotes.map(note => note.body)]
        // Splitting at a word that occurs once gives two pieces, so three or more mean a repeat
        // within that one text. The same word in a card and in a note isn't counted.
        return [...words.keys()].flatMap(word =>
          texts.flatMap(text => (text.split(word).length > 2 ? `${name} has “${word}” twice: ${text}` : [])),
        )
      })
    },
  },
  {
    says: 'Nobody sees what a team writes without them.',
    broken: ({ out, words }) =>
      [...out].flatMap(seat => {
        const texts = textsOf(seat)
        // `hiddenFrom` holds who was out when the word was typed, and `takeBack` clears them from
        // it. Words from before somebody left may therefore stay on their computer, as may their
        // own.
        return [...words].flatMap(([word, { writer, hiddenFrom }]) =>
          writer !== seat && hiddenFrom.has(seat) && texts.includes(word)
            ? `${seat.name} isn't in the team any more, and sees “${word}”.`
            : [],
        )
      }),
  },
  {
    says: 'Each start of a card has it done once.',
    broken: ({ runs }) => runs.surplus(),
  },
  {
    says: 'No other agent does what somebody gave to their own hire, and no other run plans it.',
    // This goes through all seats, also those out of the team, and through the calls made to the
    // model, so a wrong run counts even after it has ended.
    broken: ({ seats, forOwnHire }) =>
      [...forOwnHire].flatMap(([id, owner]) =>
        seats.flatMap(seat => {
          if (seat === owner) return []
          const calls = seat.calls.flatMap(({ asker, prompt }) => {
            if (asker?.task && asker.card?.id === id) return `${seat.name}'s ${asker.name} does`
            // The line break, dash and colon make the id match only as an entry of a list, not
            // where a prompt mentions it in passing.
            return prompt.includes(`\n- ${id}: `) ? `${seat.name}'s Autopilot plans` : []
          })
          return calls.slice(0, 1).map(who => `${who} ${id}, which ${owner.name} gave to a hire.`)
        }),
      ),
  },
  {
    says: 'Nobody is offered work again that somebody has approved.',
    broken: ({ isQuiet, members, approved }) => {
      if (!isQuiet) return []
      return members.flatMap(({ name, office }) =>
        office.board.withIds(approved.keys()).flatMap(({ id, title, column }) => {
          const by = approved.get(id)?.name
          // An approval binds every member's board, not just the approver's. `Crew.remove` drops
          // the approvals of whoever leaves, since nobody may have heard of them.
          return column === 'done' ? [] : [`${by} approved “${title}”, and ${name} has it in ${column}.`]
        }),
      )
    },
  },
  {
    says: 'When all is quiet, one computer at most works on a card.',
    broken: ({ isQuiet, members }) => {
      if (!isQuiet) return []
      const at = new Map<string, readonly string[]>()
      for (const { name, laptop } of members) {
        for (const { call } of laptop.computer.turns) {
          const { card, item } = call.asker ?? {}
          // Turns without a card or a task, such as planning, aren't work on a card.
          if (card && item?.taskId) at.set(card.title, [...(at.get(card.title) ?? []), name])
        }
      }
      return [...at].flatMap(([title, names]) =>
        names.length > 1 ? `“${title}” is worked on by agents of ${names.join(', ')}.` : [],
      )
    },
  },
  {
    says: 'When all is quiet, somebody works on whatever is in Doing.',
    broken: ({ isQuiet, members, out }) => {
      const [first] = members
      if (!isQuiet || !first) return []
      // The first member's board can stand for all, because the first promise has the columns
      // agree.
      return first.office.board.inColumn('doing').flatMap(({ id, title, taskId }) => {
        // The task is looked up by the id on that member's own board, and by the first member's
        // where theirs has none. One member with the task under way is enough.
        const isOpen = members.some(({ office }) =>
          isUnderWay(office.taskById(office.board.get(id)?.taskId ?? taskId)),
        )
        if (isOpen) return []
        // Somebody who left may still have the work. That only changes the wording: the promise is
        // broken either way.
        const leaver = [...out].find(({ calls }) => calls.some(({ asker }) => asker?.card?.id === id))
        const whose = leaver ? `only ${leaver.name}'s, who isn't in the team,` : 'nobody'
        return `“${title}” is in Doing, and ${whose} has it.`
      })
    },
  },
  {
    says: 'When all is quiet, somebody has the work that is in Review.',
    broken: ({ isQuiet, members }) => {
      const [first] = members
      if (!isQuiet || !first) return []
      return first.office.board.inColumn('review').flatMap(({ id, title, taskId }) => {
        const isThere = members.some(({ office }) => office.taskById(office.board.get(id)?.taskId))
        // A card that got to Review without a task has no work that anybody could hold, so it
        // passes.
        return !taskId || isThere ? [] : [`“${title}” is in Review, and nobody in the team has its work.`]
      })
    },
  },
]

/**
 * Whole cards, notes and sprints are searched, so a word counts in whichever field it ended up.
 * JSON escapes quotes and line breaks, but the words contain neither.
 */
const textsOf = ({ office: { board, teamNotes, sprints } }: Seat): string =>
  JSON.stringify([board.list, teamNotes, sprints])
