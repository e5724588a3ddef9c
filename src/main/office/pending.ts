/**
 * Neutral stand-ins for what others call and nobody has built yet, each under its true name and type.
 * Whoever builds the real one deletes the entry here.
 */
import type { StorageUse } from '../../shared/documents/files'
import type { FileCloud } from '../documents/documentFiles'

// The team server

export const fileCloud = (): Promise<FileCloud> =>
  Promise.reject(new Error('Sign in to reach your team’s files.'))
export const teamStorage = async (_teamId: string): Promise<StorageUse | undefined> => undefined

/** Operations of the Office; those built since replace them. */
export const pendingMethods = {
  // The team

  // What only the window asks for; `OfficeAction` says what each is. Some wait in the window's `UNANSWERED` too.
}
