/** A page of another site: driven by the engine, and shown and used through the window, both at once. */
import { EventEmitter, once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../devtools'
import type {
  PageCommand,
  PageInput,
  PageNews,
  PageQuestion,
  PageState,
} from '../../shared/channels/embeddedPages'
import { type HiddenBrowser, ignoreClosed } from './hiddenBrowser'
import { type DirectInput, PASTE, sendInput } from './input'
import { listenInside, type Told } from './inside'
import { onceActive } from './onceActive'
import { PagePicture } from './picture'
import { Sending } from './sending'

/** A site has so long to answer. A page that then loads for as long again counts as loaded: it shows what it has. */
const LOAD_MS = 30_000

const SETTLE_MS = 5000

const SCRIPT_MS = 30_000

const CAPTURE_MS = 10_000

/** How long a page that isn't shown stays awake after the engine used it. */
const AWAKE_MS = 30_000

/** How long after the person's press or address the page's going somewhere counts as their doing. */
const PERSONS_MS = 10_000

type Events = {
  /** It went to another document. */
  navigated: []
  /** Its address changed, but not its document. */
  navigatedWithin: []
  /** It finished loading. */
  loaded: []
  titled: []
  /** It asked something that nobody could answer, and was told no. */
  refused: [question: PageQuestion]
  /** The person let it send something to this site. */
  allowed: [site: string]
  closed: []
}

type Parts = {
  readonly id: string
  readonly partition: string
  readonly session: Session
  readonly browser: HiddenBrowser
  /** Tells the window. */
  readonly tell: (news: PageNews) => void
}

/** Only what lies on the web is opened: nothing of this computer, and nothing of the browser itself. */
export const mayOpen = (address: string): boolean => /^(https?:|about:blank)/i.test(address)

export class EmbeddedPage extends EventEmitter<Events> {
  readonly id: string
  /** The browser session that it lives in. */
  readonly partition: string
  readonly sending: Sending
  readonly #session: Session
  readonly #browser: HiddenBrowser
  readonly #tell: (news: PageNews) => void
  readonly #picture: PagePicture
  readonly #closing = new AbortController()
  #state: PageState = {
    address: 'about:blank',
    title: '',
    loading: false,
    canGoBack: false,
    canGoForward: false,
  }
  /** Another text for each document. */
  #document = ''
  #cursor = ''
  #question: PageQuestion | undefined
  #reply: (accept: boolean, text?: string) => void = () => undefined
  /** When the person last acted on the page, unless the engine has since. */
  #personActedAt: number | undefined
  /** How many things are being done that no question of the page may hold up. */
  #unaskable = 0
  #awake = false
  /** Runs while the engine used the page lately. */
  #used: NodeJS.Timeout | undefined
  /** What the person types reaches the page in order, even behind a paste, which takes longer. */
  #input: Promise<void> = Promise.resolve()

  constructor({ id, partition, session, browser, tell }: Parts) {
    super()
    this.id = id
    this.partition = partition
    this.#session = session
    this.#browser = browser
    this.#tell = tell
    this.#picture = new PagePicture(session, tell)
    this.sending = new Sending({
      session,
      ask: question => this.#askPerson(question),
      onAllowed: site => this.emit('allowed', site),
    })
  }

  get address(): string {
    return this.#state.address
  }

  get title(): string {
    return this.#state.title
  }

  get canGoBack(): boolean {
    return this.#state.canGoBack
  }

  get closed(): boolean {
    return this.#closing.signal.aborted
  }

  /** Whether what the page does now follows from the person: they acted on it last, and just now. */
  get isPersonsDoing(): boolean {
    return this.#personActedAt !== undefined && Date.now() - this.#personActedAt <= PERSONS_MS
  }

  /** Called once, before anything loads. */
  async prepare(): Promise<void> {
    const session = this.#session
    session.on('Page.frameNavigated', ({ frame }) => this.#navigated(frame))
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === this.id) this.#navigatedWithin(url)
    })
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId === this.id) this.#change({ loading: true })
    })
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === this.id) void this.#stopped().catch(ignoreClosed)
    })
    session.on('Page.domContentEventFired', () => this.#tell({ type: 'ready' }))
    session.on('Page.javascriptDialogOpening', dialog => this.#ask(dialog))
    session.on('Page.javascriptDialogClosed', () => this.#answered())
    const inside = listenInside(session, told => this.#told(told))
    await Promise.all([inside, this.#picture.resize()])
  }

  /** Goes to its first address, which is nobody's choice. */
  async begin(address: string): Promise<void> {
    await this.#unasked(() => this.#go(address))
  }

  /** Resolves when the page has loaded, and fails with the browser's own words when it can't be reached. */
  async load(address: string, stopped?: AbortSignal): Promise<void> {
    const stop = (): void => void this.stop().catch(ignoreClosed)
    const until = (): AbortSignal =>
      AbortSignal.any([this.#closing.signal, AbortSignal.timeout(LOAD_MS), ...(stopped ? [stopped] : [])])
    stopped?.addEventListener('abort', stop)
    try {
      stopped?.throwIfAborted()
      await this.#driven(async () => {
        await this.sending.hold()
        const isDocument = await within(LOAD_MS, this.#go(address), stop)
        if (isDocument) await once(this, 'loaded', { signal: until() }).catch(ignoreClosed)
      })
    } catch (error) {
      if (!stopped?.aborted && !this.closed) throw error
    } finally {
      stopped?.removeEventListener('abort', stop)
    }
    if (stopped?.aborted) throw new Error('Stopped while the page loaded.')
    if (this.closed) throw new Error('The browser was closed while the page loaded.')
  }

  /** Gives the page a moment for what it was just made to do, and a little longer while it is loading. */
  async settle(ms: number): Promise<void> {
    await wait(ms)
    if (!ms || !this.#state.loading) return
    const signal = AbortSignal.any([this.#closing.signal, AbortSignal.timeout(SETTLE_MS)])
    await once(this, 'loaded', { signal }).catch(ignoreClosed)
  }

  /** Goes to the page before, if there is one, without waiting until it has loaded. */
  async back(): Promise<void> {
    await this.#step(-1)
  }

  async forward(): Promise<void> {
    await this.#step(1)
  }

  async reload(): Promise<void> {
    await this.#unasked(() => onceActive(() => this.#session.send('Page.reload')))
  }

  async stop(): Promise<void> {
    await this.#session.send('Page.stopLoading')
  }

  /** Runs a script as if the person had just clicked, and gives its plain result; a promise is waited for. */
  async run(script: string, limitMs = SCRIPT_MS): Promise<unknown> {
    return this.#driven(() => this.#evaluate(script, limitMs, { userGesture: true }))
  }

  /** Runs a script that only looks. It doesn't wake the page, count as a click, or answer what the page asks. */
  async peek(script: string, limitMs: number): Promise<unknown> {
    if (this.#question) throw new Error('The page waits for an answer.')
    return this.#evaluate(script, limitMs, { userGesture: false })
  }

  /** A JPEG of what is visible of the page, in the screen's pixels, and no wider than `maxWidth`. */
  async capture({ maxWidth, quality }: { maxWidth: number; quality: number }): Promise<Buffer> {
    // A page that slept still shows what it drew before.
    await this.run(`new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))`)
    const session = await this.#browser.attach(this.id)
    try {
      const frame = new Promise<Protocol.Page.ScreencastFrameEvent>(resolve => {
        session.once('Page.screencastFrame', resolve)
      })
      await onceActive(() => session.send('Page.startScreencast', { format: 'jpeg', quality, maxWidth }))
      return Buffer.from((await within(CAPTURE_MS, frame)).data, 'base64')
    } finally {
      void this.#browser.detach(session).catch(ignoreClosed)
    }
  }

  /** Goes where a script of the page wanted to open a window, with no more rights than that script had. */
  async follow(address: string): Promise<void> {
    if (!mayOpen(address)) return
    const script = `location.assign(${JSON.stringify(address)})`
    await this.#unasked(() => this.#evaluate(script, SCRIPT_MS, { userGesture: true }))
  }

  /** Forgets everything that this page and the others of its browser session have stored. */
  async clearSession(): Promise<void> {
    await this.#session.send('Storage.clearDataForOrigin', { origin: '*', storageTypes: 'all' })
    await this.#session.send('Network.clearBrowserCache')
  }

  async close(): Promise<void> {
    this.gone()
    await this.#browser.closePage(this.id).catch(ignoreClosed)
  }

  /** The page is no more, whoever ended it. */
  gone(): void {
    if (this.closed) return
    this.#closing.abort()
    clearTimeout(this.#used)
    this.emit('closed')
  }

  /** Does what the person asks of the page through the window. */
  async heed(command: PageCommand): Promise<void> {
    switch (command.type) {
      case 'load':
        this.#personActedAt = Date.now()
        await this.#unasked(() => this.#go(command.address, true))
        return
      case 'back':
      case 'forward':
      case 'reload':
      case 'stop':
      case 'close':
        return await this[command.type]()
      case 'view':
        await this.#picture.show(command)
        return this.#sleepOrWake()
      case 'drawn':
        return await this.#picture.drawn(command.cast)
      case 'answer':
        return this.#reply(command.accept, command.text)
      default:
        this.#enter(command)
    }
  }

  #enter(input: PageInput): void {
    const send = (direct: DirectInput): void =>
      void sendInput(this.#session, direct, this.#picture.scale).catch(ignoreClosed)
    // Any press may copy something, so the clipboard is watched from the first one on.
    const presses = input.type === 'key' || (input.type === 'mouse' && input.action === 'press')
    if (presses) void this.#browser.clipboard()
    if (presses && (input.type !== 'key' || input.down)) this.#personActedAt = Date.now()
    this.#input = this.#input
      .then(async () => {
        if (input.type !== 'paste') return send(input)
        const clipboard = await this.#browser.clipboard()
        await clipboard.write(input.copied)
        for (const press of PASTE) send(press)
      })
      .catch(ignoreClosed)
  }

  async #evaluate(expression: string, limitMs: number, how: { userGesture: boolean }): Promise<unknown> {
    const order = { expression, awaitPromise: true, returnByValue: true, timeout: limitMs, ...how }
    const { result, exceptionDetails: failure } = await within(
      limitMs,
      this.#session.send('Runtime.evaluate', order),
    )
    if (failure) throw new Error(failure.exception?.description?.split('\n')[0] ?? failure.text)
    return result.value as unknown
  }

  /** Leaves for another address. Gives false when it only was a place on the same page. */
  async #go(address: string, isPersons = false): Promise<boolean> {
    if (!mayOpen(address)) throw new Error('Only web pages can be opened here.')
    this.sending.goes(address, isPersons)
    const { errorText, loaderId } = await this.#session.send('Page.navigate', { url: address })
    // No other document comes, and where the page goes later isn't the person's choice.
    if (errorText || !loaderId) this.sending.goes(address, false)
    if (errorText) throw new Error(errorText)
    return loaderId !== undefined
  }

  async #step(by: 1 | -1): Promise<void> {
    await this.#driven(async () => {
      await this.sending.hold()
      const { entries, currentIndex } = await this.#history()
      const entry = entries[currentIndex + by]
      if (!entry || currentIndex + by < FIRST_ENTRY) return
      await this.#session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    })
  }

  #navigated({ parentId, loaderId, url, urlFragment = '', unreachableUrl }: Protocol.Page.Frame): void {
    if (parentId) return
    this.#document = loaderId
    if (this.#question?.kind === 'send') this.#refuse()
    this.sending.went(url)
    this.#change({ address: unreachableUrl ?? url + urlFragment, title: '' })
    this.emit('navigated')
  }

  #navigatedWithin(address: string): void {
    this.#change({ address })
    this.emit('navigatedWithin')
    void this.#readHistory().catch(ignoreClosed)
  }

  async #stopped(): Promise<void> {
    const document = this.#document
    await this.#readHistory()
    // Reading may have waited for the next document, which is still loading.
    if (document !== this.#document) return
    this.#change({ loading: false })
    this.emit('loaded')
  }

  async #readHistory(): Promise<void> {
    const { entries, currentIndex } = await this.#history()
    this.#change({ canGoBack: currentIndex > FIRST_ENTRY, canGoForward: currentIndex < entries.length - 1 })
  }

  #history(): Promise<Protocol.Page.GetNavigationHistoryResponse> {
    return onceActive(() => this.#session.send('Page.getNavigationHistory'))
  }

  #told({ cursor, title }: Told): void {
    if (title !== undefined && title !== this.title) {
      this.#change({ title })
      this.emit('titled')
    }
    if (cursor === undefined || cursor === this.#cursor) return
    this.#cursor = cursor
    this.#tell({ type: 'cursor', cursor })
  }

  #change(change: Partial<PageState>): void {
    this.#state = { ...this.#state, ...change }
    this.#tell({ type: 'state', ...this.#state })
  }

  /**
   * The page stands still until its question is answered. The person answers in the window; without anyone who
   * could, the answer is no. A page that asks whether to leave it is left.
   */
  #ask({ type, message, defaultPrompt: suggestion = '' }: Protocol.Page.JavascriptDialogOpeningEvent): void {
    if (type === 'beforeunload') return void this.#answer(true)
    this.#put({ kind: type, message, suggestion }, (accept, text) => void this.#answer(accept, text))
  }

  #put(question: PageQuestion, reply: (accept: boolean, text?: string) => void): void {
    this.#refuse()
    this.#question = question
    this.#reply = reply
    if (!this.#picture.shown || this.#unaskable) this.#refuse()
    else this.#tell({ type: 'question', question })
  }

  /** Gives nothing when the person couldn't be asked, or hasn't answered. */
  async #askPerson(question: PageQuestion): Promise<boolean | undefined> {
    if (this.#question) return void this.emit('refused', question)
    return await new Promise(resolve => {
      const refused = (asked: PageQuestion): void => {
        if (asked === question) resolve(undefined)
      }
      this.on('refused', refused)
      this.#put(question, accept => {
        this.off('refused', refused)
        this.#answered()
        resolve(accept)
      })
    })
  }

  #refuse(): void {
    const question = this.#question
    if (!question) return
    this.#question = undefined
    this.emit('refused', question)
    this.#reply(false)
  }

  /** Does something after which the page's course is no longer the person's choice. */
  #driven<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#personActedAt = undefined
    return this.#unasked(work)
  }

  /** Does something that mustn't wait for an answer to what the page asks: that is refused meanwhile. */
  async #unasked<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#wake()
    this.#unaskable++
    this.#refuse()
    try {
      return await work()
    } finally {
      this.#unaskable--
    }
  }

  async #answer(accept: boolean, promptText?: string): Promise<void> {
    await this.#session.send('Page.handleJavaScriptDialog', { accept, promptText }).catch(ignoreClosed)
  }

  #answered(): void {
    this.#question = undefined
    this.#tell({ type: 'question', question: undefined })
  }

  /** The engine uses the page, and will probably do so again soon. */
  #wake(): void {
    clearTimeout(this.#used)
    this.#used = setTimeout(() => {
      this.#used = undefined
      this.#sleepOrWake()
    }, AWAKE_MS)
    this.#used.unref()
    this.#sleepOrWake()
  }

  /** A page in a minimised window does next to nothing, unless it is made to believe that it has the focus. */
  #sleepOrWake(): void {
    const awake = this.#picture.shown || this.#used !== undefined
    if (awake === this.#awake) return
    this.#awake = awake
    if (!awake) this.#refuse()
    void this.#session.send('Emulation.setFocusEmulationEnabled', { enabled: awake }).catch(ignoreClosed)
  }
}

/** Every page starts blank, and there is no way back to that. */
const FIRST_ENTRY = 1

const within = async <Result>(
  limitMs: number,
  work: Promise<Result>,
  onLate?: () => void,
): Promise<Result> => {
  const done = new AbortController()
  const late = wait(limitMs, undefined, { signal: done.signal }).then(() => {
    onLate?.()
    throw new Error("The page didn't answer in time.")
  })
  try {
    return await Promise.race([work, late])
  } finally {
    done.abort()
  }
}
