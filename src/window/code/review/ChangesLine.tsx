/** Under a turn: the files that it changed, to look at, to review and to put back. */
import { useContext, useState } from 'react'
import { LEGACY_PRODUCT_ID, PRODUCT_ID } from '../../../shared/app/brand'
import { paragraphs, plural } from '../../../shared/basics/words'
import { isInSight, LATER_EDITS, saidChanges } from '../../../shared/chat/work'
import { atFirstUse } from '../../app/atFirstUse'
import { OfficeContext } from '../../app/officeContext'
import { useView } from '../../app/view'
import { tildify } from '../../ui/format'
import { Button } from '../../ui/buttons/Button'
import { Chip } from '../../ui/signs/Chip'
import { classes } from '../../ui/classes'
import { askFirst } from '../../ui/overlays/askFirst'
import { FileLinkContext } from '../files/fileLinks'
import { isBelow, within } from '../files/fileRef'
import { noteTitle } from '../files/noteTitle'
import { changesIn, changesOf, checkoutOf } from './cardChanges'
import type { ReviewSource } from './useReviewFiles'
import './ChangesLine.css'

/**
 * The import sits inside the callback, so the viewer's module is asked for at its first use and
 * not together with this one. A turn whose changes nobody opens never needs it.
 */
const DiffViewer = atFirstUse(async () => (await import('./DiffViewer')).DiffViewer)

/** How many files show before the rest is only counted. */
const SHOWN = 4

export const ChangesLine = ({ turnId }: { readonly turnId: string }) => {
  const { projectId, folder, office, act } = useContext(OfficeContext)
  const { open } = useContext(FileLinkContext)
  const isAdvanced = useView() === 'developer'
  // Undefined means that no viewer is open. Both fields are spread into DiffViewer as its props,
  // and its `onClose` sets this back to undefined, which unmounts the viewer.
  const [review, setReview] = useState<{ readonly source: ReviewSource; readonly path?: string }>()
  const turn = office?.turns.find(({ id }) => id === turnId)
  if (!turn || !office || !projectId || folder === undefined) return null

  // Without the check on `turn.taskId`, a turn that has no task would match the first card that
  // has none either.
  const card = turn.taskId ? office.board.find(({ taskId }) => taskId === turn.taskId) : undefined
  // A landed turn gets no worktree, even if its card has a checkout now. Its files are then named
  // from the project's folder.
  const worktree = turn.landed ? undefined : card && checkoutOf(card, office.worktrees)
  const root = worktree?.path ?? folder
  const { paths, more } = saidChanges(turn)
  const isAtHand = (path: string): boolean =>
    isBelow(path, folder) || Boolean(worktree && isBelow(path, worktree.path))
  // `path` stays as the turn gave it, and serves as key and for the checks on place. `shown` is
  // the same file named from `root`, for tips and review sources.
  const files = paths
    .filter(path => isAtHand(path) || isInSight(tildify(path), '~'))
    .map(path => ({ path, shown: within(path, root) }))
  if (!files.length) return null

  // Takes in the files that are only counted. With six in `files` and a `more` of 2 this is 8:
  // four get a button and the rest show as “+4”.
  const all = files.length + more
  // A card's changes are read as a whole: where it works, or as it has landed.
  const commit = turn.landed && (turn.landed.commit ?? card?.landedAs)
  // The turn's own commit comes before the card's `landedAs`, since a card may have landed again
  // after a later run. Without a commit, the worktree's branch is next. With neither this is
  // undefined, and the callers below fall back to `changesTo`.
  const whole = commit
    ? changesIn(commit, card?.title ?? 'Changes from this turn', card?.id)
    : worktree && card && changesOf(card, office.worktrees)
  /**
   * An owner reads what the turn did. A developer goes over the files as they are now, and edits them there, but for
   * documents, of which git may know nothing.
   */
  const changesTo = (only: readonly string[], title: string): ReviewSource =>
    isAdvanced && files.every(({ path }) => isAtHand(path) && !noteTitle(path, folder, office.notes))
      ? { kind: 'working', only, title }
      : { kind: 'turn', turnId, only, title }
  const reviewAll = (): void => {
    // A list of paths, which hides the outer `all`, a number, within this function. No `path` is
    // set here, so the viewer begins with its first file.
    const all = files.map(({ shown }) => shown)
    setReview({ source: whole ?? changesTo(all, 'Changes from this turn') })
  }
  // Without a slash `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole name:
  // “src/a.ts” gives “a.ts”, “README” stays as it is.
  const nameOf = (path: string): string =>
    noteTitle(path, folder, office.notes) ?? path.slice(path.lastIndexOf('/') + 1)
  const opensFiles = isAdvanced && open && !commit
  // The order matters. A file outside both folders comes first, because only the turn itself can
  // show it. Then a developer gets the file in the editor, by its full path if it lies in a
  // worktree, as `shown` is named from there. Otherwise a review opens: the whole of the card's
  // changes beginning at this file, or this file alone.
  const openFile = (path: string, shown: string): void => {
    if (!isAtHand(path)) setReview({ source: { kind: 'turn', turnId, only: [path], title: tildify(path) } })
    else if (opensFiles) open(worktree ? path : shown)
    else setReview(whole ? { source: whole, path: shown } : { source: changesTo([shown], shown) })
  }
  const undo = async (): Promise<void> => {
    // Counts `turn.files`, the list that also decides whether the Undo button is there, and not
    // the filtered `files` of the headline.
    const question = `Put ${plural(turn.files.length, 'file')} back the way they were before this turn?`
    const text = paragraphs(
      LATER_EDITS,
      turn.ranCommands && 'This turn also ran commands; anything they changed stays.',
    )
    if (await askFirst({ question, text, deed: 'Undo', danger: true })) act?.({ type: 'turn_undo', turnId })
  }
  return (
    <div className={classes('changes-line', turn.undone && 'changes-line-undone')}>
      <span className="changes-line-head">{`${turn.undone ? 'Undid' : 'Changed'} ${plural(all, 'file')}`}</span>
      {worktree && isAdvanced && (
        <Chip data-tip={`In this card's worktree, on ${worktree.branch}`}>
          {worktree.branch.replace(OWN_PREFIX, '')}
        </Chip>
      )}
      {files.slice(0, SHOWN).map(({ path, shown }) => (
        <button
          key={path}
          type="button"
          className="changes-file"
          data-tip={opensFiles && isAtHand(path) ? `Open ${shown}` : `See what changed in ${tildify(shown)}`}
          onClick={() => openFile(path, shown)}
        >
          {nameOf(path)}
        </button>
      ))}
      {all > SHOWN && <span className="muted num">{`+${all - SHOWN}`}</span>}
      {!turn.undone && (
        <span className="changes-line-tools">
          {(commit || !turn.landed) && (
            <Button kind="quiet" size="small" onClick={reviewAll}>
              Review
            </Button>
          )}
          {!turn.landed && turn.files.length > 0 && (
            <Button
              kind="quiet"
              size="small"
              tip="Restore these files to how they were before this turn"
              onClick={() => void undo()}
            >
              Undo
            </Button>
          )}
        </span>
      )}
      {review && <DiffViewer {...{ projectId }} {...review} onClose={() => setReview(undefined)} />}
    </div>
  )
}

/** Branches that the app cut begin with its name, now or formerly. */
const OWN_PREFIX = new RegExp(`^(?:${PRODUCT_ID}|${LEGACY_PRODUCT_ID})/`)
