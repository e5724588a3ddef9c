/* oxlint-disable react/no-array-index-key -- a diff is made anew as a whole */
import { useMemo, useState } from 'react'
import { assertNever } from '../../../shared/basics/assertNever'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { fieldDiff } from './fieldDiff'
import type { LineRow } from './listDiff'
import type { DiffPart, Token } from './wordDiff'
import { isWord, plainText } from './wordDiff'
import './diffs.css'

type Change = { readonly before: string; readonly after: string }

/** One field's edit, drawn so that it reads as prose. */
export const FieldChange = ({ before, after }: Change) => {
  // Kept until one of the texts changes, so that a redraw from above doesn't compare them again.
  const diff = useMemo(() => fieldDiff(before, after), [before, after])
  switch (diff.mode) {
    case 'words':
      return (
        <p className="diff diff-words">
          <Parts parts={diff.parts} />
        </p>
      )
    case 'lines':
      return (
        <div className="diff">
          {diff.rows.map((row, at) => (
            <Row key={at} row={row} />
          ))}
        </div>
      )
    // Nothing of the diff is needed here, since both texts are drawn whole.
    case 'rewritten':
      return <Rewritten {...{ before, after }} />
    // A mode added to the diff without a case here fails the type check.
    default:
      return assertNever(diff)
  }
}

/** A name that is replaced as a whole, on one line. */
export const TitleChange = ({ before, after }: Change) => (
  <span className="diff">
    <del>{visibleText(before)}</del> → <ins>{visibleText(after)}</ins>
  </span>
)

const Parts = ({ parts }: { readonly parts: readonly DiffPart[] }) =>
  parts.map(({ kind, toks }, at) =>
    kind === 'same' ? <Toks key={at} toks={toks} /> : <Marked key={at} {...{ kind, toks }} />,
  )

type Run = { readonly toks: readonly Token[] }

/** Words that came or went. The space at their ends stays outside the mark. */
const Marked = ({ kind, toks }: Run & { readonly kind: 'add' | 'del' }) => {
  // The end is exclusive. For a space, "new", a space, "word" and a space, start is 1 and end is
  // 4: the inner space is marked with the words, the outer two aren't.
  const [start, end] = [toks.findIndex(isWord), toks.findLastIndex(isWord) + 1]

  // Without a word, start is -1 and end is 0. The slices below would then draw nearly all of the
  // text twice, so it is given once here, without a mark.
  if (start < 0) return plainText(toks)
  const Mark = kind === 'add' ? 'ins' : 'del'
  return (
    <>
      {plainText(toks.slice(0, start))}
      <Mark>
        <Toks toks={toks.slice(start, end)} />
      </Mark>
      {plainText(toks.slice(end))}
    </>
  )
}

const Toks = ({ toks }: Run) =>
  toks.map(({ text: written, bold, code }, at) => {
    const text = visibleText(written)
    // Code is asked first, so a token that is both code and bold is drawn as code alone.
    if (code) return <code key={at}>{text}</code>
    return bold ? <strong key={at}>{text}</strong> : text
  })

/**
 * A changed row holds parts, some the same and some marked, while the other kinds hold plain
 * tokens: an unchanged row draws them as they are, and one that came or went marks them as a
 * whole. The bullet is hidden from screen readers.
 */
const Row = ({ row }: { readonly row: LineRow }) => (
  <p
    className={`diff-row diff-row-${row.kind}`}
    style={{ marginLeft: `calc(${row.indent} * var(--space-4))` }}
  >
    {row.bullet && <span aria-hidden="true">•</span>}
    <span>
      {row.kind === 'mod' ? (
        <Parts parts={row.parts} />
      ) : row.kind === 'same' ? (
        <Toks toks={row.toks} />
      ) : (
        <Marked kind={row.kind} toks={row.toks} />
      )}
    </span>
  </p>
)

const Rewritten = ({ before, after }: Change) => {
  const [showsPrevious, setShowsPrevious] = useState(false)
  // A text of nothing but white space counts as empty. From "a" to "b" is a rewrite, with the old
  // text behind the button. From "a" to a blank is cleared: there is no button, and the old text
  // shows at once, being all there is to read. From a blank to "b" is added, with no previous text
  // to offer.
  const [had, has] = [before.trim() !== '', after.trim() !== '']
  return (
    <div className="diff-rewritten">
      <p className="diff-label">{had ? (has ? 'Rewritten' : 'Cleared') : 'Added'}</p>
      {has && <Markdown text={after} />}
      {had && has && (
        <Button kind="link" aria-expanded={showsPrevious} onClick={() => setShowsPrevious(!showsPrevious)}>
          {showsPrevious ? 'Hide previous' : 'Show previous'}
        </Button>
      )}
      {had && (showsPrevious || !has) && (
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it
        <section className="diff-previous" aria-label="Previous text" tabIndex={0}>
          <Markdown text={before} />
        </section>
      )}
    </div>
  )
}
