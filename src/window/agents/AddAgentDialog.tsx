/*
 * Shows a dialog that adds an agent to a project, either from typed fields or through the library
 * picker. One hook holds the typed text, the busy states and the actions, and the dialog, its
 * buttons and its fields all work on that one form. A draft replaces the instructions but keeps
 * the earlier text for an undo. Adding closes the dialog only once the call has succeeded.
 */
import { useId, useState } from 'react'
import { DATA_FOLDER } from '../../shared/app/brand'
import { comboText } from '../../shared/app/keyActions'
import type { Project } from '../../shared/app/projects'
import { useTyped } from '../app/places/useTyped'
import { api } from '../app/state/api'
import { LibraryPicker } from '../server/library/LibraryPicker'
import { useTeam } from '../server/useTeam'
import { Button } from '../ui/buttons/Button'
import { DialogPanel, Modal } from '../ui/overlays/Dialog'
import { errorText } from '../ui/format'
import { isModEnter } from '../ui/fields/modEnter'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import { TextArea, TextField } from '../ui/fields/TextField'
import './agentDialogs.css'

type AddAgentDialogProps = { readonly project: Project; readonly onClose: () => void }

/** Adds a specialist by hand, or one from the team's library. */
export const AddAgentDialog = ({ project, onClose }: AddAgentDialogProps) => {
  const [team] = useTeam()
  const [source, setSource] = useState<'new' | 'library'>('new')
  // Called here and not in the fields, which leave the screen while the library is shown: what is
  // typed survives a switch there and back.
  const form = useNewAgent(project.id, onClose)
  const title = `Add a specialist to ${project.name}`
  // The team that the project is shared with comes first, then the first team in the list. Signed
  // out, or without any team, there is no id and so no library.
  const teamId = team?.signedIn ? (project.share?.teamId ?? team.teams[0]?.id) : undefined
  const library = teamId && <LibraryPicker projectId={project.id} teamId={teamId} onAdded={onClose} />
  // Without a library the form shows whatever `source` says, so losing the sign-in while the
  // library is open leads back to the fields.
  const isNew = !library || source === 'new'
  return (
    <Modal
      label={title}
      width={560}
      onClose={form.close}
      onKeyDownCapture={press => {
        // Handled in the capture phase, before the focused field gets the key. The press is used
        // up even when `write` then does nothing because the name or role is blank.
        if (!isNew || !isModEnter(press)) return
        press.preventDefault()
        void form.write()
      }}
    >
      <DialogPanel
        title={title}
        onClose={form.close}
        onSubmit={isNew ? () => void form.add() : undefined}
        foot={
          isNew && (
            <>
              <Button kind="quiet" onClick={onClose}>
                Cancel
              </Button>
              <Button kind="primary" type="submit" disabled={!form.mayAdd}>
                Add specialist
              </Button>
            </>
          )
        }
      >
        <div className="agent-form">
          {library && (
            <SegmentedControl label="Source" value={source} options={SOURCES} onChange={setSource} />
          )}
          {isNew ? <NewAgentFields {...form} /> : library}
        </div>
      </DialogPanel>
    </Modal>
  )
}

/**
 * `as const` keeps the values as the literals that `setSource` accepts, not plain strings.
 */
const SOURCES = [
  { value: 'new', label: 'New' },
  { value: 'library', label: 'From library' },
] as const

