/*
 * Edits a text as raw Markdown in a textarea that shows the value from its parent. The text ref
 * runs ahead of that value: typing and revisions write it at once, and a layout effect sets it
 * again when a new value arrives. The page given to onPage lets the parent read and revise the
 * text. A revision doesn't call onChange, so it shows only once the parent passes it back as the
 * value.
 */
import { useLayoutEffect, useRef } from 'react'
import { useStable } from '../../app/state/stable'
import type { Page } from './page'
import type { RichTextProps } from './RichText'
import { samePlace } from './samePlace'
import './MarkdownText.css'

/** A text as the file has it. */
export const MarkdownText = ({
  value,
  onChange,
  onPage,
  onLeave,
  placeholder,
  readOnly = false,
}: Pick<RichTextProps, 'value' | 'onChange' | 'onPage' | 'onLeave' | 'placeholder' | 'readOnly'>) => {
  /** The value, or the one that is about to be. */
  const text = useRef(value)
  // True from the first change until the field loses the focus; isInUse reports it.
  const hasTyped = useRef(false)
  const box = useRef<HTMLTextAreaElement>(null)
  /** What is selected in a text that is about to show. The browser would put the caret at its end. */
  const selected = useRef<readonly [number, number]>(undefined)
  useLayoutEffect(() => {
    text.current = value
    // Runs once the new value is in the field but before it is painted, so the caret isn't seen to
    // jump.
    if (selected.current) box.current?.setSelectionRange(...selected.current)
    selected.current = undefined
  }, [value])
  const turnTo = useStable((page: Page | undefined) => onPage?.(page))
  useLayoutEffect(() => {
    turnTo({
      text: () => text.current,
      revise: async change => {
        const before = text.current
        text.current = change(before)
        // An unchanged text brings no new value, and a selection stored now would wait and be
        // applied to a later one.
        if (text.current === before) return true
        const { selectionStart: from = 0, selectionEnd: to = 0 } = box.current ?? {}
        const start = samePlace(before, from, text.current)
        // A bare caret reuses start, so it can't open into a selection.
        selected.current = [start, to === from ? start : samePlace(before, to, text.current)]
        return true
      },
      isInUse: () => hasTyped.current,
    })
    return () => turnTo(undefined)
  }, [turnTo])
  return (
    <div className="text-scroll">
      <textarea
        ref={box}
        className="text-source"
        aria-label="Markdown"
        spellCheck
        {...{ value, placeholder, readOnly }}
        onChange={({ target }) => {
          text.current = target.value
          hasTyped.current = true
          // Typing has moved the caret since, so a selection still waiting is dropped.
          selected.current = undefined
          onChange?.(target.value)
        }}
        onBlur={() => {
          hasTyped.current = false
          onLeave?.()
        }}
      />
    </div>
  )
}
