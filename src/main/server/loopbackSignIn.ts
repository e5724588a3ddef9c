/** A sign-in in the person's own browser, which comes back to a port of this computer. */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { PRODUCT_NAME } from '../../shared/app/brand'
import { messageOf } from '../../shared/basics/messageOf'

type SignIn = {
  /** Gives the page on which the person signs in, which will send them back to the address. */
  readonly start: (backTo: string) => Promise<string>
  /** May refuse that page before anyone sees it. */
  readonly check?: (url: string) => Promise<void>
  readonly open: (url: string) => void
  readonly exchange: (code: string) => Promise<void>
  readonly limitMs?: number
}

const PATH = '/auth/callback'
const FIVE_MINUTES = 300_000
const CHECK_MS = 1500

/** Ends when the person is signed in, and fails with the first thing that goes wrong. */
export const loopbackSignIn = async ({
  start,
  check,
  open,
  exchange,
  limitMs = FIVE_MINUTES,
}: SignIn): Promise<void> => {
  let succeed = (): void => undefined
  let fail = (_error: Error): void => undefined
  const outcome = new Promise<void>((resolve, reject) => {
    succeed = resolve
    fail = reject
  })
  // It may fail while the page is still being asked for.
  outcome.catch(() => undefined)

  const server = createServer((request, response) => {
    // Any page can call here, also with an address that makes no sense.
    const asked = URL.parse(request.url ?? '', 'http://127.0.0.1')
    if (asked?.pathname !== PATH) return void response.writeHead(404).end()
    void finish(asked.searchParams, exchange).then(
      () => {
        answer(response, 200, "You're signed in", `You can close this tab and go back to ${PRODUCT_NAME}.`)
        succeed()
      },
      (error: unknown) => {
        const message = messageOf(error)
        const text = `${escapeHtml(message)} Go back to ${PRODUCT_NAME} and try again.`
        answer(response, 400, "Sign-in didn't finish", text)
        fail(new Error(message))
      },
    )
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(0, '127.0.0.1', resolve)
  })
  const timer = setTimeout(() => fail(new Error('Sign-in timed out. Try again.')), limitMs)
  try {
    const url = await start(`http://127.0.0.1:${(server.address() as AddressInfo).port}${PATH}`)
    await check?.(url)
    open(url)
    await outcome
  } finally {
    clearTimeout(timer)
    server.close()
  }
}

const finish = async (query: URLSearchParams, exchange: SignIn['exchange']): Promise<void> => {
  const code = query.get('code')
  if (code) return exchange(code)
  const reason = query.get('error_description') || query.get('error')
  throw new Error(reason || "The sign-in didn't come back with a code.")
}

const answer = (response: ServerResponse, status: number, title: string, text: string): void => {
  // The browser would keep the connection, and with it the port.
  response.writeHead(status, { 'content-type': 'text/html; charset=utf-8', connection: 'close' })
  response.end(
    `<!doctype html><title>${title}</title><body style="font-family: system-ui; text-align: center; margin-top: 20vh"><h1>${title}</h1><p>${text}</p>`,
  )
}

const escapeHtml = (text: string): string =>
  text.replaceAll(/[&<>"']/g, character => `&#${character.charCodeAt(0)};`)

/** Fails when the server already says that this way of signing in won't work. The browser may manage all else. */
export const checkAuthorizeUrl = async (url: string, provider: string): Promise<void> => {
  let response: Response
  try {
    response = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(CHECK_MS) })
  } catch {
    return
  }
  const { status } = response
  if (status < 400 || status >= 500) return void response.body?.cancel()
  const body = await response.text().catch(() => '')
  throw new Error(
    /not enabled|unsupported provider/i.test(body)
      ? `${provider} sign-in isn't available right now. Use email instead.`
      : `${provider} sign-in didn't start (HTTP ${status}). Try again, or use email.`,
  )
}
