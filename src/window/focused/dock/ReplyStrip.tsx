/*
 * Shows the owner's last question with its current outcome, which `outcomeOf` works out from the
 * office state on each render. The strip adds what that state can't tell: whether the waiting time
 * is over, whether a reply has already shown, and what was said along with a decision. These
 * memories feed the next outcome or decide when the strip clears itself. They belong to one
 * question, so the parent has to mount a new strip for each.
 */
import { memo, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { assertNever } from '../../../shared/basics/assertNever'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { ChatMessage } from '../../../shared/chat/chat'
import { managerIn, managerName } from '../../../shared/focused/plainWords'
import type { OfficeState } from '../../app/state/officeState'
import { PlainErrorButton } from '../../chat/transcript/PlainErrorButton'
import { RefusedContext, useRefused } from '../../chat/transcript/refused'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Dot } from '../../ui/signs/Dot'
import type { HomeAsk, Outcome } from './homeAsks'
import { askedIn, homeAsks, outcomeOf, PATIENCE_MS } from './homeAsks'

type ReplyStripProps = {
  readonly projectId: string
  readonly ask: HomeAsk
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onClear: () => void
  readonly onReadOn: () => void
}

/** The owner's last question and what became of it. Each question gets a strip of its own. */
export const ReplyStrip = ({ projectId, ask, office, act, onClear, onReadOn }: ReplyStripProps) => {
  const manager = managerIn(office.agents)
  const refused = useRefused(manager, (manager && office.messages[manager.id]) ?? NO_MESSAGES, act)
  // Stays true after the first reply and goes back into `outcomeOf`, so a manager who takes up
  // other work doesn't turn the strip to "working on it" again.
  const [hadReply, setHadReply] = useState(false)
  const outcome = outcomeOf(ask, office, manager, useFreshness(ask), hadReply)
  const [wasAnswered, setAnswered] = useState(false)
  // State is set during render here, which React allows only if it settles; the flag's own check
  // makes it happen once. Waiting and silence don't count as an answer.
  if (!wasAnswered && outcome.kind !== 'waiting' && outcome.kind !== 'silence') setAnswered(true)
  if (!hadReply && outcome.kind === 'reply') setHadReply(true)
  // Words like "Press Go when it looks right" are over once the owner has decided. A question still waits for its answer.
  const [saidOfDecision, setSaidOfDecision] = useState<string>()
  // Follows the words of a decision without a question and otherwise keeps the last ones. If
  // "Press Go" came with a decision that is now made, the outcome falls back to the reply "Press
  // Go"; the texts match and the strip clears. A reply in other words stays.
  const said = outcome.kind === 'decision' && !outcome.question ? outcome.said : saidOfDecision
  if (said !== saidOfDecision) setSaidOfDecision(said)
  const isOver = outcome.kind === 'reply' && outcome.text === saidOfDecision
  // Calls the latest `onClear` without making it a dependency, so a new callback doesn't run the
  // effect again.
  const clear = useEffectEvent(onClear)
  useEffect(() => {
    if (isOver) clear()
  }, [isOver])
  // An answer that the owner has seen goes with the home. One that is still to come shows on the next visit.
  useEffect(
    () => () => {
      // This cleanup also runs when `wasAnswered` turns true, but with the old value, so nothing
      // is deleted then. The identity check spares a newer question that has taken this one's
      // place in the map.
      if (wasAnswered && homeAsks.get(projectId) === ask) homeAsks.delete(projectId)
    },
    [wasAnswered, projectId, ask],
  )
  return (
    <section className="dock-reply" aria-label="Your question">
      <header>
        <p className="muted clip">{ask.text}</p>
        <Button icon="close" size="small" label="Clear" onClick={onClear} />
      </header>
      <div className="read" aria-live="polite">
        <RefusedContext value={refused}>
          <OutcomeLine {...{ outcome, onReadOn }} name={managerName(office.agents)} />
        </RefusedContext>
      </div>
    </section>
  )
}

/**
 * One shared array, so a chat without messages gives the hook the same object on each render.
 */
const NO_MESSAGES: readonly ChatMessage[] = []

const useFreshness = ({ at }: HomeAsk): boolean => {
  const [isFresh, setFresh] = useState(() => Date.now() - at < PATIENCE_MS)
  useEffect(() => {
    // Waits only for what is left: with a patience of 8000 ms, a strip mounted 3000 ms after the
    // question waits 5000 ms. Mounted later than that, it starts out as not fresh.
    const timer = setTimeout(() => setFresh(false), at + PATIENCE_MS - Date.now())
    return () => clearTimeout(timer)
  }, [at])
  return isFresh
}

type OutcomeLineProps = { readonly outcome: Outcome; readonly name: string; readonly onReadOn: () => void }

const OutcomeLine = ({ outcome, name, onReadOn }: OutcomeLineProps) => {
  switch (outcome.kind) {
    case 'waiting':
      return (
        <>
          <Dot tone="busy" /> {name} is working on it…
        </>
      )
    case 'decision':
      return (
        <>
          <p>Your manager needs a decision, above.</p>
          {outcome.question && <ReplyText text={outcome.question} onReadOn={onReadOn} />}
        </>
      )
    case 'reply':
      return <ReplyText text={outcome.text} onReadOn={onReadOn} />
    // The button needs both the note and a fix; a failure without them shows its text alone.
    case 'failure':
      return (
        <>
          <p className="dock-failure">{visibleText(outcome.text)}</p>
          {outcome.note && outcome.fix && <PlainErrorButton fix={outcome.fix} note={outcome.note} />}
        </>
      )
    case 'silence':
      return 'No reply yet. Open the conversation to see what happened.'
    default:
      // Makes a new kind of outcome a type error until it gets a case here.
      return assertNever(outcome)
  }
}

/** The first lines of an answer, and the way to the rest where there is more. What it asks in the end always shows. */
const ReplyText = memo(({ text, onReadOn }: { readonly text: string; readonly onReadOn: () => void }) => {
  const question = askedIn(text)
  // Measures the full text inside the box that may clip it.
  const whole = useRef<HTMLDivElement>(null)
  const [isCut, setCut] = useState(false)
  useLayoutEffect(() => {
    const element = whole.current
    if (!element) return undefined
    // Runs once observing begins and again as the text grows or wraps differently. A difference of
    // 1 pixel is let pass: 121 in a box of 120 isn't cut, 122 is.
    const observer = new ResizeObserver(() =>
      setCut(element.offsetHeight - (element.parentElement?.clientHeight ?? 0) > 1),
    )
    observer.observe(element)
    return () => observer.disconnect()
  }, [])
  // The question is repeated below a cut text, since its end may be out of sight. It is left out
  // when the whole text is that question.
  return (
    <>
      <div className={classes('dock-text', isCut && 'dock-text-cut')}>
        <div ref={whole}>
          <Markdown text={text} />
        </div>
      </div>
      {isCut && question !== undefined && question !== text && <Markdown text={question} />}
      {isCut && (
        <Button kind="link" onClick={onReadOn}>
          Read the rest
        </Button>
      )}
    </>
  )
})
