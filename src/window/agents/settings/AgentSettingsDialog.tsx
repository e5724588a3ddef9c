/*
 * Finds one agent in the project's list of agent files and edits a draft copy of it in a dialog.
 * The dialog mounts once the agent is found, and closes itself when the list fails or arrives
 * without that agent. The fields report partial edits that are merged into the draft, and
 * comparing the draft with the saved copy gives the patch to write. The area note keeps its own
 * draft, which counts as unsaved here too and is stored before the agent's file. An accepted AI
 * rewrite skips the dialog's save: it is written at once and becomes the new saved text.
 */
import { useEffect, useState } from 'react'
import { isAcp } from '../../../shared/accounts/plans'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { AgentFile, AgentPatch } from '../../../shared/channels/agents'
import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { useAnswer } from '../../app/state/useAnswer'
import { useShows } from '../../app/view'
import { DraftDialog } from '../../settings/form/DraftDialog'
import { ModelSelect } from '../../settings/form/ModelSelect'
import { UntrustedFolder } from '../../settings/form/UntrustedFolder'
import { useDialogDraft } from '../../settings/form/useDialogDraft'
import { useEscape } from '../../ui/overlays/escape'
import { Select } from '../../ui/fields/Select'
import { TextArea, TextField } from '../../ui/fields/TextField'
import { AreaNoteField } from './AreaNoteField'
import { ChangeAgentWithAI } from './ChangeAgentWithAI'
import { IconPicker } from './IconPicker'
import { RuntimePicker } from './RuntimePicker'
import { updateAgent } from './updateAgent'
import { useAreaNote } from './useAreaNote'
import './agentSettings.css'

type AgentSettingsDialogProps = {
  readonly projectId: string
  readonly agentId: string
  /** The commands and modes that the project's folder brings count. */
  readonly trusted: boolean
  /**
   * Also called without a click, when the agent's file turns out not to be there.
   */
  readonly onClose: () => void
}

/** What the dialog changes in an agent's file. */
export type AgentEdit = (patch: Partial<AgentFile>) => void

/** An agent's own file: who it is, what it runs on and what it is told. Nothing shows while there is none. */
export const AgentSettingsDialog = (props: AgentSettingsDialogProps) => {
  const { projectId, agentId, onClose } = props
  const { value: files, error } = useAnswer(api.listAgentFiles, projectId)
  // Undefined both while the list is loading and when the agent is not in it; isGone tells the two
  // apart.
  const file = files?.find(({ id }) => id === agentId)
  const isGone = error !== undefined || (files !== undefined && !file)
  const close = useStable(onClose)
  // Closing changes state outside this component, so it waits for an effect instead of happening
  // during render.
  useEffect(() => {
    if (isGone) close()
  }, [isGone, close])
  // Until there is a file no DraftDialog is mounted, so Escape is tied straight to onClose for
  // that time.
  useEscape(onClose, !file)
  return file && <LoadedDialog {...props} file={file} />
}

/**
 * Takes the file as it was at mounting. A later list passed in as `file` does not replace either
 * state below, so typed text is not overwritten by a reload.
 */
