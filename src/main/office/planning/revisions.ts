/** A change to the text of a finished card: it either puts the record right, or is new work for the person to decide. */
import type { BoardCard, CardRevision } from '../../../shared/board/board'
import {
  type CardTexts,
  type EditJudgment,
  editJudgePrompt,
  judgeEdit,
  parseEditJudgment,
  revisionDiff,
} from '../../../shared/board/cardEdits'
import type { CardMessage } from '../../../shared/chat/chat'
import type { Office } from '../office'

type Change = Omit<CardRevision, 'at'>

export const revisionsMethods = {
  /** Has a model say which of the two an edit is. Without an answer it counts as new work. */
  async checkEdit(this: Office, card: BoardCard, before: CardTexts, after: CardTexts): Promise<EditJudgment> {
    const report = this.taskById(card.taskId)?.result ?? ''
    const review = card.review && card.review.verdict !== 'running' ? card.review.notes : ''
    const answer = await this.editAsk(editJudgePrompt(card.title, before, after, report, review)).catch(
      () => '',
    )
    return judgeEdit(parseEditJudgment(answer), before, after, `${report}\n${review}`)
  },

  /** Puts a card's text right, with a note on it that says what changed and why. Nothing runs again. */
  syncRecord(this: Office, card: BoardCard, { before, after, why, by }: Change, title: string): void {
    this.saveCard({ id: card.id, ...after }, by)
    this.saveWorkNote(card, { title, body: `${why}\n\n${revisionDiff(before, after)}` }, by)
  },

  /** Asks the person whether the new work in a change is to be done, in the place of any earlier such question. */
  offerRevision(this: Office, { id, title }: BoardCard, change: Change): void {
    this.resolveRevisionMessages(id, 'dismissed')
    this.saveCard({ id, revision: { ...change, at: Date.now() } })
    this.addMessage(this.leadId, { kind: 'card', cardId: id, revision: true })
    const text = `Changed after it finished: ${title}`
    this.emit({ type: 'attention', agentId: this.leadId, reason: 'needs_you', text })
  },

  resolveRevisionMessages(this: Office, cardId: string, resolved: CardMessage['resolved']): void {
    for (const message of this.chatOf(this.leadId).list) {
      if (message.kind !== 'card' || message.cardId !== cardId || !message.revision || message.resolved)
        continue
      this.changeMessage(this.leadId, { ...message, resolved })
    }
  },
}
