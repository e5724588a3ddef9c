/*
 * Lists what can be opened in four groups: the project's own documents, its files, the team's
 * notes and documents shared by other projects. One search text narrows them all, and a click
 * reports a Selection to the parent, which owns what is open. Rows are memoized and receive their
 * props mostly as stable values, so that a change of selection redraws few of them.
 */
import { memo, useMemo } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { SYSTEM } from '../../shared/app/systemWords'
import type { Timestamp } from '../../shared/basics/timestamp'
import { docPreview } from '../../shared/documents/docPreview'
import { findNotes } from '../../shared/documents/findNotes'
import type { Note, SharedDoc } from '../../shared/documents/notes'
import { withoutTitle } from '../../shared/documents/withoutTitle'
import { agentName } from '../agents/agentName'
import { Avatar } from '../agents/Avatar'
import { everyone } from '../agents/everyone'
import type { OfficeState } from '../app/state/officeState'
import { visibleText } from '../markdown/visibleText'
import { Chip } from '../ui/signs/Chip'
import { useNow } from '../ui/useNow'
import { Ago } from './Ago'
import { keeperOf } from './docPeople'
import { DocRow } from './DocRow'
import type { DocsLayout } from './docsLayout'
import { FilesSection } from './files/FilesSection'
import type { FilesModel } from './files/useFiles'
import type { SharedDocs } from './useSharedDocs'
import './documents.css'

/** A copied project has documents of the same ids, so of another's document the project counts too. */
export type Selection =
  | { readonly kind: 'own' | 'file'; readonly id: string }
  | { readonly kind: 'shared'; readonly id: string; readonly projectId: string }

/**
 * A projectId on the note marks it as another project's, and then both ids must agree. The kind is
 * compared too, so a selected file or shared document with the same id doesn't mark an own one as
 * open.
 */
export const isSelected = (selection: Selection | undefined, note: Note | SharedDoc): boolean =>
  selection?.id === note.id &&
  ('projectId' in note
    ? selection.kind === 'shared' && selection.projectId === note.projectId
    : selection.kind === 'own')

type DocsListProps = {
  readonly office: OfficeState
  /** The project's own documents, newest first. */
  readonly docs: readonly Note[]
  /**
   * Carries an error beside its docs; when there is one, its message takes the place of the line
   * for an empty group.
   */
  readonly shared: SharedDocs
  readonly files: FilesModel
  readonly search: string
  readonly selection: Selection | undefined
  readonly layout: DocsLayout
  readonly onSelect: (selection: Selection) => void
}

