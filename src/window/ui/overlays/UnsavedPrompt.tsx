/*
 * Asks what to do with unsaved edits and hands the answer to the caller's callbacks; it keeps no
 * state, so the caller decides when it goes away.
 */
import type { KeyboardEvent } from 'react'
import { Button } from '../buttons/Button'
import { Modal } from './Dialog'
import './Question.css'

type UnsavedPromptProps = {
  /**
   * While true, Discard and Save are disabled, but Keep editing and Esc still call `onKeep`.
   */
  readonly saving: boolean
  readonly onSave: () => void
  readonly onDiscard: () => void
  readonly onKeep: () => void
}

/** The question before a form with unsaved edits closes. Esc and a press beside it keep the form open. */
export const UnsavedPrompt = ({ saving, onSave, onDiscard, onKeep }: UnsavedPromptProps) => {
  const keepOnEscape = (press: KeyboardEvent): void => {
    if (press.key !== 'Escape') return
    // Marks the press as used, since `onEscapeKey` skips one whose default is prevented; otherwise
    // the same Esc could also close an overlay.
    press.preventDefault()
    press.stopPropagation()
    onKeep()
  }
  return (
    <Modal
      role="alertdialog"
      label="You have unsaved changes"
      width={380}
      className="question-dialog"
      onClose={onKeep}
      onKeyDown={keepOnEscape}
    >
      <h2>You have unsaved changes</h2>
      <p>Save them before closing, or discard them.</p>
      <div className="question-dialog-answers">
        <Button kind="danger" disabled={saving} onClick={onDiscard}>
          Discard
        </Button>
        <Button data-autofocus onClick={onKeep}>
          Keep editing
        </Button>
        <Button kind="primary" disabled={saving} onClick={onSave}>
          {saving ? 'Saving…' : 'Save'}
        </Button>
      </div>
    </Modal>
  )
}
