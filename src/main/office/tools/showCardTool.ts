/** The tool by which a lead shows a card in its chat, perhaps with an edit for the person to decide on. */
import { z } from 'zod'
import type { BoardCard } from '../../../shared/board/board'
import { changedText } from '../../../shared/board/cardEdits'
import type { CardEdit } from '../../../shared/chat/chat'
import type { Task } from '../../../shared/tasks/tasks'
import { isFinished } from '../../../shared/tasks/taskStates'
import { refusal, type ToolReply } from '../../tools/toolReply'
import { column, maybeText } from './inputs'
import { type Caller, defineTool, outsideTurn } from './tool'

/**
 * Puts a board card, or a draft that has no card yet, into the lead's chat, perhaps with a
 * proposed edit. The id is looked up as a card first and then as a draft, and `differences` cuts
 * the given changes down to what would really change before either path goes on. An edit is posted
 * as a message and waits for the person, except a text change on a finished card: `checkEdit`
 * sorts that into new work or a record fix. A fix is applied at once, and what is left of the edit
 * goes back through `showCard`.
 */
export const showCardTool = defineTool({
  name: 'show_card',
  description:
    'Show a board card in the chat, so the user sees it as it is now instead of a mention. Use it when they ask about a card or task or want an update, or to propose a change: pass `changes` with only the fields that would change. The user sees the edit as a difference and applies or dismisses it; then ask them. On a finished card a change to its text is checked first: one that only brings the record in line with the verified work is applied with a note, and real new work is offered to the user as Revise or Send back to queue.',
  input: {
    id: z.string().describe('A board card id or a task id'),
    changes: z
      .object({
        title: z.string().optional(),
        description: maybeText("The whole new description (it's also the task's brief)"),
        doneWhen: z.string().optional(),
        assignee: maybeText('An agent id, a person, or "me"'),
        column: column.optional(),
      })
      .optional(),
  },
  alwaysLoad: true,
  run: (caller, { id, changes = {} }) => {
    const card = caller.office.cardByAnyId(id)
    if (card) return showCard(caller, card, differences(changes, card))
    const draft = caller.office.draftById(id)
    if (!draft) return refusal(`No card or task ${id}. board_list shows the cards.`)
    // A draft's `brief` and `agentId` take the card's names here, so that `differences` compares
    // like with like. A draft has no column to compare, so a given one stays in the edit and
    // `showDraft` refuses it.
    const { title, brief: description, doneWhen, agentId: assignee } = draft
    return showDraft(caller, draft, differences(changes, { title, description, doneWhen, assignee }))
  },
})

const showDraft = ({ office, agent }: Caller, { id, title }: Task, edit: CardEdit): ToolReply => {
  const fields = Object.keys(edit)
  // One field of another kind refuses the whole edit: with `title` and `doneWhen` given, nothing
  // is posted, not even the `doneWhen`.
  const others = fields.filter(field => field !== 'description' && field !== 'doneWhen')
  if (others.length) {
    return refusal(
      `Task ${id} “${title}” is a draft with no card yet: only its description and doneWhen can be proposed here. For ${others.join(', ')}, use message_task.`,
    )
  }
  if (!fields.length) {
    office.addMessage(agent.info.id, { kind: 'task', taskId: id })
    return { text: `Showing the draft “${title}” in the chat.` }
  }
  office.addMessage(agent.info.id, { kind: 'card', cardId: id, changes: edit })
  return {
    text: `Showing the draft “${title}” with your proposed change to ${fields.join(', ')}. The user can apply it, approve with it, or dismiss it in the chat; ask them.`,
  }
}

const showCard = (caller: Caller, card: BoardCard, edit: CardEdit): ToolReply | Promise<ToolReply> => {
  const { office, agent } = caller
  // The rest that `editFinished` hands back here holds at most `assignee` and `column`. Those must
  // not count as changed text, or the card would go round again instead of being shown.
  if (changedText(card, edit).length && isFinished(card, office.state.tasks))
    return editFinished(caller, card, edit)
  const fields = Object.keys(edit).join(', ')
  // `fields` is an empty string when nothing differs, and spreading that adds no `changes` to the
  // message.
  office.addMessage(agent.info.id, { kind: 'card', cardId: card.id, ...(fields && { changes: edit }) })
  return {
    text: fields
      ? `Showing “${card.title}” with your proposed change to ${fields}. The user can apply or dismiss it in the chat; ask them.`
      : `Showing “${card.title}” in the chat.`,
  }
}

const editFinished = async (caller: Caller, card: BoardCard, edit: CardEdit): Promise<ToolReply> => {
  const { office, agent } = caller
  const { id, title } = card
  const by = agent.info.id
  const changed = changedText(card, edit)
  // Both records have the same keys. A card without `doneWhen` that is given “Tests pass” has ''
  // before and “Tests pass” after.
  const before = Object.fromEntries(changed.map(key => [key, card[key] ?? '']))
  const after = Object.fromEntries(changed.map(key => [key, edit[key]]))
  const { verdict, why } = await office.checkEdit(card, before, after)
  // The turn may have ended or the card may have gone while the check was awaited, so both are
  // looked at again before anything is written.
  const problem = outsideTurn(caller) ?? (office.board.get(id) ? undefined : `No card ${id}.`)
  if (problem) return refusal(problem)
  if (verdict === 'work') {
    office.offerRevision(card, { before, after, why, by })
    return {
      text: `“${title}” is finished and your change is new work (${why}). The user sees it with Revise (run only the difference) and Send back to queue; ask them.`,
    }
  }
  office.syncRecord(card, { before, after, why, by }, 'Card text updated to match what was verified')
  const fixed = `“${title}” is finished and the work already matches: applied your change as a record fix (${why}). Nothing reruns; tell the user in one line.`
  // Who has a card and where it stands is the person's to say: a move to Done would approve the work.
  const rest = differences({ assignee: edit.assignee, column: edit.column }, card)
  return { text: Object.keys(rest).length ? `${fixed} ${(await showCard(caller, card, rest)).text}` : fixed }
}

/** Of the fields that are given, those that aren't so already. */
const differences = (changes: CardEdit, now: CardEdit): CardEdit => {
  // Values are compared with `!==`, and a field missing from `now` reads as undefined, so even an
  // empty string given for it counts as a change.
  const current = new Map<string, unknown>(Object.entries(now))
  return Object.fromEntries(
    Object.entries(changes).filter(([field, value]) => value !== undefined && value !== current.get(field)),
  )
}
