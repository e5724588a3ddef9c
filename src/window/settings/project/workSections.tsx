/** The sections of "How work runs". */
import { useMemo, useState } from 'react'
import { LADDER } from '../../../shared/accounts/ladder'
import { isReviewer } from '../../../shared/agents/reviewer'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { agentReviews } from '../../../shared/board/people'
import { suggestHotFiles } from '../../../shared/board/touches'
import { isSeenOnGitHub } from '../../../shared/landing/rules'
import { SYSTEM } from '../../../shared/app/systemWords'
import { api } from '../../app/state/api'
import { Button } from '../../ui/buttons/Button'
import { Choice } from '../../ui/fields/Choice'
import { Select } from '../../ui/fields/Select'
import { TextField } from '../../ui/fields/TextField'
import { Toggle } from '../../ui/fields/Toggle'
import { listed } from '../form/listed'
import { HotFiles } from './HotFiles'
import { PeopleEditor } from './PeopleEditor'
import type { SectionProps } from './section'
import { clampTurns, TURNS } from './turns'
import { WorkBranchPicker } from './WorkBranchPicker'

/**
 * Settings at their usual value are stored as undefined, and the controls fill in that value when
 * they read them. Picking "After each phase", for example, clears `autopilotCheckpoints`, and the
 * select then shows 'phase' again.
 */
export const Tasks = ({ project, office, draft, edit }: SectionProps) => {
  // While this holds, the select shows "Ask me" and is disabled, but the project's own
  // `autopilotNeeds` stays untouched in the draft and shows again once the office no longer asks
  // for it.
  const askOnly = office.autopilotAskOnly === true
  // May be undefined, which means the usual: filling is on for Autopilot and off for sprints. That
  // is why one toggle tests for not false and the other for true.
  const { fillIdle } = draft
  return (
    <>
      <Toggle
        label="Auto-start future tasks"
        hint="Tasks the lead hands to any specialist in this project start right away instead of waiting for you to click Run now."
        checked={draft.autoApproveTasks}
        onChange={autoApproveTasks => edit({ autoApproveTasks })}
      />
      <ParallelCards {...{ draft, edit }} />
      <Toggle
        label="Fill idle agents from the next sprint or To do"
        hint="In Autopilot runs, an agent with nothing to start in the current phase starts its next card from a later phase, then To do. Only its own cards, never blocked, overlapping or draft ones, and within the parallel limit and budget. The board marks them Pulled forward."
        checked={fillIdle?.autopilot !== false}
        onChange={on => edit({ fillIdle: fillIdleWith({ ...fillIdle, autopilot: on ? undefined : false }) })}
      />
      <Toggle
        label="Fill idle agents in sprints too"
        hint="A started sprint does the same, from the next sprint, then To do."
        checked={fillIdle?.sprints === true}
        onChange={on => edit({ fillIdle: fillIdleWith({ ...fillIdle, sprints: on || undefined }) })}
      />
      <div className="settings-columns">
        <Select
          label="When Autopilot needs you"
          value={askOnly ? 'ask' : (draft.autopilotNeeds ?? 'ask')}
          options={NEEDS}
          disabled={askOnly}
          onChange={needs => edit({ autopilotNeeds: needs === 'decide' ? needs : undefined })}
        />
        <Select
          label="Autopilot stops to show you its work"
          value={draft.autopilotCheckpoints ?? 'phase'}
          options={CHECKPOINTS}
          onChange={stop => edit({ autopilotCheckpoints: stop === 'phase' ? undefined : stop })}
        />
        <p className="field-note">
          {askOnly
            ? 'Your team keeps Autopilot asking in its projects.'
            : "Decide for me: an unattended run answers questions itself (the recommended option, or what the project's instructions point to) and skips cards that keep failing, with the cards that need them. It never decides for you on safety, publishing or spending, and never promotes to main. You get a report with every decision to undo or keep."}
        </p>
      </div>
      <WorkBranchPicker
        projectId={project.id}
        value={draft.workBranch}
        onChange={workBranch => edit({ workBranch })}
      />
      <ProgressChecks {...{ draft, edit }} />
      <HotFilesOfWork {...{ office, draft, edit }} />
    </>
  )
}

/**
 * "Ask me" is the usual choice, so the select stores undefined for it and keeps just 'decide'.
 */
