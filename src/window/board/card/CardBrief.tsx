/*
 * Shows a card's description as rendered Markdown or in an open box, and below it a box for Done
 * when if the card needs one of its own. Text and changes go through the edits object handed in,
 * so typing and a model's rewrite take the same path and are both passed on when the focus leaves
 * the section.
 */
import { useState } from 'react'
import { Markdown } from '../../markdown/Markdown'
import { Button } from '../../ui/buttons/Button'
import { TextArea } from '../../ui/fields/TextField'
import { focusOn } from '../../ui/focusOn'
import { ChangeWithAI } from '../brief/ChangeWithAI'
import { sectionsOf } from '../touches'
import type { CardScene } from './cardScene'

/** A card's description, to read or in its box, and its Done when unless the description holds that. */
export const CardBrief = ({ card, edits, startEditing }: CardScene & { readonly startEditing: boolean }) => {
  // Decided once, on the first render. If it were worked out again, the box would turn into
  // read-only text as soon as an empty description had been filled and saved.
  const [asksForText] = useState(() => startEditing || !card.description.trim())
  // Also fixed at the start: an edit still unsaved when the card opens shows in its box, and the
  // box stays open after that edit is saved.
  const [wasDrafted] = useState(edits.typed.description !== undefined)
  // Nothing sets this back, so a box opened with Edit stays open until the component goes.
  const [editPressed, setEditPressed] = useState(false)
  const text = edits.textOf('description')
  const type = (typed: string): void => edits.type('description', typed)
  return (
    <>
      <section
        className="card-brief"
        onBlur={({ currentTarget, relatedTarget }) => {
          // Going from the box to the instruction field or its buttons stays inside the section
          // and doesn't count as leaving. With no new target relatedTarget is null, contains gives
          // false, and the edit is left.
          if (!currentTarget.contains(relatedTarget)) edits.leave('description')
        }}
      >
        {asksForText || wasDrafted || editPressed ? (
          <>
            <h3>Description</h3>
            <div className="brief-editor">
              <TextArea
                ref={editPressed ? focusOn : undefined}
                // A drafted brief comes first, and may show while the person types elsewhere.
                data-autofocus={(asksForText && !card.draftBrief) || undefined}
                aria-label="Description"
                placeholder="What needs doing, and the context to do it"
                rows={8}
                value={text}
                onChange={type}
              />
              <ChangeWithAI text={text} onText={type} />
            </div>
          </>
        ) : (
          <>
            <header>
              <h3>Description</h3>
              <Button kind="link" onClick={() => setEditPressed(true)}>
                Edit
              </Button>
            </header>
            <div className="read">
              <Markdown text={text} />
            </div>
          </>
        )}
      </section>
      {(!sectionsOf(card) || edits.typed.doneWhen !== undefined) && (
        <section className="card-done-when">
          <h3>Done when</h3>
          <TextArea
            aria-label="Done when"
            placeholder="What has to be true for it to count as done. The reviewer checks against this."
            {...edits.bind('doneWhen')}
          />
        </section>
      )}
    </>
  )
}
