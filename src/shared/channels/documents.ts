/** The channels of the files that people put into a project's Documents. */
import type { FileDoc, FileListing, StorageUse } from '../documents/files'

type UploadProgress = {
  readonly projectId: string
  /** The local file's path, as the upload was given it. */
  readonly path: string
  readonly name: string
  /** In bytes. */
  readonly sent: number
  readonly total: number
}

export type DocumentsRequests = {
  /** Takes a local file's path. */
  'documents:upload': (projectId: string, path: string) => FileDoc
  'documents:list': (projectId: string) => FileListing
  /** A kind that isn't a document is only shown in the file manager. */
  'documents:open': (projectId: string, fileId: string) => 'opened' | 'shown'
  /** Where the copy was saved. Without a target the person is asked; null when they chose none. */
  'documents:download': (projectId: string, fileId: string, target?: string) => string | null
  /** The bytes of an image or a PDF. */
  'documents:preview': (projectId: string, fileId: string) => Uint8Array
  'documents:delete': (projectId: string, fileId: string) => void
  /** Null for a project that isn't shared. */
  'documents:storage': (projectId: string) => StorageUse | null
}

export type DocumentsEvents = {
  'documents:progress': (progress: UploadProgress) => void
}
