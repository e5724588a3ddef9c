import { useState } from 'react'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { sameValue } from '../../../shared/basics/sameValue'
import { withChanges } from '../../../shared/basics/withChanges'
import { api } from '../../app/state/api'
import { type KnownSettings, projectSettingsChanged, useProjectSettings } from '../useProjectSettings'

/** Whether finished work is reviewed, and by whom. */
export type Review = Pick<ProjectSettings, 'reviewMode' | 'reviewDefault'>

export type EditSettings = (patch: Partial<ProjectSettings>) => void

type SettingsDraft = {
  /** The settings as the person has them so far. */
  readonly draft: KnownSettings
  readonly isEdited: boolean
  readonly edit: EditSettings
  /** Stores what the person edited, and nothing else. */
  readonly save: () => Promise<void>
  /** Stores at once who reviews. The other edits still wait. */
  readonly saveReview: (review: Review) => Promise<void>
}

/**
 * The edits of a project's settings, over the settings as others change them meanwhile. They are read again whenever
 * `revision` is another; nothing until they are here.
 */
export const useSettingsDraft = (
  projectId: string,
  revision: number | undefined,
): SettingsDraft | undefined => {
  const stored = useProjectSettings(projectId, revision)
  const [copies, setCopies] = useState({ saved: stored, draft: stored })
  if (stored && stored !== copies.saved) {
    const { saved, draft } = copies
    setCopies({ saved: stored, draft: saved && draft ? withChanges(stored, saved, draft) : stored })
  }
  const { saved, draft } = copies
  if (!saved || !draft) return undefined

  const store = async (changed: (current: KnownSettings) => KnownSettings): Promise<void> => {
    const settings = changed(await api.getProjectSettings(projectId))
    await api.setProjectSettings(projectId, settings)
    projectSettingsChanged(projectId, settings)
  }
  const edit: EditSettings = patch =>
    setCopies(now => ({ ...now, draft: now.draft && { ...now.draft, ...patch } }))
  return {
    draft,
    isEdited: !sameValue(saved, draft),
    edit,
    save: () => store(current => withChanges(current, saved, draft)),
    saveReview: async review => {
      await store(current => ({ ...current, ...review }))
      edit(review)
    },
  }
}
