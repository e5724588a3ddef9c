import { useRef, useState } from 'react'
import { useStable } from '../../app/state/stable'
import { errorText } from '../../ui/format'

/** For sections that save at once. */
export type Saves = {
  /** Why the last save failed. */
  readonly problem: string | undefined
  /** Gives whether it went well. */
  readonly save: (work: () => Promise<void>) => Promise<boolean>
  /** Waits for the saves under way, and gives whether all went well. */
  readonly settled: () => Promise<boolean>
}

export const useSaves = (): Saves => {
  const [problem, setProblem] = useState<string>()
  const underWay = useRef(new Set<Promise<boolean>>())
  const save = useStable(async (work: () => Promise<void>) => {
    const result = work().then(
      () => undefined,
      (error: unknown) => errorText(error),
    )
    const isSaved = result.then(failure => {
      setProblem(failure)
      return failure === undefined
    })
    underWay.current.add(isSaved)
    await isSaved
    underWay.current.delete(isSaved)
    return isSaved
  })
  const settled = useStable(async () => (await Promise.all(underWay.current)).every(Boolean))
  return { problem, save, settled }
}
