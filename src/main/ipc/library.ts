/** The channels of a team's library of agents. */
import { addFromLibrary, decideUpdate, libraryUpdates, shareAgent } from '../app/projects/libraryAgents'
import { getProject } from '../app/projects/projects'
import { isSignInKept } from '../server/client'
import { library, removeLibraryAgent } from '../server/library'
import { handle } from './channels'

/**
 * Connects a team's library of agents to the window, mostly by passing requests straight through.
 */
export const registerLibrary = (): void => {
  handle('library:list', library)
  handle('library:publish', shareAgent)
  handle('library:remove', removeLibraryAgent)
  handle('library:add', addFromLibrary)
  // A project that isn't shared, or a person whose sign-in isn't kept, gets an empty list instead
  // of an error. Sharing is checked first, so other projects skip the sign-in check.
  handle('library:updates', async projectId =>
    getProject(projectId).share && (await isSignInKept()) ? libraryUpdates(projectId) : [],
  )
  handle('library:update', decideUpdate)
}
