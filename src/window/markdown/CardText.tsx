import { Fragment, useMemo } from 'react'
import { CardLink } from './CardLink'
import { splitCardIds } from './cardLinks'
import { useLinkable } from './useCardLinks'
import { visibleText } from './visibleText'

/** Plain text in which the ids of cards are links to them. */
export const CardText = ({ text }: { readonly text: string }) => {
  const links = useLinkable()
  const runs = useMemo(
    () =>
      links ? splitCardIds(visibleText(text), links.index, links.titleOf) : [{ text: visibleText(text) }],
    [text, links],
  )
  return runs.map((run, at) => (
    // oxlint-disable-next-line react/no-array-index-key -- the runs of a text have no other name
    <Fragment key={at}>{'cardId' in run ? <CardLink {...run} /> : run.text}</Fragment>
  ))
}
