/** What the person writes into a note, and how it is saved. */
import type { RefObject } from 'react'
import { useEffect, useRef, useState } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import { useStable } from '../../app/state/stable'

type Texts = Pick<Note, 'title' | 'body'>
type Field = keyof Texts

/** Where the latest body from outside comes from. */
export type News = {
  /** What was saved before it. */
  readonly before: string
  /** An agent or another program wrote it on this computer. */
  readonly isFromHere: boolean
}

type NoteDraft = Texts & {
  readonly news: News | undefined
  /** The body as others had it last, as far as this window knows. */
  readonly commonRef: RefObject<string>
  /** Shows the change at once and saves it after a pause. `before` is the body that a new one was made from. */
  readonly change: (patch: Partial<Texts>, before?: string) => void
  /** Forgets what isn't saved yet: the note is about to go. */
  readonly drop: () => void
}

/** In milliseconds after the last change. */
const PAUSE = 500

/** The draft of one note, for as long as its editor is open. What isn't saved by then is saved as it closes. */
export const useNoteDraft = (
  { id, title, body, updatedAt, individual }: Note,
  act: (action: OfficeAction) => void,
  { isLive, isAgents }: { readonly isLive: boolean; readonly isAgents: boolean },
): NoteDraft => {
  const [texts, setTexts] = useState<Texts>({ title, body })
  const [news, setNews] = useState<News>()
  const commonRef = useRef(body)
  /** A program that changes only the text leaves this as it was. */
  const savedAt = useRef(updatedAt)
  const unsaved = useRef<Partial<Texts>>(undefined)
  /** The body that the unsaved one was made from. */
  const madeFrom = useRef<string>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** The values that were saved here and may still come back, and the last one taken in. */
  const own = useRef<Readonly<Record<Field, readonly string[]>>>({
    title: [title.trim()],
    body: [body.trim()],
  })

  const save = useStable((): void => {
    clearTimeout(timer.current)
    const patch = unsaved.current
    if (!patch) return
    // Of a note that may have a live room, the room brings together what several write.
    const before = individual ? madeFrom.current : undefined
    unsaved.current = undefined
    madeFrom.current = undefined
    const { title, body } = own.current
    own.current = { title: withValue(title, patch.title), body: withValue(body, patch.body) }
    act({ type: 'note_save', note: { ...patch, id }, ...(before !== undefined && { before }) })
  })
  useEffect(() => {
    window.addEventListener('pagehide', save)
    return () => {
      window.removeEventListener('pagehide', save)
      save()
    }
  }, [save])

  const hear = useStable((field: Field, value: string, at: Timestamp): void => {
    const known = own.current[field]
    const isSaved = savedAt.current !== at
    // What was there before a save still is when it had more than was sent.
    const isKept = isSaved && individual && field === 'body' && known.length > 1 && known[0] === value.trim()
    const place = isKept ? -1 : known.indexOf(value.trim())
    if (place >= 0) own.current = { ...own.current, [field]: known.slice(place) }
    const isFromHere = isAgents || !isSaved
    // What the person is writing goes over what comes meanwhile. In a live room it may be the others who write, and
    // its text takes in both.
    const isMerged = isLive && isFromHere && field === 'body'
    if (place >= 0 || (unsaved.current?.[field] !== undefined && !isMerged)) return
    own.current = { ...own.current, [field]: [value.trim()] }
    setTexts(before => ({ ...before, [field]: value }))
    if (field === 'title') return
    setNews({ before: known[0] ?? '', isFromHere })
    commonRef.current = value
  })
  const heard = useRef<Texts>({ title, body })
  useEffect(() => {
    const before = heard.current
    heard.current = { title, body }
    if (before.title !== title) hear('title', title, updatedAt)
    if (before.body !== body || individual) hear('body', body, updatedAt)
  }, [hear, title, body, updatedAt, individual])
  useEffect(() => {
    savedAt.current = updatedAt
  }, [updatedAt])

  return {
    ...texts,
    news,
    commonRef,
    change: useStable((patch: Partial<Texts>, before?: string): void => {
      madeFrom.current ??= before
      setTexts(before => ({ ...before, ...patch }))
      unsaved.current = { ...unsaved.current, ...patch }
      clearTimeout(timer.current)
      timer.current = setTimeout(save, PAUSE)
    }),
    drop: useStable((): void => {
      clearTimeout(timer.current)
      unsaved.current = undefined
      madeFrom.current = undefined
    }),
  }
}

/** Trimmed, because a note that is read again from its file has one more line end. */
const withValue = (values: readonly string[], value: string | undefined): readonly string[] =>
  value === undefined ? values : [...values, value.trim()]
