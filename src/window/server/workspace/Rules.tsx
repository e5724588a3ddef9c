/*
 * Lets a team's admins edit the rules for its shared projects, shows them disabled to other
 * members, and puts the history of changes below. The rules are loaded first and then copied into
 * a form, which holds lists and amounts as text and turns them back into rules on saving. A save
 * reads the current rules again, puts the person's changes on top and sends the result. While
 * something is unsaved, a guard holds back leaving until the person saves, discards or stays.
 */
import { useEffect, useState } from 'react'
import { withChanges } from '../../../shared/basics/withChanges'
import { ruleProblem } from '../../../shared/permissions/rules'
import type { WorkspaceRules } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { hasUnsavedChanges, setLeaveGuard } from '../../app/places/leaveGuard'
import { useAnswer } from '../../app/state/useAnswer'
import { Awaited } from '../../settings/about/Awaited'
import { linesOf } from '../../settings/form/LinesField'
import { useAttempt } from '../../settings/useAttempt'
import { readAmount } from '../../ui/fields/amount'
import { AmountField } from '../../ui/fields/AmountField'
import { Button } from '../../ui/buttons/Button'
import { Choice } from '../../ui/fields/Choice'
import { PrefGroup } from '../../ui/fields/PrefGroup'
import { TextArea } from '../../ui/fields/TextField'
import { Toggle } from '../../ui/fields/Toggle'
import { UnsavedPrompt } from '../../ui/overlays/UnsavedPrompt'
import { MODES } from './modes'
import { RuleHistory } from './RuleHistory'

type RulesProps = {
  readonly teamId: string
  /** May change them. */
  readonly admin: boolean
}

/** What every project of a team keeps to, and what it was before. */
export const Rules = ({ teamId, admin }: RulesProps) => {
  const { value: rules, error, retry } = useAnswer(api.workspaceRules, teamId)
  // Goes to the history as its renewal: a save turns 0 into 1, and the changed key has the history
  // read again, with the new entry in it.
  const [saves, setSaves] = useState(0)
  // The form takes its first state from the rules when it mounts, so it can't be mounted before
  // they are there.
  if (!rules) return <Awaited error={error} onRetry={retry} />
  return (
    <>
      <RulesForm rules={rules} admin={admin} onSaved={() => setSaves(saves + 1)} />
      <RuleHistory teamId={teamId} renewal={saves} />
    </>
  )
}

/** Lists and amounts stay as they are typed until they are saved. */
type Typed = Pick<WorkspaceRules, 'maxPermissionMode' | 'requireChecks' | 'allowCodrive'> &
  Readonly<Record<'denyRules' | 'allowedModels' | 'personMonthlyUsd' | 'projectMonthlyUsd', string>>

type RulesFormProps = Pick<RulesProps, 'admin'> & {
  readonly rules: WorkspaceRules
  readonly onSaved: () => void
}

