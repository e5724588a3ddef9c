/** The person's teams: making one, joining one, and who is in it. */
import type { TeamMember, TeamState } from '../../shared/server/teamServer'
import { db, fail } from './client'
import { loadNames, nameInTeam } from './names'
import { teamState } from './teamState'

export const createTeam = async (name: string): Promise<TeamState> => {
  const { error } = await (await db()).rpc('create_team', { team_name: name })
  fail(error)
  // Reads everything anew, so the answer has the new team and its role. If the server is out of
  // reach by now, it is the last known state with `isAway` set. The listener of `onTeamChange`
  // isn't told from here.
  return teamState()
}

/** Answers a code with which one person can join within 14 days. */
export const createInvite = async (teamId: string): Promise<string> => {
  const invites = (await db()).from('team_invites')
  const { data, error } = await invites
    .insert({ team_id: teamId })
    .select('token')
    .single<{ readonly token: string }>()
  fail(error)
  return data?.token ?? ''
}

export const acceptInvite = async (code: string): Promise<TeamState> => {
  // A pasted code may bring spaces or a line break along: " abc " is sent as "abc".
  const { error } = await (await db()).rpc('accept_invite', { invite_token: code.trim() })
  fail(error)
  return teamState()
}

type Row = { readonly role: string; readonly user_id: string }

/**
 * Whoever joined first comes first, so of two members with the same name `requestReview` asks the
 * earlier one.
 */
export const teamMembers = async (teamId: string): Promise<readonly TeamMember[]> => {
  const members = (await db()).from('team_members')
  const { data, error } = await members
    .select('role, user_id')
    .eq('team_id', teamId)
    .order('joined_at')
    .overrideTypes<Row[], { merge: false }>()
  fail(error)
  // `nameInTeam` is called without waiting below, so the names are loaded before.
  await loadNames()
  return (data ?? []).map(({ user_id: userId, role }) => ({
    userId,
    name: nameInTeam(teamId, userId),
    role,
  }))
}
