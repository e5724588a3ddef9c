/*
 * Draws the strip and the ask box at the foot of the home. The strip shows the reply to the last
 * question if there is one, and otherwise a greeting. Questions and catch-ups live in maps keyed
 * by project; the dock copies them into state at mount and reads them again when an app event says
 * they changed. Sending from the box, or through the handle given to the parent, dismisses the
 * greeting and passes the text to `askFromHome`. The box keeps its draft in a map of its own,
 * together with any beginning put in front of the owner's words.
 */
import type { KeyboardEvent, Ref } from 'react'
import { memo, useImperativeHandle, useRef, useState } from 'react'
import { withTexts } from '../../../shared/basics/shapes'
import type { OfficeAction } from '../../../shared/channels/actions'
import { managerIn } from '../../../shared/focused/plainWords'
import { Avatar } from '../../agents/Avatar'
import { useAppEvent } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { draftMap } from '../../chat/composer/drafts'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { SendButton } from '../../ui/buttons/SendButton'
import { askFromHome, homeAsks } from './homeAsks'
import { catchUpOf, catchUps } from './Presence'
import { ReplyStrip } from './ReplyStrip'
import '../../chat/composer/Composer.css'
import './AskDock.css'

/** What the teams' tiles do with the dock: ask the manager at once, or put a beginning into the box. */
export type AskDockHandle = { readonly ask: (text: string) => void; readonly draft: (text: string) => void }

type AskDockProps = {
  /**
   * Handed on to the ask box, which fills it with `ask` and `draft`.
   */
  readonly ref: Ref<AskDockHandle>
  readonly projectId: string
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (id: string) => void
}

/** The foot of the home: the manager's greeting or reply, and the box in which the owner says what they need. */
export const AskDock = ({ ref, projectId, office, act, onOpenAgent }: AskDockProps) => {
  // The map is the source and this state a copy that makes React render. The initial read picks up
  // a question that was asked before the dock was mounted.
  const [asked, setAsked] = useState(() => homeAsks.get(projectId))
  const [catchUp, setCatchUp] = useState(() => catchUps.get(projectId))
  useAppEvent('app:home-ask', () => setAsked(homeAsks.get(projectId)))
  useAppEvent('app:catch-up', () => setCatchUp(catchUps.get(projectId)))

  const manager = managerIn(office.agents)
  const welcome = office.welcome?.seen ? undefined : office.welcome
  // An unseen welcome comes before a catch-up. The catch-up line is worked out again from the
  // current office on each render, so it can change or vanish while it is showing.
  const hello = welcome?.text ?? (catchUp && catchUpOf(office, catchUp))
  // Clears both the map and the state: the map so that the line doesn't return at the next mount,
  // the state so that it goes now.
  const dropHello = (): void => {
    if (welcome) act({ type: 'welcome_seen' })
    catchUps.delete(projectId)
    setCatchUp(undefined)
  }
  // `isAnswer` is turned round into `newTopic`, so an answer carries on the topic and anything
  // else begins a new one.
  const ask = useStable((text: string, isAnswer = false) => {
    dropHello()
    askFromHome(projectId, office, act, text, !isAnswer)
  })
  const clear = (): void => {
    homeAsks.delete(projectId)
    setAsked(undefined)
  }
  const openChat = useStable(() => manager && onOpenAgent(manager.id))
  const lastSaid =
    manager && office.messages[manager.id]?.findLast(({ kind }) => kind === 'user' || kind === 'assistant')

  return (
    <div className="dock" data-tour="ask">
      <div className="dock-strip">
        {asked && (
          <ReplyStrip
            key={asked.at}
            {...{ projectId, office, act }}
            ask={asked}
            onClear={clear}
            onReadOn={openChat}
          />
        )}
        {!asked && hello && manager && (
          <section className="dock-hello" aria-label={`From ${manager.name}`}>
            <Avatar agent={manager} size={24} />
            <p>{visibleText(hello)}</p>
            <Button icon="close" size="small" label="Dismiss" onClick={dropHello} />
          </section>
        )}
        {manager && (
          <Button kind="link" className="dock-conversation push" data-tour="lead" onClick={openChat}>
            Open conversation
          </Button>
        )}
      </div>
      <AskBox
        {...{ ref, projectId }}
        disabled={!manager}
        answers={lastSaid?.kind === 'assistant' && lastSaid.text.trim().endsWith('?')}
        onAsk={ask}
      />
    </div>
  )
}

type BegunAsk = {
  /**
   * The whole content of the box, including `about` at its front for as long as the owner leaves
   * that intact.
   */
  readonly text: string
  /** What a team's tile has put before their own words. */
  readonly about: string
}

const isBegunAsk = (stored: unknown): stored is BegunAsk => withTexts('text', 'about')(stored)

/** What the owner has begun to ask in each business: they may look something up elsewhere before they send it. */
const begunAsks = draftMap('ask', { text: '', about: '' }, isBegunAsk)

type AskBoxProps = Pick<AskDockProps, 'ref' | 'projectId'> & {
  readonly disabled: boolean
  /** The manager's last words were a question. */
  readonly answers: boolean
  readonly onAsk: (text: string, isAnswer?: boolean) => void
}

const AskBox = memo(({ ref, projectId, disabled, answers, onAsk }: AskBoxProps) => {
  const box = useRef<HTMLTextAreaElement>(null)
  const { text, about } = begunAsks.useValue(projectId)
  // Typing keeps the current `about`. It may outlast the text it stood in, which is why `own`
  // checks for the prefix before cutting it off.
  const write = (next: string, nextAbout = about): void =>
    begunAsks.change(projectId, () => ({ text: next, about: nextAbout }))
  // With `about` "For Sales: " and text "For Sales: find leads", this is "find leads". Once the
  // owner has edited the beginning, the whole text counts as their own.
  const own = text.startsWith(about) ? text.slice(about.length) : text
  // Has no dependency list, so the handle is renewed with each render and `draft` works with the
  // latest words. `ask` goes past the box and leaves its draft alone.
  useImperativeHandle(ref, () => ({
    ask: onAsk,
    // Swaps one beginning for another and keeps the owner's words: "For Sales: find leads" becomes
    // "For Ads: find leads".
    draft: beginning => {
      write(beginning + own, beginning)
      // A popover that closes with the same click first hands the focus back to its tile.
      requestAnimationFrame(() => box.current?.focus())
    },
  }))
  const send = (): void => {
    if (!text.trim()) return
    // What is about a team answers nothing that the manager asked.
    onAsk(text.trim(), answers && own === text)
    write('')
  }
  const onKeyDown = (press: KeyboardEvent): void => {
    // Shift+Enter still makes a new line, and an Enter that confirms text in an input method must
    // not send.
    if (press.key !== 'Enter' || press.shiftKey || press.nativeEvent.isComposing) return
    press.preventDefault()
    send()
  }
  return (
    <form
      className="composer composer-row dock-box"
      onSubmit={event => {
        // Keeps the browser from submitting the form and loading a page; the text goes the same
        // way as with Enter.
        event.preventDefault()
        send()
      }}
    >
      <textarea
        ref={box}
        rows={1}
        value={text}
        disabled={disabled}
        aria-label={answers ? 'Answer your manager' : 'What do you need done?'}
        placeholder={answers ? 'Answer your manager…' : 'What do you need done?'}
        onChange={event => write(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <SendButton disabled={disabled || !text.trim()} />
    </form>
  )
})
