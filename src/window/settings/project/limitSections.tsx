/** The sections of "Instructions and limits". */
import type { ComponentProps } from 'react'
import { defaultEffortFor, EFFORT_LEVELS } from '../../../shared/accounts/effort'
import { DEFAULT_TASK_CAP } from '../../../shared/app/projectSettings'
import { UNLIMITED_USAGE } from '../../../shared/app/describeSettings'
import { MODE_LABELS } from '../../../shared/permissions/modeLabels'
import { ruleProblem } from '../../../shared/permissions/rules'
import { Select } from '../../ui/fields/Select'
import { TextArea } from '../../ui/fields/TextField'
import { Toggle } from '../../ui/fields/Toggle'
import type { CapFieldProps } from '../form/CapField'
import { CapField } from '../form/CapField'
import { LinesField } from '../form/LinesField'
import { ModelSelect } from '../form/ModelSelect'
import { BrowserSites } from './BrowserSites'
import type { SectionProps } from './section'

/**
 * Edits go into the draft with each change and wait there for Save. The example is a placeholder,
 * so it never becomes part of the stored instructions.
 */
export const Instructions = ({ draft, edit }: SectionProps) => (
  <TextArea
    aria-label="Project instructions"
    className="settings-code"
    rows={7}
    placeholder={INSTRUCTIONS_EXAMPLE}
    value={draft.instructions}
    onChange={instructions => edit({ instructions })}
  />
)

const INSTRUCTIONS_EXAMPLE = `Added to every agent's instructions. For example:
We use React and pnpm.
Run the tests before you say something works.
Never push to main; open a PR from a branch.`

/**
 * What is unset here stays undefined in the draft rather than being filled with the default's
 * name, so a later change of the default still applies to this project.
 */
export const Defaults = ({ draft: { defaults }, edit }: SectionProps) => {
  // Merges one field into the current defaults, because edit replaces top-level settings whole.
  // Changing the effort alone would otherwise lose the model and the permission mode.
  const change = (patch: Partial<typeof defaults>): void => edit({ defaults: { ...defaults, ...patch } })
  return (
    <>
      <div className="settings-columns">
        <ModelSelect
          label="Model"
          none="Default model"
          value={defaults.model}
          onChange={model => change({ model: model || undefined })}
        />
        <Select
          label="Effort"
          value={defaults.effort ?? ''}
          options={EFFORTS}
          onChange={effort => change({ effort: effort || undefined })}
        />
        <Select
          label="Permission mode"
          value={defaults.permissionMode ?? ''}
          options={MODES}
          onChange={mode => change({ permissionMode: mode || undefined })}
        />
      </div>
      <p className="field-note">An agent's own file, and picks in the composer, take precedence.</p>
    </>
  )
}

/**
 * The first entry stands for no stored effort and names what applies then. It is worked out once,
 * when the module loads.
 */
const EFFORTS = [
  { value: '', label: `Default: ${defaultEffortFor()}` },
  ...EFFORT_LEVELS.map(level => ({ value: level, label: level })),
] as const

/**
 * The first entry stands for no stored mode; picking it makes `permissionMode` undefined again.
 */
const MODES = [{ value: '', label: 'Accept edits' }, ...MODE_LABELS] as const

/**
 * The two caps treat an emptied field differently. An empty per-task cap falls back to
 * DEFAULT_TASK_CAP, and a typed 0 is kept, since a default parameter replaces undefined but not 0.
 * An empty daily cap is stored as 0. Both spread the budget, so that changing one cap keeps the
 * other.
 */
export const Spending = ({ office, draft, edit }: SectionProps) => (
  <>
    <div className="settings-columns">
      <DailyCap label="Daily cap (USD)" placeholder="No cap" {...{ draft, edit }} />
      <CapField
        label="Per-task cap (USD)"
        placeholder={String(DEFAULT_TASK_CAP)}
        step={0.5}
        value={draft.budget.perTaskUsd}
        onChange={(perTaskUsd = DEFAULT_TASK_CAP) => edit({ budget: { ...draft.budget, perTaskUsd } })}
      />
    </div>
    <p className="field-note">
      When today's cap is reached, work waits until you raise it or the day ends. A task that passes its cap
      stops and says so; there, 0 means no cap.{office.unlimitedUsage && ` ${UNLIMITED_USAGE}`}
    </p>
  </>
)

/**
 * The label and placeholder are left to the caller; the value, the handling of 0 and the storing
 * are fixed by DailyCap.
 */
type DailyCapProps = Pick<SectionProps, 'draft' | 'edit'> & Pick<CapFieldProps, 'label' | 'placeholder'>

/**
 * No limit is stored as 0 but shown as an empty field. A stored 0 becomes undefined on the way in,
 * and an emptied field becomes 0 on the way out; a cap of 5 passes through unchanged both ways.
 */
export const DailyCap = ({ draft: { budget }, edit, ...field }: DailyCapProps) => (
  <CapField
    {...field}
    // Whoever types it wants to stop the spending, and a stored 0 is no limit.
    zeroProblem="Type more than 0, or leave this empty for no limit."
    value={budget.dailyUsd || undefined}
    // A missing value would be filled in on the next computer.
    onChange={(dailyUsd = 0) => edit({ budget: { ...budget, dailyUsd } })}
  />
)

/**
 * The list of sites and the toggle are edits of the draft. BrowserSites gets just the project's
 * id, so what it shows doesn't come from the draft.
 */
export const WebAccess = ({ project, draft, edit }: SectionProps) => (
  <>
    <LinesField
      label="Sites agents may open without asking, one per line"
      className="settings-code"
      rows={3}
      placeholder={'example.com\ndocs.example.org'}
      lines={draft.browserAllowedDomains}
      onChange={browserAllowedDomains => edit({ browserAllowedDomains })}
    />
    <BrowserSites projectId={project.id} />
    <Toggle
      label="No site checks in bypass mode"
      hint="Agents running with bypass permissions can open any site without asking. Pages they read can try to steer them, so leave this off unless you trust the work."
      checked={draft.browserUnrestricted}
      onChange={browserUnrestricted => edit({ browserUnrestricted })}
    />
  </>
)

/**
 * Both lists are checked separately by RulesField, so a problem in one is shown beside that list
 * and not the other.
 */
export const PermissionRules = ({ draft, edit }: SectionProps) => (
  <>
    <p>
      Permission rules, one per line, like <code>Bash(npm test *)</code> or <code>Edit(src/**)</code>. Allowed
      runs without asking; denied never runs, in any mode.
    </p>
    <div className="settings-columns">
      <RulesField
        label="Always allow"
        placeholder={'Bash(npm test *)\nBash(git status)'}
        lines={draft.allowRules}
        onChange={allowRules => edit({ allowRules })}
      />
      <RulesField
        label="Never allow"
        placeholder={'Bash(git push *)\nBash(rm -rf *)'}
        lines={draft.denyRules}
        onChange={denyRules => edit({ denyRules })}
      />
    </div>
  </>
)

/**
 * The problem is worked out again at each render from the lines as they stand, and missing lines
 * count as none. The class, rows and problem come after the spread, so they win over whatever a
 * caller passes.
 */
const RulesField = (field: ComponentProps<typeof LinesField>) => (
  <LinesField {...field} className="settings-code" rows={4} problem={ruleProblem(field.lines ?? [])} />
)
