/** A team's rules, as its server keeps them, with the history of their changes. */
import type { RuleChange, WorkspaceRules } from '../../shared/server/teamServer'
import { PERMISSION_MODES, type PermissionMode } from '../../shared/permissions/permissions'
import { clientId, db, fail } from './client'
import { watchTable } from './live'
import { loadNames, nameOf } from './names'

const LONGEST_HISTORY = 100

/** What holds in a team that never set any rules. */
export const NO_RULES = (teamId: string): WorkspaceRules => ({
  teamId,
  denyRules: [],
  maxPermissionMode: 'bypassPermissions',
  allowedModels: [],
  requireChecks: false,
  allowCodrive: true,
})

type Row = {
  readonly team_id: string
  readonly deny_rules: readonly string[] | null
  readonly max_permission_mode: string
  readonly allowed_models: readonly string[] | null
  readonly require_checks: boolean | null
  readonly allow_codrive: boolean | null
  readonly autopilot_ask_only: boolean | null
  /** The server may write its numbers as text. */
  readonly person_monthly_usd?: number | string | null
  readonly project_monthly_usd?: number | string | null
  readonly updated_at: string
}

export const workspaceRules = async (teamId: string): Promise<WorkspaceRules> => {
  // Who isn't signed in any more, or isn't in the team, sees no rules either. That must not read as "none were set".
  const { data, error } = await (
    await db()
  )
    .from('teams')
    .select('team_rules(*)')
    .eq('id', teamId)
    .maybeSingle<{ readonly team_rules: Row | readonly Row[] | null }>()
  fail(error)
  if (!data) throw new Error("You aren't in that team.")
  const [row] = [data.team_rules ?? []].flat()
  return row ? rulesOf(row) : NO_RULES(teamId)
}

const rulesOf = (row: Row): WorkspaceRules => ({
  teamId: row.team_id,
  denyRules: row.deny_rules ?? [],
  maxPermissionMode: modeOf(row.max_permission_mode),
  allowedModels: row.allowed_models ?? [],
  requireChecks: row.require_checks ?? false,
  allowCodrive: row.allow_codrive !== false,
  autopilotAskOnly: row.autopilot_ask_only === true,
  personMonthlyUsd: dollarsOf(row.person_monthly_usd),
  projectMonthlyUsd: dollarsOf(row.project_monthly_usd),
  updatedAt: Date.parse(row.updated_at),
})

/** A ceiling that this version doesn't know still is one. */
const modeOf = (stored: string): PermissionMode => PERMISSION_MODES.find(mode => mode === stored) ?? 'default'

const dollarsOf = (stored: number | string | null | undefined): number | null =>
  stored === null || stored === undefined ? null : Number(stored)

export const setWorkspaceRules = async (rules: WorkspaceRules): Promise<void> => {
  const { error } = await (await db()).from('team_rules').upsert({
    team_id: rules.teamId,
    deny_rules: rules.denyRules,
    max_permission_mode: rules.maxPermissionMode,
    allowed_models: rules.allowedModels,
    require_checks: rules.requireChecks,
    allow_codrive: rules.allowCodrive,
    // Only the server's owner turns this off.
    ...(rules.autopilotAskOnly && { autopilot_ask_only: true }),
    person_monthly_usd: rules.personMonthlyUsd ?? null,
    project_monthly_usd: rules.projectMonthlyUsd ?? null,
    updated_at: new Date().toISOString(),
  })
  fail(error)
}

/** Calls back when a team's rules may have changed, until the answer is called. */
export const watchRules = (teamId: string, onChange: () => void): (() => void) =>
  watchTable(
    { name: `rules:${teamId}:${clientId()}`, table: 'team_rules', filter: `team_id=eq.${teamId}` },
    onChange,
  )

type ChangeRow = Pick<RuleChange, 'id' | 'after'> & {
  readonly changed_at: string
  readonly changed_by: string | null
  readonly before: RuleChange['after'] | null
}

/** Newest first. */
export const ruleHistory = async (teamId: string): Promise<readonly RuleChange[]> => {
  const { data, error } = await (
    await db()
  )
    .from('team_rule_changes')
    .select()
    .eq('team_id', teamId)
    .order('changed_at', { ascending: false })
    .limit(LONGEST_HISTORY)
    .overrideTypes<ChangeRow[], { merge: false }>()
  fail(error)
  await loadNames()
  return (data ?? []).map(({ id, changed_at: at, changed_by: by, before, after }) => ({
    id,
    at: Date.parse(at),
    byName: nameOf(by ?? '', 'Someone'),
    ...(before && { before }),
    after,
  }))
}
