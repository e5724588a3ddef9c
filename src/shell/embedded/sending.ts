/**
 * Whether a page may send something to another site. One that an agent opened from this computer may read what lies
 * in the project's folder, so the person is asked, once for each site and document.
 */
import type { PageQuestion } from '../../shared/channels/embeddedPages'
import type { Session } from '../devtools'
import { connectionPolicy, isHere, type PageRequest, refusedConnection } from './outgoing'

/** What the business uses. */
type KnownSites = {
  /** The site that a request carries something to, unless it is one of them. */
  readonly receiver: (request: PageRequest) => string | undefined
  readonly list: () => readonly string[]
}

type Parts = {
  readonly session: Session
  /** Gives nothing when nobody could be asked. */
  readonly ask: (question: PageQuestion) => Promise<boolean | undefined>
  readonly onAllowed: (site: string) => void
  /** A connection was refused. It can't wait for an answer, so nobody was asked. */
  readonly onRefused: (site: string) => void
}

export class Sending {
  known: KnownSites = { receiver: () => undefined, list: () => [] }
  /** Whether the person chose the document. */
  isPersons = false
  readonly #parts: Parts
  readonly #refused = new Set<string>()
  /** The address that the page was told to go to. */
  #told = ''
  #asked: Promise<unknown> = Promise.resolve()
  #script: Promise<string> | undefined
  /** What that script is. */
  #source: string | undefined
  /** Empties the page's name in the next document. */
  #emptying: Promise<string> | undefined
  /** Whether it is heard which connections the page is refused. */
  #hears = false

  constructor(parts: Parts) {
    this.#parts = parts
  }

  async lets(request: PageRequest): Promise<boolean> {
    if (this.isPersons || request.url === this.#told) return true
    if (!this.known.receiver(request)) return true
    // One question at a time: its answer may be that to the next.
    const answer = this.#asked.then(() => this.#decide(request))
    this.#asked = answer.catch(() => undefined)
    return answer
  }

  connects(): readonly string[] | undefined {
    return this.isPersons ? undefined : this.known.list()
  }

  /** The page goes to another document. */
  forget(): void {
    this.#refused.clear()
    this.#removeScript(this.#emptying)
    this.#emptying = undefined
  }

  /** The page goes from this computer elsewhere. Its name would go with it, whatever a script has written there. */
  leaves(): void {
    if (this.isPersons) return
    this.#emptying ??= this.#addScript(this.#parts.session, `if (self === top) name = ''`)
  }

  /** Service workers go on after their page has gone. A page that comes back brings its own again. */
  async left(origins: readonly string[]): Promise<void> {
    for (const origin of origins)
      await this.#parts.session.send('Storage.clearDataForOrigin', {
        origin,
        storageTypes: 'service_workers',
      })
  }

  /**
   * The page is told to go to an address. Connections can't be held up, so the documents of this computer, to which it
   * may also be led later, get a policy that names those they may have.
   */
  async goes(address: string): Promise<void> {
    this.#told = address.replace(/#.*/s, '')
    this.#removeScript(this.#script)
    this.#script = this.#source = undefined
    const sites = this.connects()
    if (!sites) return
    const host = URL.canParse(address) ? new URL(address).hostname : ''
    const given = [host && (await isHere(host)) ? host : 'localhost', ...policiesFor(sites)]
    this.#source = `(${LIMIT})(${given.map(text => JSON.stringify(text)).join()})`
    this.#script = this.#addScript(this.#parts.session, this.#source)
    if (!this.#hears) this.#hear(this.#parts.session)
    this.#hears = true
  }

  /** A frame of another site comes to the page, in a session of its own. */
  async limitFrame(session: Session): Promise<void> {
    if (!this.#source) return
    this.#hear(session)
    await this.#addScript(session, this.#source)
  }

  hearWorker(worker: Session): void {
    if (this.#source) this.#hear(worker)
  }

  /** A page, a frame and a worker each have a log of their own. */
  #hear(session: Session): void {
    session.on('Log.entryAdded', ({ entry }) => {
      const site = refusedConnection(entry.text)
      if (site) this.#parts.onRefused(site)
    })
    session.send('Log.enable').catch(() => undefined) // It has gone with its page.
  }

  /** The browser takes such an order at once, but while a page is on its way it answers only when that comes. */
  #addScript(session: Session, source: string): Promise<string> {
    const added = session.send('Page.addScriptToEvaluateOnNewDocument', { source })
    const script = added.then(({ identifier }) => identifier)
    script.catch(() => undefined) // It has gone with its page.
    return script
  }

  #removeScript(script: Promise<string> | undefined): void {
    const { session } = this.#parts
    const removed = script?.then(identifier =>
      session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }),
    )
    removed?.catch(() => undefined)
  }

  async #decide(request: PageRequest): Promise<boolean> {
    const site = this.known.receiver(request)
    if (!site) return true
    if (this.#refused.has(site)) return false
    const answer = await this.#parts.ask({ kind: 'send', message: site, suggestion: '' })
    if (answer) this.#parts.onAllowed(site)
    else if (answer === false) this.#refused.add(site)
    return answer ?? false
  }
}

const policiesFor = (sites: readonly string[]): readonly string[] =>
  [true, false].map(isOwn => connectionPolicy(sites, isOwn))

/**
 * Runs in the page and its frames. Its policy is in force before the first script of the page runs. What a page of this
 * computer reads, it may hand to a frame of another site, so that gets one too.
 */
const LIMIT = `(host, own, others) => {
  const isHere = name => name === host || /^127\\.|(^|\\.)localhost$/.test(name)
  const [page = location.origin] = [...location.ancestorOrigins].reverse()
  const isOwn = isHere(location.hostname)
  if (!isOwn && !isHere(page.replace(/^.*\\/\\/|:\\d+$/g, ''))) return
  const limit = () => {
    if (!document.head) return
    const meta = document.createElement('meta')
    meta.httpEquiv = 'Content-Security-Policy'
    meta.content = isOwn ? own : others
    document.head.prepend(meta)
    meta.remove()
    waiting.disconnect()
  }
  const waiting = new MutationObserver(limit)
  waiting.observe(document, { childList: true, subtree: true })
  limit()
}`
