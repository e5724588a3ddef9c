/** The names of the people that the signed-in person may see. */
import { db } from './client'

type Profile = { readonly id: string; readonly display_name: string | null }

/** No two people who are or were in a team have one name there. A server whose SQL is older gives none. */
type MemberName = { readonly team_id: string; readonly user_id: string; readonly name?: string | null }

let names: ReadonlyMap<string, string> = new Map()
/** By their teams, and then by who they are. */
let memberNames: ReadonlyMap<string, ReadonlyMap<string, string>> = new Map()
/** The team of each shared project that is followed here, by the project's id on the server. */
const teamOf = new Map<string, string>()

/** Reads all of them again. Where that fails, the old ones stay. */
export const loadNames = async (): Promise<void> => {
  const client = await db()
  const [{ data: found }, { data: rows }, { data: formerRows }] = await Promise.all([
    client.from('profiles').select('id, display_name'),
    client.from('team_members').select(),
    client.from('former_members').select(),
  ])
  const profiles: readonly Profile[] | null = found
  const members: readonly MemberName[] | null = rows
  const former: readonly MemberName[] | null = formerRows
  if (!profiles || !members) return
  const shown = new Map(profiles.map(({ id, display_name: name }) => [id, name ?? '']))
  const called = new Map<string, Map<string, string>>()
  for (const { team_id: team, user_id: id, name } of [...members, ...(former ?? [])]) {
    if (!name) continue
    called.set(team, (called.get(team) ?? new Map<string, string>()).set(id, name))
    // Where a team tells two apart, everything does.
    if (name.length > (shown.get(id)?.length ?? 0)) shown.set(id, name)
  }
  names = shown
  memberNames = called
}

/** Somebody may have no name. */
export const nameOf = (userId: string, otherwise = 'Teammate'): string => names.get(userId) || otherwise

/** What a team calls one of its members. */
export const nameInTeam = (teamId: string, userId: string): string =>
  memberNames.get(teamId)?.get(userId) ?? nameOf(userId)

/** What a project's cards call somebody, once the names are known. */
export const nameOnCards = (remoteId: string, userId: string): string | undefined =>
  names.has(userId) ? nameInTeam(teamOf.get(remoteId) ?? '', userId) : undefined

/** Has a shared project's cards call people as its team does. */
export const nameAsTeam = (remoteId: string, teamId: string): void => void teamOf.set(remoteId, teamId)

/** Reads the names again when somebody's isn't known yet. */
export const knowNames = async (userIds: readonly (string | null)[]): Promise<void> => {
  if (userIds.some(id => id && !names.has(id))) await loadNames()
}

export const forgetNames = (): void => {
  names = new Map()
  memberNames = new Map()
}
