/*
 * Puts the run's total, cap, two settings and buttons in one row, all fed from the office state
 * and steered through act. The total is an estimate while the run awaits its start, and real
 * spending afterwards. RunButtons picks its set by the run's status, and the adjusting mode it
 * toggles belongs to the parent. Two things are held locally: a pick in NeedsPicker that the saved
 * setting hasn't caught up with, and in UndoButton the checkpoint now on screen.
 */
import { useEffect, useRef, useState } from 'react'
import { dotted, plural } from '../../../shared/basics/words'
import { LATER_EDITS } from '../../../shared/chat/work'
import type { CheckpointMode, CheckpointResult } from '../../../shared/planning/autopilot'
import { planEstimate } from '../../../shared/planning/estimates'
import { countedCap, runSpend, spentOf } from '../../../shared/planning/runLines'
import { CHECKPOINT_LABEL, money } from '../../../shared/planning/runWords'
import type { OfficeState } from '../../app/state/officeState'
import { projectSettingsChanged, useProjectSettings } from '../../settings/useProjectSettings'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Meter } from '../../ui/signs/Meter'
import { Select } from '../../ui/fields/Select'
import type { TabProps } from '../tabRules'
import { CapField } from './CapField'
import './PlanFooter.css'

type OnRun = Omit<TabProps, 'onOpenCard'>
type Adjust = { readonly adjusting: boolean; readonly onAdjust: (on: boolean) => void }
type OnProject = OnRun & { readonly projectId: string }

/**
 * The order here is the order in the menu. satisfies checks these values, but a mode added to
 * CheckpointMode doesn't appear here by itself.
 */
const CHECKPOINTS = (['phase', 'card', 'none'] satisfies CheckpointMode[]).map(value => ({
  value,
  label: CHECKPOINT_LABEL[value],
}))

/** Under the phases: what the run costs, how it should go, and the buttons that steer it. */
export const PlanFooter = ({ office, act, projectId, ...adjust }: OnProject & Adjust) => {
  // A run without a checkpointMode is shown as 'phase'. When the cap is removed, the action
  // carries no usd key at all; a 0 would be sent the same way, but CapField doesn't pass one on.
  const { status, budgetUsd: cap, checkpointMode = 'phase' } = office.autopilot
  // Statuses other than 'awaiting' and 'checkpoint' share the key 'going', so the button group is
  // not rebuilt between running and paused.
  return (
    <footer className="pilot-foot">
      <Total office={office} />
      <CapField cap={cap} onChange={usd => act({ type: 'autopilot_cap', ...(usd && { usd }) })} />
      {cap !== undefined && office.unlimitedUsage && (
        <p className="pilot-unlimited">Unlimited usage is on, so the cap stops nothing.</p>
      )}
      <NeedsPicker {...{ office, act, projectId }} />
      <Select
        aria-label="Checkpoints"
        acts
        value={checkpointMode}
        options={CHECKPOINTS}
        onChange={mode => act({ type: 'autopilot_checkpoints', mode })}
      />
      {/* A button must not keep the focus while it turns into another one. */}
      <div
        key={status === 'awaiting' || status === 'checkpoint' ? status : 'going'}
        className="pilot-buttons push"
      >
        <RunButtons {...{ office, act, ...adjust }} />
      </div>
    </footer>
  )
}

const Total = ({ office }: { readonly office: OfficeState }) => {
  const { autopilot: run, board } = office
  const { status, pausedAtCap } = run
  // May be undefined, and then the total has no meter and can't be over. This is not the plain
  // budgetUsd that the cap field shows.
  const cap = countedCap(office)
  if (status === 'awaiting') {
    const { count, usd } = planEstimate(run)
    return <p className="pilot-total num">{dotted(`${plural(count)} selected`, `~${money(usd)}`)}</p>
  }
  const spent = runSpend(run, board)
  // Reaching the cap already counts: 5 spent of 5 is over, with the meter at 1. A cap of 0 is over
  // from the start, and gets no meter, which would divide by zero.
  const isOver = cap !== undefined && spent >= cap
  return (
    <p className={classes('pilot-total num', isOver && 'pilot-total-over')}>
      {dotted(`Spent ${spentOf(spent, 'of', cap)}`, pausedAtCap && 'paused at the cap')}
      {cap ? <Meter label="Spent of the cap" value={spent / cap} tone={isOver ? 'warn' : 'ok'} /> : null}
    </p>
  )
}

const NEEDS = [
  { value: 'ask', label: 'Ask me' },
  { value: 'decide', label: 'Decide for me' },
] as const

/**
 * Where autopilotAskOnly is set, the menu is disabled and shows 'ask', whatever was saved or
 * picked.
 */
