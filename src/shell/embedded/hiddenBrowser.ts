/**
 * A second Chromium without a window: the browser session of one project. Whatever its pages keep (cookies,
 * sign-ins, caches) lies in its profile folder and stays in that project.
 */
import { EventEmitter, once } from 'node:events'
import type { Session } from '../devtools'
import type { Copied } from '../../shared/channels/embeddedPages'
import { startChromium } from '../chromium'
import { CLIPBOARD_ORIGIN, HiddenClipboard } from './clipboard'

type HiddenBrowserStart = {
  readonly profile: string
  readonly userAgent: string
  /** Its pages make no sound. */
  readonly silent: boolean
}

type Events = {
  /** A page asked for a window of its own, to show this address in it. */
  popup: [opener: string, address: string]
  /** A page copied something. Heard from the first time on that the clipboard was asked for. */
  copied: [copied: Copied]
  /** Also when it crashed, or the whole browser ended. */
  pageClosed: [id: string]
  /** It ended, by itself or because it was closed. */
  gone: []
}

export class HiddenBrowser extends EventEmitter<Events> {
  readonly #browser: Session
  readonly #pages = new Set<string>()
  #clipboard: Promise<HiddenClipboard> | undefined

  private constructor(browser: Session) {
    super()
    this.#browser = browser
  }

  static async start({ profile, userAgent, silent }: HiddenBrowserStart): Promise<HiddenBrowser> {
    const { closed, begun } = await startChromium({
      profile,
      hidden: false, // That would also take away scroll bars and sound.
      args: [
        '--headless=new',
        '--no-startup-window',
        // Many sites refuse a browser that says it shows nothing. This one is shown.
        `--user-agent=${userAgent.replace('Headless', '')}`,
        '--deny-permission-prompts',
        // A page may ask for a window at any time: it gets none, see `#takeOver`.
        '--disable-popup-blocking',
        // A page that comes back out of this cache is lost to the engine.
        '--disable-back-forward-cache',
        ...(silent ? ['--mute-audio'] : []),
      ],
      begin: async browser => {
        const started = new HiddenBrowser(browser)
        await started.#prepare()
        return started
      },
    })
    void closed.then(() => begun.#ended())
    return begun
  }

  /** Opens a blank page that sleeps until something shows or uses it. */
  async openPage(): Promise<{ readonly id: string; readonly session: Session }> {
    const { targetId } = await this.#browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
      background: true,
      windowState: 'minimized',
    })
    this.#pages.add(targetId)
    return { id: targetId, session: await this.attach(targetId) }
  }

  /** A connection of its own to a page. */
  async attach(pageId: string): Promise<Session> {
    const { sessionId } = await this.#browser.send('Target.attachToTarget', {
      targetId: pageId,
      flatten: true,
    })
    return this.#browser.attached(sessionId)
  }

  async detach(session: Session): Promise<void> {
    await this.#browser.send('Target.detachFromTarget', { sessionId: session.id })
  }

  async closePage(pageId: string): Promise<void> {
    await this.#browser.send('Target.closeTarget', { targetId: pageId })
  }

  /** What its pages copy and paste. */
  clipboard(): Promise<HiddenClipboard> {
    if (!this.#clipboard) {
      this.#clipboard = this.#openClipboard()
      this.#clipboard.catch(ignoreClosed) // Not everyone who has it opened waits for it.
    }
    return this.#clipboard
  }

  /** Ends it, with all it keeps written to disk. */
  async close(): Promise<void> {
    const gone = once(this, 'gone')
    await this.#browser.send('Browser.close').catch(ignoreClosed)
    await gone
  }

  async #prepare(): Promise<void> {
    this.#browser.on('Target.attachedToTarget', ({ sessionId, targetInfo: { targetId, openerId } }) => {
      const session = this.#browser.attached(sessionId)
      const ready = openerId ? this.#takeOver(session, targetId, openerId) : Promise.resolve()
      void ready.then(() => session.send('Runtime.runIfWaitingForDebugger')).catch(ignoreClosed)
    })
    this.#browser.on('Target.targetDestroyed', ({ targetId }) => this.#closed(targetId))
    // The browser keeps such a page, which shows and answers nothing any more.
    this.#browser.on('Target.targetCrashed', ({ targetId }) => {
      this.#closed(targetId)
      void this.closePage(targetId).catch(ignoreClosed)
    })
    await Promise.all([
      this.#browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      this.#browser.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
      this.#browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
    ])
  }

  /** Closes a new window before it sends its first request, and passes on where that would have gone. */
  async #takeOver(popup: Session, id: string, opener: string): Promise<void> {
    popup.once('Fetch.requestPaused', ({ request }) => {
      void this.closePage(id).catch(ignoreClosed)
      this.emit('popup', opener, request.url)
    })
    await popup.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  #closed(pageId: string): void {
    if (this.#pages.delete(pageId)) this.emit('pageClosed', pageId)
  }

  #ended(): void {
    for (const id of this.#pages) this.#closed(id)
    this.emit('gone')
  }

  async #openClipboard(): Promise<HiddenClipboard> {
    await this.#browser.send('Browser.grantPermissions', {
      origin: CLIPBOARD_ORIGIN,
      permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite'],
    })
    const { session } = await this.openPage()
    return await HiddenClipboard.open(session, copied => this.emit('copied', copied))
  }
}

/** A page that closes meanwhile takes its commands with it. */
export const ignoreClosed = (): void => undefined
