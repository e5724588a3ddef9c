import { useState } from 'react'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import { api } from '../app/state/api'
import { type KnownSettings, projectSettingsChanged } from './useProjectSettings'

type Patch = Partial<ProjectSettings>

/** What was changed since the settings were read, and how many saves are under way. */
type Changes = { readonly over: KnownSettings; readonly patch: Patch; readonly saving: number }

/**
 * For controls that save at once: the settings that were `read`, with what was changed since, and the way to change
 * more. That gives whether it was saved.
 */
export const useSettingsChanges = (
  projectId: string,
  read: KnownSettings,
): readonly [KnownSettings, (patch: Patch) => Promise<boolean>] => {
  const [changes, setChanges] = useState<Changes>({ over: read, patch: {}, saving: 0 })
  // What is read while a save is under way may not have that change yet.
  if (changes.over !== read)
    setChanges({ ...changes, over: read, patch: changes.saving ? changes.patch : {} })

  const change = async (patch: Patch): Promise<boolean> => {
    setChanges(now => ({ ...now, patch: { ...now.patch, ...patch }, saving: now.saving + 1 }))
    const isSaved = await saveInTurn(projectId, patch)
    setChanges(now => ({ ...now, saving: now.saving - 1 }))
    return isSaved
  }
  return [{ ...read, ...changes.patch }, change]
}

let lastSave = Promise.resolve(true)

/** Each save goes over the settings as the one before left them, and as others changed them meanwhile. */
const saveInTurn = (projectId: string, patch: Patch): Promise<boolean> => {
  lastSave = lastSave
    .then(async () => {
      await api.setProjectSettings(projectId, { ...(await api.getProjectSettings(projectId)), ...patch })
      projectSettingsChanged(projectId)
      return true
    })
    .catch(() => false)
  return lastSave
}
