import { useEffect } from 'react'
import { askFirst } from '../../ui/overlays/askFirst'
import { useStable } from '../state/stable'
import { setLeaveGuard } from './leaveGuard'

/**
 * For a dialog that keeps nothing once it closes. A key can open another project or place over it, and that waits for
 * the person's yes while something is typed. So does what is given, for Esc and for a press beside the dialog.
 */
export const useTyped = (isTyped: boolean, onClose: () => void): (() => void) => {
  const leaveFor = useStable((leave: () => void): void => {
    const asked = askFirst({
      question: 'Discard what you typed?',
      text: "It isn't kept when you leave.",
      deed: 'Discard',
      refusal: 'Keep editing',
      danger: true,
    })
    void asked.then(isSure => {
      if (!isSure) return
      onClose()
      leave()
    })
  })
  useEffect(() => (isTyped ? setLeaveGuard(leaveFor) : undefined), [isTyped, leaveFor])
  return isTyped ? () => leaveFor(() => undefined) : onClose
}
