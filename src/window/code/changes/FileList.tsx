/*
 * Turns the git status into one flat list of rows, group heads and files alike, and lets a
 * virtualizer draw those in sight. A row's key ties the parts together: measured heights, the
 * focus and the unfolded diff all hold on to it, so they follow a file when the rows shift.
 * Buttons hand their git calls to run from the shared work, and discarding asks first. Files and
 * diffs open through FileLinkContext where it offers a way; otherwise a file opens through the api
 * and a diff unfolds under its row.
 */
import type { Range } from '@tanstack/react-virtual'
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import type { MouseEvent, ReactNode } from 'react'
import { useCallback, useContext, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { unique } from '../../../shared/basics/lists'
import type { FileChange, GitStatus } from '../../../shared/channels/git'
import { api } from '../../app/state/api'
import { askFirst } from '../../ui/overlays/askFirst'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { Button } from '../../ui/buttons/Button'
import { Count } from '../../ui/signs/Count'
import { errorText } from '../../ui/format'
import { Icon } from '../../ui/signs/Icon'
import { FileLinkContext } from '../files/fileLinks'
import { fromProject } from '../files/wayDown'
import { stageAll } from './CommitBox'
import { Diff } from './Diff'
import { FileRow } from './FileRow'
import { discardable, ownFirst, stagedPaths } from './groups'
import type { GitWork } from './useGitWork'

type FileListProps = {
  readonly projectId: string
  /** The project's. */
  readonly folder: string
  readonly status: GitStatus
  readonly work: GitWork
  /** What the list scrolls in, and all that stands above it there. */
  readonly scroller: HTMLElement | null
  readonly above: HTMLElement | null
}

type Group = 'staged' | 'changes'
/**
 * A row without a file is the head of its group. Heads use the group's name as key, files a prefix
 * and their path: a.ts with both staged and unstaged changes gives s:a.ts and c:a.ts, two rows
 * that don't clash.
 */
type Row = { readonly key: string; readonly group: Group; readonly file?: FileChange }

/** Of a closed row, in pixels. */
const ROW_HEIGHT = 28

/** The staged and the other changed files. Only the rows in sight are drawn, and the one that had the focus last. */
export const FileList = (props: FileListProps) => {
  const { projectId, folder, status, work, scroller, above } = props
  const { run } = work
  const isBusy = work.running !== undefined
  const links = useContext(FileLinkContext)
  const [folded, setFolded] = useState<readonly Group[]>([])
  const [focusedKey, setFocusedKey] = useState<string>()
  /** It stays set when a row goes that has the focus: no event tells of that. */
  const hasFocus = useRef(false)
  const { shown, toggle } = useInlineDiff(projectId)
  // The memo is needed for more than speed: the check below compares rows by identity, and a new
  // array on every draw would set state during each render without end.
  const rows = useMemo(
    () =>
      (['staged', 'changes'] as const).flatMap(group =>
        rowsOf(group, ownFirst(status[group], status), folded),
      ),
    [status, folded],
  )
  // The rows of the draw before, kept so that heirOf can see where a vanished row stood. Setting
  // state while rendering makes React start over before it commits, so no draw with a stale
  // focusedKey reaches the screen.
  const [drawn, setDrawn] = useState(rows)
  if (drawn !== rows) {
    setDrawn(rows)
    setFocusedKey(heirOf(drawn, rows, focusedKey))
  }
  // Is -1 when there is no such row, which the range extractor filters out. Otherwise the row is
  // drawn even out of sight: with rows 10 to 20 visible, an overscan of 6 and the focus on row 1,
  // it gives 1 and then 4 to 26.
  const focusedAt = rows.findIndex(({ key }) => key === focusedKey)
  // The virtualizer counts from the top of the scroller, while the rows are placed inside the
  // list, so this height goes in as scrollMargin and is taken off again in each row's style. With
  // 120 pixels above, the first row starts at 120 and stands at 0.
  const top = useHeight(above)
  // oxlint-disable-next-line react/incompatible-library -- nothing that it gives is kept from one draw to the next
  const virtual = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    // Holds only until measureElement has seen the row; one with its diff folded out is much
    // taller.
    estimateSize: () => ROW_HEIGHT,
    // With keys instead of positions, a measured height stays with its file when rows above it
    // come or go.
    getItemKey: at => rows[at]?.key ?? at,
    scrollMargin: top,
    overscan: 6,
    rangeExtractor: useCallback(
      (range: Range) =>
        unique([...defaultRangeExtractor(range), focusedAt])
          .filter(at => at >= 0)
          .toSorted((a, b) => a - b),
      [focusedAt],
    ),
  })
  // An effect event, so that it finds the current focusedAt while the effect below depends on the
  // key alone. It aims at the first button of the row, and passes null if that row isn't drawn.
  const takeFocus = useEffectEvent((): void =>
    takeLostFocus(scroller?.querySelector<HTMLElement>(`[data-index="${focusedAt}"] button`) ?? null),
  )
  // Follows the focus to the heir of a vanished row. It waits for the layout phase because the
  // heir must be in the DOM, and hasFocus keeps it from acting when the focus was not in the list.
  useLayoutEffect(() => {
    if (focusedKey && hasFocus.current) takeFocus()
  }, [focusedKey])

  const stage = (paths: readonly string[]): void => run('Staging…', () => api.gitStage(projectId, paths))
  // Goes through stagedPaths because a staged rename has to be undone under both of its names.
  const unstage = (files: readonly FileChange[]): void =>
    run('Unstaging…', () => api.gitUnstage(projectId, stagedPaths(files)))
  // Nothing runs until the person has agreed, so git isn't marked as busy while the question
  // stands.
  const discard = async (paths: readonly string[], question: string, text: string): Promise<void> => {
    const isSure = await askFirst({ question, text, deed: 'Discard', danger: true })
    if (isSure) run('Discarding…', () => api.gitDiscard(projectId, paths))
  }
  // The question counts this same list, so it names exactly what will go: of 5 changes with one in
  // conflict and none of the team's, it asks about 4.
  const all = useMemo(() => discardable(status), [status])
  const tools: Readonly<Record<Group, ReactNode>> = {
    staged: (
      <Button
        icon="minus"
        size="small"
        label="Unstage all"
        disabled={isBusy}
        onClick={() => unstage(status.staged)}
      />
    ),
    changes: (
      <>
        <Button
          icon="undo"
          size="small"
          label="Discard all changes"
          disabled={isBusy || !all.length}
          onClick={() =>
            void discard(
              all,
              all.length === 1
                ? 'Discard the unstaged change?'
                : `Discard all ${all.length} unstaged changes?`,
              "New files will be deleted. This can't be undone.",
            )
          }
        />
        <Button
          icon="plus"
          size="small"
          label="Stage all"
          disabled={isBusy}
          onClick={() => run('Staging…', () => stageAll(projectId))}
        />
      </>
    ),
  }
  // Git's paths may start above the project's folder, hence fromProject. Revealing a file goes to
  // the api even where links.open exists.
  const openFile = (path: string, reveal: boolean): void => {
    const inProject = fromProject(path, status.below)
    if (links.open && !reveal) links.open(inProject)
    else
      run(reveal ? 'Showing the file…' : 'Opening the file…', () =>
        api.openPath(`${folder}/${inProject}`, reveal),
      )
  }
  // The two ways take different paths: openDiff gets them from the project's folder, while toggle
  // passes on git's own, as gitDiff is called with those.
  const toggleFile = ({ key, group, file }: Row): void => {
    if (!file) return
    const { path, from } = file
    const way = (name: string): string => fromProject(name, status.below)
    if (links.openDiff) links.openDiff(way(path), group === 'staged', from && way(from))
    else toggle(key, file, group === 'staged')
  }
  return (
    <ul className="changed-files" style={{ height: virtual.getTotalSize() }}>
      {virtual.getVirtualItems().map(({ index, key, start }) => {
        const row = rows[index]
        if (!row) return null
        const { group, file } = row
        return (
          // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- they only look after the focus
          <li
            key={key}
            ref={virtual.measureElement}
            data-index={index}
            style={{ top: start - top }}
            onFocus={() => {
              // Focus events bubble in React, so every button within the row counts.
              hasFocus.current = true
              setFocusedKey(row.key)
            }}
            onBlur={() => {
              // The key stays, which keeps the row drawn after the focus has left. Moving between
              // two buttons of a row sets this to false and straight back to true.
              hasFocus.current = false
            }}
            onClickCapture={focusRow}
          >
            {file ? (
              <>
                <FileRow
                  file={file}
                  isBusy={isBusy}
                  isOpen={links.openDiff ? undefined : shown?.key === row.key}
                  onToggle={() => toggleFile(row)}
                  onOpen={reveal => openFile(file.path, reveal)}
                  {...(group === 'staged'
                    ? { onUnstage: () => unstage([file]) }
                    : {
                        onStage: () => stage([file.path]),
                        onDiscard: () =>
                          void discard(
                            [file.path],
                            `Discard changes to ${file.path}?`,
                            `${file.status === 'U' ? 'The file will be deleted. ' : ''}This can't be undone.`,
                          ),
                      })}
                />
                {shown?.key === row.key && <Diff text={shown.text} />}
              </>
            ) : (
              <GroupHead
                group={group}
                count={status[group].length}
                isFolded={folded.includes(group)}
                onFold={() =>
                  setFolded(
                    folded.includes(group) ? folded.filter(other => other !== group) : [...folded, group],
                  )
                }
              >
                {tools[group]}
              </GroupHead>
            )}
          </li>
        )
      })}
    </ul>
  )
}

