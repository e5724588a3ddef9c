/*
 * Holds the document screen together: it keeps the selection, search and layout, and turns the
 * selection into an actual note, shared document or file to show. The list reports selections
 * upward, and findOpen resolves them against current data at each render, so something deleted
 * simply stops being open. Outside the developer view the list is FinishedWork, which gives way to
 * the same document area once something is open. The last selection of each project outlives the
 * component in a module-level map.
 */
import { useEffect, useMemo, useState } from 'react'
import type { OfficeAction } from '../../shared/channels/actions'
import type { FileDoc } from '../../shared/documents/files'
import type { Note, SharedDoc } from '../../shared/documents/notes'
import { isAgentDoc } from '../../shared/documents/notes'
import type { OfficeState } from '../app/state/officeState'
import { memoOnOffice } from '../app/state/stable'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import { Count } from '../ui/signs/Count'
import { DropHint } from '../ui/fields/DropHint'
import { Empty } from '../ui/Empty'
import { FileButton } from '../ui/buttons/FileButton'
import { takeLostFocus } from '../ui/overlays/lostFocus'
import { SegmentedControl } from '../ui/fields/SegmentedControl'
import { SearchField } from '../ui/fields/TextField'
import { useFileDrop } from '../ui/fields/useFileDrop'
import { DocActions } from './DocActions'
import type { Selection } from './DocsList'
import { DocsList, isSelected } from './DocsList'
import type { DocsLayout } from './docsLayout'
import { docsScreen, useDocsLayout } from './docsLayout'
import { FileNews } from './files/FileNews'
import { FileView } from './files/FileView'
import { useFiles } from './files/useFiles'
import { FinishedWork } from './finished/FinishedWork'
import { NoteEditor } from './notes/NoteEditor'
import { SharedDocView } from './SharedDocView'
import { useSharedDocs } from './useSharedDocs'
import './documents.css'

type DocumentsViewProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly projectId: string
  /** The document that was asked for; without an id, the list. A new record asks again. */
  readonly focus: { readonly id?: string } | undefined
  readonly onOpenCard: (cardId: string) => void
}

/** What was open last in each project. */
const lastOpen = new Map<string, Selection>()

/**
 * All hooks must stay above the early return further down, since React needs the same ones in the
 * same order at every render.
 */
