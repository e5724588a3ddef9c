/** The one connection to the team server, and who is signed in there. */
import type { AuthChangeEvent, SupabaseClient, WebSocketLikeConstructor } from '@supabase/supabase-js'
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import { isRecord, isText } from '../../shared/basics/shapes'
import { NO_SERVER, outOfReachText } from '../../shared/server/noServer'
import { dataDir } from '../files/dataDir'
import { readIfThere } from '../files/readFile'
import { writeText } from '../files/store'
import { type ServerConfig, serverConfig } from './serverConfig'
import { sessionStore } from './sessionStore'

/** The client, with the server that it was made for: a sign-in never goes to another. */
export type Connection = ServerConfig & { readonly db: SupabaseClient }

export type User = { readonly id: string; readonly email: string }

/** A server that doesn't begin to answer by then counts as out of reach. */
const ANSWER_MS = 30_000

let connection: Promise<Connection> | undefined
let onSignIn: ((event: AuthChangeEvent) => void) | undefined

/** Made when it is first needed, and then kept: another server takes another start. */
export const connect = async (): Promise<Connection> => {
  if (!connection) {
    const server = serverConfig()
    if (!server.url) throw new Error(NO_SERVER)
    connection = open(server)
  }
  return connection
}

export const db = async (): Promise<SupabaseClient> => (await connect()).db

/** Hears of every change of the sign-in, and of the one found at the start. There is one listener. */
export const followSignIn = (listener: (event: AuthChangeEvent) => void): void => {
  onSignIn = listener
}

/** The signed-in person, as the server confirms them. */
export const me = async (): Promise<User | undefined> => {
  if (!hasServer()) return undefined
  const { data, error } = await (await db()).auth.getUser()
  if (error?.name === 'AuthSessionMissingError') return undefined
  fail(error)
  return data.user ? { id: data.user.id, email: data.user.email ?? '' } : undefined
}

/** The signed-in person's id as this computer has it: no request, and nothing for a right to rest on. */
export const myId = async (): Promise<string | undefined> => {
  if (!hasServer()) return undefined
  const { data } = await (await db()).auth.getSession()
  return data.session?.user.id
}

/** Whether somebody signed in here and hasn't signed out, also while the server is out of reach. */
export const isSignInKept = async (): Promise<boolean> => {
  if (!hasServer()) return false
  return (await sessionStore.getItem(storageKey(await connect()))) !== null
}

/** What proves the sign-in that is kept here. */
export const keptToken = async (): Promise<string | undefined> => {
  const { access_token: token } = await keptSignIn()
  return isText(token) ? token : undefined
}

/** Whose sign-in is kept here, also after days without the server. */
export const keptUserId = async (): Promise<string | undefined> => {
  if (!hasServer()) return undefined
  const { user } = await keptSignIn()
  return isRecord(user) && isText(user.id) ? user.id : undefined
}

/** The library would ask the server for a newer one if it is old. */
const keptSignIn = async (): Promise<Readonly<Record<string, unknown>>> => {
  const kept: unknown = JSON.parse((await sessionStore.getItem(storageKey(await connect()))) ?? 'null')
  return isRecord(kept) ? kept : {}
}

/** Throws what the server refused, in its own words where those are for people. */
export const fail = (error: { readonly message: string } | null | undefined): void => {
  if (!error) return
  if (isRefused(error)) throw new Error(NOT_ALLOWED, { cause: error })
  // The library puts the kind of the error before it.
  const start = error.message.indexOf(OUT_OF_REACH)
  throw new Error(start > 0 ? error.message.slice(start) : error.message)
}

/** Whether no rule of the server allows a row. */
export const isRefused = ({ message }: { readonly message: string }): boolean =>
  message.includes('row-level security')

/** Names this installation on the server, so that it can tell its own changes from others'. */
export const clientId = (): string => {
  const file = join(dataDir(), 'client-id')
  const known = readIfThere(file)?.trim()
  if (known) return known
  const id = randomUUID()
  writeText(file, id)
  return id
}

export const outOfReach = ({ url }: Pick<ServerConfig, 'url'>, cause: unknown): Error =>
  new Error(outOfReachText(url), { cause })

/** Node 20 has none of its own. The two packages only type their events differently. */
const SOCKET = WebSocket as unknown as WebSocketLikeConstructor

const OUT_OF_REACH = outOfReachText('').slice(0, -1)

export const NOT_ALLOWED =
  "The team server didn't allow that. You may have been signed out, or your place in the team has changed."

const hasServer = (): boolean => connection !== undefined || serverConfig().url !== ''

/** The whole address: two servers may share the first part of their names. */
const storageKey = ({ url }: ServerConfig): string => `sign-in ${url}`

const open = async (server: ServerConfig): Promise<Connection> => {
  const { createClient } = await import('@supabase/supabase-js')
  const client = createClient(server.url, server.key, {
    auth: {
      flowType: 'pkce',
      persistSession: true,
      autoRefreshToken: true,
      detectSessionInUrl: false,
      storage: sessionStore,
      storageKey: storageKey(server),
    },
    realtime: { transport: SOCKET },
    global: { fetch: reach(server) },
  })
  // The library waits for its listeners, so none may call it back at once.
  client.auth.onAuthStateChange(event => void setTimeout(() => onSignIn?.(event)))
  return { ...server, db: client }
}

/**
 * After long without a network, the sign-in is too old and takes a while to be renewed. The library asks for rows all
 * the same, as nobody, and would find everything empty.
 */
const isNobodys = ({ key }: ServerConfig, input: Parameters<typeof fetch>[0], init?: RequestInit): boolean =>
  (input instanceof Request ? input.url : String(input)).includes('/rest/v1/') &&
  new Headers(init?.headers).get('authorization') === `Bearer ${key}`

const reach =
  (server: ServerConfig): typeof fetch =>
  async (input, init) => {
    if (isNobodys(server, input, init) && (await isSignInKept()))
      throw outOfReach(server, 'no renewed sign-in')
    const late = new AbortController()
    const timer = setTimeout(() => late.abort(), ANSWER_MS)
    const signal = init?.signal ? AbortSignal.any([init.signal, late.signal]) : late.signal
    try {
      const answer = await fetch(input, { ...init, signal })
      // While a server is down or starts again, what stands before it says so.
      if (answer.status >= 502) throw new Error(`The answer was ${answer.status}.`)
      return answer
    } catch (error) {
      if (init?.signal?.aborted) throw error
      throw outOfReach(server, error)
    } finally {
      clearTimeout(timer)
    }
  }
