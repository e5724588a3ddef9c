/*
 * Lists the scratchpads with a search and shows the open one in a `NoteEditor`. `openId` decides
 * which that is: it is picked once at the start, then changed by a click, by a new `focus` or by
 * the arrival of a note the person has just asked for. Effects remember the open note for its
 * project and mark it as seen. A module-level map holds the last open note, so it outlives the
 * view.
 */
import { memo, useContext, useEffect, useState } from 'react'
import { cutText } from '../../../shared/basics/cutText'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { AgentInfo } from '../../../shared/agents/agents'
import type { OfficeAction } from '../../../shared/channels/actions'
import { findNotes } from '../../../shared/documents/findNotes'
import type { Note } from '../../../shared/documents/notes'
import { isScratchpad } from '../../../shared/documents/notes'
import { withoutMarks } from '../../../shared/documents/withoutMarks'
import { Avatar } from '../../agents/Avatar'
import { everyone } from '../../agents/everyone'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { useStable } from '../../app/state/stable'
import { Button } from '../../ui/buttons/Button'
import { ToolRow } from '../../ui/buttons/ToolRow'
import { Dot } from '../../ui/signs/Dot'
import { Empty } from '../../ui/Empty'
import { timeAgo } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import { visibleText } from '../../markdown/visibleText'
import { askFirst } from '../../ui/overlays/askFirst'
import { SearchField } from '../../ui/fields/TextField'
import { MenuItem } from '../../ui/overlays/Menu'
import { useNow } from '../../ui/useNow'
import { DocRow } from '../DocRow'
import { NoteEditor, type ShareProps } from './NoteEditor'
import { useSeenNotes } from './seenNotes'

type NotesViewProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  /** A note that was opened from elsewhere. A new record asks again. */
  readonly focus: { readonly id: string } | undefined
  readonly onOpenCard: (cardId: string) => void
}

/** The scratchpad that was open last in each project. */
const lastOpen = new Map<string | undefined, string>()

/** What the person and their team jot down. It starts afresh for each project. */
export const NotesView = ({ office, act, focus, onOpenCard }: NotesViewProps) => {
  const { projectId } = useContext(OfficeContext)
  // The list and the search use only these, while opening a note and tracking what is unread go by
  // all of `office.notes`.
  const notes = office.notes.filter(isScratchpad)
  const { unread, markSeen } = useSeenNotes(projectId, office.notes)
  const now = useNow()
  const [search, setSearch] = useState('')

  const [openId, setOpenId] = useState(() => {
    // One that changed isn't opened by itself, or nobody would see that it did.
    const unchanged = notes.filter(({ id }) => !unread.has(id))
    // Looked up among the unchanged ones, so the last open note isn't reopened if it has news.
    const last = unchanged.find(({ id }) => id === lastOpen.get(projectId))
    // What was opened from elsewhere may be another project's.
    const asked = office.notes.find(({ id }) => id === focus?.id)
    // What was asked for wins, then the last open one, then the first unchanged. With A changed, B
    // and C not, and A open last, B opens. If all have changed, nothing does.
    return (asked ?? last ?? unchanged[0])?.id
  })
  const [followed, setFollowed] = useState(focus)
  // State is set while rendering, so React renders again at once, before the old note is shown.
  // Records are compared by identity, so asking twice for the same id works twice. Without
  // `setFollowed` this would go round for ever.
  if (followed !== focus) {
    setFollowed(focus)
    if (focus) setOpenId(focus.id)
  }
  /** The scratchpads there were when a new one was asked for. */
  const [before, setBefore] = useState<ReadonlySet<string>>()
  const [newId, setNewId] = useState<string>()
  // Undefined until `add` has run. With `{a, b}` kept and a, b, c in the list now, c is the new
  // one.
  const added = before && notes.find(({ id }) => !before.has(id))
  if (added) {
    // Clearing this ends the search for a new note, and keeps the render from repeating itself.
    setBefore(undefined)
    setNewId(added.id)
    setOpenId(added.id)
  }
  const pick = useStable((id: string) => {
    // A note picked by hand is no longer new, so opening it again doesn't select its title.
    setNewId(undefined)
    setOpenId(id)
  })
  // Searched among all notes, since one opened from elsewhere needn't be a scratchpad. When the
  // note is deleted this is undefined, and the empty page shows.
  const open = office.notes.find(({ id }) => id === openId)
  useEffect(() => {
    if (openId) lastOpen.set(projectId, openId)
  }, [projectId, openId])
  useEffect(() => {
    // Runs again whenever the open note's record is replaced, so what changes before the person's
    // eyes counts as seen.
    if (open) markSeen(open)
  }, [open, markSeen])

  const add = (): void => {
    // A search left standing could hide the new note from the list.
    setSearch('')
    setBefore(new Set(notes.map(({ id }) => id)))
    // The new note's id isn't known here. It is found by comparing with `before` once the note
    // turns up in `office.notes`.
    act({ type: 'note_save', note: { title: 'Untitled', body: '', individual: true } })
  }
  const found = findNotes(notes, search)
  return (
    <main className="docs" aria-label="Scratchpads">
      <div className="docs-body">
        <nav className="docs-list" aria-label="Scratchpads">
          <div className="docs-list-head">
            <SearchField
              aria-label="Search scratchpads"
              placeholder="Search scratchpads"
              value={search}
              onChange={setSearch}
            />
            <Button kind="primary" onClick={add}>
              New
            </Button>
          </div>
          {found.map(note => (
            <NoteRow
              key={note.id}
              {...{ note, now }}
              agent={everyone(office).find(({ id }) => id === note.updatedBy)}
              isOpen={note.id === openId}
              isUnread={unread.has(note.id)}
              onOpen={pick}
            />
          ))}
          {!found.length && (
            <p className="docs-none">
              {notes.length
                ? 'No scratchpads match.'
                : 'No scratchpads yet. Jot things down here; share one when your team should see it.'}
            </p>
          )}
        </nav>
        {open ? (
          <NoteEditor
            key={open.id}
            note={open}
            isNew={open.id === newId}
            {...{ office, act, onOpenCard }}
            Share={ShareButton}
          />
        ) : (
          <Empty title="Select or create a scratchpad." />
        )}
      </div>
    </main>
  )
}