const RulesForm = ({ rules, admin, onSaved }: RulesFormProps) => {
  // The rules as last loaded or saved by this form. They are what the typed values are compared
  // with, both to see whether something is unsaved and to find what the person changed.
  const [saved, setSaved] = useState(rules)
  const [typed, setTyped] = useState(() => asTyped(rules))
  const { running, note, attempt, clearNote } = useAttempt()
  /** The way out that waits for the person's word on what isn't saved. */
  const [held, setHeld] = useState<{ readonly leave: () => void }>()
  const wrongRule = ruleProblem(linesOf(typed.denyRules))
  // Tests whether readAmount gives a result, not the amount in it, so a cap of 0 is no slip.
  const hasSlip = !!wrongRule || !readAmount(typed.personMonthlyUsd) || !readAmount(typed.projectMonthlyUsd)
  // Both sides are in the typed form: the saved rules are turned into text first, as a list and
  // the lines of a text area could not be compared directly.
  const isUnsaved = hasUnsavedChanges(asTyped(saved), typed)
  // What setLeaveGuard returns is handed to React as the cleanup, run when nothing is unsaved any
  // more or the form goes away. The way out is wrapped in an object because React would call a
  // bare function given to setHeld as an updater.
  useEffect(() => (isUnsaved ? setLeaveGuard(leave => setHeld({ leave })) : undefined), [isUnsaved])

  // Clears the note as well, since "Saved" or an earlier failure no longer fits what is typed.
  const edit = (changed: Partial<Typed>): void => {
    setTyped({ ...typed, ...changed })
    clearNote()
  }
  const save = (): Promise<boolean> =>
    attempt('Saving…', async () => {
      // Another admin may have changed something else since.
      const now = await api.workspaceRules(rules.teamId)
      // Only what differs between `saved` and the typed rules goes onto `now`. If the person
      // raised a cap from 50 to 80 while another admin turned co-drive off, the result has 80 and
      // co-drive off.
      const changed = withChanges(now, saved, asRules(saved, typed))
      // Has to succeed before the state below changes: if it throws, `saved` stays as it was and
      // the typed values still count as unsaved.
      await api.setWorkspaceRules(changed)
      setSaved(changed)
      // Every edit makes a new object, so identity tells whether the person typed during the save.
      // If 50 was sent and 60 typed meanwhile, 60 stays in the field and counts as unsaved against
      // the new `saved`.
      setTyped(latest => (latest === typed ? asTyped(changed) : latest))
      onSaved()
      return 'Saved. Agents pick it up from their next turn.'
    })
  // Also serves as the answer for discarding. `held` is this render's constant, so clearing the
  // state first closes the prompt without losing the way out.
  const leave = (): void => {
    setHeld(undefined)
    held?.leave()
  }
  // With a slip or a failed save the prompt closes and the person stays, so that the problem at
  // the field or the note below can be seen.
  const saveAndLeave = async (): Promise<void> => {
    // An amount that can't be read would be saved as no cap, and a line that is no rule would forbid nothing.
    if (!hasSlip && (await save())) leave()
    else setHeld(undefined)
  }

  const disabled = !admin
  // Builds the props that both budget fields share; the field's name picks the text to show and
  // the key to edit. The text is kept as typed, and a problem appears while it can't be read.
  const cap = (field: 'personMonthlyUsd' | 'projectMonthlyUsd') => ({
    disabled,
    step: 5,
    placeholder: 'No cap',
    value: typed[field],
    problem: !readAmount(typed[field]) && 'Type an amount in dollars, such as 50.',
    onChange: (usd: string) => edit({ [field]: usd }),
  })
  return (
    <PrefGroup
      title="Workspace rules"
      hint={
        admin
          ? "Every project shared with this team gets these. A project can add its own limits but can't undo these."
          : "Set by your team's admins. Every shared project gets these; projects can add limits but not undo them."
      }
    >
      <div className="workspace-rules">
        <div>
          <p className="field-label">Loosest permission mode</p>
          <Choice
            name="max-permission-mode"
            label="Loosest permission mode"
            min={190}
            value={typed.maxPermissionMode}
            options={MODES.map(mode => ({ ...mode, disabled }))}
            onChange={maxPermissionMode => edit({ maxPermissionMode })}
          />
        </div>
        {/* To a member, who can't type here, an example would read as a rule. */}
        <TextArea
          label="Never allow (permission rules, one per line)"
          className="settings-code"
          spellCheck={false}
          rows={4}
          placeholder={admin ? 'Bash(git push --force *)\nBash(rm -rf *)\nEdit(.env*)' : 'No rules'}
          disabled={disabled}
          problem={wrongRule}
          value={typed.denyRules}
          onChange={denyRules => edit({ denyRules })}
        />
        <TextArea
          label="Allowed models (one per line; empty allows any)"
          className="settings-code"
          spellCheck={false}
          rows={2}
          placeholder={admin ? 'sonnet\nhaiku' : 'Any model'}
          disabled={disabled}
          value={typed.allowedModels}
          onChange={allowedModels => edit({ allowedModels })}
        />
        <div>
          <p className="field-label">Monthly budgets</p>
          <div className="workspace-caps">
            <AmountField label="Each person ($ a month)" {...cap('personMonthlyUsd')} />
            <AmountField label="Each project ($ a month)" {...cap('projectMonthlyUsd')} />
          </div>
          <p className="field-note">
            Counts everyone's agent spend in shared projects. Work pauses at the cap, with a warning at 80%,
            and starts again next month or when you raise it.
          </p>
          <p className="field-note">Members who have switched Unlimited usage on themselves aren't paused.</p>
        </div>
      </div>
      <Toggle
        label="Require checks"
        hint="Agents' work runs the project's check command before a card reaches Review, whatever the project's setting."
        checked={typed.requireChecks}
        disabled={disabled}
        onChange={requireChecks => edit({ requireChecks })}
      />
      <Toggle
        label="Allow co-drive"
        hint="Members can give each other temporary access to drive their agents."
        checked={typed.allowCodrive}
        disabled={disabled}
        onChange={allowCodrive => edit({ allowCodrive })}
      />
      {admin && (
        <div className="workspace-save">
          <Button kind="primary" busy={!!running} disabled={hasSlip} onClick={() => void save()}>
            {running ?? 'Save rules'}
          </Button>
          {note && (
            <p className={note.failed ? 'field-problem' : 'muted'} role={note.failed ? 'alert' : 'status'}>
              {note.text}
            </p>
          )}
        </div>
      )}
      {held && (
        <UnsavedPrompt
          saving={!!running}
          onSave={() => void saveAndLeave()}
          onDiscard={leave}
          onKeep={() => setHeld(undefined)}
        />
      )}
    </PrefGroup>
  )
}

/**
 * The counterpart of asRules. No cap becomes an empty text and 0 becomes "0", so the two stay
 * apart on the way back. What the form doesn't edit, such as the team's id, is left out here and
 * comes back from `before` in asRules.
 */
const asTyped = (rules: WorkspaceRules): Typed => ({
  maxPermissionMode: rules.maxPermissionMode,
  requireChecks: rules.requireChecks,
  allowCodrive: rules.allowCodrive,
  denyRules: rules.denyRules.join('\n'),
  allowedModels: rules.allowedModels.join('\n'),
  personMonthlyUsd: rules.personMonthlyUsd?.toString() ?? '',
  projectMonthlyUsd: rules.projectMonthlyUsd?.toString() ?? '',
})

/** An empty amount is no cap, and one of 0 stops all work. */
const asRules = (before: WorkspaceRules, typed: Typed): WorkspaceRules => ({
  ...before,
  ...typed,
  denyRules: linesOf(typed.denyRules),
  allowedModels: linesOf(typed.allowedModels),
  personMonthlyUsd: readAmount(typed.personMonthlyUsd)?.amount ?? null,
  projectMonthlyUsd: readAmount(typed.projectMonthlyUsd)?.amount ?? null,
})
