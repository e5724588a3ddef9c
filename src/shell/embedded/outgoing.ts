/**
 * What leaves a hidden browser for other sites while one of its pages comes from this computer. Such a page can read
 * the files that lie beside it, so whatever it asks for is held up until the page's owner lets it go.
 */
import { lookup } from 'node:dns/promises'
import { networkInterfaces } from 'node:os'
import type { Protocol } from 'devtools-protocol'
import type { Session } from '../devtools'

export type PageRequest = Pick<
  Protocol.Network.Request,
  'url' | 'urlFragment' | 'method' | 'headers' | 'hasPostData'
>

export type Gate = {
  /** Whether a page from this computer may make a request. */
  readonly lets: (request: PageRequest) => Promise<boolean>
  /** The sites that such a page may keep a connection to, or nothing where it may to any. */
  readonly connects: () => readonly string[] | undefined
  /** Called before a page or a frame asks this computer for a document. */
  readonly begins: (frame: string, address: string) => void
  /** Called before a page from this computer goes elsewhere. */
  readonly leaves: () => void
  /** Called when nothing that comes from these origins is to run any more. */
  readonly left: (origins: readonly string[]) => Promise<void>
}

/** How long after a page was left its last requests may come. */
const LEAVING_MS = 2000

/** As many requests are remembered to have gone elsewhere. Where they are led from there is that site's doing. */
const REMEMBERED = 500

export class Outgoing {
  /** Holds up the requests for documents, always. */
  readonly #browser: Session
  /** Holds up all others, while it is needed: an order that changes what is held up loses what waits. */
  #further: Promise<Session> | undefined
  readonly #gate: Gate
  readonly #pages: ReadonlySet<string>
  /** The names under which this computer answered. */
  readonly #here = new Set<string>()
  /** Where the pages came from for which all is held up. */
  readonly #origins = new Set<string>()
  readonly #elsewhere = new Set<string>()
  #holdsAll = false
  /** Where the page's document came from. */
  #shown = ''
  #leaving: NodeJS.Timeout | undefined

  constructor(browser: Session, gate: Gate, pages: ReadonlySet<string>) {
    this.#browser = browser
    this.#gate = gate
    this.#pages = pages
  }

