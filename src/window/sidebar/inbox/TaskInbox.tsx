/*
 * Lists the ended tasks that haven't been dismissed, and opens the folder of everything finished.
 * The office state gives the items, the board and the standings; from these the inbox works out
 * plain values for each card, such as its name, word and tone. Cards are memoized on those values,
 * so the parent does the lookups and the cards just draw. Dismissals leave through act, with an id
 * for one item or without one for the Clear button.
 */
import { memo, useState } from 'react'
import { today } from '../../../shared/basics/localDay'
import { cardsById } from '../../../shared/board/cardIndex'
import type { OfficeAction } from '../../../shared/channels/actions'
import { endedWord } from '../../../shared/standing/taskWords'
import { inboxOrder } from '../../../shared/tasks/inbox'
import type { InboxItem } from '../../../shared/tasks/tasks'
import { agentName } from '../../agents/agentName'
import { everyone } from '../../agents/everyone'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { standingsOf } from '../../app/state/standings'
import { openCard } from '../../board/cardOpen'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Count } from '../../ui/signs/Count'
import { Icon } from '../../ui/signs/Icon'
import { useSteadyRows } from '../../ui/useSteadyRows'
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
  // The office may hold no inbox at all, which is treated as an empty one.
  const { taskInbox: items = [], board } = office
  // Worked out once per draw and shared by the cards, since the word and tone of an item can
  // depend on more than its own card.
  const standings = standingsOf(office)
  // The two results belong together: rows is what the list draws, and whileOver goes on that same
  // list. The count in the heading and the Clear button read items instead.
  const { rows, whileOver } = useSteadyRows(inboxOrder(items), ({ id }) => id)
  // Taken once, so that the cards of one draw compare their times with the same day.
  const day = today()
  // Serves both the cards here and the rows of the folder, so an agent has the same name in both.
  const nameOf = (agentId: string): string => agentName(everyone(office), agentId)
  // The cards are memoized, and a new function on each draw would make all of them draw again.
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
        <ul {...whileOver}>
          {rows.map(item => (
            <InboxCard
              key={item.id}
              item={item}
              name={nameOf(item.agentId)}
              isOnBoard={cardsById(board).get(item.cardId) !== undefined}
              {...endedWord(item, cardsById(board).get(item.cardId), standings)}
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

/**
 * Has an entry for each tone that a card can have. A new tone needs one here as well, or the
 * lookup in InboxCard no longer passes the type check.
 */
const TONE_ICON = { ok: 'check', needs: 'warning', danger: 'error', quiet: 'info' } as const

type InboxCardProps = {
  readonly item: InboxItem
  /** Of its agent. */
  readonly name: string
  /** Its card may have been deleted, or it never had one. */
  readonly isOnBoard: boolean
  /** How it stands by now. */
  readonly word: string
  /**
   * Picks the icon and the colour class. The tone ok adds no class of its own.
   */
  readonly tone: 'ok' | 'needs' | 'danger' | 'quiet'
  /** Today. A new day draws the card anew, since its time becomes a date. */
  readonly day: string
  /**
   * Must keep its identity between draws, or the memo is of no use.
   */
  readonly onDismiss: (id: string) => void
}

/**
 * Compares its props shallowly. It gets isOnBoard, word and tone and not the board itself, so a
 * change elsewhere on the board leaves it alone. A new item object does draw it again.
 */
const InboxCard = memo(
  ({ item: { id, cardId, ...item }, name, isOnBoard, word, tone, day, onDismiss }: InboxCardProps) => {
    // Serves as the text, as the name of the dismiss button, and as the tip when the summary has
    // no visible text.
    const title = visibleText(item.title)
    return (
      <li
        className={classes(
          'inbox-card',
          tone === 'danger' && 'inbox-card-failed',
          tone === 'needs' && 'inbox-card-needs',
          tone === 'quiet' && 'inbox-card-quiet',
        )}
      >
        <button
          type="button"
          className="inbox-open"
          disabled={!isOnBoard}
          data-tip={visibleText(item.summary) || title}
          onClick={() => cardId && openCard(cardId)}
        >
          <Icon name={TONE_ICON[tone]} />
          <span className="inbox-verdict">{word}</span>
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