const NEEDS = [
  { value: 'ask', label: 'Ask me' },
  { value: 'decide', label: 'Decide for me' },
] as const

/**
 * The value 'phase' is the usual one and isn't stored; 'card' and 'none' are stored as they are.
 */
const CHECKPOINTS = [
  { value: 'phase', label: 'After each phase' },
  { value: 'card', label: 'After each card' },
  { value: 'none', label: 'Never: it runs straight through' },
] as const

/**
 * Each field can hold just its unusual value. Switching Autopilot's filling off gives `autopilot:
 * false`; switching it on again leaves both fields undefined, and fillIdleWith then drops the
 * whole object.
 */
type FillIdle = { readonly autopilot?: false | undefined; readonly sprints?: true | undefined }

/** As it is stored: without what is usual, so that switching something there and back changes nothing. */
const fillIdleWith = ({ autopilot, sprints }: FillIdle): ProjectSettings['fillIdle'] =>
  autopilot === undefined && sprints === undefined ? undefined : { autopilot, sprints }

type DraftProps = Pick<SectionProps, 'draft' | 'edit'>

/**
 * Two settings are shown as one choice. Picking 3 stores 'manual' with a `maxParallel` of 3;
 * picking Auto changes `parallel` alone and leaves the last number in the draft. The current value
 * is passed to listed as well, since a stored number may lie outside the offered 1 to 6.
 */
const ParallelCards = ({ draft: { parallel, maxParallel }, edit }: DraftProps) => (
  <Select
    label="Cards running at once (Auto)"
    aria-label="Cards running at once"
    value={parallel === 'manual' ? String(maxParallel) : 'auto'}
    options={listed(AT_ONCE, parallel === 'manual' ? String(maxParallel) : 'auto')}
    hint={`Auto runs as many as your agents, this ${SYSTEM.computer} and your usage allow, and never two cards that touch the same files.`}
    onChange={count =>
      edit(count === 'auto' ? { parallel: 'auto' } : { parallel: 'manual', maxParallel: Number(count) })
    }
  />
)

/**
 * Has to stand above AT_ONCE and FIXES, which call it while the module loads. Select values are
 * strings, so the handlers turn them back with Number.
 */
const numbered = (...numbers: readonly number[]) =>
  numbers.map(number => ({ value: String(number), label: String(number) }))

const AT_ONCE = [{ value: 'auto', label: 'Auto' }, ...numbered(1, 2, 3, 4, 5, 6)]

/**
 * Keeps the raw text apart from the setting, so that clamping doesn't disturb the typing. On the
 * way to 75 the field holds "7", for which the draft gets 10; showing that 10 at once would turn
 * the next keystroke into 105. The draft gets 75 once the 5 is typed.
 */
const ProgressChecks = ({ draft, edit }: DraftProps) => {
  // Undefined except between a change and the next blur; the field then shows the draft's number.
  const [typed, setTyped] = useState<string>()
  return (
    <TextField
      type="number"
      label="Check progress every N turns (up to 4 checks, then it stops for you)"
      hint="After this many turns, the card checks it's making progress and carries on. It stops after 4 checks without progress."
      min={TURNS.min}
      max={TURNS.max}
      step={1}
      value={typed ?? String(draft.maxTurns)}
      onChange={text => {
        setTyped(text)
        // The draft gets a number in range at each keystroke, so Save never meets half-typed text.
        // An emptied field counts as the default of 60 until something else is typed.
        edit({ maxTurns: clampTurns(text) })
      }}
      onBlur={() => setTyped(undefined)}
    />
  )
}

/**
 * Suggests files from what the tasks have changed, one list per task; a task without
 * `changedFiles` counts as an empty list.
 */
const HotFilesOfWork = ({
  office: { tasks },
  draft: { hotFiles },
  edit,
}: DraftProps & Pick<SectionProps, 'office'>) => {
  // Memoized apart from the suggestions, so editing the hot files works out the suggestions again
  // without rebuilding these lists.
  const changed = useMemo(() => tasks.map(({ changedFiles = [] }) => changedFiles), [tasks])
  const suggestions = useMemo(() => suggestHotFiles(changed, hotFiles), [changed, hotFiles])
  return <HotFiles files={hotFiles} suggestions={suggestions} onChange={files => edit({ hotFiles: files })} />
}

