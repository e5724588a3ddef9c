import type { RefObject } from 'react'
import { useLayoutEffect, useRef, useState } from 'react'
import type { PageQuestion } from '../../../shared/channels/embeddedPages'
import { Button } from '../buttons/Button'
import { useEscape } from '../overlays/escape'
import { TextField } from '../fields/TextField'
import './Question.css'

type QuestionProps = PageQuestion & {
  /** The address of the page that asks. */
  readonly from: string | undefined
  /** Has the focus again afterwards. */
  readonly page: RefObject<HTMLElement | null>
  readonly onAnswer: (accept: boolean, text?: string) => void
}

/** What a page's script asks. It names the site, for its words could be taken for the app's own. */
export const Question = ({ kind, message, suggestion, from, page, onAnswer }: QuestionProps) => {
  const form = useRef<HTMLFormElement>(null)
  const [text, setText] = useState(suggestion)
  const isSend = kind === 'send'
  const title = isSend
    ? `Send something to ${message}?`
    : `${(from && new URL(from).host) || 'This page'} says`
  const words = isSend
    ? 'An agent opened this page from your computer, and such a page can read files of your project. Send only if you know the site.'
    : message
  useEscape(() => onAnswer(false))
  useLayoutEffect(() => {
    const question = form.current
    const surface = page.current
    // Not while the person types elsewhere in the app.
    if (surface === document.activeElement) {
      // A space or Enter that was meant for the page must not send anything, so no button has the focus then.
      const first = isSend ? question : question?.querySelector<HTMLElement>('input, [type=submit]')
      first?.focus()
    }
    return () => {
      if (question?.contains(document.activeElement)) surface?.focus()
    }
  }, [page, isSend])
  return (
    <form
      ref={form}
      className="embedded-page-question"
      role="alertdialog"
      aria-label={title}
      tabIndex={-1}
      onSubmit={event => {
        event.preventDefault()
        onAnswer(true, kind === 'prompt' ? text : undefined)
      }}
    >
      <h3>{title}</h3>
      <p className="read">{words}</p>
      {kind === 'prompt' && <TextField aria-label={message} value={text} onChange={setText} />}
      <footer>
        {kind !== 'alert' && (
          <Button kind="quiet" onClick={() => onAnswer(false)}>
            {isSend ? "Don't send" : 'Cancel'}
          </Button>
        )}
        <Button type="submit" kind="primary">
          {isSend ? 'Send' : 'OK'}
        </Button>
      </footer>
    </form>
  )
}
