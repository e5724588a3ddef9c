/*
 * Lets the owner edit a text in a ReplyBox, with a draft of its own until it is saved or
 * cancelled.
 */
import { useState } from 'react'
import { Button } from '../../ui/buttons/Button'
import { ReplyBox } from './ReplyBox'

type EditBoxProps = {
  readonly label: string
  readonly text: string
  readonly maxLength?: number
  readonly onSave: (text: string) => void
  readonly onClose: () => void
}

/** Where the owner rewords what is kept already. It closes once that is saved. */
export const EditBox = ({ text, onSave, onClose, ...box }: EditBoxProps) => {
  // The text only seeds the draft: a new one that arrives while the box is open doesn't overwrite
  // what was typed.
  const [typed, setTyped] = useState(text)
  return (
    <ReplyBox
      {...box}
      deed="Save"
      value={typed}
      onChange={setTyped}
      onSend={words => {
        // Saving goes first, so if onSave throws, the box stays open.
        onSave(words)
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
