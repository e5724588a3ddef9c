/** Reads a set of changes file by file, and sends what the person has to say about them to an agent. */
import { useContext, useEffect, useEffectEvent, useMemo, useState } from 'react'
import { assertNever } from '../../../shared/basics/assertNever'
import type { DiffMode } from '../../../shared/channels/branches'
import { plural } from '../../../shared/basics/words'
import { sum } from '../../../shared/basics/lists'
import { atFirstUse } from '../../app/atFirstUse'
import { OfficeContext } from '../../app/officeContext'
import { useTyped } from '../../app/places/useTyped'
import { Button } from '../../ui/buttons/Button'
import { Checkbox } from '../../ui/fields/Checkbox'
import { Chip } from '../../ui/signs/Chip'
import { Modal } from '../../ui/overlays/Dialog'
import { Path } from '../../ui/Path'
import { Section } from '../../ui/Section'
import { LineCounts } from '../changes/FileMarks'
import { useReviewSplit, useReviewWrap } from '../editor/editorChoices'
import { LayoutSwitch, useSplitRoom } from '../editor/LayoutSwitch'
import { whereNow } from './cardChanges'
import { FileRows } from './FileRows'
import { ReviewNotes } from './ReviewNotes'
import type { ReviewComment } from './reviewText'
import type { Review, ReviewedFile, ReviewSource } from './useReviewFiles'
import { useReviewFiles } from './useReviewFiles'
import './DiffViewer.css'

/**
 * Loaded at first use like the viewer itself, with the paragraph to stand in its place meanwhile.
 */
const DiffArea = atFirstUse(
  async () => (await import('../editor/DiffArea')).DiffArea,
  <p className="review-loading muted">Loading…</p>,
)

type DiffViewerProps = {
  readonly projectId: string
  readonly source: ReviewSource
  /** The file to begin with, from the project's folder. */
  readonly path?: string | undefined
  readonly onClose: () => void
}

/** Other changes are another review. Those of a card stay the same while it lands, with what is written about them. */
export const DiffViewer = (props: DiffViewerProps) => {
  const { projectId, source } = props
  const card = source.kind === 'branch' ? source.cardId : undefined
  // A new key throws away all state of the review: the place, the comments and the draft. The
  // source goes in as text, so an equal object made by a later redraw keeps the key. For a card
  // only its id counts, so when its source turns from a branch into a commit, the comments stay.
  return <OneReview key={JSON.stringify([projectId, card ?? source])} {...props} />
}

