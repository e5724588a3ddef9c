/**
 * The team server that all tests of a run share, with people who are new to each test.
 *
 *     const server = await teamServer()
 *     const { env } = server                                  // for an app that should use it
 *     const ana = await newPerson('Ana')
 *     const team = await newTeam(ana, await newPerson('Ben'))
 *     await server.sql('update team_members set role = $1 where user_id = $2', 'admin', ben.id)
 */
import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { randomUUID } from 'node:crypto'
import { WebSocket } from 'ws'
import { atEnd } from './cleanup'
import { DOOR, type Opened } from './teamServer/door'

export type TeamServer = {
  readonly url: string
  readonly key: string
  readonly env: { readonly TEAM_SERVER_URL: string; readonly TEAM_SERVER_KEY: string }
  /** Runs SQL as the server's owner can. */
  readonly sql: (query: string, ...values: readonly unknown[]) => Promise<Record<string, unknown>[]>
  /** The link in the latest mail to someone. */
  readonly linkFor: (email: string) => Promise<string>
}

export type Person = {
  readonly id: string
  readonly email: string
  readonly password: string
  readonly db: SupabaseClient
}

export const teamServer = async (): Promise<TeamServer> => {
  const answer = await fetch(process.env[DOOR] ?? '')
  if (!answer.ok) throw new Error(await answer.text())
  const { url, key, owner } = (await answer.json()) as Opened
  const sql: TeamServer['sql'] = async (query, ...values) => {
    const done = await fetch(`${url}/sql`, {
      method: 'POST',
      headers: { authorization: owner },
      body: JSON.stringify({ query, values }),
    })
    if (!done.ok) throw new Error(await done.text())
    return done.json()
  }
  return {
    url,
    key,
    env: { TEAM_SERVER_URL: url, TEAM_SERVER_KEY: key },
    sql,
    linkFor: async email => {
      const [mail] = await sql(
        'select link from kit.mails where recipient = $1 order by at desc limit 1',
        email,
      )
      return String(mail?.link)
    },
  }
}

/** Someone who hasn't signed in. */
export const anyone = async (): Promise<SupabaseClient> => {
  const { url, key } = await teamServer()
  const db = createClient(url, key, {
    auth: { persistSession: false, autoRefreshToken: false, storageKey: randomUUID() },
    realtime: { transport: WebSocket as never },
  })
  atEnd(() => db.removeAllChannels())
  return db
}

export const newPerson = async (name: string): Promise<Person> => {
  const db = await anyone()
  const [email, password] = [`${randomUUID()}@halvo.test`, randomUUID()]
  const { data, error } = await db.auth.signUp({ email, password, options: { data: { name } } })
  if (error) throw error
  return { id: data.user?.id ?? '', email, password, db }
}

/** The first owns it, and the others joined by invite. Answers its id. */
export const newTeam = async (owner: Person, ...members: readonly Person[]): Promise<string> => {
  const team: string = done(await owner.db.rpc('create_team', { team_name: 'Harbour Bakery' }))
  for (const member of members) await joinTeam(owner, team, member)
  return team
}

/** Somebody joins a team by an invite of its owner's. */
export const joinTeam = async (owner: Person, team: string, { db }: Person): Promise<void> => {
  const { token } = done(await owner.db.from('team_invites').insert({ team_id: team }).select().single())
  done(await db.rpc('accept_invite', { invite_token: token }))
}

/** What the server answered, when it didn't refuse. */
export const done = <T>({ data, error }: { readonly data: T; readonly error: unknown }): NonNullable<T> => {
  if (error) throw error
  if (data === null || data === undefined) throw new Error('The server answered nothing.')
  return data
}