/**
 * Edits of people and review wait in the draft, but "Add one" acts on the project at once.
 */
export const Sprints = ({ project, draft, edit, files }: SectionProps) => {
  const { reviewMode, reviewDefault = '' } = draft
  // An agent can be needed even with review off, when the default reviewer is itself an agent. The
  // note about a missing reviewer appears if this holds and no file on the team is a reviewer.
  const reviewNeedsAgent = reviewMode !== 'off' || agentReviews(reviewDefault)
  return (
    <>
      <PeopleEditor {...{ draft, edit }} />
      <p className="field-note">
        A started sprint works its To do column by itself when tasks may start without asking (Tasks →
        Auto-start future tasks, above). People's cards never run on their own; they move them.
      </p>
      <Choice
        name="reviewMode"
        label="Review"
        min={160}
        value={reviewMode}
        options={reviewModes(draft)}
        onChange={mode => edit({ reviewMode: mode })}
      />
      <Select
        label="Default reviewer"
        value={reviewDefault}
        options={reviewersOf({ draft, files })}
        hint="For cards that don't name a reviewer. A person reviewer gets a message on the team server when the card reaches Review (after the Reviewer agent passes it, with “Reviewer, then you”)."
        onChange={reviewer => edit({ reviewDefault: reviewer || undefined })}
      />
      {reviewNeedsAgent && !files.some(isReviewer) && (
        <p className="field-note">
          There's no reviewer on the team yet.{' '}
          <Button kind="link" onClick={() => api.act(project.id, { type: 'create_reviewer' })}>
            Add one
          </Button>{' '}
          (it checks each card against its done-when, runs the tests, and returns pass or fail).
        </p>
      )}
    </>
  )
}

/**
 * A function and not a constant, because the hint for "No review" depends on the draft: where
 * finished cards go differs when their approval is seen on GitHub.
 */
const reviewModes = (draft: SectionProps['draft']) =>
  [
    {
      value: 'off',
      label: 'No review',
      hint: isSeenOnGitHub(draft)
        ? 'Finished cards wait for their approval on GitHub.'
        : 'Finished cards go straight to Done.',
    },
    {
      value: 'agent',
      label: 'Reviewer agent',
      hint: 'A pass moves the card to Done; a fail sends it back with notes.',
    },
    { value: 'agent+human', label: 'Reviewer, then you', hint: 'A pass waits in Review for your OK.' },
  ] as const

/**
 * Values carry their kind in front, `agent:` with an id or `person:` with a name. TeamSection
 * stores the same `agent:` form, so a reviewer chosen there is matched here.
 */
const reviewersOf = ({ draft, files }: Pick<SectionProps, 'draft' | 'files'>) => {
  // The default for `peopleResolved` reads `people`, so `people` has to come first in this
  // pattern.
  const { reviewDefault = '', people, peopleResolved = people } = draft
  // Orchestrators are left out, even as the current choice. Other agents are listed if they are
  // reviewers or already chosen, so a chosen agent keeps its option and its name although it isn't
  // a reviewer.
  const agents = files.filter(
    file => !file.orchestrator && (isReviewer(file) || reviewDefault === `agent:${file.id}`),
  )
  // The stored reviewer goes along with a plain label, since its agent or person may be gone from
  // the options. The label loses its leading kind: `person:Sam` becomes "Sam", and a bare `agent`
  // stays as it is.
  return listed(
    [
      { value: '', label: 'Follow the setting above' },
      { value: 'agent', label: 'Reviewer agent' },
      ...agents.map(({ id, name }) => ({ value: `agent:${id}`, label: name })),
      ...peopleResolved.map(({ name, role }) => ({
        value: `person:${name}`,
        label: role ? `${name} (${role})` : name,
      })),
    ],
    reviewDefault,
    reviewDefault.replace(/^\w+:/, ''),
  )
}

/**
 * Choosing where cards work also marks the branch offer as seen. Landing and setup appear for
 * worktrees alone; switching to shared files hides them but leaves their values in the draft, so
 * they are there again after switching back.
 */
