/**
 * Pages of other sites in the app's window. They run in browsers of their own, one for each project, without a
 * window; the app's page shows pictures of them and passes on what the person does. So nothing of a visited page
 * ever runs beside the app's own page, and nothing of one project's sign-ins reaches another.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { PageCommand, PageEvents, PageNews } from '../shared/channels/embeddedPages'
import { HiddenBrowser, ignoreClosed } from './embedded/hiddenBrowser'
import { EmbeddedPage, mayOpen } from './embedded/page'
import { userDataFolder } from './folders'
import type { Handlers } from './windowServer'

export type { EmbeddedPage } from './embedded/page'
export type { PageRequest } from './embedded/sending'

type EmbeddedPagesOptions = {
  /** Whether a browser session is that of an open project. No other one gets a page. */
  readonly isProjectSession: (partition: string) => boolean
  /** The pages make no sound. */
  readonly silent: boolean
  /** Sends an event to the window. */
  readonly send: (channel: keyof PageEvents, ...args: readonly unknown[]) => void
}

/** A browser is kept for a while after its last page closed: people come back, and a start takes a second. */
const IDLE_MS = 60_000

export class EmbeddedPages {
  readonly #options: EmbeddedPagesOptions
  /** By the names of their sessions. */
  readonly #browsers = new Map<string, Promise<HiddenBrowser>>()
  /** The ends of the browsers that have no page. */
  readonly #endings = new Map<string, NodeJS.Timeout>()
  readonly #pages = new Map<string, EmbeddedPage>()
  /** Who waits for a page: an entry with the session's name for each. */
  readonly #opening = new Set<{ readonly partition: string }>()
  /** Another one whenever the window begins anew. */
  #window = Symbol('window')

  constructor(options: EmbeddedPagesOptions) {
    this.#options = options
  }

  /** The handlers of the window's messages, with this service before them. */
  before(handlers: Handlers): Handlers {
    return {
      request: (channel, args) => {
        if (channel !== 'desktop:open-page') return handlers.request(channel, args)
        const [partition, address, userAgent] = args
        return this.#open(
          String(partition),
          typeof address === 'string' && address ? address : BLANK,
          String(userAgent),
        )
      },
      message: (channel, args) => {
        if (channel === 'desktop:close-pages') void this.closePages()
        else if (channel === 'desktop:to-page') this.#pass(String(args[0]), args[1] as PageCommand)
        else handlers.message(channel, args)
      },
    }
  }

  /** The page that the window shows under an id. */
  find(id: string): EmbeddedPage | undefined {
    return this.#pages.get(id)
  }

  /** Whether a page of a browser session is on its way. Its browser may have to start for it. */
  isOpening(partition: string): boolean {
    return [...this.#opening].some(opening => opening.partition === partition)
  }

  /** Forgets everything that the pages of a browser session have stored, sign-ins and caches too. */
  async clear(partition: string): Promise<void> {
    const page = this.#pagesOf(partition)[0]
    if (page) return await page.clearSession()
    await this.#end(partition)
    await rm(folderOf(partition), { recursive: true, force: true, maxRetries: 10 })
  }

  /** Closes all pages. Their browsers end a while later. */
  async closePages(): Promise<void> {
    this.#window = Symbol('window')
    await Promise.all([...this.#pages.values()].map(page => page.close()))
  }

  /** Ends everything, with all that is to be kept on disk. */
  async close(): Promise<void> {
    await Promise.all([...this.#browsers.keys()].map(partition => this.#end(partition)))
  }

  async #open(partition: string, address: string, userAgent: string): Promise<string> {
    const allowed = this.#options.isProjectSession(partition) && mayOpen(address)
    if (!allowed) throw new Error("This page can't be opened here.")
    const opening = { partition }
    this.#opening.add(opening)
    try {
      return await this.#openIn(partition, address, userAgent)
    } finally {
      this.#opening.delete(opening)
    }
  }

  async #openIn(partition: string, address: string, userAgent: string): Promise<string> {
    const window = this.#window
    clearTimeout(this.#endings.get(partition))
    const browser = await this.#browser(partition, userAgent)
    const { id, session } = await browser.openPage()
    const page = new EmbeddedPage({ id, partition, session, browser, tell: news => this.#tell(id, news) })
    this.#pages.set(id, page)
    page.once('closed', () => this.#closed(page))
    await page.prepare()
    if (window !== this.#window) await page.close()
    else void page.begin(address).catch(ignoreClosed)
    return id
  }

  #pass(id: string, command: PageCommand): void {
    // What goes wrong stands on the page itself, and it may have closed meanwhile.
    void this.#pages.get(id)?.heed(command).catch(ignoreClosed)
  }

  #closed({ id, partition }: EmbeddedPage): void {
    this.#pages.delete(id)
    this.#tell(id, { type: 'closed' })
    if (this.#pagesOf(partition).length) return
    this.#endings.set(partition, setTimeout(() => void this.#end(partition), IDLE_MS).unref())
  }

  #browser(partition: string, userAgent: string): Promise<HiddenBrowser> {
    const running = this.#browsers.get(partition)
    if (running) return running
    const starting = this.#start(partition, userAgent)
    const forget = (): void => {
      if (this.#browsers.get(partition) === starting) this.#browsers.delete(partition)
    }
    this.#browsers.set(partition, starting)
    starting.then(browser => browser.once('gone', forget), forget)
    return starting
  }

  async #start(partition: string, userAgent: string): Promise<HiddenBrowser> {
    const { silent } = this.#options
    const browser = await HiddenBrowser.start({ profile: folderOf(partition), userAgent, silent })
    browser.on('popup', (opener, address) => void this.find(opener)?.follow(address).catch(ignoreClosed))
    browser.on('pageClosed', id => this.find(id)?.gone())
    browser.on('copied', copied => {
      for (const { id } of this.#pagesOf(partition)) this.#tell(id, { type: 'copied', copied })
    })
    return browser
  }

  async #end(partition: string): Promise<void> {
    const starting = this.#browsers.get(partition)
    this.#browsers.delete(partition)
    const browser = await starting?.catch(() => undefined)
    await browser?.close()
  }

  #pagesOf(partition: string): readonly EmbeddedPage[] {
    return [...this.#pages.values()].filter(page => page.partition === partition)
  }

  #tell(id: string, news: PageNews): void {
    this.#options.send('desktop:from-page', id, news)
  }
}

const BLANK = 'about:blank'

/** Where a browser session is kept. "persist:" only says that it is. */
const folderOf = (partition: string): string =>
  join(userDataFolder(), 'Partitions', partition.replace(/^persist:/, ''))
