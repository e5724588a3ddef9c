/*
 * Draws one entry of the changelog: its kind and verdict, title, writer, cost and date, then its
 * texts, its files and where its work is. What depends on the rest of the office comes in as
 * props, so the memo around EntryView can compare a short list of values and skip the drawing when
 * none has changed. The foot holds at most one of two things: a button that opens the landed
 * changes, or the pull request or branch from the entry's own diff.
 */
import { memo, useContext } from 'react'
import { dollars } from '../../../shared/basics/dollars'
import { own } from '../../../shared/basics/shapes'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import type { Portrayed } from '../../agents/Avatar'
import { Avatar } from '../../agents/Avatar'
import { sameItems } from '../../app/state/stable'
import { useShows } from '../../app/view'
import { FileLinkContext } from '../../code/files/fileLinks'
import { changesIn } from '../../code/review/cardChanges'
import { Markdown } from '../../markdown/Markdown'
import { WrittenOnCard } from '../../markdown/Written'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import type { Tone } from '../../ui/signs/Chip'
import { Chip } from '../../ui/signs/Chip'
import { Icon } from '../../ui/signs/Icon'
import { Path } from '../../ui/Path'
import { openCard } from '../cardOpen'
import { entryTitle } from './changelogGroups'

/**
 * The type asks for every kind, so a new one doesn't compile until it has a label. A kind met at
 * run time that has none is labelled as a note.
 */
const KIND_LABEL: Readonly<Record<ChangelogEntry['kind'], string>> = {
  finished: 'Finished',
  failed: "Couldn't finish",
  review: 'Review',
  note: 'Note',
  migrated: 'Report',
}

/**
 * Partial on purpose of its type: a note and a report have no tone, and their chip is drawn
 * without one.
 */
const KIND_TONE: Readonly<Record<string, Tone>> = { finished: 'ok', failed: 'danger', review: 'info' }

type EntryProps = {
  readonly entry: ChangelogEntry
  /** Absent once it has left the team. */
  readonly agent: Portrayed | undefined
  /**
   * Given even where the agent is absent, so an entry by one who left still shows a name, only
   * without the avatar.
   */
  readonly name: string
  /**
   * Makes the title a button that opens the card. When false, an entry with a card id gets plain
   * text and the remark that the card is deleted; one without a card id gets only the text.
   */
  readonly isOnBoard: boolean
  /** The commit as which its work has landed. */
  readonly commit: string | undefined
  /**
   * Takes the branch out of the foot. A pull request's address still shows then, but without one
   * nothing is left there, even if the diff names a commit.
   */
  readonly isBranchGone: boolean
}

