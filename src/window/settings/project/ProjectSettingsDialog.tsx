import { useState } from 'react'
import type { Project } from '../../../shared/app/projects'
import { api } from '../../app/api'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/officeState'
import { useSame } from '../../app/stable'
import { useView } from '../../app/view'
import { Button } from '../../ui/Button'
import { useEscape } from '../../ui/escape'
import { TextField } from '../../ui/TextField'
import { confirmRemoveProject } from '../confirmRemoveProject'
import { DraftDialog } from '../form/DraftDialog'
import { useDraft } from '../form/useDraft'
import { useSettingsDraft } from './useSettingsDraft'

type ProjectSettingsDialogProps = {
  readonly project: Project
  readonly office: OfficeState
  /** The section to open at. */
  readonly section: string | undefined
  readonly onClose: () => void
  readonly onRemoved?: () => void
  /** Opens an agent's own settings. */
  readonly onEditAgent: ((agentId: string) => void) | undefined
}

/** A project's name and settings. Most edits wait for Save. */
export const ProjectSettingsDialog = ({ onClose, onRemoved, ...props }: ProjectSettingsDialogProps) => {
  // It stays with the project that it was opened for.
  const project = useSame(props.project, (kept, now) => kept === now || kept.id !== now.id)
  const isFocused = useView() === 'simple'
  const [name, setName] = useState(project.name)
  const settings = useSettingsDraft(project.id)
  const isRenamed = name.trim() !== '' && name.trim() !== project.name

  const save = async (): Promise<void> => {
    if (!name.trim()) throw new Error('A project needs a name.')
    if (isRenamed) await api.renameProject(project.id, name)
    await settings?.save()
    const workBranch = settings?.draft.workBranch
    if (workBranch) await api.ensureWorkBranch(project.id, workBranch)
    raise('app:repo-changed')
  }
  const draft = useDraft({ isUnsaved: isRenamed || settings?.isEdited === true, save, onClose })
  useEscape(draft.leave, !settings)
  if (!settings) return null
  const remove = async (): Promise<void> => {
    if (await confirmRemoveProject(project)) draft.close(onRemoved)
  }
  return (
    <DraftDialog
      title={`${project.name} settings`}
      draft={draft}
      aside={
        <Button kind="danger" tip="Its folder and team files stay on disk" onClick={() => void remove()}>
          Remove from app
        </Button>
      }
    >
      <TextField
        label={isFocused ? 'Business name' : 'Project name'}
        value={name}
        data-tip="The name shown in the app. The folder keeps its name."
        onChange={setName}
        onKeyDown={press => press.key === 'Enter' && press.preventDefault()}
      />
    </DraftDialog>
  )
}
