import type { MouseEvent, ReactNode } from 'react'
import { classes } from '../ui/classes'

type OpeningCardProps = {
  readonly className?: string
  readonly onOpen: () => void
  readonly children: ReactNode
}

/** A card that a press anywhere beside its buttons opens. */
export const OpeningCard = ({ className, onOpen, children }: OpeningCardProps) => {
  const openBeside = ({ target }: MouseEvent): void => {
    if (target instanceof Element && !target.closest('button')) onOpen()
  }
  return (
    // oxlint-disable-next-line jsx-a11y/click-events-have-key-events, jsx-a11y/no-noninteractive-element-interactions -- for the keyboard, its name does the same
    <article className={classes('card opening-card', className)} onClick={openBeside}>
      {children}
    </article>
  )
}

type CardNameProps = { readonly name: string; readonly onOpen: () => void }

/** The name of such a card, which opens it from the keyboard too. */
export const CardName = ({ name, onOpen }: CardNameProps) => (
  <h2>
    <button type="button" className="clip opening-name" data-tip={name} onClick={onOpen}>
      {name}
    </button>
  </h2>
)
