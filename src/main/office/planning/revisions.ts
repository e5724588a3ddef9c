/** A change to the text of a finished card: it either puts the record right, or is new work for the person to decide. */
import { HOUR } from '../../../shared/basics/durations'
import { newId } from '../../../shared/basics/newId'
import type { BoardCard, CardPatch, CardRevision } from '../../../shared/board/board'
import { appendSection } from '../../../shared/board/briefs'
import {
  type CardTexts,
  changedText,
  type EditJudgment,
  editJudgePrompt,
  judgeEdit,
  parseEditJudgment,
  revisionDiff,
  TEXT_KEYS,
} from '../../../shared/board/cardEdits'
import type { FieldsOf } from '../../../shared/channels/actions'
import type { CardMessage } from '../../../shared/chat/chat'
import { revisionHandoff } from '../../../shared/tasks/handoffPrompts'
import type { Task } from '../../../shared/tasks/tasks'
import { isFinished } from '../../../shared/tasks/taskStates'
import type { Office } from '../office'
import { cardText } from '../tasks/cardBriefs'

type Change = Omit<CardRevision, 'at'>

/** How long a model's service keeps a session, so that going on with it costs little. */
const WARM_MS = HOUR

export const revisionsMethods = {
  /** What is known of a finished card's work: its agent's report and the reviewer's notes. */
  verifiedOf(
    this: Office,
    { taskId, review }: BoardCard,
  ): { readonly report: string; readonly review: string } {
    return {
      report: this.taskById(taskId)?.result ?? '',
      review: review && review.verdict !== 'running' ? review.notes : '',
    }
  },

  /** Has a model say which of the two an edit is. Without an answer it counts as new work. */
  async checkEdit(this: Office, card: BoardCard, before: CardTexts, after: CardTexts): Promise<EditJudgment> {
    const { report, review } = this.verifiedOf(card)
    const answer = await this.onSide(this.editAsk)(
      editJudgePrompt(card.title, before, after, report, review),
    ).catch(() => '')
    return judgeEdit(parseEditJudgment(answer), before, after, `${report}\n${review}`)
  },

  /** Puts a card's text right, with a note on it that says what changed and why. Nothing runs again. */
  syncRecord(this: Office, card: BoardCard, { before, after, why, by }: Change, title: string): void {
    this.saveCard({ id: card.id, ...after }, by)
    this.saveWorkNote(card, { title, body: `${why}\n\n${revisionDiff(before, after)}` }, by)
  },

  /** Saves the person's edit of a card, and checks whether one of a finished card asks for new work. */
  editFinished(this: Office, patch: CardPatch): void {
    const before = this.board.get(patch.id)
    const card = this.saveCard(patch)
    if (before) this.replanWaits(before, card)
    if (!before || !isFinished(before, this.state.tasks)) return
    const changed = changedText(before, { description: card.description, doneWhen: card.doneWhen ?? '' })
    const key = changed.find(each => EDITED_BY[each].some(field => field in patch))
    if (key) void judgeOwnEdit(this, card, { [key]: before[key] ?? '' })
  },

  /**
   * Asks the person whether the new work in a change is to be done, in the place of any earlier such question. What
   * that one asked about and is on the card already stays part of the change.
   */
  offerRevision(this: Office, { id }: BoardCard, change: Change): void {
    const card = this.board.get(id)
    if (!card) return
    const { title } = card
    const before = { ...change.before, ...undecided(card) }
    const after = { ...textsOf(card, before), ...change.after }
    this.resolveRevisionMessages(id, 'dismissed')
    this.saveCard({ id, revision: { ...change, before, after, at: Date.now() } })
    this.addMessage(this.leadId, { kind: 'card', cardId: id, revision: true })
    const text = `Changed after it finished: ${title}`
    this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text })
  },

  /** The person has the new work done now, sends the card back to To do with it, or lets it be. */
  decideRevision(this: Office, cardId: string, how: FieldsOf<'card_revision'>['how']): void {
    const found = this.board.get(cardId)
    if (!found?.revision) return
    if (how === 'dismiss') {
      this.saveCard({ id: cardId, revision: undefined })
      return this.resolveRevisionMessages(cardId, 'dismissed')
    }
    const tell = (text: string): void =>
      void this.addMessage(this.leadId, { kind: 'note', tone: 'info', text })
    const task = this.taskById(found.taskId)
    if (!task || !isFinished(found, this.state.tasks)) {
      return tell(`“${found.title}” isn't finished any more, so there is nothing to revise yet.`)
    }
    if (found.merging || this.landing.has(cardId)) {
      return tell(`“${found.title}” is being merged. Try again once that is done.`)
    }

    const { before, after, by, saved } = found.revision
    const card = saved ? found : this.saveCard({ id: cardId, ...after }, by)
    const change = revisionDiff(before, saved ? textsOf(card, before) : after)
    const files = task.changedFiles ?? this.changedBy(task.id) ?? []
    const handoff = revisionHandoff({ title: card.title, change, files, ...this.verifiedOf(card) })
    this.emit({ type: 'attention_resolved', key: `card:${cardId}` })
    if (how === 'revise') {
      if (this.reviseCard(card, change, task, handoff)) this.resolveRevisionMessages(cardId, 'revised')
      return
    }
    this.endReview(cardId)
    this.saveCard({
      ...this.mergedPrPatch(card),
      id: cardId,
      revision: undefined,
      review: undefined,
      taskId: undefined,
      description: appendSection(card.description, 'Change to make', change),
      earlierRun: handoff,
    })
    this.moveCard(cardId, 'todo')
    this.resolveRevisionMessages(cardId, 'queued')
    tell(`“${card.title}” is back in To do with the change.`)
    this.pumpSprints()
  },

  /** Has only the change done: in the card's own session while that is warm, else in a new one. Gives whether it started. */
  reviseCard(this: Office, card: BoardCard, change: string, task: Task, handoff: string): boolean {
    const { id, title } = card
    const agentId = [task.agentId, card.assignee].find(each => each !== undefined && this.agents.has(each))
    if (!agentId) {
      const text = `“${title}” has no agent to revise it. Assign one on the card.`
      this.addMessage(this.leadId, { kind: 'note', tone: 'error', text })
      return false
    }
    this.endReview(id)
    this.saveCard({
      ...this.mergedPrPatch(card),
      id,
      revision: undefined,
      doneNote: undefined,
      landError: undefined,
    })
    const now = Date.now()

    if (agentId === task.agentId && now - (task.finishedAt ?? 0) < WARM_MS) {
      const brief = appendSection(task.brief, 'Revision', change)
      this.updateTask(task, { brief, status: 'queued', finishedAt: undefined, endedDone: undefined })
      const text = `Revising “${title}”: its card changed after it finished.`
      this.addMessage(agentId, { kind: 'note', tone: 'info', text })
      const prompt = `[Revision of “${title}”, which you'd finished]\n\nThe card changed after you finished. Do only this difference; the rest is done and reviewed.\n\n${change}\n\nThen say what you changed.`
      void this.prepareAndEnqueue(task, { prompt })
      return true
    }
    const fresh: Task = {
      id: newId(),
      agentId,
      fromId: this.leadId,
      title,
      brief: cardText(card),
      forAgent: handoff,
      status: 'proposed',
      createdAt: now,
      updatedAt: now,
    }
    this.state.tasks.put(fresh)
    this.emit({ type: 'task', task: fresh })
    this.saveCard({ id, assignee: agentId, taskId: fresh.id })
    this.decideTask({ taskId: fresh.id, approve: true, now: true, reason: 'send-back' })
    return true
  },

  resolveRevisionMessages(this: Office, cardId: string, resolved: CardMessage['resolved']): void {
    for (const message of this.chatOf(this.leadId).list) {
      if (message.kind !== 'card' || message.cardId !== cardId || !message.revision || message.resolved)
        continue
      this.changeMessage(this.leadId, { ...message, resolved })
    }
  },
}

