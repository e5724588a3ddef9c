/*
 * Opens a dialog, a menu and a toast from state, so that they can be tried over each other.
 * `TryIt` holds whether the dialog and the toast are there. The same `ActionsMenu` stands on the
 * page and in the dialog's foot, and only on the page is it given a way to open the dialog.
 */
import { useState } from 'react'
import { Button } from '../ui/buttons/Button'
import { Dialog } from '../ui/overlays/Dialog'
import { MenuItem, MenuLine } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import { Select } from '../ui/fields/Select'
import { TextField } from '../ui/fields/TextField'
import { Toast, Toasts } from '../ui/overlays/Toast'
import { UnsavedPrompt } from '../ui/overlays/UnsavedPrompt'

/** The floating things for real: open them by pointer and keyboard, one over the other. */
export const TryIt = () => {
  // The dialog is mounted only while this is true, so its name, kind and prompt start afresh at
  // each opening.
  const [dialog, setDialog] = useState(false)
  // Nothing here runs on a timer: the toast stays until its "OK" or the button on the page takes
  // it away.
  const [toast, setToast] = useState(false)
  return (
    <div className="sheet-row">
      <Button onClick={() => setDialog(true)}>Open a dialog</Button>
      <ActionsMenu onDialog={() => setDialog(true)} />
      <Button onClick={() => setToast(!toast)}>{toast ? 'Take the toast away' : 'Show a toast'}</Button>
      {dialog && <NameDialog onClose={() => setDialog(false)} />}
      <Toasts>
        {toast && (
          <Toast icon="done">
            Over a dialog it can still be answered
            <Button kind="quiet" size="small" onClick={() => setToast(false)}>
              OK
            </Button>
          </Toast>
        )}
      </Toasts>
    </div>
  )
}

const ActionsMenu = ({ onDialog }: { readonly onDialog?: () => void }) => {
  // Picks which of two lists the menu shows. "Move to…" has `stay`, as the columns take the place
  // of the actions in the same menu. `onOpenChange` sets this back, so that the next opening
  // begins with the actions.
  const [asks, setAsks] = useState(false)
  // Lives outside the menu's content, so the check is still on the chosen column when the list is
  // shown again. Each `ActionsMenu` has its own.
  const [column, setColumn] = useState('To do')
  return (
    <MenuButton
      onOpenChange={() => setAsks(false)}
      menu={
        asks ? (
          ['To do', 'Doing', 'Done'].map(name => (
            <MenuItem key={name} checked={name === column} onClick={() => setColumn(name)}>
              {name}
            </MenuItem>
          ))
        ) : (
          <>
            {onDialog && <MenuItem onClick={onDialog}>Open a dialog</MenuItem>}
            <MenuItem stay onClick={() => setAsks(true)}>
              Move to…
            </MenuItem>
            <MenuItem onClick={() => {}}>Copy link</MenuItem>
            <MenuLine />
            <MenuItem danger onClick={() => {}}>
              Delete
            </MenuItem>
          </>
        )
      }
    >
      Actions
    </MenuButton>
  )
}

const KINDS = [
  { value: 'app', label: 'An app' },
  { value: 'site', label: 'A web site' },
] as const

const NameDialog = ({ onClose }: { readonly onClose: () => void }) => {
  // Tested just for being empty, so a single space already counts as a name: it enables "Save" and
  // makes closing ask.
  const [name, setName] = useState('')
  // Doesn't count as unsaved work. With "A web site" picked and no name, "Cancel" closes at once.
  const [kind, setKind] = useState<(typeof KINDS)[number]['value']>('app')
  // Only keeping on sets this back to false. Saving and discarding both call `onClose`, which
  // takes the whole dialog away and the prompt with it.
  const [leaving, setLeaving] = useState(false)
  // "Cancel" and the dialog's own closing both come through here, so neither skips the question.
  // Submitting goes straight to `onClose`, as a saved name needs no prompt.
  const leave = (): void => (name ? setLeaving(true) : onClose())
  return (
    <Dialog
      title="Name the project"
      text="With a name typed in, closing asks first."
      onClose={leave}
      onSubmit={onClose}
      foot={
        <>
          <ActionsMenu />
          <Button kind="quiet" onClick={leave}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" disabled={!name}>
            Save
          </Button>
        </>
      }
    >
      <div className="sheet-stack">
        <TextField label="Name" value={name} onChange={setName} data-autofocus />
        <Select label="Kind" value={kind} options={KINDS} onChange={setKind} />
      </div>
      {leaving && (
        <UnsavedPrompt saving={false} onSave={onClose} onDiscard={onClose} onKeep={() => setLeaving(false)} />
      )}
    </Dialog>
  )
}
