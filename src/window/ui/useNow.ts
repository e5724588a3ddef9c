import { useEffect, useState } from 'react'
import type { Timestamp } from '../../shared/basics/timestamp'

/** The time, renewed every so many milliseconds, so that ages and timers on screen stay true. */
export const useNow = (interval = 30_000): Timestamp => {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), interval)
    return () => clearInterval(timer)
  }, [interval])
  return now
}
