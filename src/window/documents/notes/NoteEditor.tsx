import type { ReactNode } from 'react'
import { useContext, useEffect, useRef, useState } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import { atFirstUse } from '../../app/atFirstUse'
import { OfficeContext } from '../../app/officeContext'
import { useStable } from '../../app/state/stable'
import type { OfficeState } from '../../app/state/officeState'
import { useView } from '../../app/view'
import { askFirst } from '../../ui/overlays/askFirst'
import { Button } from '../../ui/buttons/Button'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import { DocMore } from '../finished/DocMore'
import { DocStrip } from '../finished/DocStrip'
import type { Caret } from '../editor/TextEditor'
import { MarkdownText } from '../editor/MarkdownText'
import { useNoteCollab } from '../editor/useNoteCollab'
import { useOthers } from '../editor/useOthers'
import { withoutTitle } from '../text/withoutTitle'
import { NoteFacts } from './NoteFacts'
import { useNoteDraft } from './useNoteDraft'
import './NoteEditor.css'

type NoteEditorProps = {
  /** Give it a `key` with the note's id: each note starts afresh. */
  readonly note: Note
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard: (cardId: string) => void
  /** More controls for the top row. */
  readonly actions?: ReactNode
  /** A document: in the Focused view it opens as a page to read. */
  readonly readFirst?: boolean
}

const RichText = atFirstUse(async () => (await import('../editor/RichText')).RichText)

/** One note or document, with its title and what belongs to it. It saves by itself. */
export const NoteEditor = ({
  note,
  office,
  act,
  onOpenCard,
  actions,
  readFirst = false,
}: NoteEditorProps) => {
  const { projectId } = useContext(OfficeContext)
  const isPage = useView() === 'simple' && readFirst
  const isAdvanced = useView() === 'developer'
  const [editing, setEditing] = useState(false)
  const [source, setSource] = useState(false)
  const readOnly = isPage && !editing
  const caretRef = useRef<Caret>(undefined)

  // The file as text and the text of a live room can't both be written. Alone in it, the person leaves the room.
  const [outside, setOutside] = useState(false)
  const room = useNoteCollab(projectId, note.id, note.individual === true || outside)
  const others = useOthers(room?.collab)
  const isLive = room !== undefined
  const isAgents = office.agents.some(({ id }) => id === note.updatedBy)
  const { title, body, news, commonRef, change, drop } = useNoteDraft(note, act, { isLive, isAgents })
  const leaves = source && (outside || (room !== undefined && !others.length))
  if (leaves !== outside) setOutside(leaves)
  // What is written from then on is this window's own.
  const latest = useStable(() => body)
  useEffect(() => {
    if (!isLive) return
    return () => {
      commonRef.current = latest()
    }
  }, [isLive, commonRef, latest])

  const remove = async (): Promise<void> => {
    const isSure = await askFirst({ question: `Delete “${note.title}”?`, deed: 'Delete', danger: true })
    if (!isSure) return
    drop()
    act({ type: 'note_delete', id: note.id })
  }
  const changeBody = (body: string, before: string): void => change({ body }, before)
  return (
    <article className={isPage ? 'note-editor note-page' : 'note-editor'}>
      <header className="note-top">
        <input
          className="note-title"
          aria-label="Title"
          placeholder="Title"
          value={title}
          readOnly={readOnly}
          onChange={({ target }) => change({ title: target.value })}
        />
        {isAdvanced && (
          <SegmentedControl
            label="View"
            value={source ? 'markdown' : 'rich'}
            options={VIEWS}
            onChange={view => setSource(view === 'markdown')}
          />
        )}
        {isPage && (
          <Button size="small" aria-pressed={editing} onClick={() => setEditing(!editing)}>
            {editing ? 'Done' : 'Edit'}
          </Button>
        )}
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
      </header>
      {isPage ? (
        <DocStrip {...{ note, office, act }} />
      ) : (
        <NoteFacts {...{ note, act, onOpenCard }} board={office.board} agents={office.agents} />
      )}
      {source ? (
        <MarkdownText
          value={body}
          onChange={changeBody}
          readOnly={room !== undefined}
          placeholder="Write in Markdown. Decisions, plans, meeting notes, links…"
        />
      ) : (
        <RichText
          key={`${room?.collab.doc.guid ?? 'local'} ${readOnly ? 'read' : 'edit'}`}
          value={readOnly && !room ? withoutTitle(body, note.title) : body}
          onChange={changeBody}
          simple={isPage}
          readOnly={readOnly}
          caretRef={caretRef}
          room={
            room && {
              ...room,
              noteId: note.id,
              commonRef,
              before: news?.before ?? '',
              isFromHere: news?.isFromHere === true,
            }
          }
          placeholder="Decisions, plans, meeting notes, links… Type # for a heading, - for a list, [ ] for a checklist."
        />
      )}
    </article>
  )
}

const VIEWS = [
  { value: 'rich', label: 'Rich text', tip: 'Formatted, with a toolbar' },
  { value: 'markdown', label: 'Markdown', tip: 'The Markdown file as saved' },
] as const
