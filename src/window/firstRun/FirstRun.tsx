/*
 * Runs the whole setup by choosing between two kinds of screen: a form for the current step, or
 * the talk with the manager once the brief is in. The run from useRun is the shared source: it
 * holds the saved answers, the project and the office, and each form moves on by saving a new step
 * to it. The step shown is worked out from those answers, not taken as saved. Alongside, effects
 * report which project and lead are on screen and send the replies that the app gives for the
 * owner.
 */
import { useEffect, useRef, useState } from 'react'
import type { Bridge } from '../../bridge'
import type { ConnectionStatus } from '../../shared/accounts/connection'
import type { FirstRunStep, Settings } from '../../shared/app/settings'
import { viewOf } from '../../shared/app/view'
import { assertNever } from '../../shared/basics/assertNever'
import type { Timestamp } from '../../shared/basics/timestamp'
import { api } from '../app/state/api'
import type { AppState } from '../app/state/officeState'
import { Button } from '../ui/buttons/Button'
import { AnotherBusiness } from './AnotherBusiness'
import { Brief } from './Brief'
import { Connect } from './Connect'
import { Dots } from './Dots'
import { BusinessAbout, BusinessName } from './FirstBusiness'
import { Head } from './parts'
import { leadOf, type OwnReply, shownTalk, type Talk } from './talk/talk'
import { TalkScreen } from './talk/TalkScreen'
import { useOnward } from './useOnward'
import { type Ending, type Run, useRun } from './useRun'
import { Welcome } from './Welcome'
import './firstRun.css'

export type FirstRunProps = {
  readonly settings: Settings
  readonly state: AppState
  readonly act: Bridge['act']
  readonly connection: ConnectionStatus | undefined
  /** The run is over, and this business is to open. */
  readonly onDone: (projectId: string, ending: Ending) => void
  /** The person goes back to their businesses. */
  readonly onLeave: () => void
}

/** Takes a new person, or one with a new business, to a business that its manager has set up with them. */
export const FirstRun = (props: FirstRunProps) => {
  const { settings, act, connection } = props
  const run = useRun(props)
  const { saved, project, office } = run
  const { briefAt, another = false } = saved
  const step = stepOf(run)
  // The talk is followed only at the 'brief' step and in the simple view. Otherwise the form for
  // the step is shown.
  const follows = step === 'brief' && viewOf(settings) === 'simple'
  // Needs an office and the time of the brief as well; without them both talk and reply are
  // undefined. Below, a question is keyed by its time, so each new one mounts a fresh screen and
  // no half-typed answer carries over.
  const { talk, reply } =
    follows && office && briefAt !== undefined ? shownTalk(office, briefAt, saved.about, connection) : NO_TALK
  /** What the owner decided changes the talk before the run is over, so the last screen stays. */
  const [lastTalk, setLastTalk] = useState<Talk>()
  // A talk held back while the run ends wins over the live one.
  const shown = lastTalk ?? talk

  // Plain ids, so the effect runs again only when one of them changes, not whenever the office
  // object is replaced.
  const [projectId, leadId] = [project?.id, leadOf(office)?.id]
  useEffect(() => api.reportOnScreen(projectId ?? null, leadId ?? null), [projectId, leadId])
  // Does nothing until there is both a project and a lead to write to.
  const write = (text: string): void => {
    if (projectId && leadId) act(projectId, { type: 'send', agentId: leadId, text })
  }
  useOwnReplies(reply, write)

  return (
    <main className="first">
      <div className="first-column">
        {another && <LeaveButton onLeave={run.leave} />}
        <Dots step={step} talk={shown} another={another} />
        {shown && office ? (
          <TalkScreen
            key={shown.kind === 'question' ? shown.at : shown.kind}
            talk={shown}
            {...{ office, connection, another, write }}
            act={action => projectId && act(projectId, action)}
            onEnd={async ending => {
              // Set before the run is ended, and released in finally, so after a failed ending the
              // live talk shows again.
              setLastTalk(shown)
              await run.end(ending).finally(() => setLastTalk(undefined))
            }}
          />
        ) : (
          <Screen key={step} {...{ step, run, connection }} />
        )}
      </div>
    </main>
  )
}

const NO_TALK: Partial<ReturnType<typeof shownTalk>> = {}

/** The saved step, unless it lacks something that an earlier one asks for. */
const stepOf = ({ saved, office, isNew }: Run): FirstRunStep => {
  // A run with nothing saved begins at 'welcome'.
  const { step = 'welcome', another, name } = saved
  // A first business can't be briefed before it exists: 'brief' with no office, on a run not
  // marked new, goes back to 'name'.
  if (!another) return step === 'brief' && !office && !isNew ? 'name' : step
  // Another business is described on the same screen as its name, so 'about' leads there, as does
  // 'brief' without a name.
  if (step === 'about' || (step === 'brief' && !name)) return 'name'
  // Someone adding a business skips the welcome.
  return step === 'welcome' ? 'connect' : step
}

/** Says what the app sends in the owner's place, once after each thing that it follows. */
const useOwnReplies = (reply: OwnReply | undefined, write: (text: string) => void): void => {
  // Holds the times of what was already answered. The effect has no dependency list and runs after
  // every render, so the time is noted before writing; otherwise the next render could send the
  // same reply again.
  const answered = useRef(new Set<Timestamp>())
  useEffect(() => {
    if (!reply || answered.current.has(reply.to)) return
    answered.current.add(reply.to)
    write(reply.text)
  })
}

const LeaveButton = ({ onLeave }: { readonly onLeave: () => Promise<void> }) => {
  const { busy, go } = useOnward()
  return (
    <Button kind="quiet" icon="arrow-left" className="first-leave" busy={busy} onClick={() => go(onLeave)}>
      Your businesses
    </Button>
  )
}

type ScreenProps = {
  readonly step: FirstRunStep
  readonly run: Run
  readonly connection: ConnectionStatus | undefined
}

const Screen = ({ step, run, connection }: ScreenProps) => {
  switch (step) {
    case 'welcome':
      return <Welcome run={run} />
    case 'connect':
      return <Connect {...{ run, connection }} />
    case 'name':
      return run.saved.another ? <AnotherBusiness run={run} /> : <BusinessName run={run} />
    case 'about':
      return <BusinessAbout run={run} />
    case 'brief':
      // A new run whose brief has a time shows just this heading until a talk takes its place, so
      // the brief can't be typed twice.
      return run.isNew && run.saved.briefAt ? (
        <Head title="Your manager is reading that…" />
      ) : (
        <Brief run={run} />
      )
    default:
      // Makes a step added to FirstRunStep without a screen here a compile error.
      return assertNever(step)
  }
}