const View = ({ office, act, projectId, focus, onOpenCard }: DocumentsViewProps) => {
  const isAdvanced = useView() === 'developer'
  const [layout, setLayout] = useDocsLayout(isAdvanced)
  // Lives here and not in the list, so the text is still there after reading a document and going
  // back.
  const [search, setSearch] = useState('')
  const shared = useSharedDocs(projectId)
  const files = useFiles(projectId)
  // Dropped files take the same way as those from the Upload button.
  const drop = useFileDrop(files.upload)

  // The order matters beyond display: in the pane layout the first of these, the newest, is opened
  // when neither a focus nor a remembered selection names one.
  const docs = useMemo(
    () => office.notes.filter(isAgentDoc).toSorted((a, b) => b.updatedAt - a.updatedAt),
    [office.notes],
  )
  // Beside the list there is always room for one.
  const [selection, select] = useState(
    () =>
      ownDoc(focus?.id) ?? (layout === 'pane' ? (lastOpen.get(projectId) ?? ownDoc(docs[0]?.id)) : undefined),
  )
  // The initial selection has already used the first focus, so that record counts as followed from
  // the start.
  const [followed, setFollowed] = useState(focus)
  // Compares records and not ids, so asking for the same document twice works. Setting state
  // during render makes React start over before anything is painted, so the old document doesn't
  // flash up. A focus without an id clears the selection in the list layout, but leaves the pane
  // layout as it is.
  if (followed !== focus) {
    setFollowed(focus)
    if (focus?.id || layout === 'list') select(ownDoc(focus?.id))
  }
  // Going back to the list doesn't erase the entry, as an undefined selection is skipped. It is
  // read only when the view mounts in the pane layout without a document asked for.
  useEffect(() => {
    if (selection) lastOpen.set(projectId, selection)
  }, [projectId, selection])
  /** The document last read on its own, to go on from in the list. */
  const [lastRead, setLastRead] = useState<string>()
  const goBack = (): void => {
    setLastRead(selection?.id)
    select(undefined)
  }
  // Undefined both when nothing is selected and when the selected item isn't in the data, for
  // instance because it is still loading or was removed. The selection itself stays, so the item
  // shows as soon as it is found.
  const open = findOpen(selection, office.notes, shared.docs, files.files)
  // Keeps the hint to select something away when there is nothing to select.
  const hasAny = docs.length + shared.docs.length + files.files.length > 0

  // Depends on what was found rather than on the selection, so a document that disappears leads
  // back to the finished work.
  if (!isAdvanced && !open)
    return (
      <FinishedWork
        {...{ office, docs, search, lastRead }}
        onSearch={setSearch}
        onOpen={id => select(ownDoc(id))}
      />
    )

  // On 'doc' the list is hidden and a button leads back to it; on 'split' with nothing open the
  // hint may fill the empty side.
  const screen = docsScreen(layout, open !== undefined)
  // The list layout shows an open document on its own, so a kept selection would hide the very
  // list that was asked for. Changing to the pane layout keeps what is selected.
  const switchLayout = (to: DocsLayout): void => {
    setLayout(to)
    if (to === 'list') select(undefined)
  }
  return (
    <main className="docs" aria-label={isAdvanced ? 'Documents' : 'Finished work'}>
      <header className="docs-head">
        {screen === 'doc' && (
          <Button ref={takeLostFocus} kind="quiet" icon="arrow-left" onClick={goBack}>
            {isAdvanced ? 'All documents' : 'Finished work'}
          </Button>
        )}
        {isAdvanced && (
          <>
            <h1>Documents</h1>
            <Count>{docs.length + files.files.length}</Count>
            <span className="push" />
            <FileButton icon="plus" tip="Share files with your team, up to 50 MB each" onFiles={files.upload}>
              Upload
            </FileButton>
            <SearchField
              aria-label="Search documents"
              placeholder="Search documents"
              value={search}
              onChange={setSearch}
            />
            <SegmentedControl edged label="Layout" value={layout} options={LAYOUTS} onChange={switchLayout} />
          </>
        )}
      </header>
      <FileNews {...files} />
      <div className="docs-body" {...drop.handlers}>
        {screen !== 'doc' && (
          <DocsList {...{ office, docs, shared, files, search, selection, layout }} onSelect={select} />
        )}
        {open?.kind === 'own' && (
          <NoteEditor
            key={open.item.id}
            readFirst
            note={open.item}
            {...{ office, act, onOpenCard }}
            actions={<DocActions {...{ projectId, act }} docId={open.item.id} note={open.item} />}
          />
        )}
        {open?.kind === 'shared' && (
          <SharedDocView
            key={`${open.item.projectId} ${open.item.id}`}
            doc={open.item}
            projectId={projectId}
          />
        )}
        {open?.kind === 'file' && (
          <FileView key={open.item.id} {...files} file={open.item} projectId={projectId} />
        )}
        {screen === 'split' && !open && hasAny && <Empty title="Select a document." />}
        {drop.dragging && <DropHint>Drop to share with your team</DropHint>}
      </div>
    </main>
  )
}

/** What the team writes for the person to read, and the files beside it. Give it the project's id as its key. */
export const DocumentsView = memoOnOffice(View, ['messages', 'olderMessages', 'docOpened'])

/**
 * The values are those of DocsLayout, and the const assertion keeps them from widening to string.
 */
const LAYOUTS = [
  { value: 'pane', label: 'Pane', tip: 'The list beside the open document' },
  { value: 'list', label: 'List', tip: 'Documents full width; one opens on its own' },
] as const

/**
 * An undefined or empty id gives no selection, which lets callers pass an optional id and fall
 * through with ??.
 */
const ownDoc = (id: string | undefined): Selection | undefined => (id ? { kind: 'own', id } : undefined)

/**
 * The kind tells which type the item has, so each branch of the view gets the right one without a
 * cast.
 */
type Open =
  | { readonly kind: 'own'; readonly item: Note }
  | { readonly kind: 'shared'; readonly item: SharedDoc }
  | { readonly kind: 'file'; readonly item: FileDoc }

/** What is selected, if it still exists. */
const findOpen = (
  selection: Selection | undefined,
  notes: readonly Note[],
  shared: readonly SharedDoc[],
  files: readonly FileDoc[],
): Open | undefined => {
  // Searches all notes, not just the documents, because the team notes in the list are selected as
  // 'own' too.
  if (selection?.kind === 'own') {
    const item = notes.find(({ id }) => id === selection.id)
    return item && { kind: 'own', item }
  }
  // Goes through isSelected, the same test that marks the row, so a copy with the same id from
  // another project isn't opened by mistake.
  if (selection?.kind === 'shared') {
    const item = shared.find(doc => isSelected(selection, doc))
    return item && { kind: 'shared', item }
  }
  // Both a file and no selection at all arrive here. Without a selection the id compared is
  // undefined, which matches no file, and the result is undefined.
  const item = files.find(({ id }) => id === selection?.id)
  return item && { kind: 'file', item }
}
