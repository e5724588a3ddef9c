import { useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { ProposedArea } from '../../../shared/agents/proposals'
import { suggestedHire } from '../../../shared/agents/roleOf'
import { andList, sameName } from '../../../shared/basics/words'
import type { OfficeAction } from '../../../shared/channels/actions'
import { staffOfSetup } from '../../../shared/focused/areas'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { HireDuties } from './HireDuties'
import { OfferHead } from './OfferHead'

type SetupCardProps = {
  readonly item: NeedsYouItem
  readonly office: Pick<OfficeState, 'agents' | 'areas'>
  readonly lead: AgentInfo | undefined
  readonly act: (action: OfficeAction) => void
  readonly onChange: () => void
}

/** The teams that the manager would set up, and whom it would hire for them. */
export const SetupCard = ({
  item: { title, sentence, buttons, setup = [] },
  office,
  lead,
  act,
  onChange,
}: SetupCardProps) => {
  const [done, setDone] = useState(false)
  const [approve, change] = buttons
  const staff = staffOfSetup(setup, office.areas ?? [], office.agents)
  const setUp = (): void => {
    setDone(true)
    if (approve?.action) act(approve.action)
  }
  return (
    <article className="card offer" aria-label={title}>
      <OfferHead {...{ lead, title, sentence }}>
        <Button kind="soft" disabled={done} onClick={setUp}>
          {approve?.label}
        </Button>
        <Button kind="quiet" disabled={done} onClick={onChange}>
          {change?.label}
        </Button>
      </OfferHead>
      <ul className="offer-rows">
        {setup.map((area, at) => (
          <Team key={at} area={area} staff={staff[at] ?? []} managerName={lead?.name ?? 'Your manager'} />
        ))}
      </ul>
    </article>
  )
}

type TeamProps = {
  readonly area: ProposedArea
  /** The names of today's people who would be on it. */
  readonly staff: readonly string[]
  readonly managerName: string
}

const Team = ({ area, staff, managerName }: TeamProps) => {
  const { name, covers, items = [], hire } = area
  const tracked = items.length > 0 && `Keeps track of: ${items.join(', ')}`
  if (!hire || staff.some(known => sameName(known, hire.name))) {
    return (
      <li data-tip={visibleText([covers, tracked].filter(Boolean).join('\n'))}>
        <strong className="clip">{visibleText(name)}</strong>
        <span className="offer-who muted clip">
          {staff.length ? visibleText(andList(staff)) : `${managerName} covers this for now`}
        </span>
      </li>
    )
  }
  return (
    <li className="offer-team">
      <div>
        <strong className="clip">{visibleText(name)}</strong>
        <p>{visibleText(covers)}</p>
        {tracked && <p className="muted">{visibleText(tracked)}</p>}
      </div>
      <div>
        <p className="offer-line">
          <Avatar agent={hire} size={20} />
          <strong className="clip">Suggested hire: {visibleText(suggestedHire(hire))}</strong>
        </p>
        {hire.why && <p>{visibleText(hire.why)}</p>}
        <HireDuties hire={hire} />
      </div>
    </li>
  )
}
