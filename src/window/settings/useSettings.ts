import { useEffect, useState } from 'react'
import type { Settings } from '../../shared/settings'
import { api } from '../app/api'

/** The app's settings, kept current; nothing until they have arrived. */
export const useSettings = (): Settings | undefined => {
  const [settings, setSettings] = useState<Settings>()
  useEffect(() => {
    const stop = api.onSettings(setSettings)
    // A change that arrives first is newer than this answer.
    void api.getSettings().then(loaded => setSettings(changed => changed ?? loaded))
    return stop
  }, [])
  return settings
}
