import type { ReactNode } from 'react'
import { useRef } from 'react'
import { flushSync } from 'react-dom'
import { Button } from '../../ui/buttons/Button'
import { Modal } from '../../ui/overlays/Dialog'
import { classes } from '../../ui/classes'
import { UnsavedPrompt } from '../../ui/overlays/UnsavedPrompt'
import './DraftDialog.css'
import type { Draft } from './useDialogDraft'

type DraftDialogProps = {
  readonly title: string
  readonly draft: Draft
  readonly className?: string
  /** At the near end of the foot. */
  readonly aside?: ReactNode
  /** What is typed so far can't be saved. */
  readonly incomplete?: boolean
  readonly children: ReactNode
}

/**
 * A dialog whose edits wait for its Save. Enter in a field saves too. A field that says what is wrong with its value
 * has to be put right first.
 */
export const DraftDialog = ({
  title,
  draft,
  className,
  aside,
  incomplete = false,
  children,
}: DraftDialogProps) => {
  const form = useRef<HTMLFormElement>(null)
  const save = (): void => {
    const wrong = form.current?.querySelector<HTMLElement>('[aria-invalid=true]')
    if (!incomplete && !wrong) return draft.save()
    flushSync(draft.keepEditing)
    wrong?.focus()
  }
  return (
    <Modal
      label={title}
      width={720}
      className={classes('draft-dialog', className)}
      onClose={() => draft.leave()}
    >
      <form
        ref={form}
        className="dialog-form"
        // The browser would refuse what the fields themselves put right.
        noValidate
        onSubmit={event => {
          event.preventDefault()
          save()
        }}
      >
        <header className="dialog-head">
          <h2>{title}</h2>
          <Button icon="close" label="Close" tip="Close (Esc)" onClick={() => draft.leave()} />
        </header>
        <div className="dialog-body">{children}</div>
        {draft.problem && (
          <p className="field-problem draft-problem" role="alert">
            {draft.problem}
          </p>
        )}
        <footer className="dialog-foot">
          {aside}
          <output className="draft-unsaved">{draft.isUnsaved && 'Unsaved changes'}</output>
          <Button kind="quiet" onClick={() => draft.leave()}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" busy={draft.saving} disabled={incomplete}>
            {draft.saving ? 'Saving…' : 'Save'}
          </Button>
        </footer>
      </form>
      {draft.asks && (
        <UnsavedPrompt
          saving={draft.saving}
          onSave={save}
          onDiscard={draft.discard}
          onKeep={draft.keepEditing}
        />
      )}
    </Modal>
  )
}
