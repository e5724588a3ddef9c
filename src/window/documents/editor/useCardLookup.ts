import { useContext, useMemo } from 'react'
import { OfficeContext } from '../../app/officeContext'
import { openCard } from '../../board/cardOpen'
import { cardFacts } from '../../markdown/cardFacts'
import { useLinkable } from '../../markdown/useCardLinks'
import type { CardLookup } from './cardRefs'

/** The open project's cards for the texts that name them; it changes when a card's standing may have. */
export const useCardLookup = (): CardLookup | undefined => {
  const { office, projectId } = useContext(OfficeContext)
  const links = useLinkable()
  const { board, tasks, agents } = office ?? {}
  return useMemo(
    () =>
      links && board && tasks && agents
        ? {
            index: links.index,
            titleOf: links.titleOf,
            info: cardId => cardFacts({ board, tasks, agents }, cardId),
            open: cardId => openCard(cardId, projectId),
          }
        : undefined,
    [links, board, tasks, agents, projectId],
  )
}
