/*
 * Shows one question as heading, hint and list, and takes one answer to it. Typed text, the
 * shortcut and Skip all pass through send, which locks the screen, hands the text on and drops the
 * draft. Nothing here unlocks it again, so the next question needs a new mount, such as another
 * kind of talk in between brings.
 */
import { type ReactNode, useState } from 'react'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { isModEnter } from '../../ui/fields/modEnter'
import { TextArea } from '../../ui/fields/TextField'
import { Actions, Head } from '../parts'
import { useKeptText } from '../useKeptText'
import { splitQuestion } from './splitQuestion'
import type { Talk } from './talk'

type QuestionStepProps = {
  readonly question: Extract<Talk, { kind: 'question' }>
  /** The answer goes to the manager as a message of the owner's. */
  readonly onAnswer: (text: string) => void
  readonly chatButton: ReactNode
}

/**
 * Sent like a typed answer, so the manager reads it as the owner's words.
 */
const SKIPPED = 'Skip that one. Go with your best guess.'

/** From which question on the owner may rather have a conversation. */
const OFFERS_CHAT = 3

/** One question of the manager's. It is answered once; then the talk goes on to another screen. */
export const QuestionStep = ({ question, onAnswer, chatButton }: QuestionStepProps) => {
  // The key holds question.at, which keeps the draft of one question apart from that of another.
  const [answer, setAnswer, clear] = useKeptText(`answer:${question.at}`)
  const [isSent, setSent] = useState(false)
  const { title, hint, list } = splitQuestion(visibleText(question.text))
  const send = (text: string): void => {
    // The shortcut gets here even while the buttons are disabled, so blank text and a second press
    // are stopped here too.
    if (isSent || !text.trim()) return
    setSent(true)
    onAnswer(text.trim())
    // An answer that was handed on is no longer a draft.
    clear()
  }
  return (
    <>
      <div aria-live="polite">
        <Head title={title} line={hint} />
        {list && (
          <div className="read first-list">
            <Markdown text={list} />
          </div>
        )}
      </div>
      <div className="first-fields">
        <TextArea
          ref={takeLostFocus}
          aria-label="Your answer"
          placeholder="A sentence or two is plenty."
          value={answer}
          onChange={setAnswer}
          onKeyDown={press => isModEnter(press) && send(answer)}
        />
      </div>
      <Actions>
        <Button kind="primary" size="large" disabled={isSent || !answer.trim()} onClick={() => send(answer)}>
          Continue
        </Button>
        <Button kind="quiet" size="large" disabled={isSent} onClick={() => send(SKIPPED)}>
          Skip
        </Button>
        {question.n >= OFFERS_CHAT && chatButton}
      </Actions>
    </>
  )
}
