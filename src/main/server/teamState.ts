/** What the window sees of the team server, and who hears when it changes. */
import type { RealtimeChannel } from '@supabase/supabase-js'
import { withTimeout } from '../../shared/basics/withTimeout'
import { isView, type View } from '../../shared/app/view'
import { otherMembers } from '../../shared/board/people'
import { outOfReachText } from '../../shared/server/noServer'
import type { Team, TeamAccount, TeamState } from '../../shared/server/teamServer'
import { throttled } from '../basics/throttled'
import { clientId, db, fail, followSignIn, me, type User } from './client'
import { serverConfig } from './serverConfig'

type Listener = (state: TeamState) => void

const TEAMMATES_MS = 120_000
const LOOK_MS = 30_000
/** How long a screen says "Loading…" at most. */
const SOON_MS = 5000

/** How things stood when the server last said so. It holds on while that is out of reach. */
let last: TeamState | undefined

/**
 * Signed out when the server doesn't confirm the sign-in, for whatever reason, but one that it confirmed before stays
 * while it is out of reach. What can't be read is left out.
 */
export const teamState = async (): Promise<TeamState> => {
  const server = serverConfig().url
  try {
    const user = await me()
    last = user && (await signedInState(server, user))
    return last ?? signedOut(server)
  } catch (error) {
    const isAway = error instanceof Error && error.message === outOfReachText(server)
    return isAway ? away(server) : signedOut(server)
  }
}

/** The same for a person who waits: a silent server is out of reach, until everyone hears that it answered after all. */
export const teamStateSoon = async (): Promise<TeamState> => {
  const state = teamState()
  const soon = await withTimeout(state, SOON_MS)
  if (soon) return soon
  void state.then(({ isAway }) => isAway || refreshTeam())
  return away(serverConfig().url)
}

const away = (server: string): TeamState => ({ ...(last ?? signedOut(server)), isAway: true })

const signedOut = (server: string): TeamState => ({ server, signedIn: false, teams: [] })

const signedInState = async (server: string, { id, email }: User): Promise<TeamState> => {
  const client = await db()
  const before = viewShared
  const [profile, memberships, paid] = await Promise.all([
    client.from('profiles').select('display_name, app_view').eq('id', id).maybeSingle(),
    client.from('team_members').select('role, teams(id, name, plan)').eq('user_id', id).order('joined_at'),
    account(),
  ])
  const teams = teamsOf(memberships.data)
  const people = teams.length ? await membersOf(id, teams) : { teammates: 0, members: '' }
  // What this device put on the profile meanwhile is newer than what was read.
  const view = viewShared === before ? profile.data?.app_view : viewShared?.view
  return {
    server,
    signedIn: true,
    userId: id,
    email,
    name: profile.data?.display_name || email,
    teams,
    ...(paid && { account: paid }),
    ...(isView(view) && { view }),
    ...people,
  }
}

type Membership = { readonly role: string; readonly teams: Omit<Team, 'role'> | null }

const teamsOf = (rows: unknown): readonly Team[] =>
  ((rows ?? []) as readonly Membership[]).flatMap(({ role, teams: team }) =>
    team ? [{ id: team.id, name: team.name, plan: team.plan, role }] : [],
  )

const membersOf = async (
  me: string,
  teams: readonly Team[],
): Promise<Pick<TeamState, 'teammates' | 'members'>> => {
  const ids = teams.map(team => team.id)
  const { data } = await (
    await db()
  )
    .from('team_members')
    .select('team_id, user_id, joined_at')
    .in('team_id', ids)
  const rows = data ?? []
  const members = rows.map(row => `${row.team_id} ${row.user_id} ${row.joined_at}`).toSorted()
  return { teammates: otherMembers(rows, me), members: members.join('\n') }
}

type AccountRow = {
  readonly plan: TeamAccount['plan']
  readonly credits_micros: number | string
  readonly period_ends_at: string | null
  readonly team_name: string | null
}

