/** The channels that ask what a project's folder holds. */
import { claudeConfig } from '../agents/detection/claudeConfig'
import { folderOf } from '../app/projects/projects'
import { offices } from '../app/state'
import { searchInFiles } from '../files/searchInFiles'
import { handle } from './channels'

/**
 * Reads a project's folder for its Claude configuration and for text searches; without an open
 * office, the person's own configuration counts as switched on.
 */
export const registerFolder = (): void => {
  handle('claude:config', id =>
    claudeConfig(folderOf(id), offices.get(id)?.settings.userClaudeConfig ?? true),
  )
  handle('files:grep', (id, query, options) => searchInFiles(folderOf(id), query, options))
}
