import type { RefObject } from 'react'
import { useEffect, useState } from 'react'
import type { Parsed } from '../../markdown/parse'
import { parseApart, parseMarkdown } from '../../markdown/parse'
import { LoadingLine } from '../../ui/signs/Loading'
import { beginningOf } from './beginningOf'
import type { LiveRoom } from './liveRoom'
import { LocalRichText } from './LocalRichText'
import { MarkdownText } from './MarkdownText'
import { sharedText } from './sharedText'
import type { Page } from './page'
import type { Caret } from './replaceText'

export type RichTextProps = {
  /** Markdown. */
  readonly value: string
  /** Hears of what is changed in it; never of a text that was only opened. */
  readonly onChange?: (markdown: string) => void
  /** For a text that is written: what comes into it from outside comes by this page, and not by its value. */
  readonly onPage?: (page: Page | undefined) => void
  readonly onLeave?: () => void
  /** It can't be shown as a formatted text. */
  readonly onTooHard?: () => void
  readonly placeholder?: string | undefined
  /** The short toolbar. */
  readonly simple?: boolean
  readonly readOnly?: boolean
  readonly room?: (LiveRoom & { readonly noteId: string }) | undefined
  /** Where the person writes, for the editor that takes this one's place. */
  readonly caretRef?: RefObject<Caret | undefined>
  /** The note: whoever opens it again reads on where they were. */
  readonly placeKey?: string
}

/** A Markdown text, edited as a formatted one. A text that is too hard to read through is edited as it is. */
export const RichText = ({ room, placeholder = 'Write something…', ...rest }: RichTextProps) => {
  const { value } = rest
  const [first, setFirst] = useState<Parsed | 'too hard' | undefined>(() => parseMarkdown(value))
  const [beginning] = useState(() => (first ? undefined : beginningOf(value)))
  useEffect(() => {
    if (first) return
    let isWanted = true
    void parseApart(value).then(parsed => isWanted && setFirst(parsed ?? 'too hard'))
    return () => {
      isWanted = false
    }
  }, [first, value])
  const { onTooHard } = rest
  useEffect(() => {
    if (first === 'too hard') onTooHard?.()
  }, [first, onTooHard])
  if (first === 'too hard')
    return (
      <>
        <output className="text-told">
          This text can't be shown formatted, so you see it as it's saved.
        </output>
        <MarkdownText {...rest} placeholder={placeholder} />
      </>
    )
  const shown = first ?? beginning
  if (!shown)
    return (
      <div className="text-wait">
        <LoadingLine />
      </div>
    )
  const text = {
    ...rest,
    placeholder,
    first: shown,
    isPart: !first,
    onTooHard: () => setFirst('too hard'),
  }
  // It came with the room.
  const SharedRichText = first && sharedText()?.SharedRichText
  return room && SharedRichText ? <SharedRichText {...text} room={room} /> : <LocalRichText {...text} />
}
