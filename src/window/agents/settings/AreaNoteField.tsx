/*
 * Shows an agent's area note read-only and turns it into an editor on request. Whether it is being
 * edited follows from the draft alone: `typed` is undefined while reading and a string while
 * editing. Edit starts from the stored text, Cancel and Escape drop what was typed, and Save note
 * stores it without saving the rest of the dialog.
 */
import type { KeyboardEvent } from 'react'
import { AREA_NOTE_WORDS } from '../../../shared/agents/agents'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { TextArea } from '../../ui/fields/TextField'
import type { AreaNoteDraft } from './useAreaNote'

type AreaNoteFieldProps = {
  /** The agent's. */
  readonly name: string
  /**
   * Held by the dialog, so that its save and the Save note button work on the same draft.
   */
  readonly areaNote: AreaNoteDraft
}

/** A specialist's own map of its part of the project. It can be read until the person edits it. */
export const AreaNoteField = ({ name, areaNote }: AreaNoteFieldProps) => {
  const { note, typed, type, words, saving, problem } = areaNote
  const alert = problem && (
    <p className="field-note field-problem" role="alert">
      {problem}
    </p>
  )
  // With no note there is either a failed load, which shows its message alone, or one still under
  // way, which shows nothing.
  if (!note) return alert || null
  // An emptied field is '' and still being edited, so the test is for undefined and not for a
  // blank text.
  const editing = typed !== undefined
  // A note of exactly AREA_NOTE_WORDS words still passes.
  const tooLong = words > AREA_NOTE_WORDS
  const stopOnEscape = (press: KeyboardEvent): void => {
    // While an input method is composing, Escape belongs to it. While the note is only being read,
    // the key goes on to whatever handles it further out.
    if (press.key !== 'Escape' || press.nativeEvent.isComposing || !editing) return
    press.preventDefault()
    // Keeps the key from the handlers around the field, so that Escape leaves the note's editing
    // and not the whole dialog.
    press.stopPropagation()
    type(undefined)
  }
  // What went wrong shows under the field.
  const save = (): void => void areaNote.save().catch(() => undefined)
  return (
    <div className="area-note">
      <header>
        <span className="field-label">Area note{note.draft && !editing && ' (draft)'}</span>
        {editing ? (
          <>
            <Button kind="quiet" size="small" disabled={saving} onClick={() => type(undefined)}>
              Cancel
            </Button>
            <Button size="small" kind="soft" busy={saving} disabled={tooLong} onClick={save}>
              Save note
            </Button>
          </>
        ) : (
          <Button size="small" onClick={() => type(note.text)}>
            Edit
          </Button>
        )}
      </header>
      <TextArea
        aria-label="Area note"
        className="agent-settings-code"
        rows={10}
        readOnly={!editing || saving}
        placeholder={`No area note yet. ${name} gets a first draft from the codebase map on its first card.`}
        value={typed ?? note.text}
        onChange={type}
        onKeyDown={stopOnEscape}
      />
      {alert}
      <p className={classes('field-note', tooLong && 'area-note-long')}>
        {words} of {AREA_NOTE_WORDS} words. {name}'s own map of how its area fits together, in its
        instructions at the start of every card; it rewrites it when a card changes the area's structure.
        Saved to <code>{note.path}</code>.
      </p>
    </div>
  )
}
