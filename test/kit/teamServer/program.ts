/**
 * A team server on this computer, with the SQL that a team applies to its own. It forgets everything when it ends.
 * `npm run team-server` runs it, and so does the first test that asks for it.
 */
import { serve } from '@hono/node-server'
import { App, setExperimental } from '@supabase/lite'
import { randomBytes, randomUUID } from 'node:crypto'
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { openDatabase } from './database'
import { filesIn } from './files'
import { serveRealtime } from './realtime'
import { agreeAtGoogle, CONFIRMED_BY_MAIL, keepMail, noteSignUp, withCode } from './signIns'

const KEY = 'sb_publishable_on_this_computer'
/** Tests may also run SQL here, as the owner of a server can. */
const { TEAM_SERVER_OWNER: owner, TEAM_SERVER_PORT: port = '0' } = process.env

const listen = (answer: (request: Request) => Promise<Response>): Promise<Server> =>
  new Promise(resolve => {
    const server = serve({ fetch: answer, hostname: '127.0.0.1', port: Number(port) }, () =>
      resolve(server as Server),
    )
  })

const migrations = join(process.cwd(), 'supabase/migrations')
const files = join(tmpdir(), `team-server-${process.pid}`)
const secret = randomBytes(32).toString('hex')

// The run of tests that started it has ended.
process.once('disconnect', () => process.exit())

setExperimental('storage', true)
const database = await openDatabase(migrations)

let answer = async (_request: Request): Promise<Response> => new Response(null, { status: 503 })
const server = await listen(request => answer(request))
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
// Node would close a quiet connection after 5 s, just when a client may want it again.
server.keepAliveTimeout = 0
const publish = serveRealtime(server, database, new TextEncoder().encode(secret))

const appThat = (confirms: boolean): App => {
  const app = new App({
    connection: database.connection,
    api: { external_url: url },
    auth: {
      enabled: true,
      jwt_secret: secret,
      // Days pass within a test.
      jwt_expiry: 7 * 24 * 3600,
      publishable_key: KEY,
      site_url: url,
      additional_redirect_urls: ['halvo://auth/callback', 'http://127.0.0.1:*/auth/callback'],
      email: { enable_confirmations: confirms },
      external: { google: { enabled: true, client_id: 'halvo', secret: 'halvo' } },
    },
    storage: { enabled: true },
    options: { drivers: { email: { send: mail => keepMail(database, mail) } } },
  })
  return Object.assign(app, { _storageAdapter: filesIn(files) })
}
const [app, confirming] = [appThat(false), appThat(true)]

const signUpAtGoogle = async (email: string): Promise<string> => {
  const response = await app.fetch(
    new Request(`${url}/auth/v1/signup`, {
      method: 'POST',
      headers: { apikey: KEY, 'content-type': 'application/json' },
      body: JSON.stringify({ email, password: randomUUID(), data: { name: 'Google' } }),
    }),
  )
  const { user } = (await response.json()) as { readonly user: { readonly id: string } }
  return user.id
}

const respond = async (request: Request): Promise<Response> => {
  const { pathname, searchParams } = new URL(request.url)
  if (owner && pathname === '/sql' && request.headers.get('authorization') === owner) {
    const { query, values } = (await request.json()) as { readonly query: string; readonly values: unknown[] }
    return Response.json((await database.sql.query(query, values)).rows)
  }
  if (pathname === '/auth/v1/signup') {
    const asked = await request.clone().json()
    noteSignUp(asked)
    return (String(asked.email).endsWith(CONFIRMED_BY_MAIL) ? confirming : app).fetch(request)
  }
  if (pathname === '/auth/v1/authorize') {
    return Response.redirect(await agreeAtGoogle(database, searchParams, signUpAtGoogle), 302)
  }
  if (pathname === '/auth/v1/verify' && request.method === 'GET') {
    const response = await confirming.fetch(request)
    const location = response.headers.get('location')
    return location ? Response.redirect(await withCode(database, location), 303) : response
  }
  // The hosted service has this path too.
  const plain = request.url.replace('/storage/v1/object/authenticated/', '/storage/v1/object/')
  return app.fetch(plain === request.url ? request : new Request(plain, request))
}

answer = async request => {
  try {
    return await database.alone(() => respond(request))
  } catch (error) {
    console.error(error)
    return Response.json({ message: String(error) }, { status: 500 })
  } finally {
    if (request.method !== 'GET') publish()
  }
}

console.log(`TEAM_SERVER_URL=${url}\nTEAM_SERVER_KEY=${KEY}`)
