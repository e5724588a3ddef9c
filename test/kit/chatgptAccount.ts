/**
 * OpenAI's side of a ChatGPT account, for the real Codex: it signs in by a code, and tells the plan's limits.
 *
 *     const account = await chatgptAccount()
 *     account.typeCode()                  // the person has typed DEVICE_CODE on the page
 *     account.behave({ revoked: true })
 *
 * Codex is led here by a proxy on this computer, which passes nothing on.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { atEnd } from './cleanup'
import { temporaryFolder } from './project'

export const DEVICE_CODE = 'ABCD-1234'

type Behaviour = { readonly refusesCodes?: boolean; readonly revoked?: boolean; readonly typed?: boolean }

export type ChatgptAccount = {
  readonly env: Readonly<Record<string, string>>
  readonly behave: (change: Behaviour) => void
  readonly typeCode: () => void
}

export async function chatgptAccount(): Promise<ChatgptAccount> {
  const folder = await certificates()
  let behaviour: Behaviour = {}
  const [key, cert] = ['site.key', 'site.pem'].map(name => readFileSync(join(folder, name)))
  // This server never listens on a port: its connections are the tunnels that the proxy hands it
  // below.
  const site = createSecureServer({ key, cert }, (request, response) => {
    const [status, body] = answer(request.url?.split('?')[0] ?? '', behaviour)
    // The body isn't looked at, but it has to be drained so that the connection can carry another
    // request.
    request.resume()
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body))
  })
  // Closing the proxy doesn't end a socket that has become a tunnel, so they are kept here to be
  // destroyed when the test ends.
  const tunnels = new Set<Duplex>()
  const proxy = createServer((_, response) => response.writeHead(404).end()).on('connect', (_, tunnel) => {
    tunnels.add(tunnel.on('error', () => undefined))
    // The client waits for this line before it begins TLS, so it must be written before the site
    // gets the socket. The host asked for is ignored, as both are played by the same site.
    tunnel.write('HTTP/1.1 200 OK\r\n\r\n')
    site.emit('connection', tunnel)
  })
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await once(proxy.listen(0, '127.0.0.1'), 'listening')
  atEnd(() => {
    for (const tunnel of tunnels) tunnel.destroy()
    proxy.close()
  })
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  const direct = '127.0.0.1,localhost'
  const behave = (change: Behaviour): void => {
    // The site reads this variable at each request, so a change holds from the next one, and flags
    // it doesn't name stay as they were.
    behaviour = { ...behaviour, ...change }
  }
  return {
    env: {
      HTTPS_PROXY: address,
      https_proxy: address,
      NO_PROXY: direct,
      no_proxy: direct,
      CODEX_CA_CERTIFICATE: join(folder, 'authority.pem'),
    },
    behave,
    typeCode: () => behave({ typed: true }),
  }
}

const DAY = 86_400
const inSeconds = (seconds: number) => Math.round(Date.now() / 1000) + seconds

/**
 * Goes by the end of the path alone, so neither the host nor what comes before matters. A path it
 * doesn't know gets 404.
 */
function answer(path: string, { refusesCodes, revoked, typed }: Behaviour): readonly [number, object] {
  if (path.endsWith('deviceauth/usercode')) {
    return refusesCodes
      ? [404, {}]
      : [200, { device_auth_id: 'device', user_code: DEVICE_CODE, interval: '1' }]
  }
  if (path.endsWith('deviceauth/token')) {
    // Asking again gets 403 until `typeCode` is called, then a code to trade at oauth/token.
    return typed ? [200, { authorization_code: 'code', code_challenge: 'a', code_verifier: 'b' }] : [403, {}]
  }
  if (path.endsWith('oauth/token')) {
    return [200, { id_token: token(), access_token: token(), refresh_token: 'refresh' }]
  }
  if (path.endsWith('accounts/check')) {
    const routing = {
      workspace_backend_origin: 'https://chatgpt.com',
      account_routing_override: 'NO_CONSTRAINT',
    }
    return [200, { accounts: [{ id: 'account', ...routing }] }]
  }
  if (!path.endsWith('usage')) return [404, {}]
  if (revoked) return [401, {}]
  // The window is 604,800 seconds long and resets in 86,400, so six of its seven days are over,
  // with 38 percent used.
  const week = {
    used_percent: 38,
    limit_window_seconds: 7 * DAY,
    reset_after_seconds: DAY,
    reset_at: inSeconds(DAY),
  }
  return [
    200,
    { plan_type: 'plus', rate_limit: { allowed: true, limit_reached: false, primary_window: week } },
  ]
}

/**
 * Has the three dotted base64url parts of a JWT, but the last is just the encoded word, so it
 * passes only where the signature isn't checked. It expires a day after it is made.
 */
function token(): string {
  const claims = {
    email: 'ada@example.com',
    exp: inSeconds(DAY),
    'https://api.openai.com/auth': { chatgpt_plan_type: 'plus', chatgpt_account_id: 'account' },
  }
  return [{ alg: 'none' }, claims, 'unsigned']
    .map(part => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')
}

/** Gives the folder with an authority of the test's own, and its certificate for both hosts. */
async function certificates(): Promise<string> {
  const cwd = await temporaryFolder()
  const make = (name: string, ...more: readonly string[]): void => {
    const usual = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2'.split(' ')
    const files = ['-subj', `/CN=${name}`, '-keyout', `${name}.key`, '-out', `${name}.pem`]
    execFileSync('openssl', [...usual, ...files, ...more], { cwd, stdio: 'ignore' })
  }
  make('authority')
  // Has to come second, since it is signed with the authority's two files. Clients compare the
  // host with subjectAltName, so a further host must be added there.
  make(
    'site',
    ...'-CA authority.pem -CAkey authority.key -addext basicConstraints=CA:FALSE -addext'.split(' '),
    'subjectAltName=DNS:auth.openai.com,DNS:chatgpt.com',
  )
  return cwd
}
