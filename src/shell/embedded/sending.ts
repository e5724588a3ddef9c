/**
 * Whether a page may send something to another site. One from this computer may read what lies in the project's folder, so
 * from the moment an agent leads on there until the person opens an address themselves, its requests are held up, and the
 * person is asked, once for each site and document.
 */
import { lookup } from 'node:dns/promises'
import { networkInterfaces } from 'node:os'
import type { Protocol } from 'devtools-protocol'
import type { PageQuestion } from '../../shared/channels/embeddedPages'
import type { Session } from '../devtools'

export type PageRequest = Pick<
  Protocol.Network.Request,
  'url' | 'urlFragment' | 'method' | 'headers' | 'hasPostData'
>

type Parts = {
  readonly session: Session
  /** Gives nothing when nobody could be asked. */
  readonly ask: (question: PageQuestion) => Promise<boolean | undefined>
  readonly onAllowed: (site: string) => void
}

export class Sending {
  /** The site that a request carries something to, unless the business uses it. */
  receiver: (request: PageRequest) => string | undefined = () => undefined
  readonly #parts: Parts
  /** The sites that the person refused this document; another one for each. */
  #refused = new Set<string>()
  /** What is being judged. */
  readonly #judging = new Set<Promise<void>>()
  #asked: Promise<unknown> = Promise.resolve()
  #changed: Promise<unknown> = Promise.resolve()
  #isHeld = false
  /** The address that the page was told to go to. */
  #told = ''
  /** The host that its document came from. */
  #shown = ''
  /** Whether the person chose the document, or the one that is on its way. */
  #isPersons = false
  #isPersonsNext = false

  constructor(parts: Parts) {
    this.#parts = parts
    parts.session.on('Fetch.requestPaused', paused => {
      const judged = this.#judge(paused).catch(() => undefined) // It is gone.
      this.#judging.add(judged)
      void judged.then(() => this.#judging.delete(judged))
    })
  }

  /** An agent leads on from here. */
  async hold(): Promise<void> {
    this.#isPersons = this.#isPersonsNext = false
    await this.#change(true)
  }

  /** The page is told to go to an address, by the person or by others. */
  goes(address: string, isPersons: boolean): void {
    this.#told = address.replace(/#.*/s, '')
    this.#isPersonsNext = isPersons
  }

  /** The page has gone to another document. Only now does what the former one sends no longer matter. */
  went(address: string): void {
    this.#shown = hostOf(address)
    this.#refused = new Set()
    if (!this.#isPersonsNext) return
    this.#isPersons = true
    // What the person opened goes on as in any browser: a large upload that is held up takes ten times as long.
    void this.#change(false)
  }

  /** What still waits when the browser is told to hold up nothing more is sent. */
  #change(isHeld: boolean): Promise<unknown> {
    const change = async (): Promise<void> => {
      if (isHeld === this.#isHeld || isHeld === this.#isPersons) return
      this.#isHeld = isHeld
      if (!isHeld) await Promise.all(this.#judging)
      await this.#parts.session.send(isHeld ? 'Fetch.enable' : 'Fetch.disable', {})
    }
    return (this.#changed = this.#changed.then(change).catch(() => undefined))
  }

  async #judge(paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, resourceType } = paused
    if (await this.#lets(paused)) await this.#parts.session.send('Fetch.continueRequest', { requestId })
    else {
      // A page that can't go elsewhere stays as it is.
      const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient'
      await this.#parts.session.send('Fetch.failRequest', { requestId, errorReason })
    }
  }

  async #lets({ request, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent): Promise<boolean> {
    const refused = this.#refused
    // Where a site leads on is that site's doing.
    if (this.#isPersons || redirectedRequestId || request.url === this.#told) return true
    if (!this.receiver(request)) return true
    // A page may keep to itself where it comes from.
    const from = hostOf(request.headers['Origin'] ?? request.headers['Referer'] ?? '') || this.#shown
    if (!(await isHere(from))) return true
    // One question at a time: its answer may be that to the next.
    const answer = this.#asked.then(() => this.#ask(request, refused))
    this.#asked = answer.catch(() => undefined)
    return answer
  }

  async #ask(request: PageRequest, refused: Set<string>): Promise<boolean> {
    const site = this.receiver(request)
    if (!site) return true
    if (refused.has(site) || refused !== this.#refused) return false
    const answer = await this.#parts.ask({ kind: 'send', message: site, suggestion: '' })
    if (answer) this.#parts.onAllowed(site)
    else if (answer === false) refused.add(site)
    return answer ?? false
  }
}

const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : '')

/** Any name may lead to this computer, so what counts is the address behind it. */
const isHere = async (host: string): Promise<boolean> => {
  if (/(?:^|\.)localhost$/.test(host)) return true
  const found = await lookup(host.replace(/^\[|\]$/g, ''), { all: true }).catch(() => [])
  const own = Object.values(networkInterfaces()).flatMap(all => (all ?? []).map(({ address }) => address))
  return found.some(({ address }) => /^(?:127\.|0\.0\.0\.0$|::1?$)/.test(address) || own.includes(address))
}
