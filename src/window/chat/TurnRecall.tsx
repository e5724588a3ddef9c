/*
 * Lets the person step back through their own messages or pick one from a list. The turns are
 * derived from the messages, and recallBar works out from them and the remembered place what the
 * bar shows and where a click leads. Bar and list both end in go, which remembers the place,
 * closes the list and has the parent bring the message into view.
 */
import type { KeyboardEvent } from 'react'
import { useMemo, useRef, useState } from 'react'
import type { ChatMessage } from '../../shared/chat/chat'
import { Button } from '../ui/buttons/Button'
import { Popover } from '../ui/overlays/Popover'
import '../ui/overlays/Menu.css'
import { recallBar, userTurns } from './turnRecall'
import type { RecallTurn } from './turnRecall'
import './TurnRecall.css'

type TurnRecallProps = {
  /** Oldest first. */
  readonly messages: readonly ChatMessage[]
  readonly chatKey: string
  /** Brings a message into view. */
  readonly onGo: (messageId: string) => void
}

/** Finds the person's own messages again: the bar goes back one by one, the list goes to any of them. */
export const TurnRecall = ({ messages, chatKey, onGo }: TurnRecallProps) => {
  const turns = useMemo(() => userTurns(messages), [messages])
  const history = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  // A new message, or another chat, brings the bar back to the latest one.
  const since = `${chatKey} ${turns.at(-1)?.id}`
  // The place is stored with the value of since it was chosen under, so it lapses by comparison
  // and needs no effect to reset it. A place saved under "c1 m5" no longer counts once m6 arrives
  // and since becomes "c1 m6".
  const [at, setAt] = useState<{ readonly since: string; readonly id?: string }>({ since })
  const bar = recallBar(turns, at.since === since ? at.id : undefined)
  // Comes after the hooks, whose order must not depend on whether there is a bar.
  if (!bar) return null

  const { shown, target } = bar
  const go = ({ id }: RecallTurn): void => {
    setAt({ since, id })
    setOpen(false)
    onGo(id)
  }
  return (
    <div className="recall">
      <button
        type="button"
        className="recall-bar clip"
        aria-label={`Your message: ${shown.text}. Go to your message before it.`}
        data-tip={shown.text}
        onClick={() => go(target)}
      >
        {shown.text}
      </button>
      <Button
        ref={history}
        icon="clock"
        label="Your messages"
        size="small"
        aria-haspopup="menu"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <Popover
          anchor={history}
          align="end"
          className="menu recall-list"
          role="menu"
          aria-label="Your messages"
          onClose={() => setOpen(false)}
          onKeyDown={moveFocus}
        >
          {turns.map((turn, place) => (
            <button
              key={turn.id}
              type="button"
              role="menuitem"
              className="menu-item"
              tabIndex={-1}
              aria-current={turn.id === shown.id || undefined}
              data-autofocus={turn.id === shown.id || undefined}
              data-tip={turn.text}
              onClick={() => go(turn)}
            >
              <span className="recall-number num">{place + 1}</span>
              <span className="clip">{turn.text}</span>
            </button>
          ))}
        </Popover>
      )}
    </div>
  )
}

/**
 * Moves the focus with the up and down arrows and lets other keys pass. It reads the entries from
 * the page at each press, so it needs no list of its own.
 */
const moveFocus = (press: KeyboardEvent<HTMLElement>): void => {
  const step = press.key === 'ArrowDown' ? 1 : press.key === 'ArrowUp' ? -1 : 0
  if (!step) return
  press.preventDefault()
  press.stopPropagation()
  const entries = [...press.currentTarget.querySelectorAll<HTMLElement>('.menu-item')]
  const here = entries.findIndex(entry => entry === document.activeElement)
  // With the focus on no entry, either arrow goes to the first. There is no wrapping round: on the
  // last of three, ArrowDown looks up entries[3], finds nothing and leaves the focus where it is.
  const next = here < 0 ? entries[0] : entries[here + step]
  next?.focus()
}
