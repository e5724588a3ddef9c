/*
 * Draws one row with the dev server's state and its Start or Stop, and on demand the log below it.
 * The status is read through useLive and read again whenever a change is announced for this
 * project. Starting and stopping only record a failure here; the row itself changes when a new
 * status arrives.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { api } from '../app/state/api'
import { useLive } from '../app/state/useLive'
import { Button } from '../ui/buttons/Button'
import { Dot } from '../ui/signs/Dot'
import { errorText } from '../ui/format'
import { RowToCome } from './panes/Row'
import './DevServer.css'

type DevServerProps = {
  readonly projectId: string
  /** Shows an address in the browser pane. */
  readonly onPreview: (url: string) => void
}

/** The project's dev server: whether it runs, what it printed, and the way to its site. */
export const DevServer = ({ projectId, onPreview }: DevServerProps) => {
  const { value: status, error: unread, refresh } = useLive(api.devStatus, projectId)
  const [showsLog, setShowsLog] = useState(false)
  const [error, setError] = useState<string>()
  useEffect(
    () =>
      api.onDevChanged(id => {
        // Changes are announced with a project's id, and those of other projects are ignored.
        if (id === projectId) void refresh()
      }),
    [projectId, refresh],
  )
  // Without a status, the placeholder row stands only until a read fails; after that nothing is
  // drawn.
  if (!status) return unread === undefined ? <RowToCome /> : null
  const { running, log } = status
  // What the button does follows the status last read. A success clears an earlier error, and a
  // failure is kept as text for the alert under the row.
  const toggle = (): void =>
    void (running ? api.devStop(projectId) : api.devStart(projectId)).then(
      () => setError(undefined),
      (failure: unknown) => setError(errorText(failure)),
    )
  return (
    <>
      <div className="pane-row">
        <Dot tone={running ? 'ready' : 'free'} />
        <span className="clip" data-tip={status.running ? status.command : undefined}>
          {`Dev server ${running ? 'running' : 'stopped'}`}
        </span>
        {status.running && status.url && (
          <Button kind="link" onClick={() => onPreview(status.url)}>
            Preview
          </Button>
        )}
        <Button kind="link" onClick={toggle}>
          {running ? 'Stop' : 'Start'}
        </Button>
        {log && (
          <Button kind="link" aria-expanded={showsLog} onClick={() => setShowsLog(!showsLog)}>
            {showsLog ? 'Hide log' : 'Log'}
          </Button>
        )}
      </div>
      {error !== undefined && (
        <p className="dev-server-error" role="alert">
          {error}
        </p>
      )}
      {showsLog && log && <Log text={log} />}
    </>
  )
}

/** It keeps its end in view. */
const Log = ({ text }: { readonly text: string }) => {
  const ref = useRef<HTMLPreElement>(null)
  useLayoutEffect(() => {
    // Runs before the browser paints, so longer text never shows at the old position first. The
    // browser limits scrollTop to the furthest possible value, so the full height means the end.
    if (ref.current) ref.current.scrollTop = ref.current.scrollHeight
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- it has grown
  }, [text])
  return (
    <pre ref={ref} className="printed dev-server-log">
      {text}
    </pre>
  )
}
