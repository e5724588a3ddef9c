import { useState } from 'react'
import type { StartItem } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import { isByManager } from '../../../shared/focused/startRows'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from '../jobs/ReplyBox'

/** Whether the owner can change what a hire was told. */
export const canEdit = (item: StartItem): boolean => isByManager(item) || item.kind === 'question'

type EditedAnswerProps = {
  readonly item: StartItem
  readonly agentId: string
  readonly act: (action: OfficeAction) => void
  readonly onClose: () => void
}

/** Where the owner changes what a hire was told when it got started. */
export const EditedAnswer = ({ item, agentId, act, onClose }: EditedAnswerProps) => {
  const { id: itemId, text, answer = '' } = item
  const [typed, setTyped] = useState(answer)
  return (
    <ReplyBox
      label={`Your answer: ${text}`}
      deed="Save"
      value={typed}
      onChange={setTyped}
      onSend={said => {
        act({ type: 'start_edit', agentId, itemId, answer: said })
        onClose()
      }}
      onClose={onClose}
    >
      <Button kind="quiet-link" onClick={onClose}>
        Cancel
      </Button>
    </ReplyBox>
  )
}
