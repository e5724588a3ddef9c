import { useEffect, useState } from 'react'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { sameValue } from '../../../shared/basics/sameValue'
import { withChanges } from '../../../shared/basics/withChanges'
import { api } from '../../app/api'
import { type KnownSettings, projectSettingsChanged } from '../useProjectSettings'

export type EditSettings = (patch: Partial<ProjectSettings>) => void

type Copies = { readonly saved: KnownSettings; readonly draft: KnownSettings }

type SettingsDraft = {
  /** The settings as the person has them so far. */
  readonly draft: KnownSettings
  readonly isEdited: boolean
  readonly edit: EditSettings
  /** Stores what the person edited, over the settings as they are by then. */
  readonly save: () => Promise<void>
  /** Stores a single change at once. The other edits still wait. */
  readonly saveNow: (patch: Partial<ProjectSettings>) => Promise<void>
}

/** The edits of one project's settings; nothing until the settings have arrived. */
export const useSettingsDraft = (projectId: string): SettingsDraft | undefined => {
  const [copies, setCopies] = useState<Copies>()
  useEffect(() => {
    api.getProjectSettings(projectId).then(
      saved => setCopies({ saved, draft: saved }),
      () => undefined, // the dialog then stays away
    )
  }, [projectId])
  if (!copies) return undefined

  const { saved, draft } = copies
  /** Stores the changes from the saved copy, and keeps what the draft has beyond `known`. */
  const store = async (after: KnownSettings, known: KnownSettings): Promise<void> => {
    const current = await api.getProjectSettings(projectId)
    await api.setProjectSettings(projectId, withChanges(current, saved, after))
    projectSettingsChanged(projectId)
    const stored = await api.getProjectSettings(projectId)
    setCopies(now => now && { saved: stored, draft: withChanges(stored, known, now.draft) })
  }
  const edit: EditSettings = patch => setCopies(now => now && { ...now, draft: { ...now.draft, ...patch } })
  return {
    draft,
    isEdited: !sameValue(saved, draft),
    edit,
    save: () => store(draft, draft),
    saveNow: async patch => {
      await store({ ...saved, ...patch }, saved)
      edit(patch)
    },
  }
}
