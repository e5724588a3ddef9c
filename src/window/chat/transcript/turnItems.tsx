import type { ReactNode } from 'react'
import { useMemo } from 'react'
import type { AssistantMessage, ChatMessage } from '../../../shared/chat/chat'
import { looksLikeWorkingNotes } from '../../../shared/focused/focusedChat'
import { Markdown } from '../../markdown/Markdown'
import { Written } from '../../markdown/Written'
import { Guard } from '../../ui/Guard'
import { lastLines } from './cardPlacement'
import type { Drawing } from './drawing'
import { messageMarks } from './messagePlaces'
import { MsgFoot } from './MsgFoot'
import type { InlineCards } from './placeInline'
import { QuietFold } from './QuietFold'
import { StepList } from './Steps'
import { segments } from './turns'

type TurnItemsProps = {
  readonly items: readonly ChatMessage[]
  readonly drawing: Drawing
  readonly live?: boolean
  /** Shows every step, whatever the settings say. */
  readonly everyStep?: boolean
  readonly cards?: InlineCards
}

/** Whether steps show one by one as they happen. */
export const showsSteps = ({ view, prefs }: Pick<Drawing, 'view' | 'prefs'>): boolean =>
  view === 'developer' && prefs.toolDisplay === 'detailed'

/**
 * Messages of a turn, in order, each under its own key. The last reply is the answer, however it reads; only those before
 * it may fold.
 */
export const turnItems = ({
  items,
  drawing,
  live = false,
  everyStep = false,
  cards,
}: TurnItemsProps): readonly ReactNode[] => {
  const answer = items.findLast(({ kind }) => kind === 'assistant')
  return segments(items).map(segment => {
    if (!('kind' in segment)) {
      const [first] = segment
      if (!first || (!everyStep && !showsSteps(drawing))) return null
      const raw = drawing.prefs.rawSteps === true && drawing.view === 'developer'
      return <StepList key={first.id} tools={segment} live={live} raw={raw} />
    }
    if (segment.kind === 'assistant') {
      const placed = cards?.get(segment.id)
      const folds = drawing.view === 'simple' && segment !== answer && !placed && isWorkingNotes(segment)
      return folds ? (
        <QuietFold key={segment.id} label="Working notes">
          <Markdown text={segment.text} />
        </QuietFold>
      ) : (
        <Reply key={segment.id} message={segment} drawing={drawing} cards={placed} />
      )
    }
    return <Drawn key={segment.id} message={segment} draw={drawing.renderOther} />
  })
}

type DrawnProps = {
  readonly message: ChatMessage
  readonly draw: (message: ChatMessage) => ReactNode
}

/** A message that the chat view draws. One that can't be drawn shows its text. */
export const Drawn = ({ message, draw }: DrawnProps) => (
  <Guard
    resetKey={message}
    instead={'text' in message && <p className="md-source chat-note">{message.text}</p>}
  >
    {draw(message)}
  </Guard>
)

/** A reply that is the agent's own reasoning, and no answer to anybody. */
const isWorkingNotes = ({ thought, text }: AssistantMessage): boolean =>
  thought === true || looksLikeWorkingNotes(text)

type ReplyProps = {
  readonly message: AssistantMessage
  readonly drawing: Drawing
  readonly cards: ReadonlyMap<number, readonly ChatMessage[]> | undefined
}

const Reply = ({ message, drawing, cards }: ReplyProps) => {
  const { id, text, at } = message
  const author = drawing.agent.name
  return (
    <div className="reply read" {...messageMarks(id, author)}>
      <Written value={message}>
        {cards ? <WithCards {...{ text, cards, drawing }} /> : <Markdown text={text} />}
      </Written>
      <MsgFoot at={at} to={{ text, author, messageId: id }} />
    </div>
  )
}

type WithCardsProps = Pick<ReplyProps, 'drawing'> & {
  readonly text: string
  readonly cards: ReadonlyMap<number, readonly ChatMessage[]>
}

/** A reply with cards in it, each under the words that name it. */
const WithCards = ({ text, cards, drawing: { renderOther } }: WithCardsProps) => {
  const insets = useMemo(() => {
    const lines = lastLines(text)
    return [...cards]
      .toSorted(([a], [b]) => a - b)
      .map(([block, messages]) => ({
        line: lines[block] ?? 0,
        content: messages.map(message => (
          <div key={message.id}>
            <Drawn message={message} draw={renderOther} />
          </div>
        )),
      }))
  }, [text, cards, renderOther])
  return <Markdown text={text} insets={insets} />
}
