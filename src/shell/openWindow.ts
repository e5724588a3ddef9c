/** Opens the browser that is the app's window, and makes its one page ready for the app. */
import { join } from 'node:path'
import type { Browser, CDPSession, Target } from 'puppeteer-core'
import { PACKAGED } from '../shared/app/build'
import { startChromium, type Chromium } from './chromium'
import { switchValue } from './commandLine'
import { serveFileScheme } from './fileScheme'
import { userDataFolder } from './folders'
import { openAddress } from './open'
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
export const WINDOW_CLASS = 'chrome-_text_html,-Default'

export type OpenWindow = {
  readonly browser: Browser
  /** The way to give the page orders. */
  readonly session: CDPSession
  /** Gives the page the server's secret. It is lost when the browser's network process ends. */
  readonly letIn: () => Promise<unknown>
}

/**
 * Resolves with an empty window in the colour of its ground. `onStarted` is given the browser as soon as there is
 * one: from then on it can end by itself.
 */
export const openWindow = async (
  look: WindowLook,
  server: WindowServer,
  fileFor: (address: string) => string | undefined,
  onStarted: (chromium: Chromium) => void,
): Promise<OpenWindow> => {
  const port = switchValue('--remote-debugging-port')
  const chromium = await startChromium({
    profile: join(userDataFolder(), 'window'),
    hidden: look.hidden,
    args: [
      `--app=${emptyPage(look)}`,
      `--window-size=${look.width},${look.height}`,
      `--class=${WINDOW_CLASS}`,
      `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${server.port}`,
      // Hides the browser's own bar about the switch above.
      '--test-type',
      ...(port && !PACKAGED ? [`--remote-debugging-port=${port}`] : []),
    ],
  })
  onStarted(chromium)
  const { browser } = chromium
  const ended = new AbortController()
  browser.once('disconnected', () => ended.abort())
  const target = await browser.waitForTarget(isPage, { timeout: 0, signal: ended.signal })
  keepOnePage(browser, target)
  const session = await target.createCDPSession()
  // No way may lead back from the app to the empty page.
  browser.on('targetchanged', () => {
    session.send('Page.resetNavigationHistory').catch(ignoreClosed)
  })
  await Promise.all([
    session.send('Inspector.enable'),
    session.send('Browser.grantPermissions', {
      permissions: ['notifications', 'clipboardSanitizedWrite', 'clipboardReadWrite'],
      origin: WINDOW_ORIGIN,
    }),
    serveFileScheme(session, fileFor),
    showAppearance(session, look.appearance),
  ])
  const cookie = { ...server.cookie, url: WINDOW_ORIGIN, httpOnly: true, sameSite: 'Strict' } as const
  return { browser, session, letIn: () => session.send('Network.setCookie', cookie) }
}

/** The page's media query follows, as it would follow the system's own change. */
export const showAppearance = async (session: CDPSession, appearance: Appearance): Promise<void> => {
  const value = appearance === 'system' ? '' : appearance
  await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
}

/** The page's address up to the question mark names the window's class; the mark itself is in the page, unseen. */
const emptyPage = ({ title, background, appearance }: WindowLook): string => {
  const ground = (color: string): string => `html{background:${color}}`
  const { light, dark } = background
  const styles = {
    light: ground(light),
    dark: ground(dark),
    system: `${ground(light)}@media(prefers-color-scheme:dark){${ground(dark)}}`,
  }
  const page = `<title>${title}</title><style>html{font-size:0}${styles[appearance]}</style>`
  return `data:text/html,?${encodeURIComponent(page)}`
}

const isPage = (target: Target): boolean => target.type() === 'page'

/** Another page that opens all the same is closed, and its address leaves the app. The app ends with its own. */
const keepOnePage = (browser: Browser, own: Target): void => {
  browser.on('targetcreated', target => {
    if (target === own || !isPage(target)) return
    openAddress(target.url())
    void target
      .page()
      .then(page => page?.close())
      .catch(ignoreClosed)
  })
  browser.on('targetdestroyed', target => {
    if (target === own) void browser.close().catch(ignoreClosed)
  })
}

/** A window that closes meanwhile takes its commands with it. */
const ignoreClosed = (): void => undefined
