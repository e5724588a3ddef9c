/*
 * Draws a card's description and Done when, either as they are or as before and after a proposed
 * edit. An unedited card with sections goes straight to `CardSections`. An edited one whose new
 * description reads as sections is compared section by section, and the rest is compared as whole
 * texts. `Text` then decides for each pair whether there is a difference to draw.
 */
import type { BoardCard } from '../../../shared/board/board'
import { besideSections } from '../../../shared/board/briefs'
import type { CardEdit } from '../../../shared/chat/chat'
import { SECTION_HEADS, sectionsFromMarkdown } from '../../board/brief/sections'
import { CardSections } from '../../board/CardSections'
import { FieldChange } from '../../board/diffs/FieldChange'
import type { Sections } from '../../board/touches'
import { sectionsOf } from '../../board/touches'
import { Markdown } from '../../markdown/Markdown'
import { classes } from '../../ui/classes'
import { withEditedBrief } from './proposedEdit'

type ShownBriefProps = {
  readonly card: BoardCard
  readonly edit: CardEdit | undefined
  /** Otherwise its first lines show, unless it is to be decided on. */
  readonly isFull: boolean
}

/** A card's brief, with all that a proposed edit would change in it. */
export const ShownBrief = ({ card, edit, isFull }: ShownBriefProps) => {
  // Tested against undefined, so that an edit which empties a field with "" still counts. An edit
  // of the title alone doesn't.
  const isEdited = edit?.description !== undefined || edit?.doneWhen !== undefined
  if (!isEdited && sectionsOf(card)) {
    return (
      <div className={classes(!isFull && 'shown-start')}>
        <CardSections card={card} />
      </div>
    )
  }
  // Without an edit to the brief this is the card unchanged, so both sides are equal below and no
  // difference is drawn.
  const edited = withEditedBrief(card, edit ?? {})
  const after = isEdited && sectionsFromMarkdown(edited.description)
  if (after) {
    // The old brief may have no sections. Then `asProblem` puts its whole description under the
    // problem, which gives the new sections something to be compared with.
    const before = sectionsOf(card) ?? sectionsFromMarkdown(card.description)
    const asProblem = { problem: card.description, solution: '', doneWhen: card.doneWhen ?? '' }
    // What stands beside the sections is compared on its own. The old side stays empty when
    // `asProblem` is used, since that holds the whole description already and it would show twice.
    const [restBefore, restAfter] = [before ? restOf(card) : '', restOf(edited)]
    return (
      <>
        <SectionsChange before={before ?? asProblem} after={sectionsOf(edited) ?? after} />
        {restBefore !== restAfter && <Text before={restBefore} after={restAfter} />}
      </>
    )
  }
  // A card with neither a brief nor an edit to it draws nothing. On this path any edit, even of
  // the title alone, keeps the text from being shortened.
  return (
    (card.description || card.doneWhen || isEdited) && (
      <div className={classes('card-sections', !isFull && !edit && 'shown-start')}>
        {(card.description || edited.description) && (
          <Text before={card.description} after={edited.description} />
        )}
        {(card.doneWhen || edited.doneWhen) && (
          <section>
            <h4>Done when</h4>
            <Text before={card.doneWhen} after={edited.doneWhen} />
          </section>
        )}
      </div>
    )
  )
}

const SectionsChange = ({ before, after }: { readonly before: Sections; readonly after: Sections }) => (
  <div className="card-sections">
    {SECTION_HEADS.map(([key, heading]) => (
      <section key={key}>
        <h4>{heading}</h4>
        <Text before={before[key]} after={after[key]} />
      </section>
    ))}
  </div>
)

/**
 * Space at either end is no change: "Done" and "Done " are drawn once, as Markdown. A missing side
 * counts as empty, so a new Done when is compared with "".
 */
const Text = ({ before = '', after = '' }: { readonly before?: string; readonly after?: string }) => (
  <div className="read">
    {before.trim() === after.trim() ? <Markdown text={after} /> : <FieldChange {...{ before, after }} />}
  </div>
)

/** With its headings in bold, which every kind of diff can draw. */
const restOf = ({ description }: BoardCard): string =>
  besideSections(description).replaceAll(/^#+[ \t]+(.+)$/gm, '**$1**')
