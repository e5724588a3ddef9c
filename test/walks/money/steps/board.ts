/** What the person does with agents and cards. */
import type { Office } from '../../../../src/main/office/office'
import { step, type Step } from '../../core/walk'
import type { Shop } from '../shop'

/**
 * Belonging to a sprint isn't enough: one that isn't active starts nothing, so its cards are
 * treated like those outside any sprint.
 */
const isInSprint = (office: Office, cardId: string): boolean =>
  office.sprintById(office.board.get(cardId)?.sprintId)?.status === 'active'

/**
 * The ledger is told before the action, since an action can set off a call to the model at once,
 * and `Shop` passes each call that begins to `ledger.begun`. Told afterwards, the ledger would
 * meet that call without knowing what allowed it.
 */
export const BOARD_STEPS: readonly Step<Shop>[] = [
  step(
    ({ agents }) => agents,
    async (shop, { info }) => {
      shop.messages += 1
      // The number gives each message words of its own, so two of them are never the same
      // question.
      const text = `Question ${shop.messages}: how is it going?`
      // What they write is the answer to a card that asks something. It isn't a word on money.
      const asking = shop.office.cardAsking(info.id, text, undefined)
      if (asking?.needsInput?.reason !== 'budget') shop.ledger.because(asking?.taskId, 'answered')
      await shop.act({ type: 'send', agentId: info.id, text })
      return `The person asks ${info.name} how it is going.`
    },
    2,
  ),
  step(
    ({ agents }) => agents.filter(({ running }) => running),
    async ({ act, ledger, office }, { info, turn }) => {
      // Both the agent and the card are noted: the turn must cost nothing more, and the card must
      // not be picked up again. A turn without a card leaves only the first.
      ledger.stop(info.id)
      const card = office.cardForTask(turn?.taskId)
      if (card) ledger.hold([card.id], 'stopped')
      await act({ type: 'stop', agentId: info.id })
      return `The person stops ${info.name}.`
    },
  ),
  step(
    ({ isOpen }) => ['ada', 'ben'].filter(() => isOpen),
    async (shop, assignee) => {
      shop.cards += 1
      const title = `Card ${shop.cards}`
      // All names come from the one counter: the third card is `c3`, “Card 3”, with `card3.md`, so
      // no two cards share an id, a title or a file.
      const card = {
        id: `c${shop.cards}`,
        title,
        assignee,
        column: 'todo',
        problem: `${title} is missing.`,
        solution: `Make ${title}.`,
        doneWhen: `${title} is there.`,
        files: [`card${shop.cards}.md`],
      } as const
      await shop.act({ type: 'card_save', card })
      return `The person writes down “${title}” for ${shop.office.nameOf(assignee)}.`
    },
    3,
  ),
  step(
    shop => shop.cardsIn('todo', 'backlog'),
    async ({ office, ledger, computer }, { id, title, draftBrief }) => {
      // Read before `start` is noted, because it is needed again below if the card doesn't start
      // after all.
      const held = ledger.heldAs(id)
      ledger.start([id])
      ledger.because(office.board.get(id)?.taskId, 'started again')
      const start = draftBrief ? office.acceptDraft(id) : office.startCardFromBoard(id)
      const outcome = await start.catch(() => undefined)
      // The start goes to the office directly and not through `act`, so the step itself lets
      // things settle before it looks at the outcome.
      await computer.settle()
      // Why it can't start, or a brief to look at first, would stand below the button.
      const isOff = outcome && ('started' in outcome || 'assigning' in outcome)
      // A start that threw has no outcome and counts as not started. A card held as “stopped” is
      // then held as “stopped” again; one that wasn't held stays free.
      if (held && !isOff) ledger.hold([id], held)
      return `The person starts “${title}”${draftBrief ? ' with the brief that was drafted' : ''}.`
    },
    3,
  ),
  step(
    shop => shop.cardsIn('todo', 'doing').filter(({ assignee }) => assignee !== 'me'),
    async ({ act, ledger, office }, { id, title, taskId }) => {
      // The check for a `taskId` matters: a card without a task would otherwise match the first
      // agent without a turn, as undefined equals undefined, and that agent would be noted as
      // stopped.
      const worker = [...office.agents.values()].find(({ turn }) => taskId && turn?.taskId === taskId)
      if (worker) ledger.stop(worker.info.id)
      ledger.hold([id], 'does themselves')
      await act({ type: 'card_save', card: { id, assignee: 'me' } })
      return `The person takes “${title}” on themselves.`
    },
  ),
  step(
    shop => shop.cardsIn('todo', 'doing').filter(({ assignee }) => assignee === 'me'),
    async ({ act }, { id, title }) => {
      await act({ type: 'card_move', id, column: 'done' })
      return `The person has done “${title}” themselves.`
    },
  ),
  step(
    shop => shop.cardsIn('todo', 'doing').filter(({ assignee }) => assignee === 'me'),
    async ({ act, ledger, office }, { id, title }) => {
      // Their run or sprint goes on with it.
      // An idle agent may still take what lay in To do at their start.
      const isSpare = office.spareCards(office.state.spare).some(card => card.id === id)
      // In all other cases a new name on the card starts nothing, so the ledger isn't told of a
      // start and an earlier hold stands.
      if (isSpare || office.isInRun(id) || isInSprint(office, id)) ledger.start([id])
      await act({ type: 'card_save', card: { id, assignee: 'ben' } })
      return `The person gives “${title}” to Ben after all.`
    },
  ),
  step(
    shop => shop.cardsIn('doing', 'review'),
    async ({ act, ledger, office }, { id, title, column }) => {
      // What was finished in a run or a sprint is to be done there once more.
      if (column === 'review' && (office.isInRun(id) || isInSprint(office, id))) ledger.start([id])
      else ledger.hold([id], 'put back')
      await act({ type: 'card_move', id, column: 'todo' })
      return `The person moves “${title}” back to To do.`
    },
  ),
  step(
    shop => shop.cardsIn('doing').filter(({ needsInput }) => needsInput),
    async ({ act, ledger }, { id, title, taskId, needsInput }) => {
      // The first option is taken where the card offers some; an open question gets a fixed word.
      const answer = needsInput?.options?.[0] ?? 'Blue'
      ledger.start([id])
      ledger.because(taskId, 'answered')
      await act({ type: 'card_answer', id, answer })
      return `The person answers “${title}” (${needsInput?.question}): ${answer}.`
    },
    2,
  ),
  step(
    shop => shop.cardsIn('review'),
    async ({ act }, { id, title }) => {
      await act({ type: 'card_review', id, decision: 'approve' })
      return `The person approves “${title}”.`
    },
  ),
  step(
    shop => shop.cardsIn('review'),
    async ({ act, ledger }, { id, title, taskId }) => {
      // Sending back is both a start for the card and a reason for its task to be paid for again,
      // so the ledger gets both.
      ledger.start([id])
      ledger.because(taskId, 'sent back')
      await act({ type: 'card_review', id, decision: 'send_back', note: 'Shorter, please.' })
      return `The person sends “${title}” back.`
    },
  ),
]
