import type { ReactNode } from 'react'
import { useEffect, useState } from 'react'
import { PRODUCT_NAME } from '../../shared/app/brand'
import type { SelfUpdateState } from '../../shared/channels/updates'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { Toast, Toasts } from '../ui/overlays/Toast'
import { api } from './state/api'
import { whenLeft } from './places/leaveGuard'
import './UpdatePrompt.css'

/** Offers to restart into newer code: that of the app's own folder, or else a release that was downloaded. */
export const UpdatePrompt = () => {
  const selfUpdate = useSelfUpdate()
  const [version, setVersion] = useState<string>()
  const [later, setLater] = useState(false)
  useEffect(() => {
    // Without an answer there is nothing to offer yet.
    void api.updateStatus().then(
      update => update && setVersion(update.version),
      () => undefined,
    )
    return api.onUpdateReady(update => setVersion(update.version))
  }, [])

  const install = async (): Promise<void> => {
    await api.installUpdate()
    // The app is still there when it can't be installed any more, as after a change to the app's files.
    setVersion((await api.updateStatus())?.version)
  }

  if (selfUpdate.status !== 'none') return <SelfUpdateCard state={selfUpdate} />
  if (version === undefined || later) return null
  return (
    <Card
      text={`${PRODUCT_NAME} ${version} is ready.`}
      tip={`${PRODUCT_NAME} ${version} is ready to install.`}
    >
      <Button kind="primary" size="small" onClick={() => whenLeft(() => void install())}>
        Restart to update
      </Button>
      <Button
        kind="quiet"
        size="small"
        tip="It installs the next time you quit"
        onClick={() => setLater(true)}
      >
        Later
      </Button>
    </Card>
  )
}

/** How the app stands to the code that it was built from. */
const useSelfUpdate = (): SelfUpdateState => {
  const [state, setState] = useState<SelfUpdateState>({ status: 'none' })
  useEffect(() => {
    void api.selfUpdateState().then(setState, () => undefined)
    return api.onSelfUpdate(setState)
  }, [])
  return state
}

/** It changes only with the engine's next word, not by its buttons. */
const SelfUpdateCard = ({ state }: { readonly state: SelfUpdateState }) => {
  // Edits that wait for a Save would be gone after the restart.
  const restart = (when: 'now' | 'idle') => (): void => whenLeft(() => void api.selfUpdateRun(when))
  const dismiss = (): void => void api.selfUpdateDismiss()
  switch (state.status) {
    case 'available':
      return (
        <Card
          text={state.dev ? 'Main-process code changed since this build.' : 'Code changed since this build.'}
        >
          <Button
            kind="primary"
            size="small"
            tip="Build now and restart when it's done; agents mid-turn pick up again after the restart"
            onClick={restart('now')}
          >
            Rebuild & restart
          </Button>
          <Button
            size="small"
            tip="No new turns start; once every running turn has finished, build and restart"
            onClick={restart('idle')}
          >
            When agents finish
          </Button>
          <Button kind="quiet" size="small" tip="Hide until the code changes again" onClick={dismiss}>
            Later
          </Button>
        </Card>
      )
    case 'waiting':
      return (
        <Card
          text={state.forDialog ? 'Restarting when you close the dialog…' : 'Restarting when agents finish…'}
        >
          <Button kind="quiet" size="small" onClick={() => void api.selfUpdateCancel()}>
            Cancel
          </Button>
        </Card>
      )
    case 'building':
      return <Card text="Building the new version…" />
    case 'restarting':
      return <Card text="Restarting…" />
    case 'failed':
      return (
        <Card text="The build failed. The app keeps running as it was." output={state.error}>
          <Button size="small" onClick={restart('now')}>
            Try again
          </Button>
          <Button kind="quiet" size="small" onClick={dismiss}>
            Dismiss
          </Button>
        </Card>
      )
    default:
      return null
  }
}

type CardProps = {
  readonly text: string
  /** Its text, unless given. */
  readonly tip?: string
  /** What a failed build printed. */
  readonly output?: string
  readonly children?: ReactNode
}

const Card = ({ text, tip = text, output, children }: CardProps) => {
  useEffect(() => () => void document.documentElement.style.removeProperty(ROOM), [])
  return (
    <Toasts className="update-corner">
      <Toast
        ref={takeRoom}
        icon="reload"
        className={classes('update-card', output !== undefined && 'update-card-failed')}
      >
        <span className="update-card-text" data-tip={tip}>
          {text}
        </span>
        {children}
        {output !== undefined && (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it
          <pre tabIndex={0}>{output}</pre>
        )}
      </Toast>
    </Toasts>
  )
}

/** What the sidebar leaves free above its foot: its own rows are buttons, too. */
const ROOM = '--update-room'

/** Over a dialog the card stands elsewhere, and where it opens under the pointer nothing else should move. */
const takeRoom = (card: HTMLElement | null): (() => void) | undefined => {
  if (!card || card.closest('dialog')) return undefined
  const observer = new ResizeObserver(() => {
    if (card.matches(':hover, :focus-within')) return
    document.documentElement.style.setProperty(ROOM, `${card.offsetHeight + 16}px`)
  })
  observer.observe(card)
  return () => observer.disconnect()
}
