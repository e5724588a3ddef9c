/** What a file was and what it is. The new side of unstaged changes is the real file, and saves itself. */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { DiffMode } from '../../../shared/channels/branches'
import { plural } from '../../../shared/basics/words'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import { useSame, useStable } from '../../app/state/stable'
import { useLive } from '../../app/state/useLive'
import { useView } from '../../app/view'
import { fromProject, wayDown } from '../files/wayDown'
import type { DiffView, Sides } from './diffView'
import { makeDiffView, oneSidedOf } from './diffView'
import { docOf, dropDoc, editDoc, isUnsaved, loadDoc, reloadDoc, saveDoc, useDoc } from './documents'
import { Troubles } from './FileTab'
import { diffKey } from './tabs'
import { opened } from './textForm'
import './DiffArea.css'

type DiffAreaProps = {
  readonly projectId: string
  /** From the repository's top. */
  readonly path: string
  /** Where a renamed file was before. */
  readonly from?: string | undefined
  readonly mode: DiffMode
  readonly split: boolean
  readonly wrap: boolean
  /** It keeps up with what becomes of the file. Without this it stays as it was first read. */
  readonly follows?: boolean
  /** The lines that have a comment. */
  readonly commented?: readonly number[]
  /** Begins a comment on a line, whose text is given. */
  readonly onComment?: ((path: string, line: number, code: string) => void) | undefined
}

type Loaded = 'binary' | 'empty' | Sides

const SAVE_MS = 500
/** The person commits, and agents change the same file. */
const READ_EVERY_MS = 3000
const NO_LINES: readonly number[] = []

/** Each file and side gets one of its own. */
export const DiffArea = (props: DiffAreaProps) => {
  const { projectId, path, from, mode, split, wrap, follows, commented = NO_LINES, onComment } = props
  const isReadOnly = useView() === 'simple' || mode.kind !== 'working'
  const key = diffKey(path, false)
  const doc = useDoc(projectId, isReadOnly ? undefined : key)
  const read = useStable((id: string) => readSides({ projectId: id, path, from, mode, isReadOnly }))
  const { value, error, refresh } = useLive(read, projectId, {
    ...(follows && { everyMs: READ_EVERY_MS }),
    paused: isUnsaved(doc),
  })
  const loaded = useSame(value, isSame)
  const sides = typeof loaded === 'object' ? loaded : undefined
  const oneSided = sides && oneSidedOf(sides)
  const host = useRef<HTMLDivElement>(null)
  const [view, setView] = useState<DiffView>()
  const comment = useEffectEvent((line: number, code: string) => onComment?.(path, line, code))
  const canComment = useEffectEvent(() => onComment !== undefined)
  const look = useEffectEvent(() => ({ split, wrap }))
  useEffect(() => {
    if (!sides || !host.current) return
    let timer: ReturnType<typeof setTimeout> | undefined
    const made = makeDiffView(host.current, sides, {
      ...look(),
      onLine: canComment() ? comment : undefined,
      onEdit: text => {
        editDoc(projectId, key, text)
        clearTimeout(timer)
        // What somebody else changed meanwhile is only gone over when the person says so.
        timer = setTimeout(() => docOf(projectId, key)?.conflict || void saveDoc(projectId, key), SAVE_MS)
      },
    })
    setView(made)
    // What the window took along when it closed waits to be saved.
    if (sides.isEditable && !docOf(projectId, key)?.conflict) void saveDoc(projectId, key)
    return () => {
      clearTimeout(timer)
      made.dispose()
      setView(undefined)
      if (sides.isEditable) void saveLast(projectId, key)
    }
  }, [sides, projectId, key])
  // The same file may be open in a tab behind this review.
  const text = sides?.isEditable ? doc?.text : undefined
  useEffect(() => {
    if (text !== undefined) view?.take(text)
  }, [view, text])
  useEffect(() => view?.setLook({ split, wrap }), [view, split, wrap])
  useEffect(() => {
    view?.mark(commented)
  }, [view, commented])

  const reload = async (): Promise<void> => {
    await reloadDoc(projectId, key, fromProject(path, await wayDown(projectId)))
    await refresh()
  }
  return (
    <div className="diff-area">
      <Troubles
        doc={doc}
        onReload={() => void reload()}
        onKeep={() => void saveDoc(projectId, key, 'keep mine')}
      />
      {oneSided && (
        <p className={`diff-one-sided diff-one-sided-${oneSided.kind}`}>
          <strong>{`${oneSided.kind === 'added' ? 'New file' : 'Removed'} · ${plural(oneSided.lines, 'line')}`}</strong>
          <span className="muted clip">
            {oneSided.kind === 'added' ? 'Nothing on the original side' : 'Nothing left on the new side'}
          </span>
        </p>
      )}
      {!loaded && error === undefined && <p className="diff-note">Loading…</p>}
      {loaded === 'binary' && <p className="diff-note">Binary file. There's nothing to show line by line.</p>}
      {loaded === 'empty' && <p className="diff-note">There's nothing to show line by line.</p>}
      {!loaded && error !== undefined && <p className="diff-note diff-error">{error}</p>}
      {sides && <div ref={host} className="diff-host monaco-component" />}
    </div>
  )
}

type Asked = Pick<DiffAreaProps, 'projectId' | 'path' | 'from' | 'mode'> & { readonly isReadOnly: boolean }

const readSides = async ({ projectId, path, from, mode, isReadOnly }: Asked): Promise<Loaded> => {
  const versions = await api.gitFileVersions(projectId, path, mode, from)
  if (versions.binary) return 'binary'
  const sides = { path, original: opened(versions.original), modified: opened(versions.modified) }
  if (isReadOnly || versions.isLink) return toRead(sides)

  const key = diffKey(path, false)
  await loadDoc(projectId, key, fromProject(path, await wayDown(projectId)))
  const doc = docOf(projectId, key)
  if (doc?.file?.binary) return 'binary'
  // It was deleted, is too large for the editor, or lies outside the project.
  if (!doc?.file || doc.file.tooLarge) return toRead(sides)
  return { ...sides, modified: doc.text, isEditable: true }
}

/** An empty file that is new has no text. */
const toRead = (sides: Omit<Sides, 'isEditable'>): Loaded =>
  sides.original || sides.modified ? { ...sides, isEditable: false } : 'empty'

/** Whether the sides on show can stay. A new side that is edited takes its changes in as they come. */
const isSame = (before: Loaded | undefined, now: Loaded | undefined): boolean =>
  typeof before === 'object' && typeof now === 'object'
    ? before.original === now.original &&
      before.isEditable === now.isEditable &&
      (now.isEditable || before.modified === now.modified)
    : before === now

/** Saves what was typed just before the diff went. Nobody is there any more to see why that failed. */
const saveLast = async (projectId: string, key: string): Promise<void> => {
  const before = docOf(projectId, key)
  if (!isUnsaved(before)) return dropDoc(projectId, key)
  if (before?.conflict) return
  const doc = await saveDoc(projectId, key)
  if (doc?.error) raise('app:refused', doc.error)
  else if (doc?.conflict)
    raise(
      'app:refused',
      `${doc.file?.path} changed on disk, so your edit wasn't saved. Open its changes to decide.`,
    )
}
