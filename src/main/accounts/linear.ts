/** The person's Linear workspace. Its key is kept encrypted, and goes to nobody but Linear. */
import { rmSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { parsedJson } from '../../shared/basics/parsedJson'
import { fieldsOf, isText } from '../../shared/basics/shapes'
import { withoutHidden } from '../../shared/basics/withoutHidden'
import type { LinearConnection, TrackerIssue } from '../../shared/channels/github'
import { decrypt, encrypt } from '../../shell/secrets'
import { dataDir } from '../files/dataDir'
import { writeText } from '../files/store'

/**
 * JSON.stringify turns a missing cursor into null, which asks for the first page, and puts a given
 * one in quotes.
 */
const openIssues = (after?: string): string => `query {
  issues(first: ${PAGE}, after: ${JSON.stringify(after ?? null)}, orderBy: updatedAt, filter: { state: { type: { nin: ["completed", "canceled"] } } }) {
    nodes { identifier number title description url labels { nodes { name } } team { key } }
    pageInfo { hasNextPage endCursor }
  }
}`

/**
 * Also how many issues linearIssues wants by default, so that one full page is enough.
 */
const PAGE = 100

type Issue = Pick<TrackerIssue, 'number' | 'title' | 'url'> & {
  readonly identifier: string
  readonly description: string | null
  readonly labels: { readonly nodes: readonly { readonly name: string }[] }
  readonly team: { readonly key: string }
}

type IssuePage = {
  readonly nodes: readonly Issue[]
  readonly pageInfo: { readonly hasNextPage: boolean; readonly endCursor: string | null }
}

const REFUSED = "Linear didn't accept that key."

/**
 * Keeps one key in memory and on disk, and sends every request through gql. The key file is read
 * at most once per instance; after that setLinearKey keeps memory and file in step.
 */
export class Linear {
  readonly #endpoint: string
  /** Absent until it is first needed. */
  #key: Promise<string | undefined> | undefined

  constructor(endpoint = 'https://api.linear.app/graphql') {
    this.#endpoint = endpoint
  }

  /**
   * Tells only whether a key is kept. It asks Linear nothing, so a key revoked since then still
   * counts as connected.
   */
  async linearStatus(): Promise<LinearConnection> {
    return { connected: Boolean(await this.#keptKey()) }
  }

  /** Keeps a key once Linear has taken it. An empty one disconnects. */
  async setLinearKey(next: string | undefined): Promise<LinearConnection> {
    if (!next) {
      rmSync(keyFile(), { force: true })
      // A settled promise, not a cleared field, so that the next call doesn't go to the disk
      // again.
      this.#key = Promise.resolve(undefined)
      return { connected: false }
    }
    const key = next.trim()
    // The new key is tried before anything changes. If this or the encryption fails, the earlier
    // key stays in use.
    const { viewer } = await this.gql<{ viewer: { name: string } }>('query { viewer { name email } }', key)
    writeText(keyFile(), await encrypt(key), 0o600)
    this.#key = Promise.resolve(key)
    return { connected: true, name: viewer.name }
  }

  /** The open issues on which something happened last. */
  async linearIssues(most = PAGE): Promise<readonly TrackerIssue[]> {
    // Collects whole pages until enough are found or none are left. With most at 150 and full
    // pages, 100 is too few, so a second page follows and all 200 are returned: most decides when
    // to stop asking and cuts nothing off.
    const pagesFrom = async (after?: string, before: readonly Issue[] = []): Promise<readonly Issue[]> => {
      const { issues } = await this.gql<{ issues: IssuePage }>(openIssues(after))
      const { hasNextPage, endCursor } = issues.pageInfo
      const found = [...before, ...issues.nodes]
      return hasNextPage && endCursor && found.length < most ? pagesFrom(endCursor, found) : found
    }
    return (await pagesFrom()).map(({ identifier, number, title, description, url, labels, team }) => ({
      number,
      key: identifier,
      title: withoutHidden(title),
      body: withoutHidden(description ?? ''),
      url,
      labels: [team.key, ...labels.nodes.map(label => label.name)],
    }))
  }

  /** The data with which Linear answers a query. Its shape is Linear's word. */
  async gql<Answer>(query: string, given?: string): Promise<Answer> {
    // Only an absent key falls back to the kept one. A given key that was trimmed to nothing stays
    // empty and fails on the next line.
    const key = given ?? (await this.#keptKey())
    if (!key) throw new Error('Connect Linear first, in Settings → Integrations.')
    // What can't be a header is no key, and the complaint about it would quote it.
    if (/[^ -~]/.test(key)) throw new Error(REFUSED)
    const { status, text } = await post(this.#endpoint, key, query)
    // A refused key can also come as a 400, so there the text decides. Other 400s fall through to
    // the general message below.
    if (status === 401 || (status === 400 && /auth/i.test(text))) throw new Error(REFUSED)
    // The page of some proxy on the way has neither.
    const { data, errors }: Reply<Answer> = fieldsOf(parsedJson(text))
    // Data that comes with errors is not used, even with status 200.
    if (data && status < 300 && !errors?.length) return data
    const message = errors?.[0]?.message
    throw new Error(isText(message) && message ? message : `Linear answered ${status}.`)
  }

  /**
   * Callers that arrive together share one promise and so one read. Only a failed read counts as
   * having no key; a failure in decrypt reaches the caller.
   */
  #keptKey(): Promise<string | undefined> {
    // Mostly there is no such file.
    return (this.#key ??= readFile(keyFile()).then(decrypt, () => undefined))
  }
}

const keyFile = (): string => join(dataDir(), 'linear-key.bin')

const post = async (
  endpoint: string,
  key: string,
  query: string,
): Promise<{ status: number; text: string }> => {
  // The 15 seconds cover the body too, because it is read before the try block ends.
  const signal = AbortSignal.timeout(15_000)
  try {
    // Redirects aren't followed, so the key goes to this endpoint alone and a 3xx status ends as
    // an error in gql.
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Authorization: key },
      body: JSON.stringify({ query }),
      redirect: 'manual',
      signal,
    })
    return { status: response.status, text: await response.text() }
  } catch (error) {
    // An aborted signal means that the time ran out, since nothing else aborts it. Other network
    // errors pass unchanged.
    throw signal.aborted ? new Error("Linear didn't answer. Try again in a moment.", { cause: error }) : error
  }
}

/**
 * Everything is optional because the answer may be anything, and message is unknown until isText
 * has checked it.
 */
type Reply<Answer> = { readonly data?: Answer; readonly errors?: readonly { readonly message?: unknown }[] }