const OneReview = ({ projectId, source: opened, path: first, onClose }: DiffViewerProps) => {
  const { review, error } = useReviewFiles(projectId, opened)
  const { act, office } = useContext(OfficeContext)
  // Worked out at each draw. If a card's branch lands as commit c1 while its review is open, base
  // and head turn into “c1^” and “c1”, and the title and the diffs below follow. Sources without
  // `lands` come back unchanged.
  const source = whereNow(opened, office)
  // Undefined until the person picks or steps to a file. The place to begin can thus be worked out
  // afresh once the files have come.
  const [chosen, setAt] = useState<number>()
  const [split, setSplit] = useReviewSplit()
  const [wrap, setWrap] = useReviewWrap()
  const room = useSplitRoom()
  const [comments, setComments] = useState<readonly ReviewComment[]>([])
  /** The one that is being typed. */
  const [draft, setDraft] = useState<ReviewComment>()
  /** What has become of those that were sent. */
  const [sent, setSent] = useState<string>()

  // What would be kept if the draft ended now: the comments, plus the trimmed draft unless it is
  // blank. Adding, starting elsewhere and closing all go by this list, so a half-typed comment
  // isn't lost on the way.
  const written = draft?.text.trim() ? [...comments, { ...draft, text: draft.text.trim() }] : comments
  const close = useTyped(written.length > 0, onClose)
  const files = review?.files ?? []
  // `first` is named from the project's folder, the files from the repository's top, so `below`
  // goes in front and must bring its own slash: “app/” and “src/a.ts” give “app/src/a.ts”. If
  // nothing matches, or no file was asked for, -1 becomes 0 and the first file opens.
  const at =
    chosen ??
    Math.max(
      0,
      files.findIndex(({ path }) => path === `${review?.below}${first}`),
    )
  // Undefined while the files load or when there are none, and then neither head nor diff is
  // drawn.
  const file = files[at]
  // Holds the place within the list. With three files, a step down from 2 gives 3, which is cut to
  // 2. With no files the upper bound would be -1, so the outer `Math.max` makes it 0.
  useStepKeys(by => setAt(Math.min(Math.max(at + by, 0), Math.max(files.length - 1, 0))))
  const begin = (path: string, line: number, code: string): void => {
    // Choosing the line that already has the draft must change nothing, or the text typed so far
    // would be replaced by an empty one.
    if (draft?.path === path && draft.line === line) return
    setComments(written)
    setDraft({ path, line, code, text: '' })
    // Takes away the word on the last sending, which would otherwise stand beside comments that
    // haven't gone out yet.
    setSent(undefined)
  }
  // Once the review has loaded, its own `base` is named. Until then the one from the source has to
  // do.
  const title =
    source.title ??
    (source.kind === 'branch' ? `Changes against ${review?.base ?? source.base}` : 'Uncommitted changes')
  return (
    <Modal label={title} width={10_000} className="review" onClose={close}>
      <header className="review-head">
        <h2 className="clip" data-tip={title}>
          {title}
        </h2>
        {review && <Totals {...review} />}
        <Checkbox
          checked={wrap}
          onChange={setWrap}
          className="push"
          data-tip="Wrap long lines instead of scrolling sideways"
        >
          Wrap
        </Checkbox>
        <LayoutSwitch one="Unified" split={split} hasRoom={room.hasRoom} onChange={setSplit} />
        <Button icon="close" label="Close" tip="Close (Esc)" onClick={close} />
      </header>
      <div className="review-body">
        <nav className="review-files" aria-label="Changed files">
          {review && review.commits.length > 0 && <Commits {...review} />}
          {error !== undefined && <p className="review-error">{error}</p>}
          {!review && error === undefined && <p className="muted">Loading…</p>}
          {review && !files.length && (
            <p className="muted">
              Nothing to review.
              {source.kind === 'working' && source.only && ' The changes are committed, or undone.'}
            </p>
          )}
          {files.length > 0 && <FileRows {...{ files, at }} onOpen={setAt} />}
        </nav>
        <div ref={room.ref} className="review-main">
          {file && (
            <>
              <FileHead file={file} isWorking={source.kind === 'working'} />
              <FileDiff
                key={keyOf(file)}
                {...{ projectId, source, file, split, wrap, comments }}
                onComment={act && begin}
              />
            </>
          )}
          <ReviewNotes
            below={review?.below ?? ''}
            {...{ source, comments, draft, sent }}
            onDraft={setDraft}
            onAdd={() => {
              // A blank draft isn't in `written`, so submitting an empty field just closes it.
              setComments(written)
              setDraft(undefined)
              setSent(undefined)
            }}
            onRemove={comment => setComments(comments.filter(other => other !== comment))}
            onSent={outcome => {
              // The draft is left alone, because it wasn't among the comments that were sent and
              // may still be added.
              setComments([])
              setSent(outcome)
            }}
          />
        </div>
      </div>
    </Modal>
  )
}

/** A file that is partly staged is listed twice. */
const keyOf = ({ path, staged }: ReviewedFile): string => `${staged ? 'staged' : ''} ${path}`

const Totals = ({ files, commits }: Review) => (
  <>
    <span className="muted num">
      {plural(files.length, 'file')}
      {commits.length > 0 && ` · ${plural(commits.length, 'commit')}`}
    </span>
    <LineCounts
      always
      insertions={sum(files.map(({ insertions }) => insertions))}
      deletions={sum(files.map(({ deletions }) => deletions))}
    />
  </>
)

