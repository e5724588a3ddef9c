/*
 * Lets a person compare a drafted brief with the card's own text, then start, edit or drop it. The
 * view has two modes, told apart by whether a packed edit exists: a read-only diff, or one text
 * area per section. Starting the untouched draft goes through starter.accept, while an edited one
 * is saved as the card's own brief, the draft discarded and the card started. DraftDiff and
 * SectionChanges hold no state, and the latter also serves the merge preview in CardPlanLine.
 */
import type { ReactNode } from 'react'
import type { BoardCard, CardPatch } from '../../../shared/board/board'
import type { BriefSections } from '../../../shared/board/jobs'
import { visibleText } from '../../markdown/visibleText'
import { FieldChange } from '../diffs/FieldChange'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { TextArea } from '../../ui/fields/TextField'
import { useBriefDraft } from '../brief/drafts'
import { packSections, SECTION_HEADS, unpackSections } from '../brief/sections'
import { CardLine } from '../status/CardLine'
import { isScope, SCOPE_LABEL, sectionsOf } from '../touches'
import { StartError } from './StartButton'
import type { Starter } from './useStarter'
import '../CardSections.css'
import '../TouchesLine.css'
import './start.css'

type DraftReviewProps = {
  readonly card: BoardCard
  readonly starter: Starter
  readonly save: (patch: CardPatch) => void
}

/** The fuller brief that was drafted for a thin card: the person starts it, edits it first, or drops it. */
export const DraftReview = ({ card, starter, save }: DraftReviewProps) => {
  // Undefined means that nobody is editing. The key holds the card's id, which keeps the edits of
  // different cards apart.
  const [packed, setPacked] = useBriefDraft(`card:${card.id}:drafted`)
  const { id, draftBrief: draft, description, startAnyway } = card
  const busy = starter.busy[id]
  // Without a draft there is just the progress line while one is being written. In any other state
  // this gives false, which renders nothing.
  if (!draft) {
    return (
      busy === 'drafting' && (
        <CardLine busy announced="status">
          Writing a fuller brief from your note…
        </CardLine>
      )
    )
  }

  const edited = packed === undefined ? undefined : unpackSections(packed)
  // The order matters: save comes first because the starter hands its api just the card's id, not
  // the edited text. The draft is discarded before the start, so it no longer competes with the
  // saved brief.
  const startEdited = async (): Promise<void> => {
    const { files, scope } = draft
    // The text areas cover sections only, so files and scope come from the draft. An existing
    // original note is kept; the description fills in only when there is none yet, before the edit
    // replaces it.
    save({ ...edited, files, scope, originalNote: card.originalNote ?? description })
    setPacked(undefined)
    await starter.discard(id)
    // The card prop in this closure still holds the old text. Spreading the edits over it lets the
    // starter judge by the new brief whether to show drafting or starting.
    await starter.start({ ...card, ...edited }, startAnyway)
  }
  const note = visibleText(description.trim())
  // Cancel works in two steps: while editing it only drops the edits and returns to the diff, and
  // from the diff it discards the draft itself.
  return (
    <section className="card-panel" aria-label="Fleshed out from your note">
      <header className="draft-review-head">
        <h3>Fleshed out from your note</h3>
        {note && <span className="muted clip" data-tip={note}>{`“${note}”`}</span>}
      </header>
      {edited ? (
        SECTION_HEADS.map(([key, label], place) => (
          <TextArea
            key={key}
            ref={place === 0 ? takeLostFocus : undefined}
            label={label}
            value={edited[key]}
            onChange={text => setPacked(packSections({ ...edited, [key]: text }))}
          />
        ))
      ) : (
        <DraftDiff card={card} draft={draft} />
      )}
      <StartError {...{ card, starter }} />
      <div className="card-buttons">
        <Button
          kind="primary"
          busy={Boolean(busy)}
          disabled={edited && !sectionsOf(edited)}
          onClick={() => void (edited ? startEdited() : starter.accept(id))}
        >
          {busy ? 'Starting…' : 'Start'}
        </Button>
        {!edited && (
          <Button disabled={Boolean(busy)} onClick={() => setPacked(packSections(draft))}>
            Edit
          </Button>
        )}
        <Button
          kind="quiet"
          disabled={Boolean(busy)}
          onClick={() => (edited ? setPacked(undefined) : void starter.discard(id))}
        >
          Cancel
        </Button>
      </div>
    </section>
  )
}

/**
 * Both sides have the same shape, and a section missing from either is compared as empty text.
 */
type DraftDiffProps = { readonly card: BriefSections; readonly draft: BriefSections }

/** What a draft changes of a card, and what it will touch. */
export const DraftDiff = ({ card, draft }: DraftDiffProps) => (
  <SectionChanges {...{ card, draft }}>
    <section>
      <h4>Touches</h4>
      <div className="touches">
        {[...new Set(draft.files)].map(path => (
          <Chip key={path} data-tip={path}>
            {visibleText(path.split('/').at(-1) || path)}
          </Chip>
        ))}
        {isScope(draft.scope) && <Chip>{SCOPE_LABEL[draft.scope]}</Chip>}
      </div>
    </section>
  </SectionChanges>
)

/** A card's three sections, each as it would change. */
export const SectionChanges = ({
  card,
  draft,
  children,
}: DraftDiffProps & { readonly children?: ReactNode }) => (
  <div className="card-sections">
    {SECTION_HEADS.map(([key, label]) => (
      <section key={key}>
        <h4>{label}</h4>
        <div className="read">
          <FieldChange before={card[key] ?? ''} after={draft[key] ?? ''} />
        </div>
      </section>
    ))}
    {children}
  </div>
)
