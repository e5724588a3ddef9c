/** The channels of a project's files: opening, finding, reading and writing them; and its terminal. */

/** A file as the editor reads it. */
export type EditorFile = {
  /** Relative to the project's folder. */
  readonly path: string
  /** Empty for a file that is too large or binary. */
  readonly content: string
  /** When it was last changed, in milliseconds with fractions. */
  readonly mtime: number
  readonly tooLarge?: boolean
  readonly binary?: boolean
}

/** Where a file is another one than in the project's folder. */
export type FileElsewhere = {
  /** From the project's folder. */
  readonly path: string
  /** The project's folder has no such file. */
  readonly isNew: boolean
  readonly branch: string
  /** What shows the change when the branch is held against it. */
  readonly base: string
  /** The card whose own branch it is. */
  readonly cardTitle?: string
}

export type CodeFile = { readonly path: string; readonly text: string }

/** What a running shell printed so far. */
export type TerminalReplay = { readonly replay: string; readonly exitCode: number | null }

export type FilesRequests = {
  /** Opens a file with its default application, or shows it in the file manager. Takes a `workUrl` as well. */
  'path:open': (path: string, reveal?: boolean) => void
  /** Puts an image file on the clipboard. */
  'image:copy': (path: string) => void
  /** Best first. */
  'files:search': (projectId: string, query: string) => readonly string[]
  /** The project's scripts, for the editor to know their names. */
  'files:code': (projectId: string) => readonly CodeFile[]
  'file:read': (projectId: string, path: string) => EditorFile
  /**
   * Answers when the file was changed now. With the time it was read at, it fails with "CHANGED_ON_DISK"
   * if somebody else changed it since.
   */
  'file:write': (projectId: string, path: string, content: string, mtime?: number) => number
  /** For each path, whether it is a file of the project, in its folder or on a branch of its cards. */
  'file:exists': (projectId: string, paths: readonly string[]) => readonly boolean[]
  'file:elsewhere': (projectId: string, path: string) => FileElsewhere | undefined

  /** Starts the project's shell unless it runs. */
  'terminal:open': (projectId: string, columns: number, rows: number) => TerminalReplay
  'terminal:kill': (projectId: string) => void
}

export type FilesOneWays = {
  'terminal:write': (projectId: string, text: string) => void
  'terminal:resize': (projectId: string, columns: number, rows: number) => void
  /** So many characters of the shell's output are drawn; one that is far ahead of the window waits. */
  'terminal:drawn': (projectId: string, characters: number) => void
}

export type FilesEvents = {
  'terminal:data': (projectId: string, text: string) => void
  /** Null when its project was removed from the app. */
  'terminal:exit': (projectId: string, exitCode: number | null) => void
}
