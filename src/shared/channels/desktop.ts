/** What the page and the desktop shell tell each other, beside the app's own channels on the same socket. */
import type { PageEvents, PageOneWays, PageRequests } from './embeddedPages'

export type DesktopRequests = PageRequests & {
  /** Where a dropped or picked file lies, by the key under which the page holds it; null when nowhere. */
  'desktop:file-path': (key: string) => string | null
  /** The folders in a folder, for the page's own folder dialog; null lists the person's home folder. */
  'desktop:folders': (path: string | null) => FolderList
  /** Makes a folder in another and gives its path. */
  'desktop:make-folder': (parent: string, name: string) => string
}

export type DesktopOneWays = PageOneWays & {
  /** The page wanted to open or go to another address. */
  'desktop:open': (address: string) => void
  /** The window gained or lost the person's attention. */
  'desktop:state': (state: WindowState) => void
  'desktop:notification-clicked': (id: number) => void
  /** Answers "desktop:pick-folder" by its id; null when the person chose none. */
  'desktop:folder-picked': (id: number, path: string | null) => void
}

export type DesktopEvents = PageEvents & {
  'desktop:notify': (id: number, title: string, body: string, silent: boolean) => void
  /** The page is to have the person choose a folder: this system has no dialog of its own for it. */
  'desktop:pick-folder': (id: number, title: string) => void
}

export type WindowState = {
  readonly focused: boolean
  /** False while the window is minimised. */
  readonly visible: boolean
}

/** One folder, as the page's own folder dialog shows it. */
export type FolderList = {
  readonly path: string
  /** The folder it lies in; null at the top. */
  readonly parent: string | null
  /** By name; hidden ones are left out. */
  readonly folders: readonly { readonly name: string; readonly path: string }[]
}

/** The page's global under which the shell finds a held file by its key. */
export const HELD_FILES = 'halvoHeldFiles'
