import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { useProjectSettings } from '../../settings/useProjectSettings'
import { classes } from '../../ui/classes'
import { HowItRuns } from './HowItRuns'
import { RightNow } from './RightNow'
import { startSuggestions } from './startFacts'
import { Starts } from './Starts'
import './StartScreen.css'

type StartScreenProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly projectId: string
  readonly act: (action: OfficeAction) => void
  readonly onOpenAgent: (agentId: string) => void
  readonly onOpenCard: (cardId: string) => void
  /** The person picked a line to begin with. */
  readonly onSuggest: (line: string) => void
  /** It follows a kickoff, and says at once how the project runs. */
  readonly expanded?: boolean
}

/** What a new chat shows: lines to begin with and, in the Advanced view, how the project runs and what is going on. */
export const StartScreen = ({
  agent,
  office,
  projectId,
  act,
  expanded = false,
  ...ways
}: StartScreenProps) => {
  const view = useView()
  const settings = useProjectSettings(projectId, office.settingsRev)
  return (
    <section className={classes('start', !expanded && 'start-alone')} aria-label="Start">
      <h2>What should we work on?</h2>
      <Starts lines={startSuggestions(office, agent, settings, view)} onPick={ways.onSuggest} />
      {view === 'developer' && settings && (
        <>
          <HowItRuns {...{ office, projectId, settings, act, expanded }} />
          <RightNow office={office} onOpenAgent={ways.onOpenAgent} onOpenCard={ways.onOpenCard} />
        </>
      )}
    </section>
  )
}
