import type { ReactNode } from 'react'
import { createContext, useMemo } from 'react'
import type { Timestamp } from '../../shared/basics/timestamp'

type HowWritten = {
  readonly at?: Timestamp
  /** The card in whose checkout its writer worked: the files that it names are those there. */
  readonly wtCard?: string | undefined
}

/** What is known of how a text came to be, for the pictures and links in it. */
export const Written = createContext<HowWritten | undefined>(undefined)

type WrittenOnCardProps = { readonly cardId: string | undefined; readonly children: ReactNode }

/** Around what was written of the work on a card. */
export const WrittenOnCard = ({ cardId, children }: WrittenOnCardProps) => (
  <Written value={useMemo(() => ({ wtCard: cardId }), [cardId])}>{children}</Written>
)
