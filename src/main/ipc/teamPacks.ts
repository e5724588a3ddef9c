/** The channels that take a project's specialists to a file, and from one. */
import { slug } from '../../shared/basics/words'
import type { FileType } from '../../shared/channels/desktop'
import { showInFolder } from '../../shell/open'
import { folderOf, getProject } from '../app/projects/projects'
import { hire } from '../app/projects/roster'
import { app, offices } from '../app/state'
import { handle } from './channels'

const PACK: FileType = { name: 'Team pack', extension: 'zip' }

export const registerTeamPacks = (): void => {
  handle('team:export', async projectId => {
    const { folder, name } = getProject(projectId)
    // Gives nothing when there is no window or the person closes the dialog. The answer is then
    // null, which differs from an export that counted 0.
    const file = await app.win?.pickFileToSave({
      title: 'Export team',
      name: `${slug(name) || 'project'}-team.zip`,
      type: PACK,
    })
    if (!file) return null
    // Loaded once a file is chosen, so a cancelled dialog doesn't load the pack code.
    const { exportTeam } = await import('../agents/teamPacks')
    // A project whose office isn't open is exported with an empty list of cards.
    const count = await exportTeam(folder, name, offices.get(projectId)?.board.list ?? [], file)
    showInFolder(file)
    return count
  })

  handle('team:import', async projectId => {
    const folder = folderOf(projectId)
    const file = await app.win?.pickFileToOpen({ title: 'Import team', button: 'Import', type: PACK })
    if (!file) return null
    const { importTeam } = await import('../agents/teamPacks')
    // `importTeam` hires through this callback, which ties each agent to the project that asked.
    const names = await importTeam(folder, file, agent => hire(projectId, agent))
    // Comes after the import, so an open office takes in the choice with the new agents already
    // hired.
    offices.get(projectId)?.takeInChoice()
    return names
  })
}