const NewAgentFields = (form: ReturnType<typeof useNewAgent>) => {
  const { name, role, instructions, writing, isNamed, error, undo } = form
  // The label sits in a row with the buttons, apart from the text area, so an id has to tie the
  // two together.
  const box = useId()
  const keys = comboText('Mod+Enter')
  return (
    <>
      <TextField
        label="Name"
        placeholder="e.g. Researcher"
        data-autofocus
        value={name}
        onChange={form.setName}
      />
      <TextField
        label="Role"
        placeholder="One line the lead uses to pick who gets a task"
        value={role}
        onChange={form.setRole}
      />
      <div className="field">
        <div className="agent-form-tools">
          <label className="field-label" htmlFor={box}>
            Instructions
          </label>
          {undo && !writing && (
            <Button kind="quiet" size="small" onClick={undo}>
              Undo
            </Button>
          )}
          <Button
            size="small"
            icon="spark"
            busy={writing}
            disabled={!isNamed}
            tip={
              isNamed
                ? `Draft the instructions from the name, the role and anything typed below (${keys})`
                : 'Give a name and a role first'
            }
            onClick={() => void form.write()}
          >
            {writing ? 'Writing…' : 'Write with AI'}
          </Button>
        </div>
        <TextArea
          id={box}
          rows={10}
          readOnly={writing}
          placeholder={`Who this agent is, what it owns, how it should work and what good output looks like. Or give a name and role, jot a few notes here, and Write with AI (${keys}).`}
          value={instructions}
          onChange={form.type}
        />
        {error && (
          <p className="field-note field-problem" role="alert">
            {error}
          </p>
        )}
        <p className="field-note">
          Saved as a Markdown file in {DATA_FOLDER}/agents. You can edit it there any time, then choose Reload
          team.
        </p>
      </div>
    </>
  )
}

/** What is typed so far, and what can be done with it. Whatever fails leaves all of it as it was. */
const useNewAgent = (projectId: string, onClose: () => void) => {
  const [name, setName] = useState('')
  const [role, setRole] = useState('')
  // Both texts share one state so that they change together: a draft sets both, and typing sets
  // only the instructions, which drops the undo.
  const [{ instructions, beforeDraft }, setText] = useState<{
    readonly instructions: string
    readonly beforeDraft?: string
  }>({ instructions: '' })
  const [writing, setWriting] = useState(false)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState<string>()
  // Drafting needs a name and a role, adding a name and instructions. With "Researcher", no role
  // and a few notes, the agent can be added but not drafted. Blanks alone count as empty.
  const isNamed = Boolean(name.trim() && role.trim())
  const mayAdd = Boolean(name.trim() && instructions.trim()) && !saving

  // Clears the last error, then turns a failure into text for the form. Because the failure is
  // caught here, the busy state ends either way.
  const attempt = async (setBusy: (busy: boolean) => void, work: () => Promise<void>): Promise<void> => {
    setBusy(true)
    setError(undefined)
    await work().catch((failure: unknown) => setError(errorText(failure)))
    setBusy(false)
  }
  const write = async (): Promise<void> => {
    // The keyboard shortcut doesn't pass through the button, so its disabled state alone wouldn't
    // stop a second draft.
    if (!isNamed || writing) return
    await attempt(setWriting, async () => {
      const draft = await api.draftAgent(projectId, { name, role, rough: instructions })
      // `instructions` is still the text from when the draft was asked for. The box is read-only
      // meanwhile, so nothing typed there is lost.
      setText({ instructions: draft, beforeDraft: instructions })
    })
  }
  const add = async (): Promise<void> => {
    // The form's submit calls this directly, so the condition is checked here as well as on the
    // button.
    if (mayAdd)
      await attempt(setSaving, () => api.addAgent(projectId, { name, role, instructions }).then(onClose))
  }
  // Tells `useTyped` whether any field holds more than blanks. Cancel and a successful add call
  // `onClose` itself.
  const close = useTyped((name + role + instructions).trim() !== '', onClose)
  const type = (text: string): void => setText({ instructions: text })
  // Compared with undefined because the text before a draft may be empty, and going back to an
  // empty box is a valid undo. Going through `type` forgets the earlier text, so the button then
  // disappears.
  const undo = beforeDraft === undefined ? undefined : () => type(beforeDraft)
  return {
    name,
    role,
    instructions,
    writing,
    error,
    isNamed,
    mayAdd,
    setName,
    setRole,
    type,
    undo,
    write,
    add,
    close,
  }
}
