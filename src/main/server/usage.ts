/** What a team's agents used: each turn is recorded on the server, which adds them up. */
import { randomUUID } from 'node:crypto'
import { DAY } from '../../shared/basics/durations'
import { type MonthSpend, MOST_USAGE_EVENTS, type UsageEvent } from '../../shared/server/teamServer'
import { db, fail } from './client'
import { loadNames, nameOf } from './names'
import { keepUsage, sendUsage } from './unsentUsage'

type TurnUsage = {
  readonly teamId: string
  /** The shared project's id on the server. */
  readonly projectId: string
  readonly agent: string
  readonly costUsd: number
  readonly tokens: number
}

/** Never fails: the work is done. What the server can't take now is recorded once it is back. */
export const recordUsage = async (used: TurnUsage): Promise<void> => {
  const { teamId, projectId, agent, costUsd, tokens } = used
  if (!costUsd && !tokens) return
  const id = randomUUID()
  await keepUsage({ id, team_id: teamId, project_id: projectId, agent, cost_usd: costUsd, tokens })
  await sendUsage()
}

type Row = {
  readonly user_id: string
  readonly project_id: string | null
  readonly agent: string | null
  /** The server may write its numbers as text. */
  readonly cost_usd: number | string
  readonly tokens: number | string
  readonly at: string
  readonly projects: { readonly name: string } | null
}

/** A team's newest turns of the last so many days. */
export const usage = async (teamId: string, days: number): Promise<readonly UsageEvent[]> => {
  const since = new Date(Date.now() - days * DAY).toISOString()
  const rows: Row[] = []
  for (let total = 1; rows.length < Math.min(total, MOST_USAGE_EVENTS);) {
    const events = (await db()).from('usage_events').select('*, projects(name)', { count: 'exact' })
    const page = events.eq('team_id', teamId).gte('at', since)
    // What was recorded since the first page would push some rows into the next one again.
    const { data, error, count } = await (rows[0] ? page.lte('at', rows[0].at) : page)
      .order('at', { ascending: false })
      .order('id')
      .range(rows.length, MOST_USAGE_EVENTS - 1)
      .overrideTypes<Row[], { merge: false }>()
    fail(error)
    if (!data?.length) break
    rows.push(...data)
    total = count ?? 0
  }
  await loadNames()
  return rows.map(row => ({
    userId: row.user_id,
    userName: nameOf(row.user_id),
    ...(row.project_id && { projectId: row.project_id }),
    projectName: row.projects?.name ?? 'Removed project',
    agent: row.agent ?? '',
    costUsd: Number(row.cost_usd),
    tokens: Number(row.tokens),
    at: Date.parse(row.at),
  }))
}

/** This month's dollars, with those that the server hadn't heard of. */
export const monthSpend = async (teamId: string): Promise<MonthSpend> => {
  await sendUsage()
  const { data, error } = await (await db()).rpc('month_spend', { t: teamId })
  fail(error)
  const { me, projects } = (data ?? {}) as {
    readonly me?: number | string
    readonly projects?: Readonly<Record<string, number | string>>
  }
  return {
    me: Number(me ?? 0),
    projects: Object.fromEntries(Object.entries(projects ?? {}).map(([id, usd]) => [id, Number(usd)])),
  }
}
