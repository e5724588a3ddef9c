import { useEffect, useRef, useState } from 'react'
import type { ConnectionConfig, ConnectionStatus } from '../../../shared/accounts/connection'
import { cutText } from '../../../shared/basics/cutText'
import { sameValue } from '../../../shared/basics/sameValue'
import { whenLeft } from '../../app/places/leaveGuard'
import { useTyped } from '../../app/places/useTyped'
import { api } from '../../app/state/api'
import { useView } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Choice } from '../../ui/fields/Choice'
import { Dialog } from '../../ui/overlays/Dialog'
import { errorText } from '../../ui/format'
import { Spinner } from '../../ui/signs/Spinner'
import { ApiKeyPart } from './ApiKeyPart'
import { ClaudeAccountPart } from './ClaudeAccountPart'
import { CloudPart } from './CloudPart'
import { mayConnect } from './mayConnect'
import { methodBlurb, METHODS } from './connectionMethods'
import { SubscriptionRows } from './SubscriptionRows'
import { TurnSettings } from './TurnSettings'
import type { Attempt } from '../useAttempt'
import { useAttempt } from '../useAttempt'
import './Connection.css'

/** What each part of the dialog works with. */
export type ConnectionPartProps = {
  readonly status: ConnectionStatus
  /** Something is being done: nothing else can be started. */
  readonly busy: boolean
  /** Makes a request that changes the connection, and says how it goes. One that was given up gives nothing. */
  readonly change: (
    running: string,
    request: () => Promise<ConnectionStatus | undefined>,
    done: string,
  ) => Promise<boolean>
}

type ConnectionDialogProps = {
  /** Leads to the list of all AI services. */
  readonly onPlans: () => void
  readonly onClose: () => void
}

type Loaded = { readonly config: ConnectionConfig; readonly status: ConnectionStatus }

/** Where the person says how agents reach Claude, signs in, and tries it out. */
export const ConnectionDialog = ({ onPlans, onClose }: ConnectionDialogProps) => {
  const [loaded, setLoaded] = useState<Loaded>()
  const [problem, setProblem] = useState<string>()
  useEffect(() => {
    api.getConnection().then(setLoaded, (error: unknown) => setProblem(errorText(error)))
  }, [])
  if (loaded) return <LoadedDialog {...loaded} {...{ onPlans, onClose }} />
  return (
    <Dialog title="Connect to Claude" width={560} onClose={onClose}>
      {problem ? <Note note={{ text: problem, failed: true }} /> : <p className="muted">Loading…</p>}
    </Dialog>
  )
}