/** All that can be read or opened in the Advanced view. */
export const DocsList = (props: DocsListProps) => {
  const { office, docs, shared, files, search, selection, layout, onSelect } = props
  const { notes } = office
  const agents = everyone(office)
  // One moment for the whole list, so all ages are measured from the same time.
  const now = useNow()
  // Memoized on the notes, so typing in the search doesn't filter and sort them again. Newest come
  // first.
  const teamNotes = useMemo(
    () => notes.filter(({ team }) => team).toSorted((a, b) => b.updatedAt - a.updatedAt),
    [notes],
  )
  // Kept apart from docs because an empty result has two meanings: with three documents and no hit
  // the list says that none match, with no documents at all it tells how to get one.
  const found = findNotes(docs, search)
  const foundTeamNotes = findNotes(teamNotes, search)
  const foundShared = findNotes(shared.docs, search)
  // Gives each row a plain boolean instead of the selection itself. When the selection moves from
  // one document to another, only those two rows get a changed isOpen, and memo can skip the rest.
  const common = (note: Note | SharedDoc) => ({ note, now, onSelect, isOpen: isSelected(selection, note) })
  // Without a document beside it the list has the full width, and own and shared rows get a
  // snippet.
  const isList = layout === 'list'
  return (
    <nav className={isList ? 'docs-list docs-list-full' : 'docs-list'} aria-label="Documents">
      {found.map(doc => (
        <Row key={doc.id} {...common(doc)} agent={keeperOf(doc, agents)} hasSnippet={isList} />
      ))}
      {!found.length && (
        <p className="docs-none">
          {docs.length
            ? 'No documents match.'
            : 'Reports, proposals and plans your team writes show up here. Ask any agent for one in chat.'}
        </p>
      )}
      <FilesSection
        model={files}
        {...{ search, now }}
        openId={selection?.kind === 'file' ? selection.id : undefined}
        onClick={file => {
          // Opening is asked of the files model in both layouts, but the file becomes the
          // selection only beside the list. In the list layout a selection would replace the list
          // with that file.
          void files.open(file)
          if (!isList) onSelect({ kind: 'file', id: file.id })
        }}
      />
      {foundTeamNotes.length > 0 && (
        <section aria-label="Team notes">
          <h2 className="docs-label">
            <span data-tip="Agents' notes outside any card. Shown in Advanced view only.">Team notes</span>
          </h2>
          {foundTeamNotes.map(note => (
            <Row key={note.id} {...common(note)} from={note.createdBy && agentName(agents, note.createdBy)} />
          ))}
        </section>
      )}
      <section aria-label="Shared with you">
        <h2 className="docs-label">Shared with you</h2>
        {foundShared.map(doc => (
          <Row
            key={`${doc.projectId} ${doc.id}`}
            {...common(doc)}
            from={doc.projectName}
            hasSnippet={isList}
          />
        ))}
        {shared.error !== undefined ? (
          <p className="docs-none">{`Couldn't load shared documents: ${shared.error}`}</p>
        ) : (
          !foundShared.length && (
            <p className="docs-none">
              {shared.docs.length ? 'No shared documents match.' : 'Nothing shared from other projects yet.'}
            </p>
          )
        )}
      </section>
    </nav>
  )
}

type RowProps = {
  readonly note: Note | SharedDoc
  readonly now: Timestamp
  readonly isOpen: boolean
  readonly hasSnippet?: boolean
  /** Who keeps it. */
  readonly agent?: AgentInfo | undefined
  /** Where it comes from, when no agent is shown. */
  readonly from?: string | undefined
  /**
   * Should keep its identity between renders, or memo on the rows saves nothing.
   */
  readonly onSelect: (selection: Selection) => void
}

/**
 * The default for from reads agent, so agent has to stand before it in the pattern. An own
 * document thus shows its keeper's name, a shared one the project's name, and a team note without
 * a creator just its age.
 */
const Row = memo(
  ({ note, now, isOpen, hasSnippet = false, agent, from = agent?.name, onSelect }: RowProps) => {
    const { id, title, body, updatedAt, visibility } = note
    // Undefined leaves the snippet line out altogether, while a body with nothing left besides its
    // title reads 'Empty'. The memo spares the preview work when only the time or the selection
    // changes.
    const snippet = useMemo(
      () => (hasSnippet ? docPreview(withoutTitle(body, title)) || 'Empty' : undefined),
      [hasSnippet, body, title],
    )
    // Also narrows the type, which makes note.projectId readable in the click handler. Others'
    // documents get no badge, as their section already says that they are shared.
    const isOthers = 'projectId' in note
    return (
      <DocRow
        title={visibleText(title)}
        {...{ isOpen, snippet }}
        onClick={() =>
          onSelect(isOthers ? { kind: 'shared', id, projectId: note.projectId } : { kind: 'own', id })
        }
      >
        {agent && <Avatar agent={agent} size={16} />}
        <span className="phrase">
          {from && (
            <>
              <span className="clip">{visibleText(from)}</span>
              {' · '}
            </>
          )}
          <Ago at={updatedAt} now={now} />
        </span>
        {visibility === 'workspace' && !isOthers && <SharedBadge />}
      </DocRow>
    )
  },
)

const SharedBadge = () => (
  <span className="doc-row-scope">
    <Chip small data-tip={`Every project on this ${SYSTEM.computer} can read it`}>
      Shared
    </Chip>
  </span>
)
