/** What the page and the desktop shell tell each other, beside the app's own channels on the same socket. */
import type { PageEvents, PageOneWays, PageRequests } from './embeddedPages'

export type DesktopRequests = PageRequests & {
  /** Where a dropped or picked file lies, by the key under which the page holds it; null when nowhere. */
  'desktop:file-path': (key: string) => string | null
  /** What is in a folder, for the page's own dialog; null lists the person's home folder. */
  'desktop:folder': (path: string | null) => FolderList
  /** Where a name or a path that was typed in a folder leads, and what is there. */
  'desktop:look-up': (folder: string, typed: string) => { readonly path: string; readonly kind: PathKind }
  /** Makes a folder in another and gives its path. */
  'desktop:make-folder': (parent: string, name: string) => string
}

export type DesktopOneWays = PageOneWays & {
  /** The page wanted to open or go to another address. */
  'desktop:open': (address: string) => void
  /** The window gained or lost the person's attention. */
  'desktop:state': (state: WindowState) => void
  'desktop:notification-clicked': (id: number) => void
  /** Answers "desktop:pick-path" by its id; null when the person chose none. */
  'desktop:path-picked': (id: number, path: string | null) => void
}

export type DesktopEvents = PageEvents & {
  'desktop:notify': (id: number, title: string, body: string, silent: boolean) => void
  /** The page is to have the person choose a path: this system has no dialog of its own for it. */
  'desktop:pick-path': (id: number, question: PathQuestion) => void
}

export type WindowState = {
  readonly focused: boolean
  /** False while the window is minimised. */
  readonly visible: boolean
}

/** The extension is in lower case, without its dot. */
export type FileType = { readonly name: string; readonly extension: string }

export type FileToOpen = {
  readonly title: string
  /** In place of "Open", where the dialog allows it. */
  readonly button?: string
  readonly type?: FileType
}

export type FileToSave = {
  readonly title: string
  /** Where the dialog begins, and the name that it proposes. */
  readonly folder: string
  readonly name: string
  readonly type?: FileType
}

export type PathQuestion =
  | { readonly kind: 'folder'; readonly title: string }
  | ({ readonly kind: 'open' } & FileToOpen)
  | ({ readonly kind: 'save' } & FileToSave)

export type PathKind = 'folder' | 'file' | 'none'

export type FolderEntry = { readonly name: string; readonly path: string }

/** One folder, as the page's own dialog shows it: by name, without what is hidden. */
export type FolderList = {
  readonly path: string
  /** The folder it lies in; null at the top. */
  readonly parent: string | null
  readonly folders: readonly FolderEntry[]
  readonly files: readonly FolderEntry[]
}

/** The page's global under which the shell finds a held file by its key. */
export const HELD_FILES = 'halvoHeldFiles'
