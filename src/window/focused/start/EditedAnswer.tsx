import type { StartItem } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import { isByManager } from '../../../shared/focused/startRows'
import { EditBox } from '../jobs/EditBox'

/** Whether the owner can change what a hire was told. */
export const canEdit = (item: StartItem): boolean => isByManager(item) || item.kind === 'question'

type EditedAnswerProps = {
  readonly item: StartItem
  readonly agentId: string
  readonly act: (action: OfficeAction) => void
  readonly onClose: () => void
}

/** Where the owner changes what a hire was told when it got started. */
export const EditedAnswer = ({
  item: { id, text, answer = '' },
  agentId,
  act,
  onClose,
}: EditedAnswerProps) => (
  <EditBox
    label={`Your answer: ${text}`}
    text={answer}
    onSave={said => act({ type: 'start_edit', agentId, itemId: id, answer: said })}
    onClose={onClose}
  />
)