const TITLES: Readonly<Record<Group, string>> = { staged: 'Staged changes', changes: 'Changes' }

type GroupHeadProps = {
  readonly group: Group
  readonly count: number
  readonly isFolded: boolean
  readonly onFold: () => void
  /** What can be done with all of its files. */
  readonly children: ReactNode
}

/**
 * The tools stand beside the folding button and not in it, so a press on them doesn't fold the
 * group.
 */
const GroupHead = ({ group, count, isFolded, onFold, children }: GroupHeadProps) => (
  <header className="changed-group">
    <button type="button" aria-expanded={!isFolded} onClick={onFold}>
      <Icon name="chevron-down" size={12} />
      {TITLES[group]}
      <Count>{count}</Count>
    </button>
    {children}
  </header>
)

/** A group's head and its files; nothing of an empty group. */
const rowsOf = (group: Group, files: readonly FileChange[], folded: readonly Group[]): readonly Row[] => {
  if (!files.length) return []
  const head = { key: group, group }
  if (folded.includes(group)) return [head]
  return [
    head,
    ...files.map(file => ({ key: `${group === 'staged' ? 's' : 'c'}:${file.path}`, group, file })),
  ]
}

/** The row that has the focus now: one that is gone left it to the next of its group. */
const heirOf = (
  before: readonly Row[],
  now: readonly Row[],
  focusedKey: string | undefined,
): string | undefined => {
  const lost = before.find(({ key }) => key === focusedKey)
  // Covers both no earlier focus and a row that is still there, wherever it has moved to.
  if (!lost || now.some(({ key }) => key === focusedKey)) return focusedKey
  const ofGroup = (rows: readonly Row[]): readonly Row[] => rows.filter(({ group }) => group === lost.group)
  // The heir has the same position in the group, or the last one if that is past the end. In
  // staged, s:a, s:b, losing s:a (position 1) leads to s:b, and losing s:b (position 2, capped to
  // 1) leads to s:a. An emptied group gives -1 and so no row; then the first row of the whole list
  // takes over, or nothing if the list is empty.
  const left = ofGroup(now)
  return (left[Math.min(ofGroup(before).indexOf(lost), left.length - 1)] ?? now[0])?.key
}

