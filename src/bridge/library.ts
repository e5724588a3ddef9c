/*
 * Binds calls for library agents and for rules to request channels. A call made before the socket
 * opens is queued and sent in order once it does.
 */
import { request } from './socket'

export const libraryApi = {
  libraryUpdates: request('library:updates'),
  libraryUpdate: request('library:update'),
  ruleHistory: request('rules:history'),
  library: request('library:list'),
  publishAgent: request('library:publish'),
  removeLibraryAgent: request('library:remove'),
  addLibraryAgent: request('library:add'),
  workspaceRules: request('rules:get'),
  setWorkspaceRules: request('rules:set'),
  projectWorkspaceRules: request('rules:project'),
}
