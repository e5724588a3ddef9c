/*
 * Shows the setups that setupChoices derives from a proposal as cards, and turns a press on one
 * into a decision for the engine, followed by the end of the first run. Both a pick and the way to
 * the chat run through one go, so its busy holds back the whole screen at once. The chat button
 * ends the run without sending a decision.
 */
import { useId, useState } from 'react'
import type { Proposal } from '../../../shared/agents/proposals'
import { nameWithRole } from '../../../shared/agents/roleOf'
import type { OfficeAction } from '../../../shared/channels/actions'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { Actions, Head } from '../parts'
import { useOnward } from '../useOnward'
import type { Ending } from '../useRun'
import { type SetupChoice, setupChoices } from './setupChoices'

type PickStepProps = {
  readonly proposal: Proposal
  readonly managerName: string
  readonly act: (action: OfficeAction) => void
  readonly onEnd: (ending: Ending) => Promise<void>
}

/** The setups that the manager offers. Picking one sets the business up and opens its home. */
export const PickStep = ({ proposal, managerName, act, onEnd }: PickStepProps) => {
  // A key is enough to tell the cards apart, as setupChoices gives out each of its three keys at
  // most once.
  const [picked, setPicked] = useState<SetupChoice['key']>()
  const { busy, problem, go } = useOnward()
  const pick = ({ key, option }: SetupChoice): void =>
    go(async () => {
      // Together with busy, this picks the one card that reads "Setting up…"; the others are only
      // disabled.
      setPicked(key)
      // The option goes on as setupChoices gave it: -1 for the manager alone, 0 or higher for a
      // place in the options on offer, and undefined when the proposal has no options. A team
      // found third in the options is sent as 2. It goes out before the run ends, and only onEnd
      // is waited for.
      act({ type: 'proposal_decision', proposalId: proposal.id, approve: true, option })
      await onEnd('home')
    })
  return (
    <>
      <div aria-live="polite">
        <Head title="Pick a setup" line={visibleText(proposal.reasoning || 'You can change it any time.')} />
      </div>
      <ul className="first-setups">
        {setupChoices(proposal).map(choice => (
          <Setup
            key={choice.key}
            {...{ choice, managerName }}
            busy={busy && choice.key === picked}
            disabled={busy}
            onPick={() => pick(choice)}
          />
        ))}
      </ul>
      <Actions problem={problem}>
        <Button kind="quiet" size="large" disabled={busy} onClick={() => go(() => onEnd('chat'))}>
          None of these. Tell your manager what to change
        </Button>
      </Actions>
    </>
  )
}

type SetupProps = Pick<PickStepProps, 'managerName'> & {
  readonly choice: SetupChoice
  readonly busy: boolean
  readonly disabled: boolean
  readonly onPick: () => void
}

/**
 * The card under way gets both flags, and busy wins: its button is shown as busy, not as disabled.
 * An area without a hire falls to the manager, so it shows managerName.
 */
const Setup = ({ choice, managerName, busy, disabled, onPick }: SetupProps) => {
  const { title, lines, areas, suggested } = choice
  // The buttons of all cards read the same, so each is described by the title of its own card.
  const titleId = useId()
  return (
    <li className="card first-setup">
      <header>
        <h2 id={titleId} className="clip">
          {visibleText(title)}
        </h2>
        {suggested && (
          <Chip tone="accent" small>
            Suggested
          </Chip>
        )}
      </header>
      <p>{visibleText(lines[0])}</p>
      <p className="muted">{visibleText(lines[1])}</p>
      <ul className="first-teams" aria-label="Teams it makes">
        {areas.map((area, at) => (
          <li key={at}>
            <span className="clip">{visibleText(area.name)}</span>
            <span className="muted">{area.hire ? visibleText(nameWithRole(area.hire)) : managerName}</span>
          </li>
        ))}
      </ul>
      <Button
        kind={suggested ? 'primary' : 'secondary'}
        disabled={disabled && !busy}
        busy={busy}
        aria-describedby={titleId}
        onClick={onPick}
      >
        {busy ? 'Setting up…' : 'Start with this'}
      </Button>
    </li>
  )
}