const Commits = ({ commits }: Review) => (
  <Section title="Commits" defaultOpen={false}>
    <ul className="review-commits">
      {commits.map(({ hash, subject, author, when }) => (
        <li key={hash} className="clip" data-tip={`${author}, ${when}`}>
          <code>{hash}</code> {subject}
        </li>
      ))}
    </ul>
  </Section>
)

/**
 * Only uncommitted changes tell staged from unstaged, so the chip is left out for a branch, a
 * commit or a turn.
 */
const FileHead = ({ file, isWorking }: { readonly file: ReviewedFile; readonly isWorking: boolean }) => (
  <header className="review-file">
    <Path path={file.path} mono />
    {file.from && (
      <span className="muted clip" data-tip={file.from}>
        {`renamed from ${file.from}`}
      </span>
    )}
    {isWorking && <Chip>{file.staged ? 'staged' : 'unstaged'}</Chip>}
  </header>
)

type FileDiffProps = Pick<DiffViewerProps, 'projectId' | 'source'> & {
  readonly file: ReviewedFile
  readonly split: boolean
  readonly wrap: boolean
  readonly comments: readonly ReviewComment[]
  /**
   * Undefined when the office gives no `act`, since comments could then not be sent to anyone.
   */
  readonly onComment: ((path: string, line: number, code: string) => void) | undefined
}

/**
 * Uses up `source`, `file` and `comments` to work out what the diff area needs. The other props go
 * through `rest` untouched, so a new one in the type reaches DiffArea without a change here.
 */
const FileDiff = ({ source, file, comments, ...rest }: FileDiffProps) => {
  const { path, from, staged } = file
  // Typing a draft redraws the review with each letter while `comments` stays the same array. The
  // memo then gives DiffArea the same list of lines as before.
  const commented = useMemo(
    () => comments.filter(comment => comment.path === path).map(({ line }) => line),
    [comments, path],
  )
  return <DiffArea {...{ path, from, mode: modeOf(source, staged), commented }} {...rest} />
}

/**
 * Turns the source of a whole review into the mode for one file. `staged` counts only for
 * uncommitted changes, where it tells apart the two entries of a partly staged file. The default
 * case makes the type checker complain when a new kind of source has no case here.
 */
const modeOf = (source: ReviewSource, staged: true | undefined): DiffMode => {
  switch (source.kind) {
    case 'branch':
      return { kind: 'branch', base: source.base, ...(source.head && { head: source.head }) }
    case 'turn':
      return { kind: 'turn', turnId: source.turnId }
    case 'working':
      return { kind: staged ? 'staged' : 'working' }
    default:
      return assertNever(source)
  }
}

/**
 * A key that isn't listed gives undefined, by which `useStepKeys` knows to leave it alone.
 */
const STEPS: ReadonlyMap<string, 1 | -1> = new Map([
  ['ArrowDown', 1],
  ['j', 1],
  ['ArrowUp', -1],
  ['k', -1],
])

/** Steps through the files, unless the keys have a use where the focus is. */
const useStepKeys = (step: (by: 1 | -1) => void): void => {
  // The listener is attached once, but `step` closes over the place and the files of its draw. An
  // effect event calls the latest `step`. A plain function caught by the effect would go on
  // stepping from the first draw's place.
  const pressKey = useEffectEvent((press: KeyboardEvent): void => {
    const { key, target, metaKey, altKey, ctrlKey, defaultPrevented } = press
    const by = STEPS.get(key)
    if (!by || metaKey || altKey || ctrlKey || defaultPrevented) return
    // The editor takes its text in a plain element.
    if (target instanceof Element && target.closest('input, textarea, select, .monaco-editor')) return
    // Reached only for keys that step. It keeps the arrows from also scrolling what lies under the
    // focus.
    press.preventDefault()
    step(by)
  })
  useEffect(() => {
    // Adding and removing need the same function, so it is held in a constant for the cleanup.
    const heard = (press: KeyboardEvent): void => pressKey(press)
    window.addEventListener('keydown', heard)
    return () => window.removeEventListener('keydown', heard)
  }, [])
}
