/*
 * Shows one decision of a run, then either a note that it was undone or the choices still open on
 * it. `Choices` swaps between a line of buttons and a small form by its own local state. What the
 * person picks leaves through `act` as an action with the decision's id, and nothing here changes
 * the decision itself, so the row only looks different once new props bring `undone` or `kept`.
 */
import { useState } from 'react'
import { cardsById } from '../../../shared/board/cardIndex'
import type { AutopilotDecision } from '../../../shared/planning/autopilot'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { TextField } from '../../ui/fields/TextField'
import { focusOn } from '../../ui/focusOn'
import { CardName } from '../CardName'
import type { TabProps } from '../tabRules'

type DecisionRowProps = TabProps & { readonly decision: AutopilotDecision }

/** An answer that a run gave for the person, who can give their own instead, or keep it for next time. */
export const DecisionRow = ({ decision, office, act, onOpenCard }: DecisionRowProps) => (
  <li className="past-decision">
    <p>
      <CardName card={decision} onOpenCard={onOpenCard} />: {visibleText(decision.question)} →{' '}
      <b>{visibleText(decision.answer)}</b>
      {decision.why && ` (${visibleText(decision.why)})`}
    </p>
    {decision.undone ? <p>Undone: reopened with your answer.</p> : <Choices {...{ decision, office, act }} />}
  </li>
)

const Choices = ({ decision: { id, cardId, kept }, office, act }: Omit<DecisionRowProps, 'onOpenCard'>) => {
  const [isUndoing, setUndoing] = useState(false)
  // Sits above both branches, so text typed before Cancel is still there when Undo is pressed
  // again.
  const [answer, setAnswer] = useState('')
  return isUndoing ? (
    <form
      className="past-decision-choices"
      onSubmit={event => {
        // A submitted form would otherwise load a new page and lose the window's state.
        event.preventDefault()
        // Blank text sends nothing, as with the disabled button. The trim is only for this check:
        // " yes " goes out with its spaces.
        if (answer.trim()) act({ type: 'autopilot_decision_undo', id, answer })
      }}
    >
      <TextField
        ref={focusOn}
        aria-label="Your answer"
        placeholder="Your answer"
        value={answer}
        onChange={setAnswer}
      />
      <Button type="submit" kind="primary" size="small" disabled={!answer.trim()}>
        Reopen the card
      </Button>
      <Button kind="quiet" size="small" onClick={() => setUndoing(false)}>
        Cancel
      </Button>
    </form>
  ) : (
    <p className="past-decision-choices">
      {cardsById(office.board).get(cardId) && (
        <Button size="small" onClick={() => setUndoing(true)}>
          Undo
        </Button>
      )}
      {kept ? (
        'Saved to project facts.'
      ) : (
        <Button
          size="small"
          tip="Save this answer to the project's facts, so it's known next time"
          onClick={() => act({ type: 'autopilot_decision_keep', id })}
        >
          Use this from now on
        </Button>
      )}
    </p>
  )
}
