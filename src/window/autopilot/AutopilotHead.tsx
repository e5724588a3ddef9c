/*
 * Draws the header of the Autopilot tab from the office state it is given, and keeps no state of
 * its own. The goal comes from the project's sprints, while the status, the facts and the Update
 * button come from the run. Parts with nothing to say are left out, but the button stays and is
 * disabled when canUpdate refuses. Pressing it sends one action through act.
 */
import { plural } from '../../shared/basics/words'
import type { AutopilotStatus } from '../../shared/planning/autopilot'
import { runLive } from '../../shared/planning/run/runRules'
import { parallelLine, reviewedLine, statusLine } from '../../shared/planning/runLines'
import { plannedTitle } from '../../shared/planning/runWords'
import { visibleText } from '../markdown/visibleText'
import { Button } from '../ui/buttons/Button'
import { Chip } from '../ui/signs/Chip'
import type { DotTone } from '../ui/signs/Dot'
import { Status } from '../ui/signs/Dot'
import type { TabProps } from './tabRules'
import { canUpdate, hasPlan } from './tabRules'
import './AutopilotHead.css'

type Words = { readonly tone: DotTone; readonly words: string }

/**
 * A status that is missing here, other than 'awaiting', shows no status sign at all.
 */
const LIVE: Readonly<Partial<Record<AutopilotStatus, Words>>> = {
  running: { tone: 'busy', words: 'running' },
  waiting: { tone: 'needs', words: 'waiting on you' },
  paused: { tone: 'free', words: 'paused' },
  checkpoint: { tone: 'needs', words: 'at a checkpoint' },
}

/** The title beside it says "Autopilot" already. */
const statusOf = ({ autopilot: run, board, tasks }: TabProps['office']): Words | undefined =>
  run.status === 'awaiting'
    ? { tone: 'needs', words: statusLine(run, board, tasks).replace('Autopilot · ', '') }
    : LIVE[run.status]

/** The tab's first line: the goal, how the run stands, and Update. */
export const AutopilotHead = ({ office, act }: Omit<TabProps, 'onOpenCard'>) => {
  const { autopilot: run, sprints, board } = office
  // The run's own sprints are renamed to phases, because the office's sprints are already in scope
  // under that name.
  const { newCards = [], sprints: phases = [] } = run
  // An active sprint wins over one still in planning, wherever they stand in the list. With
  // neither, no goal is shown.
  const sprint =
    sprints.find(({ status }) => status === 'active') ?? sprints.find(({ status }) => status === 'planning')
  const goal = sprint && visibleText(sprint.goal)
  const status = statusOf(office)
  const parallel = runLive(run) && parallelLine(run.parallel)
  // One title to a line: two new cards make a tip of three lines, heading included.
  const updateTip = newCards.length
    ? ['New in To do:', ...newCards.map(id => visibleText(plannedTitle(id, board)))].join('\n')
    : 'No new cards since the plan'
  return (
    <header className="pilot-head">
      <h1>Autopilot</h1>
      {goal && (
        <p className="pilot-goal clip" data-tip={`Goal: ${goal}`}>
          Goal: <b>{goal}</b>
        </p>
      )}
      {status && <Status tone={status.tone}>{status.words}</Status>}
      <p className="pilot-facts num">
        {hasPlan(run) && <span className="clip">{reviewedLine(phases)}</span>}
        {parallel && <span className="clip">{parallel}</span>}
      </p>
      <Button tip={updateTip} disabled={!canUpdate(run)} onClick={() => act({ type: 'autopilot_update' })}>
        Update{' '}
        {newCards.length > 0 && (
          <Chip small tone="accent">
            {plural(newCards.length, 'new card')}
          </Chip>
        )}
      </Button>
    </header>
  )
}
