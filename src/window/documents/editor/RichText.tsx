import { useEffect, useState } from 'react'
import { atFirstUse } from '../../app/atFirstUse'
import type { Parsed } from '../../markdown/parse'
import { parseApart, parseMarkdown } from '../../markdown/parse'
import type { LiveRoom } from './liveRoom'
import { LocalRichText } from './LocalRichText'
import { MarkdownText } from './MarkdownText'

export type RichTextProps = {
  /** Markdown. */
  readonly value: string
  /** Hears of what the person changes, never of a text that was only opened. */
  readonly onChange: (markdown: string) => void
  readonly placeholder?: string | undefined
  /** The short toolbar. */
  readonly simple?: boolean
  readonly readOnly?: boolean
  readonly room?: RoomOfNote | undefined
}

export type RoomOfNote = LiveRoom & {
  readonly noteId: string
  /** Whether a value from outside belongs into the room's text. */
  readonly takesValues: boolean
}

const SharedRichText = atFirstUse(async () => (await import('./SharedRichText')).SharedRichText)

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
  return room ? <SharedRichText {...text} room={room} /> : <LocalRichText {...text} />
}
