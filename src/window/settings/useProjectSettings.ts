import { useEffect, useState } from 'react'
import { sameValue } from '../../shared/basics/sameValue'
import { api } from '../app/state/api'
import { raise, useAppEvent } from '../app/appEvents'
import { windowMap } from '../app/state/windowMap'

/** What follows from its team is there only while a project is open. */
export type KnownSettings = Awaited<ReturnType<typeof api.getProjectSettings>>

/** As they were read last: a screen that comes back is whole at once, and doesn't change under the person's hand. */
const lastRead = windowMap<KnownSettings | undefined>(undefined)

/**
 * Tells the screens that read a project's settings to read them again. Until they have, what was `stored` counts: it isn't
 * unsaved any more.
 */
export const projectSettingsChanged = (projectId: string, stored?: KnownSettings): void => {
  if (stored) lastRead.change(projectId, () => stored)
  raise('app:project-settings-changed', projectId)
}

/** A project's settings; nothing until they are here. They are read again whenever `revision` is another. */
export const useProjectSettings = (
  projectId: string,
  revision: string | number | undefined,
): KnownSettings | undefined => {
  const [saves, setSaves] = useState(0)
  useAppEvent('app:project-settings-changed', id => id === projectId && setSaves(count => count + 1))
  useEffect(() => {
    let isLatest = true
    api.getProjectSettings(projectId).then(
      settings => {
        if (isLatest) lastRead.change(projectId, before => (sameValue(before, settings) ? before : settings))
      },
      // Screens have a default for every setting, and keep what they last knew.
      () => undefined,
    )
    return () => {
      isLatest = false
    }
    // oxlint-disable-next-line react/exhaustive-effect-dependencies -- the two only say when to read again
  }, [projectId, revision, saves])
  return lastRead.useValue(projectId)
}
