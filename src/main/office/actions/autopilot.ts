/** The Autopilot run: its plan, what it may do and spend, and when it stops. */
import type { AutopilotAction } from '../../../shared/channels/actions'
import type { AutopilotRun } from '../../../shared/planning/autopilot'
import { planStands } from '../../../shared/planning/run/runRules'
import { select } from '../../../shared/planning/run/selection'
import type { Office } from '../office'
import type { Handlers } from './handlers'

export const AUTOPILOT_ACTIONS: Handlers<AutopilotAction> = {
  // Without options this starts with nothing extra included and doesn't run at once.
  autopilot_start: (office, { include = [], run = false, steps }) =>
    office.startAutopilot(include, run, steps),
  autopilot_run: office => office.runAutopilot(),
  autopilot_update: office => office.updateAutopilot(),
  autopilot_pause: office => office.pauseAutopilot(true),
  autopilot_resume: office => office.pauseAutopilot(false),
  autopilot_continue: office => office.continueAutopilot(),
  autopilot_undo: office => office.undoCheckpoint(),
  autopilot_decision_undo: (office, { id, answer }) => office.undoDecision(id, answer),
  autopilot_decision_keep: (office, { id }) => office.keepDecision(id),
  autopilot_fix: (office, action) => office.fixBlocker(action),

  // The plan, before it runs

  autopilot_select: (office, action) => {
    // The draft is told in any case. At a checkpoint the choice is also applied to the stored run,
    // and saved if `select` gives a changed one back.
    office.selectInDraft(action)
    const { autopilot: run } = office.state
    const changed = run.status === 'checkpoint' ? select(run, action) : undefined
    if (changed) office.saveRun(office.withExclusions(changed, { keepCap: true }))
  },
  autopilot_merge: (office, { dropId, selected }) => {
    const { autopilot: run } = office.state
    // For an unknown `dropId`, or a run without merges, `withPatch` gives undefined and
    // `changePlan` then leaves the plan as it is.
    const merges = withPatch(run.merges, merge => merge.dropId === dropId, { selected: ticked(selected) })
    changePlan(office, merges && { ...run, merges })
  },
  autopilot_split: (office, { bundleId }) => {
    const { autopilot: run } = office.state
    const bundles = withPatch(run.bundles, ({ id }) => id === bundleId, { split: true })
    changePlan(office, bundles && { ...run, bundles })
  },
  autopilot_split_card: (office, { splitId, selected }) => {
    const { autopilot: run } = office.state
    const splits = withPatch(run.splits, ({ id }) => id === splitId, { selected: ticked(selected) })
    // Saved directly and not through `changePlan`, so ticking a card's split doesn't set off a new
    // selection. It counts just while the plan waits for the person.
    if (run.status === 'awaiting' && splits) office.saveRun({ splits })
  },
  autopilot_view: (office, { sprintId, viewed }) => {
    // Unviewed is stored as undefined and not as false. The run's status doesn't matter here.
    const isViewed = { viewed: viewed || undefined } as const
    const sprints = withPatch(office.state.autopilot.sprints, ({ id }) => id === sprintId, isViewed)
    if (sprints) office.saveRun({ sprints })
  },
  autopilot_discard: office => {
    if (office.state.autopilot.status === 'awaiting') office.dropPlan(DISCARDED)
  },

  // What it may do

  autopilot_cap: (office, { usd }) => {
    const { autopilot: run } = office.state
    // Without a plan that stands there is nothing to cap.
    if (!planStands(run)) return
    // A negative amount becomes 0, so -5 is stored as 0, while undefined takes the cap away.
    // `capEdited` records that the person set it by hand, also when they removed it.
    office.saveRun({ budgetUsd: usd === undefined ? undefined : Math.max(0, usd), capEdited: true })
    // Needs the cap saved first, as it takes no amount of its own.
    office.followCap()
  },
  autopilot_needs: (office, { mode }) => {
    const decides = mode === 'decide'
    // The workspace's rule blocks just the switch to deciding alone. Going back to being asked is
    // possible under either rule.
    if (decides && office.workspace?.autopilotAskOnly) return
    // Asking is the default and is stored as undefined. The setting is in place before the
    // questions that wait are looked at again.
    office.setSettings({ ...office.settings, autopilotNeeds: decides ? mode : undefined })
    office.decideWaiting()
  },
  autopilot_checkpoints: (office, { mode }) => {
    const { status } = office.state.autopilot
    // The mode belongs to a run, so it isn't stored when none has begun or the last one is over.
    if (status !== 'finished' && status !== 'idle') office.saveRun({ checkpointMode: mode })
  },
  autopilot_stop: office => office.stopAutopilot(),
  // Stopping the planning goes on in the background; the action doesn't wait for it.
  plan_stop: office => void office.stopPlan(),
}

/** What is left of a plan that the person doesn't want. */
const DISCARDED: Partial<AutopilotRun> = {
  plan: [],
  capEdited: false,
  sprints: undefined,
  plannedCardIds: undefined,
  budgetUsd: undefined,
}

/** Takes another choice for a plan that still waits for the person, and works out what follows from it. */
const changePlan = (office: Office, changed: AutopilotRun | undefined): void => {
  // A click can arrive after the run has started, and must not change a plan that is already being
  // carried out.
  if (!changed || changed.status !== 'awaiting') return
  // The choice has to be in the state before `reselect`, which gets no plan handed to it and works
  // from the office.
  office.state.autopilot = changed
  office.reselect()
}

/** A list with one of its entries changed; nothing when it doesn't hold that one. */
const withPatch = <Entry>(
  entries: readonly Entry[] = [],
  isMeant: (entry: Entry) => boolean,
  patch: Partial<Entry>,
): readonly Entry[] | undefined =>
  entries.some(isMeant) ? entries.map(entry => (isMeant(entry) ? { ...entry, ...patch } : entry)) : undefined

/** What the planner suggested counts as ticked unless the person unticked it. */
const ticked = (selected: boolean): false | undefined => (selected ? undefined : false)
