import { useContext, useMemo } from 'react'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { openCard } from '../../board/cardOpen'
import { cardFacts } from '../../markdown/cardFacts'
import type { CardLinks } from '../../markdown/useCardLinks'
import { useLinkable } from '../../markdown/useCardLinks'
import type { CardLookup } from './cardRefs'

/** The open project's cards for the texts that name them; another one whenever a card may stand differently. */
export const useCardLookup = (): CardLookup | undefined => {
  const { office, projectId } = useContext(OfficeContext)
  const links = useLinkable()
  const { board, tasks, agents } = office ?? {}
  return useMemo(
    () =>
      links && board && tasks && agents ? lookupFor({ board, tasks, agents }, links, projectId) : undefined,
    [links, board, tasks, agents, projectId],
  )
}

const lookupFor = (
  cards: Pick<OfficeState, 'board' | 'tasks' | 'agents'>,
  { index, titleOf }: CardLinks,
  projectId: string | undefined,
): CardLookup => ({
  index,
  titleOf,
  info: cardId => cardFacts(cards, cardId),
  open: cardId => openCard(cardId, projectId),
})
