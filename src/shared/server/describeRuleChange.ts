/** A change of a team's rules, as its history tells it. */
import { dollars } from '../basics/dollars'
import { isText, listOf } from '../basics/shapes'
import type { PermissionMode } from '../permissions/permissions'

/** The server's row, under its own names for the columns. */
type Row = Readonly<Record<string, unknown>>

const MODE_LABELS: Readonly<Partial<Record<PermissionMode, string>>> = {
  bypassPermissions: 'no limit',
  auto: 'auto',
  acceptEdits: 'accept edits',
  default: 'ask for everything',
  plan: 'plan only',
}

/**
 * Each column adds a sentence, or false when it has nothing to tell, and the false ones are
 * filtered out. The order of the entries is the order in which the history shows them.
 */
export const describeRuleChange = (before: Row | undefined, after: Row): readonly string[] => {
  if (!before) return ['Set the workspace rules for the first time.']
  // Strict comparison suits single values only. Two lists with equal contents would still differ,
  // so the list columns go through listChanges.
  const changes = (column: string): boolean => before[column] !== after[column]
  const sentences = [
    changes('max_permission_mode') && `Loosest permission mode: ${modeIn(before)} → ${modeIn(after)}`,
    ...listChanges(before.deny_rules, after.deny_rules, 'never-allowed rule'),
    ...listChanges(before.allowed_models, after.allowed_models, 'allowed model'),
    capChange(before.person_monthly_usd, after.person_monthly_usd, 'each person'),
    capChange(before.project_monthly_usd, after.project_monthly_usd, 'each project'),
    changes('require_checks') &&
      (after.require_checks === true ? 'Checks are now required' : 'Checks are no longer required'),
    changes('allow_codrive') && (after.allow_codrive === true ? 'Co-drive allowed' : 'Co-drive turned off'),
  ].filter(sentence => sentence !== false)
  return sentences.length ? sentences : ['No visible change.']
}

/**
 * A mode without a label is shown as the server wrote it.
 */
const modeIn = ({ max_permission_mode: mode }: Row): string =>
  Object.entries(MODE_LABELS).find(([known]) => known === mode)?.[1] ?? String(mode)

/**
 * Compares contents, not positions, so a list that was only reordered tells nothing. From a, b to
 * c it gives one added rule and two removed.
 */
const listChanges = (before: unknown, after: unknown, noun: string): readonly (string | false)[] => {
  const [old, now] = [textsOf(before), textsOf(after)]
  const tell = (deed: string, items: readonly string[]): string | false =>
    items.length > 0 && `${deed} ${noun}${items.length > 1 ? 's' : ''}: ${items.join(', ')}`
  return [
    tell(
      'Added',
      now.filter(item => !old.includes(item)),
    ),
    tell(
      'Removed',
      old.filter(item => !now.includes(item)),
    ),
  ]
}

/**
 * Anything that isn't a list, such as null, counts as an empty one.
 */
const textsOf = (list: unknown): readonly string[] => listOf(list).filter(isText)

/** The server may write the same amount as another text. */
const capChange = (before: unknown, after: unknown, who: string): string | false => {
  // Null and absent both mean no cap. As numbers, '20.00' equals 20, and -1 stands for no cap so
  // that a cap of 0 still differs from it.
  const [old, now] = [before ?? undefined, after ?? undefined]
  return (
    Number(old ?? -1) !== Number(now ?? -1) && `Monthly budget for ${who}: ${capText(old)} → ${capText(now)}`
  )
}

const capText = (usd: unknown): string => (usd === undefined ? 'no cap' : dollars(Number(usd)))
