/*
 * Shows a form whose title and description are filled in by a request that starts when it mounts,
 * then edited and submitted by the person. Writing and opening share one busy label and one error,
 * and the buttons for both are disabled while a label is set. The text last received is kept
 * beside the fields, and comparing the two tells whether closing would lose something typed. A
 * failed step leaves the dialog open with its text and the error.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import { unique } from '../../../shared/basics/lists'
import type { BranchInfo } from '../../../shared/channels/branches'
import type { NewPr } from '../../../shared/channels/github'
import { useTyped } from '../../app/places/useTyped'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Dialog } from '../../ui/overlays/Dialog'
import { errorText } from '../../ui/format'
import { Select } from '../../ui/fields/Select'
import { TextArea, TextField } from '../../ui/fields/TextField'
import { StatusLine } from '../StatusLine'
import './CreatePrDialog.css'

type CreatePrDialogProps = {
  readonly projectId: string
  /** As it stood when the dialog was opened: the text is about that branch. */
  readonly info: BranchInfo
  readonly onClose: () => void
  /** Opens the pull request. It goes on when the dialog is closed. */
  readonly onCreate: (pr: NewPr) => Promise<void>
}

const WRITING = 'Writing the title and description…'

const OPENING = 'Pushing and opening the pull request…'

/** Opens a pull request for the checked-out branch. A model has written its text by the time one would begin to. */
export const CreatePrDialog = ({ projectId, info, onClose, onCreate }: CreatePrDialogProps) => {
  const { current = '', branches } = info
  const [base, setBase] = useState(info.base || 'main')
  const [title, setTitle] = useState('')
  const [body, setBody] = useState('')
  /** What the model wrote. */
  const [offered, setOffered] = useState({ title: '', body: '' })
  const [draft, setDraft] = useState(false)
  // Busy from the first render, because the first request goes out on mount: nothing can be
  // submitted before it settles.
  const [busy, setBusy] = useState<string | undefined>(WRITING)
  const [error, setError] = useState<string>()
  const bases = unique([info.base, ...branches]).filter(name => name && name !== current)

  // Takes a step already under way. A failure becomes the error line, and busy is cleared either
  // way, or the form would stay locked. An earlier error is left alone here; run clears it.
  const finish = (step: Promise<void>): void =>
    void step.catch((failure: unknown) => setError(errorText(failure))).finally(() => setBusy(undefined))
  const run = (label: string, step: () => Promise<void>): void => {
    setBusy(label)
    setError(undefined)
    finish(step())
  }
  // The title and body compared here are those from when the request started. If the title was
  // "Fix" then, the answer replaces it while it still says "Fix" and leaves it once it says "Fix
  // login". So Regenerate does overwrite text that was typed before the click.
  const generate = (): Promise<void> =>
    api.generatePr(projectId, base).then(written => {
      setOffered(written)
      // What the person typed meanwhile is theirs.
      setTitle(now => (now === title ? written.title : now))
      setBody(now => (now === body ? written.body : now))
    })
  // An effect event reads base and the fields without making them dependencies, so picking another
  // base doesn't ask for new text by itself.
  const begin = useEffectEvent(() => finish(generate()))
  useEffect(() => begin(), [])

  const canSubmit = busy === undefined && title.trim() !== ''
  const isTyped = title !== offered.title || body !== offered.body
  // While the pull request is being opened the text has already been handed over, so it no longer
  // counts as typed.
  const close = useTyped(isTyped && busy !== OPENING, onClose)
  const submit = (): void => {
    if (canSubmit) run(OPENING, () => onCreate({ base, head: current, title: title.trim(), body, draft }))
  }
  return (
    <Dialog
      title="Open a pull request"
      width={560}
      onClose={close}
      onSubmit={submit}
      foot={
        <>
          <Button
            kind="quiet"
            icon="spark"
            disabled={busy !== undefined}
            onClick={() => run(WRITING, generate)}
          >
            Regenerate
          </Button>
          <span className="push" />
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" disabled={!canSubmit}>
            {draft ? 'Create draft PR' : 'Create PR'}
          </Button>
        </>
      }
    >
      <div className="create-pr">
        <div className="create-pr-branches">
          <code className="clip">{current}</code>
          into
          <Select
            aria-label="Base branch"
            value={base}
            options={bases.map(name => ({ value: name, label: name }))}
            onChange={setBase}
          />
        </div>
        <TextField
          label="Title"
          placeholder="What this PR does"
          data-autofocus
          value={title}
          onChange={setTitle}
        />
        <TextArea label="Description" placeholder="Markdown" rows={10} value={body} onChange={setBody} />
        <div>
          <Checkbox checked={draft} onChange={setDraft}>
            Create as draft
          </Checkbox>
          <p className="muted small">For work that isn't ready for review yet.</p>
        </div>
        <StatusLine busy={busy} note={error === undefined ? undefined : { text: error, failed: true }} />
      </div>
    </Dialog>
  )
}
