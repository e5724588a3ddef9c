/** A text box with a menu of what could complete the word at its caret. `CompletionList` draws the menu. */
import type { ComponentProps, KeyboardEvent } from 'react'
import { useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { ListedCompletion } from './CompletionList'
import { optionId } from './CompletionList'

export type CompletedBox = ReturnType<typeof useCompletedBox>

/** Where the person writes in the box's text, and where they are in its menu. */
export const useCompletedBox = (text: string) => {
  const ref = useRef<HTMLTextAreaElement>(null)
  const listId = useId()
  const [caret, setCaret] = useState(0)
  const [isClosed, setClosed] = useState(false)
  const [lit, setLit] = useState({ behind: '', index: 0 })
  const behind = text.slice(0, caret)
  return {
    ref,
    listId,
    caret,
    setCaret,
    /** Until the next edit, or until the box is left and entered again. */
    isClosed,
    setClosed,
    /**
     * The place of the highlighted entry. Another word begins at its first, and there may be fewer by now. After a slash
     * alone it is -1: nobody has chosen a command yet, and Enter would run it.
     */
    indexIn: (entries: readonly ListedCompletion[]): number => {
      if (lit.behind === behind) return Math.min(lit.index, entries.length - 1)
      return behind === '/' ? -1 : 0
    },
    highlight: (index: number): void => setLit({ behind, index }),
    focus: (): void => ref.current?.focus({ preventScroll: true }),
    /** Changes the text, and goes on writing at a place or at its end. */
    write: (change: () => void, at?: number): void => {
      flushSync(change)
      const place = at ?? ref.current?.value.length ?? 0
      setCaret(place)
      ref.current?.focus({ preventScroll: true })
      ref.current?.setSelectionRange(place, place)
    },
  }
}

type CompletedTextAreaProps<Entry extends ListedCompletion> = Pick<
  ComponentProps<'textarea'>,
  'placeholder' | 'onPaste'
> & {
  readonly box: CompletedBox
  readonly label: string
  readonly tip?: string
  readonly text: string
  readonly entries: readonly Entry[]
  readonly onText: (text: string) => void
  readonly onPick: (entry: Entry, key: 'Tab' | 'Enter') => void
  /** Enter, when it picks nothing. Without this it begins a line. */
  readonly onEnter: (() => void) | undefined
}

export const CompletedTextArea = <Entry extends ListedCompletion>({
  box,
  label,
  tip,
  text,
  entries,
  onText,
  onPick,
  onEnter,
  ...rest
}: CompletedTextAreaProps<Entry>) => {
  const { ref, listId, setCaret, setClosed, highlight } = box
  const index = box.indexIn(entries)
  const pressKey = (press: KeyboardEvent): void => {
    if (press.nativeEvent.isComposing) return
    const entry = entries[index]
    const isOpen = entries.length > 0
    const isEnter = press.key === 'Enter' && !press.shiftKey
    if (isOpen && press.key === 'ArrowDown') highlight((index + 1) % entries.length)
    else if (isOpen && press.key === 'ArrowUp') highlight((index > 0 ? index : entries.length) - 1)
    else if (isOpen && press.key === 'Escape') setClosed(true)
    else if (entry && press.key === 'Tab' && !press.shiftKey) onPick(entry, 'Tab')
    else if (entry && isEnter) onPick(entry, 'Enter')
    else if (isEnter && onEnter) {
      if (!isOpen) onEnter()
    } else return
    press.preventDefault()
  }
  return (
    <textarea
      {...rest}
      ref={ref}
      rows={1}
      value={text}
      data-tip={tip}
      aria-label={label}
      aria-autocomplete="list"
      aria-controls={entries.length ? listId : undefined}
      aria-activedescendant={entries[index] ? optionId(listId, index) : undefined}
      onChange={({ target }) => {
        onText(target.value)
        setCaret(target.selectionStart)
        setClosed(false)
      }}
      onSelect={({ currentTarget }) => setCaret(currentTarget.selectionStart)}
      onFocus={() => setClosed(false)}
      onBlur={() => setClosed(true)}
      onKeyDown={pressKey}
    />
  )
}
