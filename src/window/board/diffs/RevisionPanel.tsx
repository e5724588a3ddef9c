/*
 * Renders the revision of a card: why it counts as new work, one change view for each text field
 * it sets, and the buttons that decide on it. Neither component keeps state. Both read the card
 * they are given, and a button's only effect is a card_revision action, sent through act with the
 * card's id and the choice. The buttons stand apart from the panel so that a folded row can show
 * them without it.
 */
import type { BoardCard } from '../../../shared/board/board'
import { TEXT_KEYS, TEXT_LABEL } from '../../../shared/board/cardEdits'
import type { FieldsOf, OfficeAction } from '../../../shared/channels/actions'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { FieldChange } from './FieldChange'
import '../CardSections.css'

type RevisionProps = { readonly card: BoardCard; readonly act: (action: OfficeAction) => void }

/** New work that was found in an edit of a finished card. */
export const RevisionPanel = ({ card, act }: RevisionProps) => {
  if (!card.revision) return null
  const { why, before, after } = card.revision
  // A field shows when after holds it, even as an empty string, so a cleared text still appears.
  // One that before lacks is compared with empty text.
  return (
    <div className="revision card-sections">
      <p className="read">
        <b>New work:</b> {visibleText(why)}
      </p>
      {TEXT_KEYS.map(
        key =>
          after[key] !== undefined && (
            <section key={key}>
              <h4>{TEXT_LABEL[key]}</h4>
              <div className="read">
                <FieldChange before={before[key] ?? ''} after={after[key]} />
              </div>
            </section>
          ),
      )}
      <footer>
        <RevisionButtons {...{ card, act }} />
      </footer>
    </div>
  )
}

/** In a folded row they are small, and only the two that lead on. */
export const RevisionButtons = ({
  card,
  act,
  inRow = false,
}: RevisionProps & { readonly inRow?: boolean }) => {
  // decide('revise') only builds the click handler; the action goes out when the button is
  // pressed.
  const decide = (how: FieldsOf<'card_revision'>['how']) => () =>
    act({ type: 'card_revision', id: card.id, how })
  const size = inRow ? 'small' : undefined
  // This changes only the words on the third button. Saved or not, it sends the same 'dismiss'.
  const isOwn = card.revision?.saved
  return (
    <>
      <Button
        kind={inRow ? 'soft' : 'primary'}
        size={size}
        tip="Run only the difference; the card goes back to Doing"
        onClick={decide('revise')}
      >
        Revise
      </Button>
      <Button
        size={size}
        tip="Move it to To do with the change in its brief, to run later"
        onClick={decide('queue')}
      >
        Send back to queue
      </Button>
      {!inRow && (
        <Button
          kind="quiet"
          tip={isOwn ? 'Keep the new text without running anything' : "Don't make this change"}
          onClick={decide('dismiss')}
        >
          {isOwn ? 'Keep as record' : 'Dismiss'}
        </Button>
      )}
    </>
  )
}
