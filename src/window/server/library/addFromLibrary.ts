import type { LibraryAgent } from '../../../shared/server/teamServer'
import { confirmBypass } from '../../agents/proposals/ModeSelect'
import { api } from '../../app/state/api'

/** Whether the person lets an agent join that asks for every permission; others just may. */
export const mayJoin = async ({ name, permissionMode }: LibraryAgent): Promise<boolean> =>
  permissionMode !== 'bypassPermissions' || confirmBypass(name, 'Add to project')

/** Adds the agent as the person saw it. */
export const addFromLibrary = (projectId: string, { id, updatedAt }: LibraryAgent): Promise<void> =>
  api.addLibraryAgent(projectId, id, updatedAt)
