/** What the page and the desktop shell tell each other, beside the app's own channels on the same socket. */

export type DesktopRequests = {
  /** Where a dropped or picked file lies, by the key under which the page holds it; null when nowhere. */
  'desktop:file-path': (key: string) => string | null
}

export type DesktopOneWays = {
  /** The page wanted to open or go to another address. */
  'desktop:open': (address: string) => void
  /** The window gained or lost the person's attention. */
  'desktop:state': (state: WindowState) => void
  'desktop:notification-clicked': (id: number) => void
}

export type DesktopEvents = {
  'desktop:notify': (id: number, title: string, body: string, silent: boolean) => void
}

export type WindowState = {
  readonly focused: boolean
  /** False while the window is minimised. */
  readonly visible: boolean
}

/** The page's global under which the shell finds a held file by its key. */
export const HELD_FILES = 'halvoHeldFiles'
