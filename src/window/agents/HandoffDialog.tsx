/*
 * Asks to whom an agent's work goes, with what note, and whether the handoff is pushed. The fields
 * live in local state and leave only through onSubmit; writing the brief and pushing are up to the
 * caller. The project's repo state decides how the tick box starts and which note stands under it.
 */
import { useContext, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { DATA_FOLDER, PRODUCT_NAME } from '../../shared/app/brand'
import { OfficeContext } from '../app/officeContext'
import { useTyped } from '../app/places/useTyped'
import { useRepoState } from '../code/useRepoState'
import { Button } from '../ui/buttons/Button'
import { Checkbox } from '../ui/fields/Checkbox'
import { Dialog } from '../ui/overlays/Dialog'
import { TextArea, TextField } from '../ui/fields/TextField'
import './agentDialogs.css'

type HandoffDialogProps = {
  readonly agent: AgentInfo
  readonly onClose: () => void
  /**
   * Gets both texts as typed, untrimmed. An empty "to" is allowed and means anyone.
   */
  readonly onSubmit: (handoff: { readonly to: string; readonly note: string; readonly push: boolean }) => void
}

/** Passes an agent's work to a teammate, who goes on with their own copy of that agent. */
export const HandoffDialog = ({ agent: { name }, onClose, onSubmit }: HandoffDialogProps) => {
  const [to, setTo] = useState('')
  const [note, setNote] = useState('')
  // Undefined until the box is touched, which keeps "not chosen yet" apart from a deliberate
  // false.
  const [chosen, setPush] = useState<boolean>()
  const { state: repo } = useRepoState(useContext(OfficeContext).projectId)
  // While the repo state isn't there yet, a remote is assumed. Once it arrives without a
  // remoteUrl, this turns false and the note changes.
  const canPush = !repo || repo.remoteUrl !== undefined
  // An untouched box follows canPush, even when that changes after the dialog has opened. A choice
  // wins from then on: an unticked box stays false, where || would tick it again.
  const push = chosen ?? canPush
  // Spaces alone don't count as typed, nor does a change of the tick box. Cancel doesn't go
  // through this but calls onClose directly.
  const close = useTyped((to + note).trim() !== '', onClose)
  return (
    <Dialog
      title={`Hand off ${name}'s work`}
      text={`A teammate continues with their own copy of ${name}. ${PRODUCT_NAME} writes a brief from this chat (goal, what's done, next steps, files touched) and saves it with the current branch in ${DATA_FOLDER}/handoffs.`}
      onClose={close}
      onSubmit={() => onSubmit({ to, note, push })}
      foot={
        <>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit">
            Hand off
          </Button>
        </>
      }
    >
      <div className="agent-form">
        <TextField
          label="For"
          placeholder="Teammate's name (leave blank for anyone)"
          data-autofocus
          value={to}
          onChange={setTo}
        />
        <TextArea
          label="Note for them (optional)"
          placeholder="Anything the chat doesn't say"
          value={note}
          onChange={setNote}
        />
        <div className="field">
          <Checkbox checked={push} onChange={setPush}>
            Commit and push the handoff
          </Checkbox>
          <p className="field-note agent-form-under-tick">
            {canPush
              ? "They'll see “Pick up” after pulling. Only the handoff file is committed."
              : 'This project has no remote to push to yet. The handoff is saved in its folder.'}
          </p>
        </div>
      </div>
    </Dialog>
  )
}
