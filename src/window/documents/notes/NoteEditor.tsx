/*
 * Shows one note or document, with its title, tools and facts, and its body as rich text or as
 * Markdown. What is typed goes to the draft from `useNoteDraft`, and `title` and `body` come back
 * from the same hook. `useNoteCollab` may give a room, which an effect offers to the draft; once
 * the draft answers with `joined`, the rich editor starts again on that room's document. Reading
 * only, showing the Markdown, a text too hard to format, a note that doesn't fit or an individual
 * one all keep the editor out of a room.
 */
import type { ComponentType, ReactNode } from 'react'
import { useContext, useEffect, useRef, useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import { withoutTitle } from '../../../shared/documents/withoutTitle'
import { atFirstUse } from '../../app/atFirstUse'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import { TitleField } from '../../ui/fields/TitleField'
import { DocMore } from '../finished/DocMore'
import { DocStrip } from '../finished/DocStrip'
import type { Caret } from '../editor/replaceText'
import type { Page } from '../editor/page'
import { MarkdownText } from '../editor/MarkdownText'
import { fitsRoom, useNoteCollab } from '../editor/useNoteCollab'
import { NoteFacts } from './NoteFacts'
import { useNoteDraft } from './useNoteDraft'
import './NoteEditor.css'

type NoteEditorProps = {
  /** Give it a `key` with the note's id: each note starts afresh. */
  readonly note: Note
  /**
   * Read for the board, the agents and the ids of unsaved notes.
   */
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /**
   * Goes to `NoteFacts` alone, so a document shown as a page never calls it.
   */
  readonly onOpenCard: (cardId: string) => void
  /** More controls for the top row. */
  readonly actions?: ReactNode
  /** Shares the note, or ends that. */
  readonly Share?: ComponentType<ShareProps>
  /** A document: in the Focused view it opens as a page to read. */
  readonly readFirst?: boolean
  /** The person has just made it, and names it first. */
  readonly isNew?: boolean
}

export type ShareProps = Pick<NoteEditorProps, 'note' | 'act'> & {
  /** Saves all that shows, before the note is the person's alone. */
  readonly onTakeOver: () => void
}

/**
 * The rich editor's module comes by a dynamic import, so loading this module doesn't load it too.
 */
const RichText = atFirstUse(async () => (await import('../editor/RichText')).RichText)

/** One note or document, with its title and what belongs to it. It saves by itself. */
export const NoteEditor = ({
  note,
  office,
  act,
  onOpenCard,
  actions,
  Share,
  readFirst = false,
  isNew = false,
}: NoteEditorProps) => {
  const { projectId, teamName } = useContext(OfficeContext)
  const view = useView()
  // Both are needed: a note in the simple view, or a document in the developer one, gets the plain
  // editor.
  const isPage = view === 'simple' && readFirst
  const [editing, setEditing] = useState(false)
  const [source, setSource] = useState(false)
  // Only a page can be read-only, until its Edit button is pressed.
  const readOnly = isPage && !editing
  // Kept here and not in `RichText`, because a new key there throws that component away with all
  // its state.
  const caretRef = useRef<Caret>(undefined)
  // Set by `RichText` itself when it gives up. It doesn't bring up the Markdown field, which hangs
  // on `source` alone, but it ends the shared editing and moves the switch to Markdown.
  const [isTooHard, setTooHard] = useState(false)
  /** How often the person asked for a formatted text again, which may have become easier. */
  const [asked, setAsked] = useState(0)

  const { title, body, draft, joined } = useNoteDraft(projectId, note, act)
  // Whoever only reads, or writes the Markdown itself, gets what the others write as it is saved.
  const [fits] = useState(() => fitsRoom(note.body))
  // Any one of these is enough. `fits` is worked out once, from the body as the note was opened,
  // so a note that grows past the limit while somebody writes isn't thrown out of its room.
  const isAlone = note.individual === true || !fits || source || isTooHard || readOnly
  const room = useNoteCollab(projectId, note.id, isAlone)
  // What `offer` returns goes to React as the effect's cleanup, so it has to be nothing or a
  // function.
  useEffect(() => draft.offer(room), [draft, room])
  // Made once, so both editors get the same three functions at each render. They hold the draft of
  // the first render, which is one more reason for a `key` for each note.
  const [page] = useState(() => ({
    onChange: (body: string) => draft.write({ body }),
    onPage: (page: Page | undefined) => draft.turnTo(page),
    onLeave: () => draft.look(),
  }))

  const remove = async (): Promise<void> => {
    // Spreading a falsy value adds nothing, so without a team, or for an individual note, the
    // question comes without the warning about others.
    const isSure = await askFirst({
      question: `Delete “${visibleText(note.title) || 'Untitled'}”?`,
      ...(teamName &&
        !note.individual && {
          text: `Everyone in ${teamName} loses it, also whoever is writing in it now.`,
        }),
      deed: 'Delete',
      danger: true,
    })
    if (!isSure) return
    // Nothing is touched before the person agrees. Then the draft lets go first, and only after
    // that is the note deleted.
    draft.drop()
    act({ type: 'note_delete', id: note.id })
  }
  return (
    <article className={isPage ? 'note-editor note-page' : 'note-editor'}>
      <header className="note-top">
        <TitleField
          ref={isNew ? takeOver : undefined}
          className="note-title"
          placeholder="Title"
          value={title}
          readOnly={readOnly}
          onChange={title => draft.write({ title })}
        />
        <div className="note-tools">
          {view === 'developer' && (
            <SegmentedControl
              label="View"
              value={source || isTooHard ? 'markdown' : 'rich'}
              options={VIEWS}
              onChange={shown => {
                // The three go together. Choosing rich text after a failure clears `isTooHard`,
                // and the higher count changes the key of `RichText`, say from `local edit 0` to
                // `local edit 1`. Without the count the key could stay the same, and the editor
                // that gave up would remain.
                setSource(shown === 'markdown')
                setTooHard(false)
                setAsked(asked + 1)
              }}
            />
          )}
          {isPage && (
            <Button size="small" aria-pressed={editing} onClick={() => setEditing(!editing)}>
              {editing ? 'Done' : 'Edit'}
            </Button>
          )}
          {Share && <Share {...{ note, act }} onTakeOver={() => draft.takeOver()} />}
          {actions}
          {isPage ? (
            <DocMore onDelete={() => void remove()} />
          ) : (
            <Button
              icon="trash"
              label={readFirst ? 'Delete document' : 'Delete note'}
              tip={readFirst ? 'Delete document' : 'Delete'}
              onClick={() => void remove()}
            />
          )}
        </div>
      </header>
      {isPage ? (
        <DocStrip {...{ note, office, act }} />
      ) : (
        <NoteFacts
          {...{ note, act, onOpenCard }}
          isUnsaved={office.unsavedNotes?.includes(note.id) === true}
          board={office.board}
          agents={office.agents}
        />
      )}
      {source ? (
        <MarkdownText
          value={body}
          {...page}
          placeholder="Write in Markdown. Decisions, plans, meeting notes, links…"
        />
      ) : (
        <RichText
          key={`${joined?.room.collab.doc.guid ?? 'local'} ${readOnly ? 'read' : 'edit'} ${asked}`}
          value={joined?.saved ?? (readOnly ? withoutTitle(body, note.title) : body)}
          {...(!readOnly && page)}
          onTooHard={() => setTooHard(true)}
          simple={isPage}
          readOnly={readOnly}
          caretRef={caretRef}
          placeKey={`${projectId} ${note.id}`}
          room={joined && { ...joined.room, noteId: note.id }}
          placeholder="Decisions, plans, meeting notes, links… Type # for a heading, - for a list, [ ] for a checklist."
        />
      )}
    </article>
  )
}

/** What is typed next replaces the usual title. */
const takeOver = (title: HTMLTextAreaElement | null): void => {
  // React calls this with the element as it appears and with null as it goes, hence the `?.`. As
  // the function is the same at each render, it isn't called again while the person types, which
  // would select the title anew.
  title?.focus()
  title?.select()
}

/**
 * `as const` keeps the values as literal types, so that `shown` can be compared with `'markdown'`
 * and a misspelt value fails to compile.
 */
const VIEWS = [
  { value: 'rich', label: 'Rich text', tip: 'Formatted, with a toolbar' },
  { value: 'markdown', label: 'Markdown', tip: 'The Markdown file as saved' },
] as const
