/**
 * The app's one window: a Chromium of its own that shows the page. What happens to it reaches the engine as
 * plain events; nothing outside this folder knows what it runs on.
 */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import type { Browser, CDPSession, Page, Protocol, Target } from 'puppeteer-core'
import { PRODUCT_ID } from '../shared/brand'
import { PACKAGED } from '../shared/build'
import { HELD_FILES, type DesktopEvents, type WindowState } from '../shared/desktop'
import { startChromium } from './chromium'
import { switchValue } from './commandLine'
import { listFolders, makeFolder, pickInSystemDialog } from './dialogs'
import { serveFileScheme } from './fileScheme'
import { userDataFolder } from './folders'
import { openAddress } from './open'
import {
  startWindowServer,
  WINDOW_HOST,
  WINDOW_ORIGIN,
  type Handlers,
  type WindowServer,
} from './windowServer'

export type Appearance = 'system' | 'light' | 'dark'

export type Bounds = {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export type WindowOptions = {
  readonly title: string
  readonly width: number
  readonly height: number
  /** The grounds before the page's first paint. */
  readonly background: { readonly light: string; readonly dark: string }
  readonly appearance: Appearance
  /** Nothing shows, takes focus or sounds. */
  readonly hidden: boolean
  readonly page: { readonly folder: string; readonly developmentUrl?: string | undefined }
  /** The page's channels. */
  readonly handlers: Handlers
  /** The local file behind an address of the private file scheme, if the page may see it. */
  readonly fileFor: (address: string) => string | undefined
}

type WindowEvents = {
  /** The person closed it. */
  closed: []
  /** The page's process, or the whole browser, ended by itself. */
  gone: [reason: string]
  /** It came back from being minimised. */
  restored: []
  focused: []
}

export type Notice = {
  readonly title: string
  readonly body: string
  readonly silent: boolean
  readonly onClick: () => void
}

/**
 * `launch` brings up the empty window, which takes longest, while the engine is still getting ready; `load`
 * shows the page in it. After "gone", `load` brings back whatever is missing.
 */
export class AppWindow extends EventEmitter<WindowEvents> {
  readonly #options: WindowOptions
  #appearance: Appearance
  #server: Promise<WindowServer> | undefined
  #opened: Promise<Opened> | undefined
  #state: WindowState = { focused: false, visible: false }
  readonly #notices = new Map<number, Notice>()
  #lastNotice = 0
  /** What to do with the folder that the person chooses in the page's own dialog, by the question's id. */
  readonly #folderPicks = new Map<number, (path: string | null) => void>()
  #lastFolderPick = 0
  #send: WindowServer['send'] = () => undefined

  constructor(options: WindowOptions) {
    super()
    this.#options = options
    this.#appearance = options.appearance
  }

  get focused(): boolean {
    return this.#state.focused
  }

  get visible(): boolean {
    return this.#state.visible
  }

  launch(): Promise<Opened> {
    this.#server ??= this.#serve()
    this.#opened ??= this.#open(this.#server)
    return this.#opened
  }

  /** Resolves when the page has begun to show. */
  async load(): Promise<void> {
    const { page } = await this.launch()
    await page.goto(WINDOW_ORIGIN, { waitUntil: 'domcontentloaded' })
  }

  /** Sends an event to the page. Without a page it is dropped: a page starts from a snapshot. */
  send(channel: string, ...args: readonly unknown[]): void {
    this.#send(channel, args)
  }

  setAppearance(appearance: Appearance): void {
    this.#appearance = appearance
    void this.#opened?.then(({ session }) => emulate(session, appearance)).catch(ignoreClosed)
  }

  /** Shows a system notification; without a page there is none. */
  notify(notice: Notice): void {
    this.#notices.set(++this.#lastNotice, notice)
    this.#tell('desktop:notify', this.#lastNotice, notice.title, notice.body, notice.silent)
  }

  /** Has the person choose a folder; null when they choose none. */
  async pickFolder(title: string): Promise<string | null> {
    const chosen = this.#options.hidden ? undefined : await pickInSystemDialog(title)
    if (chosen !== undefined) return chosen
    return await new Promise(resolve => {
      this.#folderPicks.set(++this.#lastFolderPick, resolve)
      this.#tell('desktop:pick-folder', this.#lastFolderPick, title)
    })
  }

  /** Restores the window and brings it in front of other apps; some systems only flash it. */
  async focus(): Promise<void> {
    const { page } = await this.launch()
    await this.#setWindow({ windowState: 'normal' })
    await page.bringToFront()
  }

  async minimize(): Promise<void> {
    await this.#setWindow({ windowState: 'minimized' })
  }

  async restore(): Promise<void> {
    await this.#setWindow({ windowState: 'normal' })
  }

  async bounds(): Promise<Bounds> {
    const { session } = await this.launch()
    const { bounds } = await session.send('Browser.getWindowForTarget')
    return { x: bounds.left ?? 0, y: bounds.top ?? 0, width: bounds.width ?? 0, height: bounds.height ?? 0 }
  }

  async setBounds({ x, y, width, height }: Bounds): Promise<void> {
    await this.#setWindow({ left: x, top: y, width, height })
  }

  /** A picture of the page as it would be drawn now, as PNG. */
  async capture(): Promise<Buffer> {
    const { session } = await this.launch()
    return Buffer.from((await session.send('Page.captureScreenshot', { format: 'png' })).data, 'base64')
  }

  /** Runs an expression in the page and gives its plain value. */
  async evaluate(expression: string): Promise<unknown> {
    const { page } = await this.launch()
    return await page.evaluate(expression)
  }

  /** Ends the window for good, without "closed". */
  async close(): Promise<void> {
    this.removeAllListeners()
    const opened = await this.#opened?.catch(() => undefined)
    await opened?.browser.close().catch(ignoreClosed)
    ;(await this.#server)?.close()
  }

  async #open(serving: Promise<WindowServer>): Promise<Opened> {
    const server = await serving
    const { hidden, width, height } = this.#options
    const port = switchValue('--remote-debugging-port')
    const browser = await startChromium({
      profile: join(userDataFolder(), 'window'),
      hidden,
      args: [
        `--app=data:text/html,${encodeURIComponent(this.#ground())}`,
        `--window-size=${width},${height}`,
        `--class=${PRODUCT_ID}`,
        `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${server.port}`,
        // Hides the browser's own bar about the switch above.
        '--test-type',
        ...(port && !PACKAGED ? [`--remote-debugging-port=${port}`] : []),
      ],
    })
    browser.process()?.once('exit', (code, signal) => this.#ended(code, signal))
    const target = await browser.waitForTarget(isPage, { timeout: 0 })
    const page = await target.page()
    if (!page) throw new Error('The window has no page.')
    const session = await page.createCDPSession()
    closeStrayPages(browser, target)
    page.on('error', () => this.emit('gone', 'crashed'))
    // Where a browser goes on without a window, the closed page is the closed window.
    page.once('close', () => void browser.close().catch(ignoreClosed))
    await Promise.all([
      session.send('Network.setCookie', {
        ...server.cookie,
        url: WINDOW_ORIGIN,
        httpOnly: true,
        sameSite: 'Strict',
      }),
      session.send('Browser.grantPermissions', { permissions: ['notifications'], origin: WINDOW_ORIGIN }),
      serveFileScheme(session, this.#options.fileFor),
      emulate(session, this.#appearance),
    ])
    return { browser, page, session }
  }

  /** What stands in the window until the page comes: nothing but its ground. */
  #ground(): string {
    const { title, background } = this.#options
    const ground = (color: string): string => `html{background:${color}}`
    const { light, dark } = background
    const styles = {
      light: ground(light),
      dark: ground(dark),
      system: `${ground(light)}@media(prefers-color-scheme:dark){${ground(dark)}}`,
    }
    return `<title>${title}</title><style>${styles[this.#appearance]}</style>`
  }

  #ended(code: number | null, signal: NodeJS.Signals | null): void {
    this.#opened = undefined
    this.#state = { focused: false, visible: false }
    if (code === 0) this.emit('closed')
    else this.emit('gone', signal ?? `exit code ${code}`)
  }

  async #serve(): Promise<WindowServer> {
    const { page, handlers } = this.#options
    const server = await startWindowServer(page, {
      request: (channel, args) => {
        const [about, name] = args
        switch (channel) {
          case 'desktop:file-path':
            return this.#pathOfHeldFile(String(about))
          case 'desktop:folders':
            return listFolders(typeof about === 'string' ? about : null)
          case 'desktop:make-folder':
            return makeFolder(String(about), String(name))
          default:
            return handlers.request(channel, args)
        }
      },
      message: (channel, args) => {
        if (!this.#hear(channel, args)) handlers.message(channel, args)
      },
    })
    this.#send = server.send
    return server
  }

  /** Takes what the page tells the shell; false when the message is the engine's. */
  #hear(channel: string, [about, chosen]: unknown[]): boolean {
    switch (channel) {
      case 'desktop:open':
        openAddress(String(about))
        return true
      case 'desktop:state':
        this.#setState(about as WindowState)
        return true
      case 'desktop:notification-clicked':
        this.#notices.get(Number(about))?.onClick()
        return true
      case 'desktop:folder-picked':
        this.#folderPicks.get(Number(about))?.(typeof chosen === 'string' ? chosen : null)
        this.#folderPicks.delete(Number(about))
        return true
      default:
        return false
    }
  }

  #setState(state: WindowState): void {
    const before = this.#state
    this.#state = state
    if (state.visible && !before.visible) this.emit('restored')
    if (state.focused && !before.focused) this.emit('focused')
  }

  #tell<Name extends keyof DesktopEvents>(channel: Name, ...args: Parameters<DesktopEvents[Name]>): void {
    this.#send(channel, args)
  }

  async #pathOfHeldFile(key: string): Promise<string | null> {
    const { session } = await this.launch()
    const expression = `globalThis[${JSON.stringify(HELD_FILES)}].get(${JSON.stringify(key)})`
    const { result } = await session.send('Runtime.evaluate', { expression })
    if (!result.objectId) return null
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId })
    return path || null
  }

  async #setWindow(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { session } = await this.launch()
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds })
  }
}

type Opened = { readonly browser: Browser; readonly page: Page; readonly session: CDPSession }

const isPage = (target: Target): boolean => target.type() === 'page'

/** The page's media query follows, as it would follow the system's own change. */
const emulate = async (session: CDPSession, appearance: Appearance): Promise<void> => {
  const value = appearance === 'system' ? '' : appearance
  await session.send('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
}

/** The app has one window. A page that opens all the same is closed, and its address leaves the app. */
const closeStrayPages = (browser: Browser, own: Target): void => {
  browser.on('targetcreated', target => {
    if (target === own || !isPage(target)) return
    openAddress(target.url())
    void target
      .page()
      .then(page => page?.close())
      .catch(ignoreClosed)
  })
}

/** A window that closes meanwhile takes its commands with it. */
const ignoreClosed = (): void => undefined
