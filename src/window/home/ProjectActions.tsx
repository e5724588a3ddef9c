import { useState } from 'react'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { api } from '../app/api'
import { raise } from '../app/appEvents'
import { useView } from '../app/view'
import { AgentSettingsDialog, ProjectSettingsDialog } from '../pending'
import { confirmRemoveProject } from '../settings/confirmRemoveProject'
import { errorText } from '../ui/format'
import { MenuItem, MenuLine } from '../ui/Menu'
import { MenuButton } from '../ui/MenuButton'

type ProjectActionsProps = {
  readonly project: Project
  readonly onSettings: (project: Project) => void
}

/** What can be done with a whole project from the home. */
export const ProjectActions = ({ project, onSettings }: ProjectActionsProps) => {
  const settings = useView() === 'simple' ? 'Business settings' : 'Project settings'
  const remove = (): void =>
    void confirmRemoveProject(project).catch((error: unknown) => raise('app:refused', errorText(error)))
  return (
    <MenuButton
      icon="more"
      size="small"
      label={`More for ${project.name}`}
      tip={[ProjectSettingsDialog && settings, 'Open folder', 'Remove'].filter(Boolean).join(', ')}
      align="end"
      closeOnLeave
      menu={
        <>
          {ProjectSettingsDialog && <MenuItem onClick={() => onSettings(project)}>{settings}…</MenuItem>}
          <MenuItem onClick={() => void api.openPath(project.folder)}>
            Open folder in {SYSTEM.fileManager}
          </MenuItem>
          <MenuLine />
          <MenuItem danger onClick={remove}>
            Remove from app
          </MenuItem>
        </>
      }
    />
  )
}

type ProjectDialogsProps = {
  /** Whose settings are open. */
  readonly project: Project | undefined
  readonly onClose: () => void
}

/** A project's settings, which may lead on to those of one of its agents. */
export const ProjectDialogs = ({ project, onClose }: ProjectDialogsProps) => {
  const [agentId, setAgentId] = useState<string>()
  const close = (): void => {
    setAgentId(undefined)
    onClose()
  }
  if (!project) return null
  if (agentId !== undefined)
    return (
      AgentSettingsDialog && <AgentSettingsDialog projectId={project.id} agentId={agentId} onClose={close} />
    )
  return (
    ProjectSettingsDialog && (
      <ProjectSettingsDialog
        project={project}
        section={undefined}
        onClose={close}
        onRemoved={close}
        onEditAgent={setAgentId}
      />
    )
  )
}