const EntryView = ({ entry, agent, name, isOnBoard, commit, isBranchGone }: EntryProps) => {
  const { review: openReview } = useContext(FileLinkContext)
  const { kind, cardId, at, summary, review, costUsd, files = [], diff } = entry
  // Both are asked on each render, whatever the entry holds, since React needs the same hooks in
  // the same order.
  const [showsFiles, showsBranch] = [useShows('changes'), useShows('branches')]
  const title = visibleText(entryTitle(entry))
  // Any verdict other than a pass is drawn as failed. Without a review this is false too, but then
  // no verdict is drawn.
  const passed = review?.verdict === 'pass'
  // A review's entry may hold its notes twice.
  const notes = review?.notes?.trim() !== summary.trim() && review?.notes?.trim()
  return (
    <li className="changelog-entry">
      <header>
        <Chip tone={own(KIND_TONE, kind)}>{own(KIND_LABEL, kind) ?? KIND_LABEL.note}</Chip>
        {review && (
          <Chip
            tone={passed ? 'ok' : 'danger'}
            icon={passed ? 'check' : 'close'}
            data-tip={`Reviewed by ${review.by}`}
          >
            {passed ? 'Passed' : 'Failed'}
          </Chip>
        )}
        <span className="changelog-title">
          {cardId && isOnBoard ? (
            <Button kind="link" className="clip" tip={title} onClick={() => openCard(cardId)}>
              {title}
            </Button>
          ) : (
            <span className="clip" data-tip={title}>
              {title}
            </span>
          )}
          {cardId && !isOnBoard && <span className="muted small">card deleted</span>}
        </span>
        <span className="changelog-facts push muted small num">
          {agent && <Avatar agent={agent} size={18} />}
          <span className="clip" data-tip={name}>
            {name}
          </span>
          {costUsd ? <span>{dollars(costUsd)}</span> : null}
          <time data-tip={WHOLE_DATE.format(at)}>{shortDate(at)}</time>
        </span>
      </header>
      {summary.trim() && (
        <div className="read">
          <WrittenOnCard cardId={cardId}>
            <Markdown text={summary} />
          </WrittenOnCard>
        </div>
      )}
      {notes && (
        <div className="read changelog-notes">
          <Markdown text={notes} />
        </div>
      )}
      {showsFiles && files.length > 0 && (
        <ul className="changelog-files" aria-label="Files touched">
          {files.map(path => (
            <li key={path}>
              <Path path={visibleText(path)} />
            </li>
          ))}
        </ul>
      )}
      {showsFiles && commit && openReview ? (
        <Button kind="link" onClick={() => openReview(changesIn(commit, title, cardId))}>
          Review changes
        </Button>
      ) : (
        showsBranch && diff && <Whereabouts {...diff} branch={isBranchGone ? undefined : diff.branch} />
      )}
    </li>
  )
}

/** An agent at work changes many times a second, but not in what an entry shows of it. */
const inputsOf = ({ entry, agent, name, isOnBoard, commit, isBranchGone }: EntryProps) => [
  entry,
  name,
  isOnBoard,
  commit,
  isBranchGone,
  agent?.id,
  agent?.color,
  agent?.icon,
]

/**
 * Compares the values that inputsOf lists, not the props themselves, so a new agent object with
 * the same id, color and icon causes no redraw. Whatever EntryView comes to draw from a further
 * prop or agent field must be listed there too, or the entry goes stale.
 */
export const Entry = memo(EntryView, (before, now) => sameItems(inputsOf(before), inputsOf(now)))

/** The changelog travels with the folder, so only an address on the web becomes a link. */
const Whereabouts = ({
  branch,
  commit,
  prUrl,
}: Omit<NonNullable<ChangelogEntry['diff']>, 'branch'> & { readonly branch: string | undefined }) =>
  (prUrl || branch) && (
    <p className="changelog-branch muted small" data-tip={prUrl || branch}>
      <Icon name="branch" size={12} />
      {prUrl && /^https?:\/\//i.test(prUrl) ? (
        <a className="link clip" href={prUrl} target="_blank" rel="noreferrer">
          {prUrl}
        </a>
      ) : (
        <span className="clip">{prUrl || [branch, commit?.slice(0, 7)].filter(Boolean).join(' @ ')}</span>
      )}
    </p>
  )

/**
 * The empty list of locales means the platform's default. These formatters are made once, as
 * making one costs far more than using it, and can stand below EntryView because it reads them
 * only when it draws.
 */
const WHOLE_DATE = new Intl.DateTimeFormat([], { dateStyle: 'full', timeStyle: 'short' })
const DAY = new Intl.DateTimeFormat([], { month: 'short', day: 'numeric' })
const DAY_AND_YEAR = new Intl.DateTimeFormat([], { month: 'short', day: 'numeric', year: 'numeric' })

/**
 * Leaves out the year when it is the current one in local time: seen in 2024, an entry from March
 * 2024 shows month and day, one from December 2023 the year as well.
 */
const shortDate = (at: Timestamp): string =>
  (new Date(at).getFullYear() === new Date().getFullYear() ? DAY : DAY_AND_YEAR).format(at)
