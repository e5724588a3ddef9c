/*
 * Lays out finished documents by team, with a search field, a filter and a button for opening each
 * document. `finishedGroups` does the matching, filtering and ordering, and this page draws its
 * result as it comes. The filter is kept here and starts again at "all" when the page is mounted
 * anew, while the search text belongs to the parent and changes through `onSearch`. When no group
 * is left, `nothingSaid` explains why.
 */
import { memo, useMemo, useState } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { dotted } from '../../../shared/basics/words'
import type { Note } from '../../../shared/documents/notes'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { FocusedPage } from '../../focused/page/FocusedPage'
import { visibleText } from '../../markdown/visibleText'
import { AvatarShape } from '../../ui/signs/AvatarShape'
import { Status } from '../../ui/signs/Dot'
import { timeAgo } from '../../ui/format'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { SegmentedControl } from '../../ui/fields/SegmentedControl'
import { SearchField } from '../../ui/fields/TextField'
import { useNow } from '../../ui/useNow'
import type { FinishedFilter, FinishedRow } from './finishedGroups'
import { finishedGroups, needsOwner } from './finishedGroups'
import './FinishedWork.css'

type FinishedWorkProps = {
  readonly office: OfficeState
  /** Newest first. */
  readonly docs: readonly Note[]
  readonly search: string
  /** The one that the owner comes back from. */
  readonly lastRead: string | undefined
  readonly onSearch: (search: string) => void
  readonly onOpen: (docId: string) => void
}

/** The list of documents as the owner of a business reads it. */
export const FinishedWork = ({ office, docs, search, lastRead, onSearch, onOpen }: FinishedWorkProps) => {
  const [filter, setFilter] = useState<FinishedFilter>('all')
  const now = useNow()
  // Kept between renders, so a new time from `useNow` doesn't sort and match the documents again.
  const groups = useMemo(() => finishedGroups(office, docs, search, filter), [office, docs, search, filter])
  // Counted over all of `docs`, so neither the search nor the filter changes it. At zero the
  // option loses both its number and its dot.
  const count = needsOwner(office, docs)
  return (
    <FocusedPage label="Finished work">
      <header>
        <h1>Finished work</h1>
        <p className="muted">
          Things your team wrote that are ready for you: drafts to send, notes, reports. By team, newest
          first; the team&apos;s own notes come last.
        </p>
      </header>
      <div className="finished-doc-tools">
        <SearchField
          aria-label="Search finished work"
          placeholder="Search finished work"
          value={search}
          onChange={onSearch}
        />
        <SegmentedControl
          edged
          label="Show"
          value={filter}
          options={[
            {
              value: 'needs',
              label: count ? `Needs you · ${count}` : 'Needs you',
              ...(count > 0 && { dot: 'needs' }),
            },
            { value: 'ready', label: 'Ready' },
            { value: 'all', label: 'All' },
          ]}
          onChange={setFilter}
        />
      </div>
      {groups.map(({ team, rows }) => (
        <section key={team}>
          <h2>{`${visibleText(team)} · ${rows.length}`}</h2>
          <ul className="focused-rows card">
            {rows.map(row => (
              <Row key={row.doc.id} {...row} {...{ now, onOpen }} isLastRead={row.doc.id === lastRead} />
            ))}
          </ul>
        </section>
      ))}
      {!groups.length && <p className="muted">{nothingSaid(docs, search, filter)}</p>}
    </FocusedPage>
  )
}

/**
 * The order of the tests matters: having no documents explains more than a search without matches,
 * and a search explains more than the filter. With three documents, a search of two spaces and the
 * filter "needs", the result is "Nothing here needs you."
 */
const nothingSaid = (docs: readonly Note[], search: string, filter: FinishedFilter): string => {
  if (!docs.length)
    return 'Nothing finished yet. Plans, drafts and reports your team writes show up here. Ask your manager for one.'
  if (search.trim()) return 'Nothing matches.'
  return filter === 'needs' ? 'Nothing here needs you.' : 'Nothing ready yet.'
}

type RowProps = FinishedRow & {
  readonly now: Timestamp
  /**
   * This row's button gets `takeLostFocus` as its ref, which React calls with the element once it
   * is mounted.
   */
  readonly isLastRead: boolean
  readonly onOpen: (docId: string) => void
}

/**
 * The parent spreads the row's fields into separate props, so `memo` compares them one by one and
 * a newly built row object alone doesn't draw it again. That also needs an `onOpen` that stays the
 * same function between renders.
 */
const Row = memo(({ doc, author, checked, needs, now, isLastRead, onOpen }: RowProps) => {
  const title = visibleText(doc.title) || 'Untitled'
  // Used twice, as the clipped second line and in full in the tip.
  const second = visibleText(dotted(author?.name, checked, timeAgo(doc.updatedAt, now)))
  return (
    <li className="finished-doc">
      <button
        ref={isLastRead ? takeLostFocus : undefined}
        type="button"
        data-tip={[title, second, needs && 'Needs you'].filter(Boolean).join('\n')}
        onClick={() => onOpen(doc.id)}
      >
        {author ? <Avatar agent={author} size={24} /> : <AvatarShape size={24}>{''}</AvatarShape>}
        <span className="finished-doc-text">
          <span className="finished-doc-title clip">{title}</span>
          <span className="clip muted small">{second}</span>
        </span>
        {needs && <Status tone="needs">Needs you</Status>}
      </button>
    </li>
  )
})