const NeedsPicker = ({ office: { autopilotAskOnly }, act, projectId }: OnProject) => {
  // Falls back to 'ask' while there are no settings to read, so saved is never undefined.
  const saved = useProjectSettings(projectId, undefined)?.autopilotNeeds ?? 'ask'
  // A pick shows at once, until the setting has caught up with it.
  const [picked, setPicked] = useState<typeof saved>()
  // Once both agree the pick is dropped, and later changes to the setting show again. As saved has
  // a value, an undefined pick can't match it and set off another render.
  if (picked === saved) setPicked(undefined)
  return (
    <Select
      aria-label="When Autopilot needs you"
      acts
      data-tip={
        autopilotAskOnly
          ? 'Your team keeps Autopilot asking in its projects.'
          : "Decide for me: questions are answered and failing cards skipped, so the run doesn't stop. Never for safety, publishing or spending."
      }
      disabled={autopilotAskOnly}
      value={autopilotAskOnly ? 'ask' : (picked ?? saved)}
      options={NEEDS}
      onChange={mode => {
        // Kept first, so the menu shows the new mode while saved still holds the old one.
        setPicked(mode)
        act({ type: 'autopilot_needs', mode })
        projectSettingsChanged(projectId)
      }}
    />
  )
}

/**
 * Maps the run's status to its buttons. Stop is built once because the checkpoint and the running
 * or paused sets both use it; a draft has Discard instead.
 */
const RunButtons = ({ office: { autopilot: run }, act, adjusting, onAdjust }: OnRun & Adjust) => {
  const stop = (
    <Button kind="danger" onClick={() => act({ type: 'autopilot_stop' })}>
      Stop
    </Button>
  )
  switch (run.status) {
    // Start is disabled when the estimate counts no cards, the same count that Total shows as
    // selected.
    case 'awaiting':
      return (
        <>
          <Button onClick={() => act({ type: 'autopilot_discard' })}>Discard</Button>
          <Button
            kind="primary"
            disabled={!planEstimate(run).count}
            onClick={() => act({ type: 'autopilot_run' })}
          >
            Start
          </Button>
        </>
      )
    // Adjust sends no action: it only flips the parent's mode, which makes the phases editable.
    // The other three act on the run.
    case 'checkpoint':
      return (
        <>
          {stop}
          <UndoButton checkpoint={run.checkpoint} onUndo={() => act({ type: 'autopilot_undo' })} />
          <Button
            tip="Uncheck or edit cards before going on"
            aria-pressed={adjusting}
            onClick={() => onAdjust(!adjusting)}
          >
            {adjusting ? 'Done adjusting' : 'Adjust'}
          </Button>
          <Button kind="primary" onClick={() => act({ type: 'autopilot_continue' })}>
            Continue
          </Button>
        </>
      )
    // Takes in each remaining status. Only 'paused' offers Resume; the others get Pause.
    default:
      return (
        <>
          {run.status === 'paused' ? (
            <Button kind="primary" icon="play" onClick={() => act({ type: 'autopilot_resume' })}>
              Resume
            </Button>
          ) : (
            <Button icon="pause" onClick={() => act({ type: 'autopilot_pause' })}>
              Pause
            </Button>
          )}
          {stop}
        </>
      )
  }
}

type UndoButtonProps = { readonly checkpoint: CheckpointResult | undefined; readonly onUndo: () => void }

const UndoButton = ({ checkpoint, onUndo }: UndoButtonProps) => {
  // A yes counts only for the checkpoint that it was asked about, and only while that is on screen.
  const at = checkpoint?.at
  // A ref rather than state, because undo has to read the value of the moment after its wait, not
  // the one from the render in which it was pressed.
  const shownAt = useRef<typeof at>(undefined)
  useEffect(() => {
    shownAt.current = at
    return () => {
      // Clearing on unmount makes a late yes fail the comparison once the button has gone, for
      // example when the run went on while the question was open.
      shownAt.current = undefined
    }
  }, [at])
  const undo = async (): Promise<void> => {
    const yes = await askFirst({
      question: `Undo this ${checkpoint?.kind}'s changes?`,
      text: `Its files go back to how they were, and its cards back to To do. ${LATER_EDITS}`,
      deed: 'Undo',
      danger: true,
    })
    // Here at is still the value from the press. If the question was asked at checkpoint 1 and
    // checkpoint 2 is now shown, the two differ and nothing is undone. Both can't be undefined
    // after a press, as the button is disabled without a checkpoint.
    if (yes && shownAt.current === at) onUndo()
  }
  // Either undone or kept disables the button, and a kept text also replaces the usual tip, so the
  // person can read why.
  return (
    <Button
      tip={checkpoint?.kept ?? 'Revert what this checkpoint shows; the run stays stopped'}
      disabled={!checkpoint || Boolean(checkpoint.undone ?? checkpoint.kept)}
      onClick={() => void undo()}
    >
      Undo
    </Button>
  )
}
