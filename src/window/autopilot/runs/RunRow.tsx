/*
 * Draws one past run as a fold: a summary line, then a section for each list of cards that has
 * any, then the decisions made during the run. The local `group` builds the card sections, and
 * decisions get their own markup because each needs `office` and `act` for its buttons.
 */
import type { CardRef, RunRecord } from '../../../shared/planning/autopilot'
import { historyLine } from '../../../shared/planning/runLines'
import { visibleText } from '../../markdown/visibleText'
import { Chip } from '../../ui/signs/Chip'
import { CardName } from '../CardName'
import { Fold } from '../Fold'
import type { TabProps } from '../tabRules'
import { DecisionRow } from './DecisionRow'
import './RunRow.css'

type RunRowProps = TabProps & { readonly record: RunRecord }

/** A past run in one line, which opens to where each of its cards ended up. */
export const RunRow = ({ record, office, act, onOpenCard }: RunRowProps) => {
  // A record may lack `pulled` and `decisions`. Empty lists stand in, so the length checks below
  // hold.
  const { sprints: goals, stopped, done, waiting, pulled = [], skipped, decisions = [] } = record
  // An empty list gives `false`, which React draws as nothing, so no heading stands alone. The
  // type parameter lets `why` read fields that only its own list has, such as `question` on
  // waiting cards.
  const group = <Card extends CardRef>(
    heading: string,
    cards: readonly Card[],
    why?: (card: Card) => string,
  ) =>
    cards.length > 0 && (
      <section>
        <h3>{heading}</h3>
        <ul>
          {cards.map(card => (
            <li key={card.cardId}>
              <CardName {...{ card, onOpenCard }} />
              {why && ` · ${visibleText(why(card))}`}
            </li>
          ))}
        </ul>
      </section>
    )
  return (
    <Fold
      className="past-run"
      tip={goals.map(goal => visibleText(goal)).join('\n')}
      summary={
        <>
          <span>{historyLine(record)}</span> {stopped && <Chip small>stopped</Chip>}
        </>
      }
    >
      {group('Done', done)}
      {group('Waiting on you', waiting, ({ question }) => question)}
      {group('Pulled forward', pulled)}
      {group('Skipped', skipped, ({ why }) => why)}
      {decisions.length > 0 && (
        <section>
          <h3>Decided for you</h3>
          <ul>
            {decisions.map(decision => (
              <DecisionRow key={decision.id} {...{ decision, office, act, onOpenCard }} />
            ))}
          </ul>
        </section>
      )}
    </Fold>
  )
}
