/** Beside a chat in the Focused view: what needs the owner, and what is ready to read. Nothing is answered here. */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { DoneItem } from '../../../shared/focused/jobs/lately'
import { doneLatelyBy } from '../../../shared/focused/jobs/lately'
import { whoFrom } from '../../../shared/focused/needs/counts'
import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { fromLine, line } from '../../../shared/focused/needs/items'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { DocGlyph } from '../tiles/DocGlyph'
import { officeNeeds } from './officeNeeds'
import './ChatSide.css'

/**
 * Kept apart from the drawing, so a caller can see from two empty lists that there is nothing to
 * show. `ChatSide` draws its frame even then.
 */
export type ChatSideContent = {
  /** Those of the whole business. */
  readonly needs: readonly NeedsYouItem[]
  /** The hire's own work, and in the manager's chat everyone's. */
  readonly ready: readonly DoneItem[]
}

/**
 * The two limits work in different places. Needs are cut while drawing, so the full number is
 * still known for the heading; finished work is already limited when it is gathered, so its
 * heading carries no count.
 */
const NEEDS_SHOWN = 4
const READY_SHOWN = 3

export const chatSideContent = (office: OfficeState, agent: AgentInfo): ChatSideContent => {
  // A built-in agent's chat gets nothing beside it, not even the needs of the business.
  if (agent.builtIn) return { needs: [], ready: [] }
  // The manager's chat gathers the work of everyone but the built-in agents, the manager included.
  // Any other chat gathers only its own agent's work, while the needs are the same in both.
  const people = agent.orchestrator ? office.agents.filter(({ builtIn }) => !builtIn) : [agent]
  return { needs: officeNeeds(office).items, ready: doneLatelyBy(office, people, READY_SHOWN) }
}

type Open = (id: string) => void

type ChatSideProps = ChatSideContent & {
  readonly office: OfficeState
  readonly onOpenHome: () => void
  readonly onOpenDoc: Open
  readonly onOpenCard: Open
  readonly onCheck?: Open
  readonly popover?: boolean
}

/**
 * What is left in `ways` is passed on to each `Ready` row. With six needs the heading says 6, four
 * rows are drawn, and the link below reads "and 2 more on the main screen".
 */
export const ChatSide = ({ office, needs, ready, popover, onOpenHome, ...ways }: ChatSideProps) => (
  <aside className={classes('side', popover && 'side-floating')} aria-label="Needs you and ready to read">
    {needs.length > 0 && (
      <section>
        <h2>
          <Dot tone="needs" />
          Needs you · {needs.length}
        </h2>
        {needs.slice(0, NEEDS_SHOWN).map(item => (
          <Need key={item.id} {...{ item, office, onOpenHome }} />
        ))}
        {needs.length > NEEDS_SHOWN && (
          <Button kind="quiet-link" className="side-more" onClick={onOpenHome}>
            and {needs.length - NEEDS_SHOWN} more on the main screen
          </Button>
        )}
      </section>
    )}
    {ready.length > 0 && (
      <section>
        <h2>Ready to read</h2>
        {ready.map(done => (
          <Ready key={done.key} done={done} {...ways} />
        ))}
      </section>
    )}
  </aside>
)

const Need = ({
  item,
  office,
  onOpenHome,
}: Pick<ChatSideProps, 'office' | 'onOpenHome'> & { readonly item: NeedsYouItem }) => {
  const { agents } = office
  // The face is whoever the item comes from, or else the agent that asks. When neither is named or
  // still in the office, the manager stands in; without a manager the row has no picture.
  const face =
    agents.find(({ id }) => id === (item.from ?? item.ask?.agentId)) ??
    agents.find(agent => agent.orchestrator)
  const title = visibleText(item.title)
  // An empty sentence falls through to the line about who it is from, hence `||`. If that is
  // missing too, the empty string makes `Words` leave out its second line.
  const second = visibleText(item.sentence || (fromLine(whoFrom(item, office)) ?? ''))
  return (
    <button
      type="button"
      className="side-row"
      data-tip={`${title}\n${second}\nOpen on the main screen`}
      onClick={onOpenHome}
    >
      {face && <Avatar agent={face} size={22} />}
      <Words {...{ title, second }} />
      <Icon name="chevron-right" size={12} />
    </button>
  )
}

type ReadyProps = Pick<ChatSideProps, 'onOpenDoc' | 'onOpenCard' | 'onCheck'> & { readonly done: DoneItem }

const Ready = ({ done, onOpenDoc, onOpenCard, onCheck }: ReadyProps) => {
  const { docId, cardId, checkable } = done
  const [title, second] = [visibleText(done.title), visibleText(done.mark ?? '')]
  // Built only when there is a card, so that a missing id gives no handler at all.
  const openCard = cardId ? () => onOpenCard(cardId) : undefined
  // A document wins over the card. With neither, `open` is undefined and the button is disabled,
  // but the row can still be read.
  const open = docId ? () => onOpenDoc(docId) : openCard
  return (
    <>
      <button
        type="button"
        className="side-row"
        data-tip={line(title, second)}
        disabled={!open}
        onClick={open}
      >
        <DocGlyph />
        <Words {...{ title, second }} />
      </button>
      {checkable && onCheck && (
        <Button kind="link" className="side-check" onClick={() => onCheck(checkable)}>
          Have it checked
        </Button>
      )}
    </>
  )
}

/**
 * Uses spans throughout because it sits inside a button, where block elements such as paragraphs
 * aren't allowed.
 */
const Words = ({ title, second }: { readonly title: string; readonly second: string }) => (
  <span className="side-words">
    <span>{title}</span>
    {second && <span className="muted small">{second}</span>}
  </span>
)
