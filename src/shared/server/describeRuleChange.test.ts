/*
 * Feeds describeRuleChange pairs of rows, before and after, and compares the whole list of
 * sentences, so their order counts too.
 */
import { expect, test } from 'vitest'
import { describeRuleChange } from './describeRuleChange'

const MODE = 'max_permission_mode'

// A cap of 0 is a real cap and differs from none, while 20 and '20.00' are the same amount. A mode
// without a label is shown by its raw name. A column that the function doesn't describe, such as
// autopilot_ask_only, gives 'No visible change.'
test.each([
  [
    { [MODE]: 'bypassPermissions' },
    { [MODE]: 'acceptEdits' },
    ['Loosest permission mode: no limit → accept edits'],
  ],
  [{ [MODE]: 'newer' }, { [MODE]: 'plan' }, ['Loosest permission mode: newer → plan only']],
  [
    { deny_rules: null },
    { deny_rules: ['Bash(rm -rf *)', 'Edit(.env*)'] },
    ['Added never-allowed rules: Bash(rm -rf *), Edit(.env*)'],
  ],
  [
    { deny_rules: ['a', 'b'], allowed_models: ['sonnet', 'haiku'] },
    { deny_rules: ['c'], allowed_models: ['sonnet'] },
    ['Added never-allowed rule: c', 'Removed never-allowed rules: a, b', 'Removed allowed model: haiku'],
  ],
  [
    { person_monthly_usd: 25 },
    { person_monthly_usd: null },
    ['Monthly budget for each person: $25.00 → no cap'],
  ],
  [{}, { project_monthly_usd: 0 }, ['Monthly budget for each project: no cap → $0.00']],
  [{ person_monthly_usd: 20 }, { person_monthly_usd: '20.00' }, ['No visible change.']],
  [
    { require_checks: null, allow_codrive: true },
    { require_checks: false, allow_codrive: false },
    ['Checks are no longer required', 'Co-drive turned off'],
  ],
  [{ autopilot_ask_only: false }, { autopilot_ask_only: true }, ['No visible change.']],
  [undefined, { [MODE]: 'plan' }, ['Set the workspace rules for the first time.']],
])('from %j to %j', (before, after, sentences) => {
  expect(describeRuleChange(before, after)).toEqual(sentences)
})
