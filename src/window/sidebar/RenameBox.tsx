import type { KeyboardEvent } from 'react'
import { useEffect, useRef, useState } from 'react'
import { useStable } from '../app/state/stable'

type RenameBoxProps = {
  readonly name: string
  readonly longest?: number | undefined
  /** With what was typed, or "" when the name stays. */
  readonly onDone: (name: string) => void
}

/** Stands in place of a name while it is changed. Enter and leaving the box keep the new one, Esc the old one. */
export const RenameBox = ({ name, longest, onDone }: RenameBoxProps) => {
  const [text, setText] = useState(name)
  const done = useRef(false)
  const finish = (result: string): void => {
    if (done.current) return
    done.current = true
    onDone(result.trim())
  }
  // It isn't left when a key opens another project.
  const leave = useStable(() => finish(text))
  useEffect(() => leave, [leave])
  const pressKey = (press: KeyboardEvent): void => {
    if (press.nativeEvent.isComposing) return
    if (press.key === 'Enter') finish(text)
    else if (press.key === 'Escape') finish('')
    else return
    press.preventDefault()
  }
  return (
    <input
      ref={selectAll}
      type="text"
      className="text-field rename-box"
      aria-label={`New name for ${name}`}
      value={text}
      maxLength={longest}
      onChange={event => setText(event.target.value)}
      onKeyDown={pressKey}
      onBlur={leave}
    />
  )
}

const selectAll = (box: HTMLInputElement | null): void => box?.select()
