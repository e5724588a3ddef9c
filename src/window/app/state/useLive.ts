import { useEffect, useRef, useState } from 'react'
import { errorText } from '../../ui/format'
import { useStable } from './stable'

/** The last answer that came, and why the latest reading failed, if it did. */
type Reading<Value> = { readonly value?: Value; readonly error?: string }

type Live<Value> = Reading<Value> & {
  /** Reads now, and ends once the answer is there, or why there is none. */
  readonly refresh: () => Promise<void>
}

type LiveOptions = {
  /** Without this, it is read again only when asked for. */
  readonly everyMs?: number
  /** While this is set, no time makes it read. */
  readonly paused?: boolean
  /** Whenever this changes, it is read at once. */
  readonly renewal?: number
}

/**
 * What the engine answers about a project, read again and again for as long as the component shows that project.
 * Readings never pile up, rest while the window is hidden, and an older answer never replaces a newer one. Without a
 * project nothing is read.
 */
export const useLive = <Value>(
  request: (projectId: string) => Promise<Value>,
  projectId: string | undefined,
  { everyMs, paused = false, renewal }: LiveOptions = {},
): Live<Value> => {
  const [reading, setReading] = useState<Reading<Value> & { readonly projectId?: string }>({})
  const asked = useRef(0)
  const answered = useRef(0)
  const refresh = useStable(async (): Promise<void> => {
    if (!projectId) return
    asked.current += 1
    const turn = asked.current
    const take = (next: (before: Reading<Value>) => Reading<Value>): void => {
      if (turn < answered.current) return
      answered.current = turn
      setReading(before => ({ ...next(before.projectId === projectId ? before : {}), projectId }))
    }
    await request(projectId).then(
      value => take(() => ({ value })),
      (error: unknown) =>
        take(({ value }) => ({ ...(value !== undefined && { value }), error: errorText(error) })),
    )
  })
  const poll = useStable(() => {
    const isIdle = asked.current === answered.current
    if (!paused && isIdle && !document.hidden) void refresh()
  })
  useEffect(() => {
    void refresh()
    if (everyMs === undefined) return
    const timer = setInterval(poll, everyMs)
    document.addEventListener('visibilitychange', poll)
    return () => {
      clearInterval(timer)
      document.removeEventListener('visibilitychange', poll)
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- another project is read at once
  }, [projectId, everyMs, renewal, refresh, poll])
  const { projectId: of, ...latest } = reading
  return { ...(of === projectId ? latest : {}), refresh }
}
