/*
 * Fetches the rules that bind a project and puts them in one muted sentence. inWords turns the
 * rules into short phrases, and the note joins them with dots, or renders nothing when there are
 * none.
 */
import type { WorkspaceRules } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { useAnswer } from '../../app/state/useAnswer'
import { MODES } from './modes'

/** Says which rules of its team a project has to keep to. */
export const WorkspaceRulesNote = ({ projectId }: { readonly projectId: string }) => {
  const { value: rules } = useAnswer(api.projectWorkspaceRules, projectId)
  // Without an answer, be it late or failed, there are no items, so the note stays away instead of
  // showing a loading text.
  const items = rules ? inWords(rules) : []
  if (!items.length) return null
  return (
    <p className="muted">
      <strong>Workspace rules apply:</strong> {items.join(' · ')}. Settings here can only be stricter.
    </p>
  )
}

/**
 * With three rules denied, the note reads "3 rules never allowed (a, b…)": the count is of all,
 * the names only of the first two.
 */
const SHOWN_RULES = 2

/**
 * Every entry is either a phrase or false, false meaning that the team sets no limit there; the
 * filter at the end drops those.
 */
const inWords = ({
  maxPermissionMode,
  denyRules,
  allowedModels,
  requireChecks,
  allowCodrive,
}: WorkspaceRules): readonly string[] => {
  // "Up to Auto" becomes "Auto", to read well after "permission mode at most". A mode that MODES
  // doesn't list gives undefined, and its raw value is shown instead.
  const mode = MODES.find(({ value }) => value === maxPermissionMode)?.label.replace(/^Up to /, '')
  const shown = denyRules.slice(0, SHOWN_RULES).join(', ') + (denyRules.length > SHOWN_RULES ? '…' : '')
  return [
    maxPermissionMode !== 'bypassPermissions' && `permission mode at most ${mode ?? maxPermissionMode}`,
    denyRules.length > 0 &&
      `${denyRules.length} rule${denyRules.length > 1 ? 's' : ''} never allowed (${shown})`,
    allowedModels.length > 0 && `models: ${allowedModels.join(', ')}`,
    requireChecks && 'checks required',
    !allowCodrive && 'no co-drive',
  ].filter(item => item !== false)
}