  async begin(): Promise<void> {
    this.#listen(this.#browser, async paused => {
      await this.#prepare(paused)
      await this.#judge(this.#browser, paused)
    })
    await this.#browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  /** A page has gone to another document. */
  went(address: string): void {
    this.#shown = hostOf(address)
    this.#stay()
    if (!this.#holdsAll || (this.#here.has(this.#shown) && this.#gate.connects())) return
    this.#leaving = setTimeout(() => void this.#release().catch(() => undefined), LEAVING_MS).unref()
  }

  async #release(): Promise<void> {
    const leaving = this.#leaving
    const origins = [...this.#origins].filter(origin => hostOf(origin) !== this.#shown)
    this.#origins.clear()
    await this.#gate.left(origins)
    // It may have come back meanwhile.
    if (leaving === this.#leaving) await this.#hold(false)
  }

  #stay(): void {
    clearTimeout(this.#leaving)
    this.#leaving = undefined
  }

  async #hold(all: boolean): Promise<void> {
    this.#stay()
    if (all === this.#holdsAll) return
    this.#holdsAll = all
    if (!all) this.#elsewhere.clear()
    const session = await (this.#further ??= this.#openFurther())
    await (all ? session.send('Fetch.enable', { patterns: ALL }) : session.send('Fetch.disable'))
  }

  async #openFurther(): Promise<Session> {
    const { sessionId } = await this.#browser.send('Target.attachToBrowserTarget')
    const session = this.#browser.attached(sessionId)
    this.#listen(session, async paused => {
      const { requestId, resourceType, responseStatusCode, responseErrorReason } = paused
      if (responseStatusCode !== undefined || responseErrorReason) await this.#limit(session, paused)
      else if (resourceType === 'Document') await session.send('Fetch.continueRequest', { requestId })
      else await this.#judge(session, paused)
    })
    return session
  }

  #listen(session: Session, heed: (paused: Protocol.Fetch.RequestPausedEvent) => Promise<void>): void {
    session.on('Fetch.requestPaused', paused => void heed(paused).catch(() => undefined)) // It is gone.
  }

  async #judge(session: Session, paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, resourceType } = paused
    // A page that can't go elsewhere stays as it is.
    const errorReason = resourceType === 'Document' ? 'Aborted' : 'BlockedByClient'
    if (await this.#passes(paused)) await session.send('Fetch.continueRequest', { requestId })
    else await session.send('Fetch.failRequest', { requestId, errorReason })
  }

  async #prepare({ request, frameId }: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const host = hostOf(request.url)
    if (!this.#here.has(host) && !(await isHere(host))) {
      if (this.#holdsAll && this.#pages.has(frameId) && this.#here.has(this.#shown)) this.#gate.leaves()
      return
    }
    this.#here.add(host)
    this.#gate.begins(frameId, request.url)
    // What the person opened goes on as in any browser: a large upload that is held up takes ten times as long.
    if (!this.#gate.connects()) return
    this.#origins.add(new URL(request.url).origin)
    await this.#hold(true)
  }

  async #passes({ request, networkId = '' }: Protocol.Fetch.RequestPausedEvent): Promise<boolean> {
    if (!this.#holdsAll || this.#elsewhere.has(networkId) || this.#isOfOthers(request)) return true
    if (!(await this.#gate.lets(request))) return false
    if (networkId && !this.#here.has(hostOf(request.url))) this.#elsewhere.add(networkId)
    const [first = ''] = this.#elsewhere
    if (this.#elsewhere.size > REMEMBERED) this.#elsewhere.delete(first)
    return true
  }

  /** A page may hand what it read to a frame of another site, so only where the page itself is of one does that count. */
  #isOfOthers({ headers }: PageRequest): boolean {
    const from = hostOf(headers['Origin'] ?? headers['Referer'] ?? '')
    return from !== '' && !this.#here.has(from) && !this.#here.has(this.#shown)
  }

  /**
   * A worker's connections can't be held up, so its script comes with a policy that names those it may have. So does
   * that of a frame from elsewhere, which the page may hand what it read.
   */
  async #limit(session: Session, paused: Protocol.Fetch.RequestPausedEvent): Promise<void> {
    const { requestId, request, responseStatusCode: responseCode, responseHeaders = [] } = paused
    const isOwn = this.#here.has(hostOf(request.url))
    const sites = responseCode && (isOwn || this.#here.has(this.#shown)) ? this.#gate.connects() : undefined
    const policy = sites && { name: 'Content-Security-Policy', value: connectionPolicy(sites, isOwn) }
    await session.send(
      'Fetch.continueResponse',
      policy ? { requestId, responseCode, responseHeaders: [...responseHeaders, policy] } : { requestId },
    )
  }
}

/** The scripts of workers are among the others. */
const ALL: Protocol.Fetch.RequestPattern[] = [{}, { resourceType: 'Other', requestStage: 'Response' }]

/**
 * Lets a document or a worker ask for anything, but keep connections only to this computer and to these sites, and to
 * where it comes from if that is this computer.
 */
export const connectionPolicy = (sites: readonly string[], isOwn = true): string => {
  const hosts = ['localhost', '127.0.0.1', ...sites.flatMap(site => [site, `*.${site}`])]
  const connections = hosts.flatMap(host => [`ws://${host}:*`, `wss://${host}:*`])
  return `connect-src ${isOwn ? "'self' " : ''}http: https: data: blob: ${connections.join(' ')}`
}

/**
 * The host of a connection that such a policy refused, from the line that the browser's own log has on it. What only
 * a site's own policy refuses is that site's doing.
 */
export const refusedConnection = (line: string): string | undefined => {
  const isOurs = [true, false].some(isOwn => line.includes(connectionPolicy([], isOwn)))
  const [address] = (isOurs && /wss?:\/\/[^\s'"]+/.exec(line)) || []
  return address && hostOf(address)
}

const hostOf = (address: string): string => (URL.canParse(address) ? new URL(address).hostname : '')

/** Any name may lead to this computer, so what counts is the address behind it. */
export const isHere = async (host: string): Promise<boolean> => {
  if (/(?:^|\.)localhost$/.test(host)) return true
  const found = await lookup(host.replace(/^\[|\]$/g, ''), { all: true }).catch(() => [])
  const own = Object.values(networkInterfaces()).flatMap(all => (all ?? []).map(({ address }) => address))
  return found.some(({ address }) => /^(?:127\.|0\.0\.0\.0$|::1?$)/.test(address) || own.includes(address))
}
