/** The channels of what a team's managers look after: its rules, and what its agents used. */
import { isRecord, isText, isTextList } from '../../shared/basics/shapes'
import { PERMISSION_MODES } from '../../shared/permissions/permissions'
import type { WorkspaceRules } from '../../shared/server/teamServer'
import { app, offices } from '../app/state'
import { loadWorkspaceRules } from '../server/projectRules'
import { ruleHistory, setWorkspaceRules, workspaceRules } from '../server/rules'
import { usage } from '../server/usage'
import { handle } from './channels'

export const registerWorkspace = (): void => {
  handle('rules:get', workspaceRules)
  handle('rules:history', ruleHistory)
  // Null when the project's office isn't open, as well as when it has no rules.
  handle('rules:project', projectId => offices.get(projectId)?.getWorkspaceRules() ?? null)
  handle('rules:set', async rules => {
    if (!isSound(rules)) throw new Error("These rules can't be saved.")
    // The server comes first: if it refuses, this throws and the projects here keep the rules they
    // had.
    await setWorkspaceRules(rules)
    // Projects shared with this team load the new rules one after the other, so the answer comes
    // once they have all been through. Those of other teams are left alone.
    for (const project of app.projects) {
      if (project.share?.teamId === rules.teamId) await loadWorkspaceRules(project)
    }
  })
  handle('usage:get', usage)
}

/** A rule that the server took but no computer understands would protect nobody. */
const isSound = (rules: WorkspaceRules): boolean =>
  isRecord(rules) &&
  isText(rules.teamId) &&
  isTextList(rules.denyRules) &&
  isTextList(rules.allowedModels) &&
  PERMISSION_MODES.includes(rules.maxPermissionMode) &&
  isCap(rules.personMonthlyUsd) &&
  isCap(rules.projectMonthlyUsd)

/**
 * A cap may be missing, null or 0, and 0 is a real cap of nothing. So 0 and 12.5 pass, while -1,
 * NaN and Infinity are refused.
 */
const isCap = (usd: number | null | undefined): boolean =>
  usd === null || usd === undefined || (Number.isFinite(usd) && usd >= 0)
