import type { ReactNode } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { Spinner } from '../../ui/signs/Spinner'
import './status.css'

type CardLineProps = {
  readonly children: ReactNode
  readonly tone?: 'ok' | 'warn' | 'danger'
  readonly busy?: boolean
  /** A sentence that is read whole. Otherwise it is one line, and what is of the class "clip" in it is cut. */
  readonly wraps?: boolean
  readonly tip?: string
  readonly announced?: 'alert' | 'status'
}

/** A quiet line about how a card stands. */
export const CardLine = ({ children, tone, busy = false, wraps = false, tip, announced }: CardLineProps) => (
  <p
    role={announced}
    className={classes('card-line', tone && `card-line-${tone}`, wraps && 'card-line-wraps')}
    data-tip={tip}
  >
    {busy && <Spinner />}
    {children}
  </p>
)

type CardTitleLinkProps = {
  readonly card: Pick<BoardCard, 'id' | 'title'> | undefined
  /** What stands for a card that is no longer on the board. */
  readonly gone?: string
  readonly onOpen: ((cardId: string) => void) | undefined
}

/** Another card by its title, which opens it. */
export const CardTitleLink = ({ card, gone, onOpen }: CardTitleLinkProps) =>
  card ? (
    <Button kind="link" className="clip" onClick={() => onOpen?.(card.id)}>
      {visibleText(card.title)}
    </Button>
  ) : (
    <span className="clip">{gone}</span>
  )
