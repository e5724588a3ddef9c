/**
 * Whether a page may send something to another site. One that an agent opened from this computer may read what lies
 * in the project's folder, so the person is asked, once for each site and document.
 */
import type { PageQuestion } from '../../shared/channels/embeddedPages'
import type { Session } from '../devtools'
import { connectionPolicy, isHere, type PageRequest } from './outgoing'

/** What the business uses. */
export type KnownSites = {
  /** The site that a request carries something to, unless it is one of them. */
  readonly receiver: (request: PageRequest) => string | undefined
  readonly list: () => readonly string[]
}

type Parts = {
  readonly session: Session
  /** Gives nothing when nobody could be asked. */
  readonly ask: (question: PageQuestion) => Promise<boolean | undefined>
  readonly onAllowed: (site: string) => void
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
  #script: string | undefined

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
  }

  /**
   * The page is told to go to an address. Connections can't be held up, so a document of this computer gets a policy
   * that names those it may have.
   */
  async goes(address: string): Promise<void> {
    const { session } = this.#parts
    this.#told = address.replace(/#.*/s, '')
    const identifier = this.#script
    this.#script = undefined
    if (identifier)
      await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier }).catch(() => undefined) // It may have gone with its page.
    const sites = this.connects()
    const host = URL.canParse(address) ? new URL(address).hostname : ''
    if (!sites || !host || !(await isHere(host))) return
    const source = `(${LIMIT})(${JSON.stringify(host)}, ${JSON.stringify(connectionPolicy(sites))})`
    this.#script = (await session.send('Page.addScriptToEvaluateOnNewDocument', { source })).identifier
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

/** Runs in the page. Its policy is in force before the first script of the page runs. */
const LIMIT = `(host, policy) => {
  if (location.hostname !== host && !/^127\\.|(^|\\.)localhost$/.test(location.hostname)) return
  const limit = () => {
    if (!document.head) return
    const meta = document.createElement('meta')
    meta.httpEquiv = 'Content-Security-Policy'
    meta.content = policy
    document.head.prepend(meta)
    meta.remove()
    waiting.disconnect()
  }
  const waiting = new MutationObserver(limit)
  waiting.observe(document, { childList: true, subtree: true })
  limit()
}`
