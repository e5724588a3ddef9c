/*
 * Builds what an editor needs to find, describe and open the cards its text names. The standings
 * and links come from the app's state, and the lookup made of them keeps its identity until one of
 * them or the project changes. useTextEditor hands each new lookup to its editor in a transaction.
 */
import { useContext, useMemo } from 'react'
import type { Standings } from '../../../shared/standing/cardNeeds'
import { OfficeContext } from '../../app/officeContext'
import { standingsOf } from '../../app/state/standings'
import { openCard } from '../../board/cardOpen'
import { cardFacts } from '../../markdown/cardFacts'
import type { CardLinks } from '../../markdown/useCardLinks'
import { useLinkable } from '../../markdown/useCardLinks'
import type { CardLookup } from './cardRefs'

/** The open project's cards for the texts that name them; another one whenever a card may stand differently. */
export const useCardLookup = (): CardLookup | undefined => {
  const { office, projectId } = useContext(OfficeContext)
  const links = useLinkable()
  const standings = office && standingsOf(office)
  // Undefined until both links and standings are there.
  return useMemo(
    () => (links && standings ? lookupFor(standings, links, projectId) : undefined),
    [links, standings, projectId],
  )
}

const lookupFor = (
  cards: Standings,
  { index, titleOf }: CardLinks,
  projectId: string | undefined,
): CardLookup => ({
  index,
  titleOf,
  info: cardId => cardFacts(cards, cardId),
  open: cardId => openCard(cardId, projectId),
})
