/*
 * Shows the project's name as a button whose menu acts on the whole project: settings, files,
 * reloading, trust and removal. The entries go three ways: through openDialog to the sidebar's own
 * dialogs, through api calls with the project's id or folder, and through an app event for
 * trusting the folder. The Focused view changes the wording and leaves out pinning and team files.
 */
import { SYSTEM } from '../../shared/app/systemWords'
import { api } from '../app/state/api'
import { raise } from '../app/appEvents'
import { useView } from '../app/view'
import { confirmRemoveProject } from '../settings/confirmRemoveProject'
import { MenuItem, MenuLine } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import type { SidebarParts } from './Sidebar'

/** The project's name, which opens what can be done with the whole project. */
export const ProjectMenu = ({ project, office, openDialog, onHome }: SidebarParts) => {
  // The folder serves twice: as the tip on the name and as the path that the menu opens. The
  // pinned flag picks the entry's words and is sent negated, so a pinned project is asked to be
  // unpinned.
  const { id, name, folder, pinned } = project
  const focused = useView() === 'simple'
  const remove = async (): Promise<void> => {
    // The project is left only once the confirmation has resolved to a yes. On a no, the sidebar
    // stays where it is.
    if (await confirmRemoveProject(project)) onHome()
  }
  return (
    <MenuButton
      kind="quiet"
      className="sidebar-project"
      tip={folder}
      closeOnLeave
      menu={
        <>
          <MenuItem onClick={() => openDialog({ kind: 'project' })}>
            {focused ? 'Business settings…' : 'Project settings…'}
          </MenuItem>
          {/* In the Focused view only the open business has a tab, and nobody edits an agent's file. */}
          {!focused && (
            <>
              <MenuItem onClick={() => void api.setPinned(id, !pinned)}>
                {pinned ? 'Unpin from tab bar' : 'Pin to tab bar'}
              </MenuItem>
              <MenuItem onClick={() => void api.openTeamFolder(id)}>Edit team files</MenuItem>
            </>
          )}
          <MenuItem onClick={() => void api.reloadTeam(id)}>Reload team</MenuItem>
          <MenuItem onClick={() => void api.openPath(folder)}>Open folder in {SYSTEM.fileManager}</MenuItem>
          {office.folderTrust && (
            <MenuItem onClick={() => raise('app:trust-folder')}>Trust this folder…</MenuItem>
          )}
          <MenuLine />
          <MenuItem danger onClick={() => void remove()}>
            Remove from app
          </MenuItem>
        </>
      }
    >
      <span className="clip">{name}</span>
    </MenuButton>
  )
}
