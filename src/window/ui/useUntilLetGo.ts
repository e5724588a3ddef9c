import { useState } from 'react'

type UntilLetGo<Value> = {
  readonly value: Value
  /** For the element in which something may be pressed. */
  readonly whilePressed: { readonly onPointerDown: () => void }
}

/**
 * A value that stays as it is from the moment that something in an element is pressed until it is let go. What moves in
 * between isn't pressed at all: the browser finds another element under the pointer.
 */
export const useUntilLetGo = <Value>(now: Value): UntilLetGo<Value> => {
  const [held, setHeld] = useState<{ readonly value: Value }>()
  const onPointerDown = (): void => {
    setHeld({ value: now })
    // The click comes after both.
    const letGo = (): void => {
      removeEventListener('pointerup', letGo)
      removeEventListener('pointercancel', letGo)
      setTimeout(() => setHeld(undefined))
    }
    addEventListener('pointerup', letGo)
    addEventListener('pointercancel', letGo)
  }
  return { value: held ? held.value : now, whilePressed: { onPointerDown } }
}
