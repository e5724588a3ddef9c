/*
 * Shows the AI services a team can run on and lets the person continue once one of them is ready.
 * Readiness comes from two sources: the rows of useServices, and the connection status passed in,
 * which connectedBy turns into a line of text. Continue saves the step 'name' along with a
 * settings change that sets the view mode to 'simple' and marks the view and projects questions as
 * asked, so Onboarding has nothing left to ask. Other ways to connect open in place or in a
 * dialog, depending on the view.
 */
import { useState } from 'react'
import { connectionLabel, type ConnectionStatus, isSubscription } from '../../shared/accounts/connection'
import { isReady } from '../../shared/accounts/services'
import { dotted } from '../../shared/basics/words'
import { useView } from '../app/view'
import { ApiKeyGate } from '../settings/connection/ApiKeyGate'
import { ConnectAI, NoPlanYet } from '../settings/connection/ConnectAI'
import { ConnectionDialog } from '../settings/connection/ConnectionDialog'
import { useServices } from '../settings/connection/useServices'
import { Button } from '../ui/buttons/Button'
import { Icon } from '../ui/signs/Icon'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { Actions, BackButton, Head } from './parts'
import { useOnward } from './useOnward'
import type { Run } from './useRun'

type ConnectProps = {
  readonly run: Run
  /** Nothing until it is known. */
  readonly connection: ConnectionStatus | undefined
}

/** Has the person connect what their team runs on. */
export const Connect = ({ run, connection }: ConnectProps) => {
  const { busy, problem, go } = useOnward()
  const services = useServices()
  const [otherWays, setOtherWays] = useState(false)
  const focused = useView() === 'simple'
  // In the simple view the other ways open as a dialog; in any other view the key form unfolds on
  // this page and the button for it goes away.
  const asksHere = otherWays && !focused
  // Rows that haven't loaded give undefined, which the comparison turns into false.
  const verified = services.rows?.some(isReady) === true
  // Undefined while the status is unknown. The words are shown if the connection is billed, or if
  // no service row is ready; a subscription beside a ready row is left out.
  const standing = connection && connectedBy(connection)
  // Either source is enough. With no rows and no status yet, both fail and Continue stays
  // disabled.
  const ready = verified || standing !== undefined
  // Something may have been connected in the dialog, so the services are checked again when it
  // closes, whichever way that happens.
  const closeOtherWays = (): void => {
    setOtherWays(false)
    services.check()
  }
  return (
    <>
      <Head title="Connect your AI" line="Your team runs on the plan you already pay for." />
      <div className="first-services">
        <ConnectAI
          services={services}
          onPage
          footer={
            <>
              {!ready && <NoPlanYet />}
              {!asksHere && (
                <Button kind="quiet" size="small" onClick={() => setOtherWays(true)}>
                  Other ways to connect
                </Button>
              )}
            </>
          }
        />
        {asksHere && <ApiKeyGate inline />}
        {standing && (standing.isBilled || !verified) && (
          <p className="first-connected">
            <Icon name="check" size={16} />
            {standing.words}
          </p>
        )}
      </div>
      {otherWays && focused && <ConnectionDialog onPlans={closeOtherWays} onClose={closeOtherWays} />}
      <Actions problem={problem}>
        <Button
          ref={ready ? takeLostFocus : undefined}
          kind="primary"
          size="large"
          disabled={!ready}
          busy={busy}
          onClick={() =>
            go(() =>
              run.save({ step: 'name' }, ({ view }) => ({
                view: { ...view, mode: 'simple' },
                viewAsked: true,
                projectsAreAsked: true,
              })),
            )
          }
        >
          Continue
        </Button>
        {!run.saved.another && <BackButton onClick={() => go(() => run.save({ step: 'welcome' }))} />}
      </Actions>
    </>
  )
}

/**
 * What agents run on already, beside Claude's plan: a key or a cloud account, which is billed whatever plan is
 * connected too, or another service's plan.
 */
const connectedBy = (
  status: ConnectionStatus,
): { readonly words: string; readonly isBilled: boolean } | undefined => {
  const { method, connected, detail, subscription } = status
  // Tested before the method, so another service's plan is reported as not billed whatever the
  // method says.
  if (isSubscription(subscription))
    return { words: `${connectionLabel(status)} is connected`, isBilled: false }
  // The 'claude' method gets no line here; for it the page relies on the service rows.
  if (method === 'claude' || !connected) return undefined
  return { words: dotted(`${connectionLabel(status)} is connected`, detail), isBilled: true }
}
