import { useEffect, useState } from 'react'
import type { ButtonProps } from './Button'
import { Button } from './Button'

type CopyButtonProps = Pick<ButtonProps, 'kind' | 'tip' | 'className' | 'ref'> & {
  /** What goes to the clipboard. */
  readonly text: string
  /** How long it says so. */
  readonly copiedMs?: number
  /** "Copy" when absent. */
  readonly children?: string
}

export const CopyButton = ({ text, copiedMs = 1200, children = 'Copy', ...rest }: CopyButtonProps) => {
  /** Counts the times, so that each shows for as long. */
  const [copied, setCopied] = useState(0)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(setCopied, copiedMs, 0)
    return () => clearTimeout(timer)
  }, [copied, copiedMs])
  const copy = async (): Promise<void> => {
    await navigator.clipboard.writeText(text)
    setCopied(times => times + 1)
  }
  return (
    <Button {...rest} size="small" onClick={() => void copy()}>
      {copied ? 'Copied' : children}
    </Button>
  )
}
