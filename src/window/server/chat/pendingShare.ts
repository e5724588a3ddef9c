/** One text on its way into the message box of the team's chat, until that shows. */
import { useEffect, useEffectEvent } from 'react'

let pending: string | undefined
const boxes = new Set<() => void>()

export const shareToChat = (text: string): void => {
  pending = text
  for (const box of boxes) box()
}

/** Gives it once. */
const takeShare = (): string | undefined => {
  const text = pending
  pending = undefined
  return text
}

/** Hands a message box what was shared before it was there, and what is shared while it is. */
export const useShared = (onShared: (text: string) => void): void => {
  const take = useEffectEvent(() => {
    const text = takeShare()
    if (text !== undefined) onShared(text)
  })
  useEffect(() => {
    const box = (): void => take()
    boxes.add(box)
    queueMicrotask(box) // Its text is drawn at once, which can't be within an effect.
    return () => void boxes.delete(box)
  }, [])
}
