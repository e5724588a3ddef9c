/*
 * Collects an optional goal and hands it to onPlan, from the submit button or from the keyboard.
 * It doesn't close itself after that: the caller's onPlan has to do so.
 */
import { useState } from 'react'
import { useTyped } from '../../app/places/useTyped'
import { useTerm } from '../../app/view'
import { Button } from '../../ui/buttons/Button'
import { Dialog } from '../../ui/overlays/Dialog'
import { isModEnter } from '../../ui/fields/modEnter'
import { TextArea } from '../../ui/fields/TextField'

type PlanDialogProps = {
  readonly onClose: () => void
  /** The goal may be empty. */
  readonly onPlan: (goal: string) => void
}

/** Asks for the goal of a sprint that the lead is to plan. */
export const PlanDialog = ({ onClose, onPlan }: PlanDialogProps) => {
  const term = useTerm()
  const [goal, setGoal] = useState('')
  // Tells useTyped whether there is text to lose; spaces don't count. The dialog's own ways of
  // closing go through the result, while Cancel calls onClose directly.
  const close = useTyped(goal.trim() !== '', onClose)
  return (
    <Dialog
      title={`Plan ${term('aSprint')}`}
      text={`The lead reads the project and the team, then puts cards with briefs, done-whens and estimates in To do. Nothing runs until you press ${term('startSprint')}.`}
      onClose={close}
      onSubmit={() => onPlan(goal)}
      foot={
        <>
          <Button kind="quiet" onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit">
            Plan it
          </Button>
        </>
      }
    >
      <TextArea
        data-autofocus
        aria-label="Goal"
        placeholder="Goal (optional). For example: ship the onboarding flow, with tests."
        value={goal}
        onChange={setGoal}
        onKeyDown={press => {
          // A plain Enter is left alone and starts a new line in the goal.
          if (!isModEnter(press)) return
          press.preventDefault()
          onPlan(goal)
        }}
      />
    </Dialog>
  )
}