const LoadedDialog = ({ config: read, status: first, onPlans, onClose }: Loaded & ConnectionDialogProps) => {
  const view = useView()
  const parts = useRef<HTMLDivElement>(null)
  const [saved, setSaved] = useState(read)
  const [config, setConfig] = useState(read)
  const [status, setStatus] = useState(first)
  useEffect(() => api.onConnection(setStatus), [])
  const { running, note, attempt, clearNote } = useAttempt()
  const edit = (change: Partial<ConnectionConfig>): void => setConfig(config => ({ ...config, ...change }))
  const busy = running !== undefined
  const method = config.method ?? 'claude'
  const isCloud = method !== 'claude' && method !== 'apiKey'

  const change: ConnectionPartProps['change'] = (running, request, done) =>
    attempt(running, async () => {
      const changed = await request()
      if (changed) setStatus(changed)
      return changed && done
    })
  // What agents run on may have changed since the dialog opened.
  const store = async (next: ConnectionConfig) => {
    const stored = await api.setConnection({ ...next, defaultRuntime: status.subscription })
    setSaved(next)
    return stored
  }
  /** A field that says what is wrong with its value has to be put right first. */
  const isRight = (): boolean => {
    const wrong = parts.current?.querySelector<HTMLElement>('[aria-invalid=true]')
    wrong?.focus()
    return !wrong
  }
  /** The key may be for a gateway that the edited variables name. */
  const saveKey = async (key: string): Promise<ConnectionStatus> => {
    const { extraEnv } = config
    const stored = await api.setApiKey(key, extraEnv)
    setSaved(saved => ({ ...saved, extraEnv }))
    return stored
  }
  const save = async (): Promise<void> => {
    if (isRight() && (await mayConnect(method, status)))
      await change('Saving…', () => store(config), 'Saved.')
  }
  const test = async (): Promise<void> => {
    if (!isRight() || !(await mayConnect(method, status))) return
    const before = { ...saved, method: status.method }
    await attempt('Sending a test request…', async () => {
      await store(config)
      const reply = await api.testConnection().catch(async (error: unknown) => {
        // Every agent would stop, while the one that they had works.
        if (status.connected && method !== status.method) setStatus(await store(before))
        throw error
      })
      setStatus((await api.getConnection()).status)
      return `Connected. Claude replied: “${cutText(reply, SHOWN_REPLY)}”`
    })
  }

  /** Which way is looked at doesn't count. */
  const isUnsaved = !sameValue({ ...saved, method }, { ...config, method })
  const leave = useTyped(isUnsaved, onClose)

  const part = { status, busy, change }
  return (
    <Dialog
      title="Connect to Claude"
      text="Every agent in every project uses this connection."
      width={560}
      onClose={leave}
      foot={
        <>
          <Button kind="quiet" className="connection-test" disabled={busy} onClick={() => void test()}>
            Test connection
          </Button>
          <Button onClick={leave}>Close</Button>
          {(isCloud || (method === status.method && isUnsaved)) && (
            <Button kind="primary" disabled={busy} onClick={() => void save()}>
              Save
            </Button>
          )}
          {!isCloud && method !== status.method && (
            <Button
              kind={method === 'apiKey' && status.apiKeyHint ? 'primary' : 'secondary'}
              disabled={busy}
              onClick={() => void save()}
            >
              Use this
            </Button>
          )}
        </>
      }
    >
      <div ref={parts} className="connection">
        <Choice
          name="connection-method"
          label="How agents reach Claude"
          min={230}
          value={method}
          options={METHODS.filter(({ id }) => id !== 'claude' || !status.keyRequired).map(each => ({
            value: each.id,
            label: each.title,
            hint: methodBlurb(each, view),
          }))}
          onChange={picked => {
            edit({ method: picked })
            clearNote()
          }}
        />
        {method === 'claude' && <ClaudeAccountPart {...part} />}
        {method === 'apiKey' && <ApiKeyPart {...part} onSave={saveKey} />}
        {isCloud && <CloudPart method={method} config={config} onEdit={edit} />}
        {method !== 'claude' && <TurnSettings config={config} onEdit={edit} />}
        <Progress running={running} note={note} />
        <SubscriptionRows
          aside={
            <Button size="small" onClick={() => whenLeft(onPlans)}>
              Connect your AI
            </Button>
          }
        />
      </div>
    </Dialog>
  )
}

/** How much of the reply to a test is shown, in characters. */
const SHOWN_REPLY = 60

/** What is being done, or how the last thing ended. */
export const Progress = ({ running, note }: Pick<Attempt, 'running' | 'note'>) => {
  if (running === undefined) return note && <Note note={note} />
  return (
    <p className="connection-note">
      <Spinner /> {running}
    </p>
  )
}

const Note = ({ note: { text, failed } }: { readonly note: NonNullable<Attempt['note']> }) => (
  <p
    ref={reveal}
    className={failed ? 'connection-note connection-problem' : 'connection-note'}
    role={failed ? 'alert' : undefined}
  >
    {text}
  </p>
)

/** In a low window, the note would stand below what is in view. */
const reveal = (note: HTMLElement | null): void => {
  note?.scrollIntoView({ block: 'nearest' })
}
