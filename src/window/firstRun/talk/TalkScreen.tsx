/*
 * Turns the state of the talk into one of four screens: waiting, stuck, a question or the setups
 * to pick from. The connection has a say in the first two, as a missing plan explains a silence or
 * a failure better than the talk can. The screens lead out through write, act or onEnd, and the
 * next talk comes back in as a prop.
 */
import { useEffect, useState } from 'react'
import { type ConnectionStatus, isConnected, readyToRun } from '../../../shared/accounts/connection'
import { assertNever } from '../../../shared/basics/assertNever'
import type { OfficeAction } from '../../../shared/channels/actions'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { ConnectAIDialog } from '../../settings/connection/ConnectAIDialog'
import { ConnectionDialog } from '../../settings/connection/ConnectionDialog'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { useNow } from '../../ui/useNow'
import { Actions, Head } from '../parts'
import { useOnward } from '../useOnward'
import type { Ending } from '../useRun'
import { PickStep } from './PickStep'
import { QuestionStep } from './QuestionStep'
import { leadOf, type Talk } from './talk'

type TalkScreenProps = {
  readonly talk: Talk
  readonly office: OfficeState
  /**
   * While this is undefined nothing is known against the plan, so neither check below blames it.
   */
  readonly connection: ConnectionStatus | undefined
  /**
   * Changes only the wording of the wait before the manager was heard back from.
   */
  readonly another: boolean
  readonly act: (action: OfficeAction) => void
  /** Sends the manager a message. */
  readonly write: (text: string) => void
  readonly onEnd: (ending: Ending) => Promise<void>
}

/** What the owner sees of the talk with their new manager. The whole of it stays in the manager's chat. */
export const TalkScreen = (props: TalkScreenProps) => {
  const { talk, office, connection, act, write, onEnd } = props
  switch (talk.kind) {
    case 'waiting':
      // A wait that can't end is shown as stuck: the manager can't answer on a connection that
      // isn't ready to run.
      return connection && !readyToRun(connection) ? (
        <Stuck why="plan" onEnd={onEnd} />
      ) : (
        <Waiting {...props} {...talk} />
      )
    case 'stuck':
      // A known lack of a connection outranks the reason that the talk gives: "error" without a
      // connection is shown as "plan".
      return <Stuck why={connection && !isConnected(connection) ? 'plan' : talk.why} onEnd={onEnd} />
    case 'question':
      return <QuestionStep question={talk} onAnswer={write} chatButton={<ChatButton onEnd={onEnd} />} />
    case 'pick':
      return (
        <PickStep
          proposal={talk.proposal}
          managerName={leadOf(office)?.name ?? 'Your manager'}
          {...{ act, onEnd }}
        />
      )
    default:
      // A new kind of talk without a case above fails to compile here, since talk would no longer
      // be of type never.
      return assertNever(talk)
  }
}

/** After so long without anything new, the manager's chat is offered, and then the wait counts as long. */
const OFFER_CHAT_MS = 45_000
/**
 * Counted from the same moment as the offer of the chat, not after it. At 60 seconds only the
 * button shows; at 200 seconds the button and the line about the long wait both do.
 */
const TOO_LONG_MS = 180_000

type WaitingProps = Pick<TalkScreenProps, 'another' | 'onEnd'> & Extract<Talk, { kind: 'waiting' }>

const Waiting = ({ since, heardBack, another, onEnd }: WaitingProps) => {
  // The age of the last news in milliseconds. A later since starts both limits over, so the button
  // and the long-wait line go away again.
  const quiet = useNow(1000) - since
  return (
    <div aria-live="polite">
      <Head
        title={heardBack ? 'Your manager is putting a few setups together…' : 'Your manager is reading that…'}
        line={quiet > TOO_LONG_MS ? TOO_LONG : heardBack ? "You'll pick one next." : nextFor(another)}
      />
      <p className="first-working">
        <Status tone="busy">Working</Status>
      </p>
      {quiet > OFFER_CHAT_MS && (
        <Actions>
          <ChatButton onEnd={onEnd} />
        </Actions>
      )}
    </div>
  )
}

const TOO_LONG = 'This is taking longer than usual. You can wait, or carry on in the manager chat.'

const nextFor = (another: boolean): string =>
  another
    ? 'A few short questions about this business, then a suggested team for it.'
    : 'It will ask a few short questions, then suggest how to set things up.'

/**
 * The keys are also the reasons that Stuck accepts, so a reason without a title doesn't compile.
 */
const STUCK_TITLE = {
  error: 'Your manager ran into a problem.',
  needs: 'Your manager needs you in the chat.',
  quiet: 'Your manager has more to say.',
  plan: "Your AI plan isn't connected.",
}

type StuckProps = Pick<TalkScreenProps, 'onEnd'> & { readonly why: keyof typeof STUCK_TITLE }

/**
 * One button is primary in either case: connecting when the plan is missing, the chat otherwise.
 * That one also gets takeLostFocus.
 */
const Stuck = ({ why, onEnd }: StuckProps) => {
  // The answer isn't used here. If it changes the connection, TalkScreen passes "plan" instead,
  // and the next run of this effect asks for nothing, so it can't go round in circles.
  useEffect(() => {
    // A sign-in that was refused meanwhile shows in the connection only once the services are asked anew. Without an
    // answer, the reason stays a problem of some kind.
    if (why === 'error') api.aiServices(true).catch(() => undefined)
  }, [why])
  const isPlan = why === 'plan'
  return (
    <>
      <div aria-live="polite">
        <Head
          title={STUCK_TITLE[why]}
          line={
            isPlan
              ? "Your manager picks up where it left off once it's connected again."
              : `Carry on ${why === 'needs' ? 'there' : 'in the chat'}. Everything you said so far is kept.`
          }
        />
      </div>
      <Actions>
        {isPlan && <ConnectButton />}
        <ChatButton kind={isPlan ? 'quiet' : 'primary'} onEnd={onEnd} />
      </Actions>
    </>
  )
}

const ConnectButton = () => {
  // One value for both dialogs, so that they can lead to each other and are never open together.
  const [dialog, setDialog] = useState<'plans' | 'others'>()
  const close = (): void => setDialog(undefined)
  return (
    <>
      <Button ref={takeLostFocus} kind="primary" size="large" onClick={() => setDialog('plans')}>
        Connect your AI
      </Button>
      {dialog === 'plans' && <ConnectAIDialog onOtherWays={() => setDialog('others')} onClose={close} />}
      {dialog === 'others' && <ConnectionDialog onPlans={() => setDialog('plans')} onClose={close} />}
    </>
  )
}

type ChatButtonProps = Pick<TalkScreenProps, 'onEnd'> & { readonly kind?: 'primary' | 'quiet' }

/** Ends the first run in the manager's chat. */
const ChatButton = ({ kind = 'quiet', onEnd }: ChatButtonProps) => {
  // This button often stands in the Actions of another component, whose problem line isn't its own
  // to fill. Its failure is shown as its tip instead.
  const { busy, problem, go } = useOnward()
  return (
    <Button
      ref={kind === 'primary' ? takeLostFocus : undefined}
      size="large"
      {...{ kind, busy }}
      tip={problem}
      onClick={() => go(() => onEnd('chat'))}
    >
      Continue in the manager chat
    </Button>
  )
}
