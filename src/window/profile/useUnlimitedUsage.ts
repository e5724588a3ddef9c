import { useEffect, useState } from 'react'
import { api } from '../app/state/api'
import { useStable } from '../app/state/stable'

type UnlimitedUsage = {
  readonly unlimited: boolean
  readonly setUnlimited: (unlimited: boolean) => void
  /** Asks again, for the settings change it too. */
  readonly refreshUnlimited: () => void
}

/** Whether spending caps are off. Only a build that meters costs has them to turn off. */
export const useUnlimitedUsage = (metered: boolean): UnlimitedUsage => {
  const [unlimited, setUnlimited] = useState(false)
  const refreshUnlimited = useStable(() => {
    if (!metered) return
    api.getDevFlags().then(
      flags => setUnlimited(flags.unlimitedUsage),
      () => setUnlimited(false),
    )
  })
  useEffect(refreshUnlimited, [refreshUnlimited])
  return { unlimited, setUnlimited, refreshUnlimited }
}
