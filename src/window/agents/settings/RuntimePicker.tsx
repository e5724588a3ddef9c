/*
 * Lets a person choose what runs an agent and, for anything but 'claude', which command starts it.
 * The installed programs are asked for again when the runtime changes or a new command is left,
 * not on every key. The answer fills the list and the hint beside it, while the choices themselves
 * go to the dialog's draft.
 */
import { useEffect, useState } from 'react'
import { runtimeLabel } from '../../../shared/accounts/runtimeLabel'
import { dotted } from '../../../shared/basics/words'
import type { AgentFile } from '../../../shared/channels/agents'
import type { RuntimeOption } from '../../../shared/channels/editor'
import { api } from '../../app/state/api'
import { listed } from '../../settings/form/listed'
import { Select } from '../../ui/fields/Select'
import { TextField } from '../../ui/fields/TextField'
import type { AgentEdit } from './AgentSettingsDialog'

type RuntimePickerProps = {
  readonly file: AgentFile
  /** As the file is on disk. */
  readonly saved: AgentFile
  readonly trusted: boolean
  readonly onEdit: AgentEdit
}

/** Which program runs the agent. */
export const RuntimePicker = ({ file, saved, trusted, onEdit }: RuntimePickerProps) => {
  // A file without a runtime runs on 'claude'. Choosing that writes undefined back, so the default
  // does not show up as a change.
  const { runtime = 'claude', command } = file
  // The command as it stood when its field was last left; `command` itself follows every key.
  const [typed, setTyped] = useState(command)
  // To tell its version the program is started: never half a name, nor what a folder brings that nobody trusts.
  const asked = trusted || typed !== saved.command ? typed : undefined
  // In an untrusted folder a saved command 'x' is left out of the question. Once the person
  // changes it to 'y' and leaves the field, 'y' is asked about.
  const options = useRuntimes(runtime, asked)
  const chosen = options?.find(({ id }) => id === runtime)
  // Another runtime also clears the model, whose name was chosen for the previous one. The command
  // stays in the draft.
  return (
    <>
      <Select
        label="Runs on"
        hint={options && hintOf(chosen)}
        options={
          options
            ? listed(
                options.map(({ id, name, installed }) => ({
                  value: id,
                  label: installed ? name : `${name} (not installed)`,
                })),
                runtime,
                runtimeLabel(runtime, command),
              )
            : []
        }
        value={runtime}
        onChange={id => onEdit({ runtime: id === 'claude' ? undefined : id, model: undefined })}
      />
      {runtime !== 'claude' && (
        <TextField
          label="Command (optional)"
          hint="Any agent that speaks ACP works here."
          className="agent-settings-code"
          spellCheck={false}
          placeholder="Leave blank to use the usual one"
          value={command ?? ''}
          onChange={text => onEdit({ command: text || undefined })}
          onBlur={() => setTyped(command)}
        />
      )}
    </>
  )
}

const hintOf = (chosen: RuntimeOption | undefined): string => {
  // The runtime in the file is not among those found, so there is no version or install line to
  // show.
  if (!chosen) return 'A custom runtime: runs the command below over ACP.'
  const { installed, note, version, install } = chosen
  return installed ? dotted(note, version) : `Install: ${install}`
}

/** What an agent can run on here, asked anew for another program or command. Nothing when that can't be told. */
const useRuntimes = (runtime: string, command: string | undefined): readonly RuntimeOption[] | undefined => {
  const [options, setOptions] = useState<readonly RuntimeOption[]>()
  useEffect(() => {
    // Answers can arrive out of order. One for an earlier runtime or command is dropped, so it
    // can't replace a newer one.
    let isLatest = true
    // A failed request leaves the former options standing, or undefined if there were none yet.
    api.agentRuntimes(command ? { runtime, command } : undefined).then(
      found => isLatest && setOptions(found),
      () => undefined,
    )
    return () => {
      isLatest = false
    }
  }, [runtime, command])
  return options
}
