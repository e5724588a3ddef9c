/*
 * Chooses between running a project's agents on this computer and on another one over SSH. Picking
 * this computer is stored right away. Picking SSH only opens the fields, and the choice is stored
 * once a test of host and folder has succeeded. All three deeds share one attempt, whose running
 * text and note appear below, and while it runs the choices and the test button are disabled.
 */
import { useEffect, useState } from 'react'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Choice } from '../../ui/fields/Choice'
import { Select } from '../../ui/fields/Select'
import { Spinner } from '../../ui/signs/Spinner'
import { TextField } from '../../ui/fields/TextField'
import { listed } from '../form/listed'
import { useAttempt } from '../useAttempt'
import type { SectionProps } from './section'

/** On which computer the project's agents run. It acts at once. */
export const RunnerSettings = ({ project: { id, runner } }: Pick<SectionProps, 'project'>) => {
  // What the choice shows, which can differ from what is stored: with SSH picked but not yet
  // tested, the agents still run where they did.
  const [isRemote, setIsRemote] = useState(runner !== undefined)
  // Stays empty when no hosts are found or the lookup fails, and then a text field takes the place
  // of the list.
  const [hosts, setHosts] = useState<readonly string[]>([])
  const [host, setHost] = useState(runner?.host ?? '')
  const [folder, setFolder] = useState(runner?.folder ?? '')
  const { running, note, attempt, clearNote } = useAttempt()
  useEffect(() => {
    api.sshHosts().then(
      found => {
        setHosts(found)
        // Fills in the first host only when there is none yet. A stored host, or one typed while
        // the lookup ran, is kept; with no host at all, the field stays blank.
        setHost(chosen => chosen || (found[0] ?? ''))
      },
      () => undefined, // the host can be typed
    )
  }, [])

  const runHere = (): void =>
    void attempt('Checking…', async () => {
      // Null stands for no other machine, so the agents run here.
      await api.setRunner(id, null)
      return `Agents run on this ${SYSTEM.computer}.`
    })
  const testAndUse = (): void =>
    void attempt('Checking…', async () => {
      // Trimmed once and used for both calls, so what is stored is exactly what was tested.
      const there = { host: host.trim(), folder: folder.trim() }
      // A failure here ends the attempt before setRunner, and the runner stored earlier stays in
      // force.
      const version = await api.testRunner(there)
      await api.setRunner(id, there)
      return `Connected. ${there.host} has the claude CLI ${version}.`
    })
  return (
    <>
      <Choice
        name="runner"
        label="Where agents run"
        min={200}
        value={isRemote ? 'ssh' : 'local'}
        // What is being tried out would come after another choice, and count.
        options={PLACES.map(place => ({ ...place, disabled: running !== undefined }))}
        onChange={place => {
          setIsRemote(place === 'ssh')
          // Going to SSH stores nothing, so only the note of the last attempt is cleared: it would
          // speak of the other choice.
          if (place === 'local') runHere()
          else clearNote()
        }}
      />
      {isRemote && (
        <>
          <div className="settings-columns">
            {hosts.length ? (
              <Select
                label="Host"
                value={host}
                options={listed(
                  hosts.map(each => ({ value: each, label: each })),
                  host,
                )}
                onChange={setHost}
              />
            ) : (
              <TextField label="Host" placeholder="you@host" value={host} onChange={setHost} />
            )}
            <TextField
              label="Project folder on that machine"
              className="settings-code"
              placeholder="/home/you/projects/app"
              value={folder}
              onChange={setFolder}
            />
          </div>
          <div>
            <Button disabled={running !== undefined || !host.trim() || !folder.trim()} onClick={testAndUse}>
              Test and use
            </Button>
          </div>
          <p className="field-note">
            Agents run there; the board, notes, browser and approvals stay here. Clone the repo on the remote
            machine yourself. The Changes pane still shows this {SYSTEM.computer}'s copy, and cards that have
            a branch here are finished here.
          </p>
        </>
      )}
      {running && (
        <output>
          <Spinner /> {running}
        </output>
      )}
      {note && (
        <p className={note.failed ? 'field-problem' : undefined} role={note.failed ? 'alert' : 'status'}>
          {note.text}
        </p>
      )}
    </>
  )
}

/**
 * Declared below the component that uses it, which works because it is first read when the
 * component renders, after the module has loaded.
 */
const PLACES = [
  { value: 'local', label: `This ${SYSTEM.computer}`, hint: 'Agents run here, in the project folder.' },
  {
    value: 'ssh',
    label: 'A machine over SSH',
    hint: 'A VM or server you own, with the claude CLI installed and signed in. Uses ~/.ssh/config.',
  },
] as const
