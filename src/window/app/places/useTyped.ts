import { useEffect } from 'react'
import { askFirst } from '../../ui/overlays/askFirst'
import { useStable } from '../state/stable'
import { setLeaveGuard } from './leaveGuard'

/**
 * For a dialog that keeps nothing once it closes. A key can open another project or place over it, and that waits for
 * the person's yes while something is typed.
 */
export const useTyped = (isTyped: boolean, onClose: () => void): void => {
  const close = useStable(onClose)
  useEffect(() => {
    if (!isTyped) return
    return setLeaveGuard(leave => {
      const asked = askFirst({
        question: 'Discard what you typed?',
        text: "It isn't kept when you leave.",
        deed: 'Discard',
        refusal: 'Keep editing',
        danger: true,
      })
      void asked.then(isSure => {
        if (!isSure) return
        close()
        leave()
      })
    })
  }, [isTyped, close])
}
