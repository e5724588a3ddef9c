/** Opens the browser that is the app's window, and makes its one page ready for the app. */
import { join } from 'node:path'
import { PACKAGED } from '../shared/app/build'
import { startChromium, type Chromium } from './chromium'
import { switchValue } from './commandLine'
import type { Session } from './devtools'
import { type FileFor, serveFileScheme } from './fileScheme'
import { userDataFolder } from './folders'
import { openAddress } from './open'
import { openAtLastPlace } from './preferences'
import { WINDOW_HOST, WINDOW_ORIGIN, type WindowServer } from './windowServer'

export type Appearance = 'system' | 'light' | 'dark'

export type WindowLook = {
  readonly title: string
  readonly width: number
  readonly height: number
  /** The grounds before the page's first paint. */
  readonly background: { readonly light: string; readonly dark: string }
  readonly appearance: Appearance
  /** Nothing shows, takes focus or sounds. */
  readonly hidden: boolean
}

/**
 * By this a Linux desktop knows the window as the app's, with its name and icon. On Wayland Chromium makes it from
 * the window's first address, whatever else it is told, so on X11 the window is given the same.
 */
export const WINDOW_CLASS = `chrome-${WINDOW_HOST}__-Default`

export type OpenWindow = {
  readonly browser: Session
  /** The way to give the page orders. */
  readonly session: Session
  /** Gives the page the server's secret. It is lost when the browser's network process ends. */
  readonly letIn: () => Promise<unknown>
}

/**
 * Resolves with an empty window in the colour of its ground, which may load the app. `onStarted` is given the browser
 * as soon as there is one: from then on it can end by itself.
 */
export const openWindow = async (
  look: WindowLook,
  server: WindowServer,
  fileFor: FileFor,
  onStarted: (chromium: Chromium) => void,
): Promise<OpenWindow> => {
  const port = switchValue('--remote-debugging-port')
  const chromium = await startChromium({
    profile: join(userDataFolder(), 'window'),
    hidden: look.hidden,
    args: [
      // Of the app's own origin, so that the process for its page starts along with the browser.
      `--app=${server.showFirst(emptyPage(look))}`,
      `--window-size=${look.width},${look.height}`,
      `--class=${WINDOW_CLASS}`,
      // Or what the page stores reaches the disk up to a minute later, and a crash costs it that.
      '--enable-aggressive-domstorage-flushing',
      `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${server.port}`,
      // Hides the browser's own bar about the switch above.
      '--test-type',
      ...(port && !PACKAGED ? [`--remote-debugging-port=${port}`] : []),
    ],
    // A process in reserve for another site, which would start before the page's own, and one for what pages store.
    without: ['SpareRendererForSitePerProcess', 'StorageServiceOutOfProcess'],
    preferences: [openAtLastPlace(WINDOW_HOST)],
    begin: firstPage,
  })
  onStarted(chromium)
  const { browser, begun } = chromium
  const { session, targetId } = begun
  keepOnePage(browser, session, targetId)
  const cookie = { ...server.cookie, url: WINDOW_ORIGIN, httpOnly: true, sameSite: 'Strict' } as const
  const letIn = () => session.send('Network.setCookie', cookie)
  let first: Promise<unknown> | undefined = letIn()
  // The page's process answers this one, and is still starting: it has the order by the time it draws.
  showAppearance(session, look.appearance).catch(ignoreClosed)
  await Promise.all([
    session.send('Inspector.enable'),
    session.send('Browser.grantPermissions', {
      permissions: ['notifications', 'clipboardSanitizedWrite', 'clipboardReadWrite'],
      origin: WINDOW_ORIGIN,
    }),
    serveFileScheme(session, fileFor),
    first,
  ])
  return {
    browser,
    session,
    letIn: () => {
      const isIn = first ?? letIn()
      first = undefined
      return isIn
    },
  }
}

/** The page's media query follows, as it would follow the system's own change. */
export const showAppearance = async (session: Session, appearance: Appearance): Promise<void> => {
  const value = appearance === 'system' ? '' : appearance
  await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
}

/** Nothing but the window's title and its ground. */
const emptyPage = ({ title, background, appearance }: WindowLook): string => {
  const ground = (color: string): string => `html{background:${color}}`
  const { light, dark } = background
  const styles = {
    light: ground(light),
    dark: ground(dark),
    system: `${ground(light)}@media(prefers-color-scheme:dark){${ground(dark)}}`,
  }
  return `<!doctype html><title>${title}</title><style>${styles[appearance]}</style>`
}

type Page = { readonly session: Session; readonly targetId: string }

const PAGES = [{ type: 'page' }]

export const firstPage = async (browser: Session): Promise<Page> => {
  const attached = new Promise<Page>(resolve => {
    browser.once('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId } }) =>
      resolve({ session: browser.attached(sessionId), targetId }),
    )
  })
  await Promise.all([
    browser.send('Target.setDiscoverTargets', { discover: true, filter: PAGES }),
    browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: false,
      flatten: true,
      filter: PAGES,
    }),
  ])
  return await attached
}

/** Another page that opens all the same is closed, and its address leaves the app. The app ends with its own. */
const keepOnePage = (browser: Session, session: Session, own: string): void => {
  const others = new Set<string>()
  browser.on('Target.targetCreated', ({ targetInfo: { targetId, url } }) => {
    if (targetId === own) return
    others.add(targetId)
    sendAway(targetId, url)
  })
  // Its address may come a moment after the page.
  const sendAway = (targetId: string, url: string): void => {
    if (!url || !others.delete(targetId)) return
    openAddress(url)
    browser.send('Target.closeTarget', { targetId }).catch(ignoreClosed)
  }
  browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
    // No way may lead back from the app to the empty page.
    if (targetId === own) session.send('Page.resetNavigationHistory').catch(ignoreClosed)
    else sendAway(targetId, url)
  })
  browser.on('Target.targetDestroyed', ({ targetId }) => {
    if (targetId === own) browser.send('Browser.close').catch(ignoreClosed)
  })
}

/** A window that closes meanwhile takes its commands with it. */
const ignoreClosed = (): void => undefined
