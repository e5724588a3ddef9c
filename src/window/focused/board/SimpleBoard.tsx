import { useVirtualizer } from '@tanstack/react-virtual'
import type { ReactNode } from 'react'
import { use, useCallback, useMemo, useRef, useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { SIMPLE_COLUMNS, simpleLanes } from '../../../shared/focused/jobs/simpleBoard'
import { api } from '../../app/state/api'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { useAnswer } from '../../app/state/useAnswer'
import { ServerAway } from '../../server/ServerAway'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import { StopPlan } from '../cards/StopPlan'
import { ReplyBox } from '../jobs/ReplyBox'
import { SimpleCard } from './SimpleCard'
import './SimpleBoard.css'

type SimpleBoardProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onHome: () => void
}

/** The board in four plain columns. It adds ideas; all else about a job happens on that job's page. */
export const SimpleBoard = ({ office, act, onHome }: SimpleBoardProps) => {
  const { projectId } = use(OfficeContext)
  const live = Boolean(useAnswer(api.getProjectSettings, projectId).value?.dev?.url)
  const lanes = useMemo(() => simpleLanes(office.board), [office.board])
  // Not each card's own, since a card that scrolls out of view is gone.
  const [unfolded, setUnfolded] = useState<readonly string[]>([])

  const draw = (card: BoardCard): ReactNode => {
    const isUnfolded = unfolded.includes(card.id)
    const onFold = (): void =>
      setUnfolded(isUnfolded ? unfolded.filter(id => id !== card.id) : [...unfolded, card.id])
    return <SimpleCard {...{ card, office, live, isUnfolded, onFold }} />
  }
  return (
    <main className="simple-board" aria-label="Board">
      <header>
        <h1>Board</h1>
        <StopPlan {...{ office, act }} />
        <Button onClick={onHome}>Back to Needs you</Button>
      </header>
      <ServerAway office={office} />
      <div className="simple-columns">
        {SIMPLE_COLUMNS.map(({ id, title, hint }) => (
          <section key={id} className="simple-column" aria-label={title}>
            <header>
              <h2>{title}</h2>
              <Count>{lanes[id].length}</Count>
            </header>
            <p className="muted small">{hint}</p>
            {id === 'ideas' && <NewIdea act={act} />}
            <Cards cards={lanes[id]} draw={draw} />
          </section>
        ))}
      </div>
    </main>
  )
}

const NewIdea = ({ act }: Pick<SimpleBoardProps, 'act'>) => {
  const [idea, setIdea] = useState('')
  const add = (title: string): void => {
    act({ type: 'card_save', card: { title, column: 'backlog' } })
    setIdea('')
  }
  return (
    <ReplyBox
      label="New idea"
      placeholder="Write down an idea"
      deed="Add idea"
      value={idea}
      onChange={setIdea}
      onSend={add}
    />
  )
}

/** What a folded card takes, in pixels, until it is drawn and measured. */
const USUAL_HEIGHT = 116

type CardsProps = { readonly cards: readonly BoardCard[]; readonly draw: (card: BoardCard) => ReactNode }

/** Only the cards near the view are drawn. */
const Cards = ({ cards, draw }: CardsProps) => {
  const scroller = useRef<HTMLDivElement>(null)
  // oxlint-disable-next-line react/incompatible-library -- nothing that it gives is kept from one draw to the next
  const rows = useVirtualizer({
    count: cards.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => USUAL_HEIGHT,
    getItemKey: useCallback((at: number) => cards[at]?.id ?? at, [cards]),
    overscan: 3,
  })
  return (
    <div ref={scroller} className="simple-cards">
      {!cards.length && <p className="muted">Nothing here yet.</p>}
      <ul style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ key, index, start }) => {
          const card = cards[index]
          return (
            card && (
              <li
                key={key}
                ref={rows.measureElement}
                style={{ top: start }}
                data-index={index}
                aria-posinset={index + 1}
                aria-setsize={cards.length}
              >
                {draw(card)}
              </li>
            )
          )
        })}
      </ul>
    </div>
  )
}