type NoteRowProps = {
  readonly note: Note
  /** Who changed it last, if an agent did. */
  readonly agent: AgentInfo | undefined
  readonly now: Timestamp
  readonly isOpen: boolean
  readonly isUnread: boolean
  readonly onOpen: (id: string) => void
}

/**
 * `memo` spares the rows whose props stay the same. The time is passed in so that a new `now`
 * still refreshes "ago". The snippet takes at most 2000 characters of the body, strips the marks
 * and then cuts to 90, so a very long note costs no more than a medium one.
 */
const NoteRow = memo(({ note, agent, now, isOpen, isUnread, onOpen }: NoteRowProps) => {
  const { id, title, body, cardIds, updatedAt, individual } = note
  return (
    <DocRow
      title={title}
      mark={
        isUnread && (
          <Dot tone="news" label="Changed by someone else" tip="Changed by someone else since you looked" />
        )
      }
      isOpen={isOpen}
      onClick={() => onOpen(id)}
      snippet={cutText(withoutMarks(body.slice(0, LONGEST_START)), 90)}
    >
      {agent && <Avatar agent={agent} size={14} />}
      <span>{timeAgo(updatedAt, now)}</span>
      {cardIds.length > 0 && (
        <span className="doc-row-cards">
          <Icon name="board" size={12} />
          {cardIds.length}
        </span>
      )}
      <span className="doc-row-scope">{individual ? 'Only you' : 'Shared'}</span>
    </DocRow>
  )
})

/** So much of a body is looked through for the first words in it. */
const LONGEST_START = 2000

const ShareButton = ({ note: { id, title, individual }, act, onTakeOver }: ShareProps) => {
  const { teamName } = useContext(OfficeContext)
  const words = individual ? 'Share' : 'Make individual'
  const tip = individual
    ? "Let this project's agents and teammates read and edit it"
    : "Only you: agents won't read it and teammates won't get it"
  const change = async (): Promise<void> => {
    // Only taking a note back takes it from others, so sharing never asks. Without a team there is
    // nobody to lose it, and the question is left out too.
    if (!individual) {
      const isSure = !teamName || (await mayTake(title, teamName))
      if (!isSure) return
      // Has to come before the note is made individual, as the last words of others may so far be
      // only in the window.
      onTakeOver()
    }
    act({ type: 'note_save', note: { id, individual: !individual } })
  }
  // `onClick` wants no promise, hence the `void`.
  const share = (): void => void change()
  const button = (
    <Button kind="quiet" tip={tip} onClick={share}>
      {words}
    </Button>
  )
  const entry = (
    <MenuItem key="share" tip={tip} onClick={share}>
      {words}
    </MenuItem>
  )
  // The same deed in two forms, a button and a menu entry, both calling `share`.
  return <ToolRow more="More for this note" tools={[{ key: 'share', button, entry }]} />
}

/**
 * Resolves to whether the person agreed; a title without visible text is called "Untitled" in the
 * question.
 */
const mayTake = (title: string, teamName: string): Promise<boolean> =>
  askFirst({
    question: `Make “${visibleText(title) || 'Untitled'}” individual?`,
    text: `Everyone else in ${teamName} loses it, also whoever is writing in it now. You keep all that it says.`,
    deed: 'Make individual',
    danger: true,
  })
