/**
 * The app's one window: a Chromium of its own that shows the page. What happens to it reaches the engine as
 * plain events; nothing outside this folder knows what it runs on.
 */
import { EventEmitter } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type {
  DesktopEvents,
  FileToOpen,
  FileToSave,
  PathQuestion,
  WindowState,
} from '../shared/channels/desktop'
import { HELD_FILES } from '../shared/channels/desktop'
import type { Chromium } from './chromium'
import { copyPicture } from './copyPicture'
import { pickInSystemDialog } from './dialogs'
import { EmbeddedPages } from './embeddedPages'
import { downloadsFolder } from './folders'
import type { FileFor, SeenFile } from './fileScheme'
import { openAddress } from './open'
import { openWindow, showAppearance, type Appearance, type OpenWindow, type WindowLook } from './openWindow'
import { listFolder, lookUp, makeFolder } from './pageDialog'
import { startWindowServer, WINDOW_ORIGIN, type Handlers, type WindowServer } from './windowServer'

type Bounds = {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

type WindowOptions = WindowLook & {
  readonly page: { readonly folder: string; readonly developmentUrl?: string | undefined }
  /** The page's channels. */
  readonly handlers: Handlers
  readonly fileFor: FileFor
  /** Whether a browser session is that of an open project: only in those may the page show other sites. */
  readonly isProjectSession: (partition: string) => boolean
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

type Notice = {
  readonly title: string
  readonly body: string
  readonly silent: boolean
  readonly onClick: () => void
}

/** Some systems never minimise a window. */
const MINIMIZE_MS = 1000
const LOOK_EVERY_MS = 20

const NEW: WindowState = { focused: false, visible: true }

const CLOSE_MS = 5000

/** How long a window that closes has to say what it hasn't saved, and how long that is on its way. */
const LAST_WORDS_MS = 500
const SENT_MS = 50

const MOST_TRIES = 10
const RETRY_MS = 250

/** What the browser says of a load that a newer one has replaced. */
const ANOTHER_LOAD = 'net::ERR_ABORTED'

/**
 * `launch` brings up the empty window, which takes longest, while the engine is still getting ready; `load`
 * shows the page in it. After "gone", `load` brings back whatever is missing.
 */
export class AppWindow extends EventEmitter<WindowEvents> {
  /** The pages of other sites that it shows. */
  readonly embeddedPages: EmbeddedPages
  readonly #options: WindowOptions
  #appearance: Appearance
  #server: Promise<WindowServer> | undefined
  #opened: Promise<OpenWindow> | undefined
  /** When the newest browser's process is gone. */
  #ended: Promise<unknown> | undefined
  #state = NEW
  readonly #notices = new Map<number, Notice>()
  #lastNotice = 0
  /** The question that the page's own dialog shows, and who waits for its answer. */
  #pathPick: { readonly id: number; readonly answer: (path: string | null) => void } | undefined
  #send: WindowServer['send'] = () => undefined

  constructor(options: WindowOptions) {
    super()
    this.#options = options
    this.#appearance = options.appearance
    this.embeddedPages = new EmbeddedPages({
      isProjectSession: options.isProjectSession,
      silent: options.hidden,
      send: (channel, ...args) => this.send(channel, ...args),
    })
  }

  get focused(): boolean {
    return this.#state.focused
  }

  get visible(): boolean {
    return this.#state.visible
  }

  launch(): Promise<void> {
    return this.#unlessLost(async () => undefined)
  }

  /** Resolves when the page has begun to show. */
  load(): Promise<void> {
    return this.#unlessLost(async ({ session, letIn }) => {
      for (let tries = 1; ; tries++) {
        await letIn()
        const { errorText } = await session.send('Page.navigate', { url: WINDOW_ORIGIN })
        if (!errorText || errorText === ANOTHER_LOAD) return
        if (tries === MOST_TRIES) throw new Error(`The window's page can't load: ${errorText}`)
        await wait(RETRY_MS) // The browser's network process may be starting anew.
      }
    })
  }

  /** Sends an event to the page. Without a page it is dropped: a page starts from a snapshot. */
  send(channel: string, ...args: readonly unknown[]): void {
    this.#send(channel, args)
  }

  setAppearance(appearance: Appearance): void {
    this.#appearance = appearance
    void this.#opened?.then(({ session }) => showAppearance(session, appearance)).catch(ignoreClosed)
  }

  /** Shows a system notification; without a page there is none. */
  notify(notice: Notice): void {
    this.#notices.set(++this.#lastNotice, notice)
    this.#tell('desktop:notify', this.#lastNotice, notice.title, notice.body, notice.silent)
  }

  /** Has the person choose a folder; null when they choose none. */
  pickFolder(title: string): Promise<string | null> {
    return this.#pickPath({ kind: 'folder', title })
  }

  /** Has the person choose a file that is there; null when they choose none. */
  pickFileToOpen(wanted: FileToOpen): Promise<string | null> {
    return this.#pickPath({ ...wanted, kind: 'open' })
  }

  /** Asks where to save, beginning in Downloads; null for nowhere. A file that is there may be replaced. */
  pickFileToSave(wanted: Pick<FileToSave, 'name'> & Partial<FileToSave>): Promise<string | null> {
    const { title = 'Save as', folder = downloadsFolder() } = wanted
    return this.#pickPath({ ...wanted, kind: 'save', title, folder })
  }

  /** Brings the window in front of other apps, also from being minimised; some systems only flash it. */
  async focus(): Promise<void> {
    const { session } = await this.#window()
    const { bounds } = await session.send('Browser.getWindowForTarget')
    if (bounds.windowState === 'minimized') await this.restore()
    await session.send('Page.bringToFront')
  }

  /** Waits until the system has done so: before, it would ignore that the window is to come back. */
  async minimize(): Promise<void> {
    await this.#setWindow({ windowState: 'minimized' })
    const { session } = await this.#window()
    for (let waited = 0; waited < MINIMIZE_MS; waited += LOOK_EVERY_MS) {
      const { bounds } = await session.send('Browser.getWindowForTarget')
      if (bounds.windowState === 'minimized') return
      await wait(LOOK_EVERY_MS)
    }
  }

  async restore(): Promise<void> {
    await this.#setWindow({ windowState: 'normal' })
  }

  async bounds(): Promise<Bounds> {
    const { session } = await this.#window()
    const { bounds } = await session.send('Browser.getWindowForTarget')
    return { x: bounds.left ?? 0, y: bounds.top ?? 0, width: bounds.width ?? 0, height: bounds.height ?? 0 }
  }

  /** Does nothing to a window that fills the screen or is minimised. */
  async setBounds({ x, y, width, height }: Bounds): Promise<void> {
    const { session } = await this.#window()
    const { bounds } = await session.send('Browser.getWindowForTarget')
    if (bounds.windowState === 'normal') await this.#setWindow({ left: x, top: y, width, height })
  }

  /** A picture of the page as it would be drawn now, as PNG. */
  async capture(): Promise<Buffer> {
    const { session } = await this.#window()
    return Buffer.from((await session.send('Page.captureScreenshot', { format: 'png' })).data, 'base64')
  }

  /** Puts an image file on the clipboard; false when it can't be read as an image. */
  async copyPicture(file: SeenFile): Promise<boolean> {
    const { session } = await this.#window()
    return await copyPicture(session, file)
  }

  /** Runs an expression in the page and gives its plain value. */
  async evaluate(expression: string): Promise<unknown> {
    const { session } = await this.#window()
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      returnByValue: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  /** Ends the window for good, without "closed". A browser that takes too long is left to end with the engine. */
  async close(): Promise<void> {
    this.removeAllListeners()
    const ended = this.#opened
      ?.then(async ({ browser, session }) => {
        // What the page saves as it goes would go down with the browser. One that hangs has nothing to say.
        const expression = "dispatchEvent(new Event('pagehide'))"
        const said = session.send('Runtime.evaluate', { expression }).catch(ignoreClosed)
        await Promise.race([said, wait(LAST_WORDS_MS)])
        await wait(SENT_MS)
        await browser.send('Browser.close')
      })
      .catch(ignoreClosed)
    await Promise.race([Promise.all([ended, this.#ended, this.embeddedPages.close()]), wait(CLOSE_MS)])
    ;(await this.#server)?.close()
  }

  async #pickPath(question: PathQuestion): Promise<string | null> {
    const chosen = this.#options.hidden ? undefined : await pickInSystemDialog(question)
    if (chosen !== undefined) return chosen
    // The page shows one at a time.
    this.#pathPick?.answer(null)
    return await new Promise(answer => {
      this.#pathPick = { id: (this.#pathPick?.id ?? 0) + 1, answer }
      this.#tell('desktop:pick-path', this.#pathPick.id, question)
    })
  }

  #window(): Promise<OpenWindow> {
    this.#server ??= this.#serve()
    this.#opened ??= this.#open(this.#server)
    return this.#opened
  }

  /** A browser that ends meanwhile is no failure here: "gone" tells of it, and whoever hears that loads anew. */
  async #unlessLost(work: (window: OpenWindow) => Promise<void>): Promise<void> {
    const opening = this.#window()
    try {
      await work(await opening)
    } catch (error) {
      if (this.#opened === opening) throw error
    }
  }

  async #open(serving: Promise<WindowServer>): Promise<OpenWindow> {
    const look = { ...this.#options, appearance: this.#appearance }
    const server = await serving
    const opened = await openWindow(look, server, look.fileFor, chromium => this.#watchEnd(chromium))
    opened.session.on('Inspector.targetCrashed', () => this.emit('gone', 'crashed'))
    return opened
  }

  #watchEnd({ closed, ended }: Chromium): void {
    this.#ended = ended
    void closed.then(() => {
      this.#opened = undefined
      this.#state = NEW
      void ended.then(([code, signal]) => {
        if (code === 0) this.emit('closed')
        else this.emit('gone', signal ?? `exit code ${code}`)
      })
    })
  }

  async #serve(): Promise<WindowServer> {
    const handlers = this.embeddedPages.before(this.#options.handlers)
    const own: Handlers = {
      request: (channel, args) => {
        const [about, name] = args
        switch (channel) {
          case 'desktop:file-path':
            return this.#pathOfHeldFile(String(about))
          case 'desktop:folder':
            return listFolder(typeof about === 'string' ? about : null)
          case 'desktop:look-up':
            return lookUp(String(about), String(name))
          case 'desktop:make-folder':
            return makeFolder(String(about), String(name))
          default:
            return handlers.request(channel, args)
        }
      },
      message: (channel, args) => {
        if (!this.#hear(channel, args)) handlers.message(channel, args)
      },
    }
    // The page tries again by itself.
    const letInAgain = (): void => void this.#opened?.then(({ letIn }) => letIn()).catch(ignoreClosed)
    const server = await startWindowServer(this.#options.page, own, letInAgain)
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
        this.#notices.delete(Number(about))
        return true
      case 'desktop:path-picked':
        if (this.#pathPick?.id === Number(about))
          this.#pathPick.answer(typeof chosen === 'string' ? chosen : null)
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
    const { session } = await this.#window()
    const expression = `globalThis[${JSON.stringify(HELD_FILES)}].get(${JSON.stringify(key)})`
    const { result } = await session.send('Runtime.evaluate', { expression })
    if (!result.objectId) return null
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId })
    return path || null
  }

  async #setWindow(bounds: Protocol.Browser.Bounds): Promise<void> {
    const { session } = await this.#window()
    const { windowId } = await session.send('Browser.getWindowForTarget')
    await session.send('Browser.setWindowBounds', { windowId, bounds })
  }
}

/** A window that closes meanwhile takes its commands with it. */
const ignoreClosed = (): void => undefined
