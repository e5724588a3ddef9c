/** What the engine keeps in the app's user-data folder, and where. */
import { join } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { homeFolder, userDataFolder } from '../../shell/folders'

export const dataDir = (): string => userDataFolder()

export const projectsFile = (): string => join(dataDir(), 'projects.json')

export const removedProjectsFile = (): string => join(dataDir(), 'removed-projects.json')

export const accountFile = (): string => join(dataDir(), 'account.json')

/** Where cards have checkouts of their own, whatever project they belong to. */
export const worktreesFolder = (): string => join(homeFolder(), DATA_FOLDER, 'worktrees')

/** What a project's office remembers beside the project's own files. */
export const stateFile = (projectId: string): string => join(dataDir(), 'projects', projectId, 'state.json')

/** A file that lies beside that, by the end of its name. */
export const besideState = (stateFile: string, end: string): string => stateFile.replace(/\.json$/, '') + end

/** The copy of a project's board. */
export const boardCopy = (stateFile: string): string => besideState(stateFile, '.board.json')
