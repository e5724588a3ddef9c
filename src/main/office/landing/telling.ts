/** How the person hears of a card's review and landing: in the lead's chat, and by a notice when it needs them. */
import type { BoardCard } from '../../../shared/board/board'
import type { Office } from '../office'

export const tellLead = (office: Office, tone: 'info' | 'error', text: string): void =>
  office.tellTechnical(text, tone)

/** A note that stays open, with the card's ways out, until the card has moved on. */
export const tellNeed = (office: Office, { taskId }: BoardCard, text: string): void =>
  void office.addMessage(office.leadId, {
    kind: 'note',
    tone: 'error',
    text,
    // An owner finds it among what needs them.
    technical: true,
    needs: taskId ? { taskId } : undefined,
  })

export const callPerson = (office: Office, { id }: BoardCard, text: string, agentId = office.leadId): void =>
  office.emit({ type: 'attention', agentId, reason: 'needs_you', text, key: `card:${id}` })

export const endCall = (office: Office, { id }: BoardCard): void =>
  office.emit({ type: 'attention_resolved', key: `card:${id}` })
