import type { PlanEntry } from '../../../shared/planning/autopilot'
import { entryReason, NEEDS_YOU, plannedTitle } from '../../../shared/planning/runWords'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import { CardName } from '../CardName'
import type { TabProps } from '../tabRules'

type YourCardRowProps = Pick<TabProps, 'office' | 'onOpenCard'> & {
  readonly entry: PlanEntry
  /** Its place in the list, from 1. */
  readonly number: number
}

/** A card of the run that no agent can do. It is over once the person has put it in Done. */
export const YourCardRow = ({ entry, number, office, onOpenCard }: YourCardRowProps) => {
  const { cardId } = entry
  return (
    <li className="run-need card">
      <Count wants="an answer">{number}</Count>
      <header>
        <CardName card={{ cardId, title: plannedTitle(cardId, office.board) }} onOpenCard={onOpenCard} />
        <Button className="push" size="small" onClick={() => onOpenCard(cardId)}>
          Open card
        </Button>
      </header>
      <p className="muted">{visibleText(entryReason(entry) ?? NEEDS_YOU)}</p>
    </li>
  )
}
