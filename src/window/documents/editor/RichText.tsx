import type { RefObject } from 'react'
import { useEffect, useState } from 'react'
import type { Parsed } from '../../markdown/parse'
import { parseApart, parseMarkdown } from '../../markdown/parse'
import type { LiveRoom } from './liveRoom'
import { LocalRichText } from './LocalRichText'
import { MarkdownText } from './MarkdownText'
import { sharedText } from './sharedText'
import type { Caret } from './TextEditor'

export type RichTextProps = {
  /** Markdown. */
  readonly value: string
  /** Hears of what the person changes, and what it was before; never of a text that was only opened. */
  readonly onChange: (markdown: string, before: string) => void
  readonly placeholder?: string | undefined
  /** The short toolbar. */
  readonly simple?: boolean
  readonly readOnly?: boolean
  readonly room?: RoomOfNote | undefined
  /** Where the person writes, for the editor that takes this one's place. */
  readonly caretRef?: RefObject<Caret | undefined>
}

export type RoomOfNote = LiveRoom & {
  readonly noteId: string
  /** The text as others had it last, as far as this window knows. */
  readonly commonRef: RefObject<string>
  /** What was saved before the latest value from outside. */
  readonly before: string
  /** An agent or another program on this computer wrote that value. */
  readonly isFromHere: boolean
}

/** A Markdown text, edited as a formatted one. A text that is too hard to read through is edited as it is. */
export const RichText = ({ room, placeholder = 'Write something…', ...rest }: RichTextProps) => {
  const { value } = rest
  const [first, setFirst] = useState<Parsed | 'too hard' | undefined>(() => parseMarkdown(value))
  useEffect(() => {
    if (first) return
    let isWanted = true
    void parseApart(value).then(parsed => isWanted && setFirst(parsed ?? 'too hard'))
    return () => {
      isWanted = false
    }
  }, [first, value])
  if (!first) return null
  if (first === 'too hard') return <MarkdownText {...rest} placeholder={placeholder} />
  const text = { ...rest, placeholder, first, onTooHard: () => setFirst('too hard') }
  // It came with the room.
  const SharedRichText = sharedText()?.SharedRichText
  return room && SharedRichText ? <SharedRichText {...text} room={room} /> : <LocalRichText {...text} />
}
