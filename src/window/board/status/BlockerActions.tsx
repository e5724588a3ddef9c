import { PARK_OPTION_HINTS } from '../../../shared/board/board'
import type { BlockedBy } from '../../../shared/board/waitStatus'
import type { OfficeAction } from '../../../shared/channels/actions'
import { Button } from '../../ui/buttons/Button'
import { openCard } from '../cardOpen'
import type { IconName } from '../../ui/signs/Icon'
import './BlockerActions.css'

type RowActionProps = {
  readonly glyph: IconName
  readonly label: string
  readonly hint: string
  readonly onClick: () => void
}

/** A small button on a card or a task's row. Its click never opens what it sits on. */
export const RowAction = ({ glyph, label, hint, onClick }: RowActionProps) => (
  <Button
    icon={glyph}
    size="small"
    label={label}
    tip={`${label}\n${hint}`}
    onClick={click => {
      click.stopPropagation()
      onClick()
    }}
  />
)

type BlockerActionsProps = {
  readonly blocked: BlockedBy
  /** The card that waits. Without it, there is no wait that could be stopped. */
  readonly cardId: string | undefined
  readonly act: (action: OfficeAction) => void
}

/** The ways on for a card that waits on one that stopped. */
export const BlockerActions = ({ blocked, cardId, act }: BlockerActionsProps) => {
  const title = `“${blocked.title}”`
  return (
    <span className="blocker-actions">
      {blocked.asks ? (
        <RowAction
          glyph="reply"
          label={`Answer ${title}`}
          hint="It asks you something, and goes on once you answer"
          onClick={() => openCard(blocked.cardId)}
        />
      ) : (
        <RowAction
          glyph="refresh"
          label={`Carry on with ${title}`}
          hint={`${PARK_OPTION_HINTS['Carry on']} (${title})`}
          onClick={() => act({ type: 'blocker_retry', cardId: blocked.cardId })}
        />
      )}
      <RowAction
        glyph="check"
        label={`Mark ${title} done`}
        hint={`Call ${title} done, so this card goes on`}
        onClick={() => act({ type: 'blocker_done', cardId: blocked.cardId })}
      />
      {cardId && (
        <RowAction
          glyph="close"
          label="Stop waiting"
          hint="Go on without it"
          onClick={() => act({ type: 'wait_stop', id: cardId })}
        />
      )}
    </span>
  )
}
