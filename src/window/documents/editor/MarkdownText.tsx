import { useLayoutEffect, useRef } from 'react'
import { useStable } from '../../app/state/stable'
import type { Page } from './page'
import type { RichTextProps } from './RichText'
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
  const hasTyped = useRef(false)
  useLayoutEffect(() => {
    text.current = value
  }, [value])
  const turnTo = useStable((page: Page | undefined) => onPage?.(page))
  useLayoutEffect(() => {
    turnTo({
      text: () => text.current,
      revise: async change => {
        text.current = change(text.current)
        return true
      },
      isInUse: () => hasTyped.current,
    })
    return () => turnTo(undefined)
  }, [turnTo])
  return (
    <div className="text-scroll">
      <textarea
        className="text-source"
        aria-label="Markdown"
        spellCheck
        {...{ value, placeholder, readOnly }}
        onChange={({ target }) => {
          text.current = target.value
          hasTyped.current = true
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
