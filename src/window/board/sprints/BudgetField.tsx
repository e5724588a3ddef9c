import { useEffect, useEffectEvent, useId, useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Sprint } from '../../../shared/planning/sprints'
import { readCap } from '../../autopilot/readCap'
import { AmountField } from '../../ui/fields/AmountField'

type BudgetFieldProps = { readonly sprint: Sprint; readonly act: (action: OfficeAction) => void }

/** A sprint's budget. It follows the sprint until the person types, and saves what they typed when it is left. */
export const BudgetField = ({ sprint: { id, budgetUsd }, act }: BudgetFieldProps) => {
  const box = useId()
  const [typed, setTyped] = useState<string>()
  const save = (): void => {
    const read = typed === undefined ? undefined : readCap(typed)
    if (read) act({ type: 'sprint_save', sprint: { id, budgetUsd: read.amount } })
    setTyped(undefined)
  }
  // A shortcut takes the board away without the box being left.
  const saveLatest = useEffectEvent(save)
  useEffect(() => () => saveLatest(), [])
  return (
    <span className="sprint-budget" data-tip="The sprint warns at 80% and stops starting cards at 100%">
      <label htmlFor={box}>Budget $</label>
      <AmountField
        id={box}
        placeholder="none"
        value={typed ?? budgetUsd?.toString() ?? ''}
        onChange={setTyped}
        onBlur={save}
        onKeyDown={({ key }) => key === 'Enter' && save()}
      />
    </span>
  )
}
