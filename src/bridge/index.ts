/**
 * The window's one way to the engine and the system: the global `app`. It is loaded before the page's own
 * scripts, holds no state and no logic, and is put together from one group of members per feature.
 */
import { appApi } from './app'
import { boardApi } from './board'
import { connectionApi } from './connection'
import { desktopApi } from './desktop'
import { documentsApi } from './documents'
import { editorApi } from './editor'
import { closeEarlierPages, embeddedPages } from './embeddedPages'
import { gitApi } from './git'
import { libraryApi } from './library'
import { keepPageInPlace } from './page'
import { previewApi } from './preview'
import { projectsApi } from './projects'
import { setupApi } from './setup'
import { teamApi } from './team'
import { updatesApi } from './updates'

const bridge = {
  ...appApi,
  ...projectsApi,
  ...teamApi,
  ...libraryApi,
  ...gitApi,
  ...editorApi,
  ...updatesApi,
  ...boardApi,
  ...connectionApi,
  ...documentsApi,
  ...previewApi,
  ...setupApi,
  ...desktopApi,
  embeddedPages,
}

export type Bridge = typeof bridge

Object.defineProperty(globalThis, 'app', { value: Object.freeze(bridge), enumerable: true })
keepPageInPlace()
closeEarlierPages()