/** A row's tools are disabled while git works, which would take the focus from the list. */
const focusRow = ({ currentTarget }: MouseEvent): void =>
  currentTarget.querySelector('button')?.focus({ preventScroll: true })

type InlineDiff = { readonly key: string; readonly text: string }

/** The one diff that is folded out under its row. */
const useInlineDiff = (projectId: string) => {
  // A single value, so folding out one diff closes the other.
  const [shown, setShown] = useState<InlineDiff>()
  const toggle = (key: string, { path, from }: FileChange, staged: boolean): void => {
    if (shown?.key === key) return setShown(undefined)
    setShown({ key, text: 'Loading…' })
    // An answer may come after the person has closed the row or opened another. It is then
    // dropped, because the key no longer matches.
    const show = (text: string): void => setShown(now => (now?.key === key ? { key, text } : now))
    api
      .gitDiff(projectId, path, staged, from)
      .then(show, (error: unknown) => show(`Couldn't load the diff: ${errorText(error)}`))
  }
  return { shown, toggle }
}

/** In pixels, kept current. */
const useHeight = (element: HTMLElement | null): number => {
  // Stays 0 until the observer reports, which it also does once right after observe.
  const [height, setHeight] = useState(0)
  useLayoutEffect(() => {
    // The element can be null at first; the effect runs again when it arrives.
    if (!element) return
    // Reads offsetHeight because the rows below are shifted by padding and borders too.
    const watcher = new ResizeObserver(() => setHeight(element.offsetHeight))
    watcher.observe(element)
    return () => watcher.disconnect()
  }, [element])
  return height
}
