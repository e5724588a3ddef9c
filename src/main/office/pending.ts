/**
 * Neutral stand-ins for what others call and nobody has built yet, each under its true name and type.
 * Whoever builds the real one deletes the entry here.
 */
import type { StorageUse } from '../../shared/documents/files'
import type { FileCloud } from '../documents/documentFiles'
import type { SyncTarget, TeamSync } from './board/sharing'

const nothing = (): void => undefined
const soon = async (): Promise<void> => undefined

// The team server

export const fileCloud = (): Promise<FileCloud> =>
  Promise.reject(new Error('Sign in to reach your team’s files.'))
export const teamStorage = async (_teamId: string): Promise<StorageUse | undefined> => undefined
/** Nothing while there are no backups. */
export const personalProject = async (
  _name: string,
  remoteId: string | undefined,
): Promise<string | undefined> => remoteId
export const startSync = async (_remoteId: string, _target: SyncTarget): Promise<TeamSync> => ({
  stop: nothing,
  push: soon,
})

/** Operations of the Office; those built since replace them. */
export const pendingMethods = {
  // The team

  // What only the window asks for; `OfficeAction` says what each is. Some wait in the window's `UNANSWERED` too.
}
