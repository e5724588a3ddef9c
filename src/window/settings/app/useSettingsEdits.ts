import { useState } from 'react'
import type { Settings } from '../../../shared/app/settings'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { useSettings } from '../useSettings'
import type { Saves } from './useSaves'

/** What a section of the app's settings works with: how they read now, and the way to change some at once. */
export type SettingsEdits = {
  readonly settings: Settings
  readonly change: (patch: Partial<Settings>) => void
}

/** What was changed while saves are under way. */
type Changes = { readonly patch: Partial<Settings>; readonly saving: number }

/** A change shows at once; when it can't be saved, what is in force shows again. Nothing until that is known. */
export const useSettingsEdits = (save: Saves['save']): SettingsEdits | undefined => {
  const inForce = useSettings()
  const [{ patch }, setChanges] = useState<Changes>({ patch: {}, saving: 0 })
  const settings = inForce && { ...inForce, ...patch }
  const store = async (next: Settings, changed: Partial<Settings>): Promise<void> => {
    setChanges(now => ({ patch: { ...now.patch, ...changed }, saving: now.saving + 1 }))
    await save(() => api.setSettings(next))
    setChanges(now => ({ patch: now.saving > 1 ? now.patch : {}, saving: now.saving - 1 }))
  }
  const change = useStable((changed: Partial<Settings>) => {
    if (settings) void store({ ...settings, ...changed }, changed)
  })
  return settings && { settings, change }
}
