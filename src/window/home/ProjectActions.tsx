/*
 * Offers what the home can do with a whole project: a menu for its card, and the dialogs that the
 * menu leads to. The menu only reports that settings are wanted. Whoever renders it keeps an
 * OpenSettings value and draws ProjectDialogs from it, and the agentId in that value decides which
 * of the two dialogs shows.
 */
import type { Bridge } from '../../bridge'
import type { Project } from '../../shared/app/projects'
import { SYSTEM } from '../../shared/app/systemWords'
import { api } from '../app/state/api'
import { raise } from '../app/appEvents'
import { atFirstUse } from '../app/atFirstUse'
import type { AppState } from '../app/state/officeState'
import { emptyOffice } from '../app/state/officeState'
import { useView } from '../app/view'
import { FolderTrustQuestion } from '../projects/FolderTrust'
import { confirmRemoveProject } from '../settings/confirmRemoveProject'
import { errorText } from '../ui/format'
import { MenuItem, MenuLine } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'

/**
 * Both dialogs are imported dynamically, so that drawing a card's menu doesn't need their modules.
 */
const AgentSettingsDialog = atFirstUse(
  async () => (await import('../agents/settings/AgentSettingsDialog')).AgentSettingsDialog,
)
const ProjectSettingsDialog = atFirstUse(
  async () => (await import('../settings/project/ProjectSettingsDialog')).ProjectSettingsDialog,
)

type ProjectActionsProps = {
  readonly project: Project
  readonly onSettings: (project: Project) => void
}

/** What can be done with a whole project from the home. */
export const ProjectActions = ({ project, onSettings }: ProjectActionsProps) => {
  const settings = useView() === 'simple' ? 'Business settings' : 'Project settings'
  // The menu item doesn't wait for the promise, so a failure has to be caught here. It becomes an
  // app:refused event with the error's text instead of an unhandled rejection.
  const remove = (): void =>
    void confirmRemoveProject(project).catch((error: unknown) => raise('app:refused', errorText(error)))
  return (
    <MenuButton
      icon="more"
      size="small"
      label={`More for ${project.name}`}
      tip={`${settings}, Open folder, Remove`}
      align="end"
      closeOnLeave
      menu={
        <>
          <MenuItem onClick={() => onSettings(project)}>{settings}…</MenuItem>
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

/** Whose settings are open: a project's, or those of one of its agents. */
export type OpenSettings = { readonly project: Project; readonly agentId?: string }

type ProjectDialogsProps = OpenSettings & {
  readonly offices: AppState['offices']
  readonly act: Bridge['act']
  readonly onClose: () => void
  readonly onEditAgent: (agentId: string) => void
}

/**
 * Moving from a project to one of its agents goes through onEditAgent, which makes the owner of
 * the state add an agentId. Both dialogs share one onClose, so closing an agent's settings doesn't
 * lead back to the project's.
 */
export const ProjectDialogs = (props: ProjectDialogsProps) => {
  const { project, agentId, offices, act, onClose, onEditAgent } = props
  // A project may have no entry in offices yet. The empty office lets its settings open all the
  // same.
  const office = offices[project.id] ?? emptyOffice
  // One value serves two places: the folder question receives it as it is, and the agent's dialog
  // counts the folder as trusted just when it is unset.
  const trust = office.folderTrust
  return (
    <>
      {agentId === undefined ? (
        <ProjectSettingsDialog {...{ project, office, onClose, onEditAgent }} />
      ) : (
        <AgentSettingsDialog projectId={project.id} {...{ agentId, onClose }} trusted={!trust} />
      )}
      <FolderTrustQuestion {...{ project, trust }} quiet act={action => act(project.id, action)} />
    </>
  )
}
