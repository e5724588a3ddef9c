import { useEffect, useState } from 'react'
import { api } from '../app/api'

/** Whether spending caps are off, and what replaces that. Only a build that meters costs has them to turn off. */
export const useUnlimitedUsage = (
  metered: boolean,
  menuOpen: boolean,
): readonly [unlimited: boolean, set: (unlimited: boolean) => void] => {
  const [unlimited, setUnlimited] = useState(false)
  // Read anew whenever the menu opens or closes: the settings change it too.
  useEffect(() => {
    if (!metered) return
    api.getDevFlags().then(
      flags => setUnlimited(flags.unlimitedUsage),
      () => setUnlimited(false),
    )
  }, [metered, menuOpen])
  return [unlimited, setUnlimited]
}
