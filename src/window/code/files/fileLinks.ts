import { createContext } from 'react'

/** What opens files and their changes from texts and cards. Without `open`, what names a file is plain text. */
export type FileLinks = {
  readonly projectId?: string
  readonly open?: (path: string, line?: number) => void
  /** Takes a path from the project's folder. */
  readonly openDiff?: (path: string, staged: boolean) => void
}

export const FileLinkContext = createContext<FileLinks>({})