/** The fields of a patch that change each text. A new title alone is never new work. */
const EDITED_BY: Readonly<Record<keyof CardTexts, readonly (keyof CardPatch)[]>> = {
  title: [],
  description: ['description', 'problem', 'solution'],
  doneWhen: ['doneWhen'],
}

/** What a card said before the person's own edits that still wait for a decision. */
const undecided = ({ revision }: BoardCard): CardTexts => (revision?.saved ? revision.before : {})

/** What a card says now, of those texts that the others give. */
const textsOf = (card: BoardCard, like: CardTexts): CardTexts =>
  Object.fromEntries(TEXT_KEYS.filter(key => key in like).map(key => [key, card[key] ?? '']))

/** Judges the person's edit together with their earlier ones that aren't settled yet. Only the latest check counts. */
const judgeOwnEdit = async (office: Office, card: BoardCard, was: CardTexts): Promise<void> => {
  const { id, taskId } = card
  const before = { ...was, ...office.editsInCheck.get(id), ...undecided(card) }
  const after = textsOf(card, before)
  office.editsInCheck.set(id, before)
  const judged = changedText(before, after).length ? await office.checkEdit(card, before, after) : undefined
  if (office.editsInCheck.get(id) !== before) return
  office.editsInCheck.delete(id)
  const now = office.board.get(id)
  if (office.disposed || !now || now.taskId !== taskId || !isFinished(now, office.state.tasks)) return
  if (judged?.verdict === 'work')
    office.offerRevision(now, { before, after, why: judged.why, by: 'me', saved: true })
  else if (now.revision?.saved) office.decideRevision(id, 'dismiss')
}
