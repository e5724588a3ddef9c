/** What the engine keeps in the app's user-data folder, and where. */
import { join } from 'node:path'
import { userDataFolder } from '../../shell/folders'

export const dataDir = (): string => userDataFolder()

export const projectsFile = (): string => join(dataDir(), 'projects.json')

export const accountFile = (): string => join(dataDir(), 'account.json')

/** What a project's office remembers beside the project's own files. */
export const stateFile = (projectId: string): string => join(dataDir(), 'projects', projectId, 'state.json')
