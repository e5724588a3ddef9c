import { createContext } from 'react'
import type { ReviewSource } from '../review/useReviewFiles'

/** What opens files and their changes from texts and cards. Without `open`, what names a file is plain text. */
export type FileLinks = {
  readonly projectId?: string
  /** A picture shows as it is in the work of the card that is given. */
  readonly open?: (path: string, line?: number, wtCard?: string) => void
  /** Takes paths from the project's folder: the file's, and where a renamed one was before. */
  readonly openDiff?: (path: string, staged: boolean, from?: string) => void
  /** Shows changes over whatever is open, and of them first those of a file. */
  readonly review?: (source: ReviewSource, path?: string) => void
}

export const FileLinkContext = createContext<FileLinks>({})
