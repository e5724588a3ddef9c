/** The agents that a team shares on its server, for its members to add to their projects. */
import { soundText } from '../../shared/basics/soundText'
import { takingTurns } from '../../shared/basics/takingTurns'
import type { Timestamp } from '../../shared/basics/timestamp'
import { singleSpaced } from '../../shared/basics/words'
import type { LibraryLink } from '../../shared/channels/agents'
import { withoutAnswers } from '../../shared/focused/ownerTold'
import { PERMISSION_MODES } from '../../shared/permissions/permissions'
import type { LibraryAgent, LibraryFields } from '../../shared/server/teamServer'
import { db, fail, isSignInKept, me, type User } from './client'
import { loadNames, nameOf } from './names'

/** What a team shares of an agent. */
type SharedAgent = LibraryFields & { readonly name: string }

/** An entry as it is now. */
export type LibraryVersion = {
  readonly id: string
  readonly updatedAt: Timestamp
  readonly updatedByName: string
  readonly agent: SharedAgent
}

export const library = async (teamId: string): Promise<readonly LibraryAgent[]> => {
  const client = await db()
  const { id: userId } = await person()
  const [{ data, error }, { data: member }] = await Promise.all([
    client
      .from('team_agents')
      .select()
      .eq('team_id', teamId)
      .order('name')
      .overrideTypes<Row[], { merge: false }>(),
    client
      .from('team_members')
      .select('role')
      .eq('team_id', teamId)
      .eq('user_id', userId)
      .maybeSingle<{ readonly role: string }>(),
    loadNames(),
  ])
  fail(error)
  const isManager = member?.role === 'owner' || member?.role === 'admin'
  return (data ?? []).map(row => ({
    ...agentOf(row),
    id: row.id,
    teamId: row.team_id,
    createdBy: row.created_by,
    createdByName: nameOf(row.created_by),
    updatedAt: timeOf(row),
    canEdit: isManager || row.created_by === userId,
  }))
}

/** Shares an agent: as a new entry, or over the person's own of the same name. */
export const publishAgent = (teamId: string, agent: SharedAgent): Promise<LibraryLink> =>
  inTurn(async () => {
    const client = await db()
    const { id: userId } = await person()
    const { data: before, error } = await client
      .from('team_agents')
      .select('id')
      .match({ team_id: teamId, name: soundText(agent.name), created_by: userId })
      .limit(1)
      .maybeSingle<Pick<Row, 'id'>>()
    fail(error)
    const row = rowOf(teamId, userId, agent)
    const entries = client.from('team_agents')
    const written = before ? entries.update(row).eq('id', before.id) : entries.insert(row)
    const { data: after, error: refusal } = await written
      .select('id, updated_at')
      .single<Pick<Row, 'id' | 'updated_at'>>()
    fail(refusal)
    if (!after) throw new Error('The team server answered nothing.')
    return { id: after.id, version: timeOf(after) }
  })

/** The newest version of each entry that is still there. */
export const libraryVersions = async (ids: readonly string[]): Promise<readonly LibraryVersion[]> => {
  const known = ids.filter(isEntryId)
  if (!known.length) return []
  const entries = (await db()).from('team_agents').select()
  if (!(await isSignInKept())) throw new Error(SIGNED_OUT)
  const { data, error } = await entries.in('id', known).overrideTypes<Row[], { merge: false }>()
  fail(error)
  await loadNames()
  return (data ?? []).map(row => ({
    id: row.id,
    updatedAt: timeOf(row),
    updatedByName: nameOf(row.updated_by ?? ''),
    agent: agentOf(row),
  }))
}

export const libraryAgent = async (id: string): Promise<LibraryVersion> => {
  const [version] = await libraryVersions([id])
  if (!version) throw new Error("That agent isn't in the library any more.")
  return version
}

export const removeLibraryAgent = async (id: string): Promise<void> => {
  const { data, error } = await (await db()).from('team_agents').delete().eq('id', id).select('id')
  fail(error)
  // The server passes over what the person may not remove.
  if (data?.length || !(await libraryVersions([id])).length) return
  throw new Error('Only who shared it can remove it, or an owner or admin of the team.')
}

/** Two shares of a new agent at once would make two entries. */
const inTurn = takingTurns()

type Row = {
  readonly id: string
  readonly team_id: string
  readonly name: string
  readonly role: string | null
  readonly instructions: string | null
  readonly icon: string | null
  readonly color: string | null
  readonly model: string | null
  readonly permission_mode: string | null
  readonly created_by: string
  readonly updated_at: string
  readonly updated_by: string | null
}

const SIGNED_OUT = 'Sign in to your team first (Settings → Account).'

const person = async (): Promise<User> => {
  const user = await me()
  if (!user) throw new Error(SIGNED_OUT)
  return user
}

/** Agent files are edited by hand too, and one id that the server can't read would fail them all. */
const isEntryId = (id: string): boolean => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(id)

const timeOf = ({ updated_at: time }: Pick<Row, 'updated_at'>): Timestamp => Date.parse(time) || 0

/** Others wrote it, so what an agent's file, its avatar and its row can't hold is left out. */
const agentOf = (row: Row): SharedAgent => ({
  name: oneLine(row.name),
  role: oneLine(row.role ?? ''),
  instructions: withoutAnswers(row.instructions ?? ''),
  icon: row.icon && row.icon.length <= LONGEST_ICON ? row.icon : undefined,
  color: row.color && /^#?\w+$/.test(row.color) ? row.color : undefined,
  model: row.model || undefined,
  permissionMode: PERMISSION_MODES.find(mode => mode === row.permission_mode),
})

/** A preset's name, or an emoji of several people. */
const LONGEST_ICON = 30

const oneLine = (text: string): string => singleSpaced(text.replaceAll(/\p{Cc}/gu, ' '))

/** The server notes the time, which is the version that people know it by. */
const rowOf = (teamId: string, userId: string, agent: SharedAgent) => ({
  team_id: teamId,
  name: soundText(agent.name),
  role: soundText(agent.role),
  instructions: soundText(withoutAnswers(agent.instructions)),
  icon: agent.icon ?? null,
  color: agent.color ?? null,
  model: agent.model ?? null,
  permission_mode: agent.permissionMode ?? null,
  updated_by: userId,
})
