import { useRef, useState } from 'react'
import { errorText } from '../ui/format'

type Onward = {
  readonly busy: boolean
  /** Why the last try failed, as a sentence. */
  readonly problem: string | undefined
  readonly go: (work: () => Promise<void>) => void
}

/**
 * Does what leads to the next screen, once: the screen stays busy until the next one takes its place. Only a failure
 * lets the person try again.
 */
export const useOnward = (): Onward => {
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string>()
  const isGoing = useRef(false)
  return {
    busy,
    problem,
    go: work => {
      if (isGoing.current) return
      isGoing.current = true
      setBusy(true)
      setProblem(undefined)
      work().catch((error: unknown) => {
        isGoing.current = false
        setBusy(false)
        setProblem(errorText(error))
      })
    },
  }
}