export const ParallelWork = ({ office, draft, edit }: SectionProps) => {
  // Tests for false and not for a missing value, so the choices still show while it isn't known
  // whether there is git.
  if (office.git === false) {
    return (
      <p>
        <strong>Plain folder, undo per card.</strong> Cards work in the folder itself. Cards that touch the
        same files run one at a time, and each card can be undone.
      </p>
    )
  }
  return (
    <>
      <Choice
        name="isolation"
        label="Where cards work"
        min={200}
        value={draft.isolation}
        options={ISOLATION}
        onChange={isolation => edit({ isolation, branchOfferSeen: true })}
      />
      {draft.isolation === 'worktree' && (
        <>
          <Choice
            name="landing"
            label="How finished cards land"
            min={200}
            value={draft.landing}
            options={LANDING}
            onChange={landing => edit({ landing })}
          />
          <TextField
            label="Setup command for a new worktree"
            className="settings-code"
            placeholder="npm ci"
            value={draft.worktreeSetup}
            hint={`Worktrees live in ~/${DATA_FOLDER}/worktrees. .env files are copied in. Group cards under a parent card to share one branch and land together.`}
            onChange={worktreeSetup => edit({ worktreeSetup })}
          />
        </>
      )}
    </>
  )
}

/**
 * The value 'worktree' is also what ParallelWork tests before it shows the landing and setup
 * fields, so the two have to change together.
 */
const ISOLATION = [
  {
    value: 'worktree',
    label: 'Each card on its own branch (recommended)',
    hint: "Each card works in its own copy and lands on the work branch when it's approved. Nothing collides.",
  },
  {
    value: 'shared',
    label: 'Everyone edits the same files',
    hint: 'Simple, but cards working at once can trip over each other.',
  },
] as const

const LANDING = [
  {
    value: 'auto',
    label: 'Automatic',
    hint: 'A pull request per card that is reviewed, where GitHub can be reached. Other cards merge here.',
  },
  { value: 'pr', label: 'A pull request per card', hint: 'Small PRs for review. Best with a team.' },
  {
    value: 'local',
    label: 'Merge here when approved',
    hint: 'Squashes the card into your branch. No extra PRs.',
  },
] as const

/**
 * Each control spreads the current `checks` before its own field, because edit would otherwise
 * replace the object and lose the other two. The number of attempts passes through the select as
 * text: 3 is shown as "3" and stored as 3 again.
 */
export const Checks = ({ draft: { checks }, edit }: SectionProps) => (
  <>
    <TextField
      label="Check command"
      className="settings-code"
      placeholder="npm test && npm run lint"
      value={checks.command}
      onChange={command => edit({ checks: { ...checks, command } })}
    />
    <Select
      label="Fix-up attempts"
      value={String(checks.maxFixes)}
      options={listed(FIXES, String(checks.maxFixes))}
      onChange={fixes => edit({ checks: { ...checks, maxFixes: Number(fixes) } })}
    />
    <Toggle
      label="Run checks when an agent finishes a task"
      hint="If they fail, the agent gets the output and fixes it. A card only reaches Review with its checks run."
      checked={checks.auto}
      onChange={auto => edit({ checks: { ...checks, auto } })}
    />
  </>
)

/**
 * The offered numbers skip 4, so a stored 4 has no entry of its own here; Checks passes the
 * current value to listed along with these options.
 */
const FIXES = [{ value: '0', label: 'None' }, ...numbered(1, 2, 3, 5)]

/**
 * Switching this off hides the highest step but keeps `top` in the draft, so switching it on again
 * brings back the former choice.
 */
export const Struggling = ({ draft: { escalation }, edit }: SectionProps) => (
  <>
    <Toggle
      label="Move a struggling card up to a stronger model"
      hint="When its checks keep failing, it loops, or it runs out of turns, it retries one step up (at most two steps) before it waits for you."
      checked={escalation.enabled}
      onChange={enabled => edit({ escalation: { ...escalation, enabled } })}
    />
    {escalation.enabled && (
      <Select
        label="Highest step"
        value={escalation.top}
        options={HIGHEST}
        onChange={top => edit({ escalation: { ...escalation, top } })}
      />
    )}
  </>
)

/**
 * Leaves out the first entry of LADDER, so the lowest step can't be picked as the highest; a
 * ladder of four entries offers three.
 */
const HIGHEST = LADDER.slice(1).map(({ id, label }) => ({ value: id, label }))