/** Who pays for what the person uses, where the server has that. */
const account = async (): Promise<TeamAccount | undefined> => {
  const { data } = await (await db()).rpc('my_account').maybeSingle<AccountRow>()
  if (!data) return undefined
  return {
    plan: data.plan,
    creditsUsd: Number(data.credits_micros) / 1_000_000,
    ...(data.period_ends_at && { periodEndsAt: Date.parse(data.period_ends_at) }),
    ...(data.team_name && { teamName: data.team_name }),
  }
}

/** What this device last put on the profile, as a new object each time. */
let viewShared: { readonly view: View } | undefined

/** Keeps the view on the person's profile, for their other devices. */
export const setMyView = async (view: View): Promise<void> => {
  const user = await me()
  if (!user) return
  const { error } = await (await db()).from('profiles').update({ app_view: view }).eq('id', user.id)
  fail(error)
  viewShared = { view }
}

let onTeam: Listener | undefined

/** Has one listener hear of every sign-in and sign-out, and of changes to the account. */
export const onTeamChange = (listener: Listener): void => {
  onTeam = listener
  followSignIn(event => {
    refreshTeam()
    // An old sign-in that a start without a network couldn't renew has no watch yet.
    if (!accounts || ['INITIAL_SESSION', 'SIGNED_IN', 'SIGNED_OUT'].includes(event)) watchAccounts()
  })
}

let started = 0
let latest = 0
/** Whether the listener knows the server to be out of reach. */
let isKnownAway = false

/** Tells the listener how things stand, unless it has heard of something newer by then. */
const refreshTeam = (): void => {
  const turn = (started += 1)
  void teamState().then(state => {
    if (turn < latest) return
    latest = turn
    tell(state)
  })
}

const tell = (state: TeamState): void => {
  // Whoever joins from now on is news.
  if (state.signedIn) members = state.members
  isKnownAway = state.isAway === true
  onTeam?.(state)
}

let accounts: RealtimeChannel | undefined
let joining: Promise<void> = Promise.resolve()

/** Watches the account of whoever is signed in now. Calls that overlap leave one channel. */
const watchAccounts = (): void => {
  joining = joining.then(joinAccounts).catch((error: unknown) => {
    console.error("Couldn't watch the team server's account", error)
  })
}

const joinAccounts = async (): Promise<void> => {
  const client = await db()
  if (accounts) await client.removeChannel(accounts)
  accounts = undefined
  const { data } = await client.auth.getSession()
  if (!data.session) return
  await client.realtime.setAuth(data.session.access_token)
  accounts = client
    .channel(`accounts:${clientId()}:${Date.now()}`)
    .on('postgres_changes', { event: 'UPDATE', schema: 'public', table: 'accounts' }, refreshTeam)
    // It may have changed before the watch was live.
    .on('system', {}, ({ extension, status }) => {
      if (extension === 'postgres_changes' && status === 'ok') refreshTeam()
    })
    .subscribe(status => {
      if (status === 'SUBSCRIBED') refreshTeam()
      else if (status !== 'CLOSED' && !isKnownAway) lookForServer()
    })
}

/** The connection broke. It tries to come back every few seconds, also where only that is out of order. */
const lookForServer = throttled(LOOK_MS, () => void refreshTeammates())

let onTeammates: Listener | undefined
let members: string | undefined

/** Has one listener hear when somebody joins or leaves a team, or comes back. No event says so, so it looks who is there. */
export const onTeammatesChange = (listener: Listener): void => {
  onTeammates = listener
  setInterval(() => void refreshTeammates(), TEAMMATES_MS).unref()
}

export const refreshTeammates = async (): Promise<void> => {
  const turn = (started += 1)
  const state = await teamState()
  if (turn < latest) return
  if ((state.isAway === true) !== isKnownAway) {
    latest = turn
    return tell(state)
  }
  if (!state.signedIn || state.members === members) return
  const isFirst = members === undefined
  members = state.members
  if (!isFirst) onTeammates?.(state)
}
