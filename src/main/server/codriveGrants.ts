/** Who lends which agent to whom, as the team server keeps it. */
import { MINUTE } from '../../shared/basics/durations'
import type { DriveGrant } from '../../shared/server/teamServer'
import { clientId, db, fail, isRefused, me, myId } from './client'
import { watchTable } from './live'
import { loadNames, nameOf } from './names'

/**
 * A row as the table holds it. With `agent_id` null, `toGrants` leaves `agentId` out, and the
 * hosting side then takes the office's lead.
 */
type GrantRow = {
  readonly id: string
  readonly project_id: string
  readonly granted_by: string
  readonly granted_to: string
  readonly agent_id: string | null
  readonly expires_at: string
}

const MOST_MINUTES = 365 * 24 * 60

export const grantDrive = async (
  projectRemoteId: string,
  driverId: string,
  agentId: string,
  minutes: number,
): Promise<DriveGrant> => {
  const client = await db()
  const person = await me()
  if (!person) throw new Error('Sign in first.')
  if (driverId === person.id) throw new Error('Choose a teammate. You can message your own agents anyway.')
  // Put as a negation so that NaN is refused too: it fails both comparisons, and `toISOString`
  // would throw on the date made from it.
  if (!(minutes >= 1 && minutes <= MOST_MINUTES)) {
    throw new Error('Choose how many minutes: at least 1, and at most a year.')
  }
  // The end is reckoned by this computer's clock. An empty `agentId` is stored as null, not as an
  // id.
  const { data, error } = await client
    .from('drive_grants')
    .insert({
      project_id: projectRemoteId,
      granted_by: person.id,
      granted_to: driverId,
      agent_id: agentId || null,
      expires_at: new Date(Date.now() + minutes * MINUTE).toISOString(),
    })
    .select()
    .single<GrantRow>()
  // Looked at before `fail`, so that a refusal gets a message that says what to do.
  if (error && isRefused(error)) {
    throw new Error("The team server refused: both of you have to be in the project's team.")
  }
  fail(error)
  const [grant] = await toGrants(data ? [data] : [])
  if (!grant) throw new Error("The team server didn't say whether you gave access. Look at the list.")
  return grant
}

/**
 * The row stays and only gets a time, which keeps it out of `activeGrants`. An id that matches no
 * row changes nothing and is no error.
 */
export const revokeDrive = async (grantId: string): Promise<void> => {
  const revoked = { revoked_at: new Date().toISOString() }
  const { error } = await (await db()).from('drive_grants').update(revoked).eq('id', grantId)
  fail(error)
}

/** Those in force that the person gave or got, oldest first. */
export const activeGrants = async (): Promise<readonly DriveGrant[]> => {
  // Nothing here filters by person, so the server decides whose rows come back.
  const { data, error } = await (
    await db()
  )
    .from('drive_grants')
    .select()
    .is('revoked_at', null)
    .gt('expires_at', new Date().toISOString())
    .order('created_at')
    .overrideTypes<GrantRow[], { merge: false }>()
  fail(error)
  return toGrants(data ?? [])
}

const toGrants = async (rows: readonly GrantRow[]): Promise<readonly DriveGrant[]> => {
  if (!rows.length) return []
  // `nameOf` answers at once, without a promise, so `loadNames` has to be done before the rows are
  // mapped. Its own result isn't needed.
  const [person, projects] = await Promise.all([myId(), projectNames(rows), loadNames()])
  return rows.map(row => ({
    id: row.id,
    projectRemoteId: row.project_id,
    projectName: projects.get(row.project_id) ?? 'Project',
    fromId: row.granted_by,
    fromName: nameOf(row.granted_by),
    toId: row.granted_to,
    toName: nameOf(row.granted_to),
    ...(row.agent_id && { agentId: row.agent_id }),
    expiresAt: Date.parse(row.expires_at),
    mine: row.granted_by === person,
  }))
}

/** Calls back when a grant is made, revoked or gone, and when that may have happened unheard. */
export const watchGrants = (onChange: () => void): (() => void) =>
  watchTable({ name: `grants:${clientId()}`, table: 'drive_grants' }, onChange)

/**
 * An error is passed over: a project without a name here is shown as "Project". Three grants for
 * two projects ask for two ids.
 */
const projectNames = async (rows: readonly GrantRow[]): Promise<ReadonlyMap<string, string>> => {
  const ids = [...new Set(rows.map(row => row.project_id))]
  const { data } = await (
    await db()
  )
    .from('projects')
    .select('id, name')
    .in('id', ids)
    .overrideTypes<{ readonly id: string; readonly name: string }[], { merge: false }>()
  return new Map((data ?? []).map(({ id, name }) => [id, name]))
}