const LoadedDialog = ({
  projectId,
  agentId,
  trusted,
  onClose,
  file: first,
}: AgentSettingsDialogProps & { readonly file: AgentFile }) => {
  // What the draft is compared with, and what updateAgent takes as the text the person started
  // from.
  const [saved, setSaved] = useState(first)
  const [file, setFile] = useState(first)
  // Builds on the latest draft, not the one of this render, since the accept handler below calls
  // it after an await and other fields may have changed by then.
  const edit: AgentEdit = patch => setFile(now => ({ ...now, ...patch }))
  const areaNote = useAreaNote(projectId, agentId)
  // Hooks have to run on every render in the same order, so all three are asked here and not
  // inside the conditions that use them.
  const [changesModels, changesModes, editsInstructions] = [
    useShows('changeModels'),
    useShows('permissionModes'),
    useShows('editInstructions'),
  ]

  const patch = changesOf(saved, file)
  // Typing a value back to what was saved empties the patch, so the dialog no longer counts the
  // agent as edited.
  const isEdited = Object.keys(patch).length > 0
  const save = async (): Promise<void> => {
    // If this throws, the agent's file is not written. If the write after it fails instead, the
    // note is already stored, and a second save passes over it because nothing is typed there any
    // more.
    await areaNote.save()
    if (isEdited) await updateAgent(projectId, saved, patch)
  }
  const draft = useDialogDraft({ isUnsaved: isEdited || areaNote.isEdited, save, onClose })
  const { name, runtime, instructions } = file
  const onClaude = !isAcp(file)

  return (
    <DraftDialog title={`${name} settings`} draft={draft} incomplete={!name.trim()}>
      <div className="agent-settings">
        {changesModels && !trusted && <UntrustedFolder />}
        <IconPicker file={file} onEdit={edit} />
        <div className="agent-settings-fields">
          <TextField label="Name" value={name} onChange={text => edit({ name: text })} />
          <TextField
            label="Role"
            placeholder="One line on what they own"
            value={file.role}
            onChange={role => edit({ role })}
          />
          {changesModels && (
            <>
              <RuntimePicker file={file} saved={saved} trusted={trusted} onEdit={edit} />
              {onClaude ? (
                <ModelSelect
                  label="Model"
                  none="Project default"
                  value={file.model}
                  onChange={model => edit({ model: model || undefined })}
                />
              ) : (
                <TextField
                  label="Model"
                  className="agent-settings-code"
                  spellCheck={false}
                  placeholder={
                    runtime === 'opencode'
                      ? 'ollama/qwen3-coder, or blank for its default'
                      : "Blank for the agent's default"
                  }
                  value={file.model ?? ''}
                  onChange={model => edit({ model: model || undefined })}
                />
              )}
            </>
          )}
          {changesModes && (
            <Select
              label="Permission mode"
              options={[{ value: '', label: 'Project default' }, ...MODE_LABELS]}
              value={file.permissionMode ?? ''}
              onChange={mode => edit({ permissionMode: mode || undefined })}
            />
          )}
        </div>
        {editsInstructions && (
          <>
            <TextArea
              label="Instructions"
              className="agent-settings-code"
              rows={14}
              value={instructions}
              onChange={text => edit({ instructions: text })}
            />
            <ChangeAgentWithAI
              {...{ projectId, agentId, instructions }}
              onAccept={async accepted => {
                // Sends the instructions alone, so a new name or model in the draft stays unsaved
                // until the dialog's own save.
                const changed = await updateAgent(projectId, saved, { instructions: accepted })
                // The written text can hold lines that others added meanwhile, so the field takes
                // that text and not the accepted one.
                const text = changed.instructions ?? accepted
                edit({ instructions: text })
                // Moves the starting point for the instructions only. Without it the text just
                // written would still count as an unsaved change.
                setSaved(now => ({ ...now, instructions: text }))
              }}
            />
            <p className="field-note">
              Saved to <code>{shownPath(file.path)}</code>. If {name} is mid-conversation, it gets the new
              instructions at the start of its next turn.
            </p>
            {!file.orchestrator && !file.lead && <AreaNoteField name={name} areaNote={areaNote} />}
          </>
        )}
      </div>
    </DraftDialog>
  )
}

/**
 * The fields that can reach a patch. An edit to a field that is not listed here changes the draft
 * but is neither noticed as unsaved nor written.
 */
const FIELDS = [
  'name',
  'role',
  'icon',
  'color',
  'instructions',
  'model',
  'runtime',
  'command',
  'permissionMode',
] as const

/** Only what the person changed: an agent, its manager or a pull may have changed the rest meanwhile. */
const changesOf = (saved: AgentFile, edited: AgentFile): AgentPatch => {
  // A command that stayed in the file would still decide what the agent runs on.
  const movesToClaude = !isAcp(edited) && isAcp(saved)
  // Say the saved file has runtime 'opencode' and command 'my-agent', and the edited one no longer
  // counts as ACP: the patch then holds '' for runtime and '' for command, though the person never
  // touched the command.
  const file = movesToClaude ? { ...edited, command: undefined } : edited
  // A field that was emptied goes in as '' instead of undefined, so clearing the model of an agent
  // that had 'a' gives { model: '' }.
  return Object.fromEntries(
    FIELDS.filter(field => saved[field] !== file[field]).map(field => [field, file[field] ?? '']),
  )
}

/** The file's place in the project; the whole path when it lies elsewhere. */
const shownPath = (path: string): string => path.slice(Math.max(0, path.lastIndexOf(`/${DATA_FOLDER}/`) + 1))
