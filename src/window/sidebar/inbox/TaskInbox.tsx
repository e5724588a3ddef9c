import { memo, useState } from 'react'
import { today } from '../../../shared/basics/localDay'
import { cardsById } from '../../../shared/board/cardIndex'
import { needsMyReview } from '../../../shared/board/people'
import type { OfficeAction } from '../../../shared/channels/actions'
import { inboxOrder } from '../../../shared/tasks/inbox'
import type { InboxItem } from '../../../shared/tasks/tasks'
import { agentName } from '../../agents/agentName'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Count } from '../../ui/signs/Count'
import { Icon } from '../../ui/signs/Icon'
import { FinishedTasksFolder } from './FinishedTasks'
import { when } from './when'
import './inbox.css'

type TaskInboxProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
}

/** Where tasks that ended report, until the person dismisses them. */
export const TaskInbox = ({ office, act }: TaskInboxProps) => {
  const [folderOpen, setFolderOpen] = useState(false)
  const { taskInbox: items = [], agents, board, myReviews } = office
  const day = today()
  const nameOf = (agentId: string): string => agentName(agents, agentId)
  const awaitsReview = (cardId: string | undefined): boolean => {
    const card = cardsById(board).get(cardId)
    return card !== undefined && needsMyReview(card, myReviews)
  }
  const dismiss = useStable((id: string) => act({ type: 'inbox_dismiss', id }))
  return (
    <section className="inbox" aria-label="Inbox">
      <header className="sidebar-label">
        <h2>Inbox {items.length > 0 && <Count>{items.length}</Count>}</h2>
        {items.filter(({ ok }) => ok).length > 1 && (
          <Button
            kind="quiet-link"
            tip="Dismiss every finished task (they stay in Finished tasks)"
            onClick={() => act({ type: 'inbox_dismiss' })}
          >
            Clear
          </Button>
        )}
        <Button kind="quiet-link" className="inbox-folder" onClick={() => setFolderOpen(true)}>
          <FolderIcon />
          <span className="clip">Finished tasks</span>
        </Button>
      </header>
      {items.length ? (
        <ul>
          {inboxOrder(items).map(item => (
            <InboxCard
              key={item.id}
              item={item}
              name={nameOf(item.agentId)}
              isOnBoard={cardsById(board).get(item.cardId) !== undefined}
              awaitsReview={awaitsReview(item.cardId)}
              day={day}
              onDismiss={dismiss}
            />
          ))}
        </ul>
      ) : (
        <p className="muted">Finished tasks report here.</p>
      )}
      {folderOpen && <FinishedTasksFolder {...{ office, nameOf }} onClose={() => setFolderOpen(false)} />}
    </section>
  )
}

const FolderIcon = () => <Icon name="folder" size={12} />

type InboxCardProps = {
  readonly item: InboxItem
  /** Of its agent. */
  readonly name: string
  /** Its card may have been deleted, or it never had one. */
  readonly isOnBoard: boolean
  /** Its work is finished, and waits for the person's own review. */
  readonly awaitsReview: boolean
  /** Today. A new day draws the card anew, since its time becomes a date. */
  readonly day: string
  readonly onDismiss: (id: string) => void
}

const InboxCard = memo(
  ({ item: { id, cardId, ok, ...item }, name, isOnBoard, awaitsReview, day, onDismiss }: InboxCardProps) => {
    const title = visibleText(item.title)
    return (
      <li
        className={classes(
          'inbox-card',
          !ok && 'inbox-card-failed',
          ok && awaitsReview && 'inbox-card-needs',
        )}
      >
        <button
          type="button"
          className="inbox-open"
          disabled={!isOnBoard}
          data-tip={visibleText(item.summary) || title}
          onClick={() => cardId && openCard(cardId)}
        >
          <Icon name={!ok ? 'error' : awaitsReview ? 'warning' : 'check'} />
          <span className="inbox-verdict">
            {!ok ? "Couldn't finish" : awaitsReview ? 'Needs your review' : 'Task Complete'}
          </span>
          <span>{title}</span>
          <span className="muted">{`${name} · ${when(item.at, day)}`}</span>
        </button>
        <Button
          icon="close"
          size="small"
          label={`Dismiss “${title}”`}
          tip="Dismiss"
          onClick={() => onDismiss(id)}
        />
      </li>
    )
  },
)
