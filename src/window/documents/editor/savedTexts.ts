/**
 * What of a shared note is saved. The note itself tells which texts were, and which changes of each window went into
 * them, so that every window knows what is left to save.
 */
import {
  applyUpdate,
  type Array as SharedList,
  ContentType,
  decodeStateVector,
  Doc,
  encodeStateAsUpdate,
  encodeStateVector,
  getState,
  type Transaction,
  UndoManager,
} from 'yjs'
import { dropTwins } from './broughtTwice'
import { hashOf } from '../../../shared/basics/hashOf'
import { fromBase64, toBase64 } from './noteBytes'

/** A text that was saved, by its hash, and the changes of each window that went into it. */
type Saved = { readonly id: number; readonly state: string }

/** How many saved texts are remembered. A window may learn late what was saved. */
const SAVED = 50

export class SavedTexts {
  private readonly doc: Doc
  /** This window's. The document's own changes while a note is begun. */
  private readonly id: number
  private readonly saved: SharedList<Saved>
  /** Something that was written here. */
  private hasUnsaved = false
  private written = 0
  /** The blocks in which something was written here. */
  private readonly touched = new WeakSet<object>()
  /** What others wrote that isn't saved, as far as is known here. */
  private readonly others: UndoManager
  private hasLeft = false

  /** Changes that come from others have `others` as their origin. */
  constructor(doc: Doc, others: unknown) {
    this.doc = doc
    this.id = doc.clientID
    this.saved = doc.getArray<Saved>('saved')
    this.others = new UndoManager(doc.getXmlFragment('default'), {
      trackedOrigins: new Set([others]),
      captureTimeout: 0,
      // What was written here into somebody's new block would go with it.
      deleteFilter: ({ content }) => !(content instanceof ContentType && this.touched.has(content.type)),
    })
    doc.on('update', (_update: Uint8Array, origin: unknown) => {
      if (origin === others || origin === SAVED_TEXT || this.hasLeft) return
      this.hasUnsaved = true
      this.written = getState(doc.store, this.id)
    })
    doc.on('afterTransaction', ({ changed, changedParentTypes, origin }: Transaction) => {
      if (origin !== others) for (const type of changedParentTypes.keys()) this.touched.add(type)
      const latest = this.saved.length && changed.has(this.saved) && this.saved.get(this.saved.length - 1)
      if (latest) this.forget(latest)
    })
    this.saved.observe(({ changes }, { origin }) => {
      if (origin !== others || this.hasLeft) return
      for (const { insert } of changes.delta) {
        if (Array.isArray(insert)) for (const entry of insert) this.dropTwinsOf(entry)
      }
    })
  }

  /** A note may go back to an earlier text, so one counts only if it came in no earlier than `since`. */
  holds(text: string, since = text): boolean {
    const here = decodeStateVector(encodeStateVector(this.doc))
    const isHere = (entry: Saved): boolean =>
      [...stateIn(entry)].every(([window, count]) => (here.get(window) ?? 0) >= count)
    const lastPlace = (id: number): number =>
      this.saved.toArray().findLastIndex(entry => entry.id === id && isHere(entry))
    const place = lastPlace(textId(text))
    return place >= 0 && place >= lastPlace(textId(since))
  }

  tookIn(text: string): void {
    const { doc } = this
    const counts = decodeStateVector(encodeStateVector(doc))
    // This entry is a change too.
    counts.set(doc.clientID, (counts.get(doc.clientID) ?? 0) + 1)
    const state = toBase64(encodeStateVector(counts))
    doc.transact(() => {
      if (this.saved.length >= SAVED) this.saved.delete(0, this.saved.length - SAVED + 1)
      this.saved.push([{ id: textId(text), state }])
    }, SAVED_TEXT)
  }

  isSaved(): boolean {
    return !this.hasUnsaved && !this.others.canUndo()
  }

  /** Takes out what others have to save. Gives the change by which they learn of the text that is left. */
  keepOwn(text: () => string): Uint8Array {
    this.hasLeft = true
    // Some of it may have come after the news that it was saved.
    for (const saved of this.saved.toArray()) this.forget(saved)
    const everything = encodeStateAsUpdate(this.doc)
    const counts = decodeStateVector(encodeStateVector(this.doc))
    for (const { insertions } of this.others.undoStack) {
      for (const [window, parts] of insertions.clients) {
        counts.set(window, Math.min(counts.get(window) ?? 0, ...parts.map(({ clock }) => clock)))
      }
    }
    while (this.others.canUndo()) this.others.undo()
    return lastChange(everything, text(), toBase64(encodeStateVector(counts)))
  }

  partingText(): string | undefined {
    return this.doc.getMap<string>('left').get('text')
  }

  /** Somebody has brought a saved text in, and this window may have at the same time. */
  private dropTwinsOf(entry: Saved): void {
    const here = decodeStateVector(encodeStateVector(this.doc))
    const theirs = stateIn(entry)
    for (const own of this.saved.toArray()) {
      if (own.id !== entry.id || own.state === entry.state) continue
      const mine = stateIn(own)
      // Once somebody writes on, the text may be saved with both. To take one out then could cost others' words.
      const isQuiet = [...here].every(
        ([window, count]) => count <= Math.max(mine.get(window) ?? 0, theirs.get(window) ?? 0),
      )
      if (isQuiet) dropTwins(this.doc, this.id, mine, theirs, SAVED_TEXT)
    }
  }

  /** What a saved text has is nobody's to save any more. */
  private forget(saved: Saved): void {
    const counts = stateIn(saved)
    if ((counts.get(this.id) ?? 0) >= this.written) this.hasUnsaved = false
    for (const { insertions, deletions } of this.others.undoStack) {
      for (const [window, parts] of insertions.clients) {
        const count = counts.get(window) ?? 0
        const unsaved = parts.filter(({ clock, len }) => clock + len > count)
        for (const part of unsaved) {
          const known = Math.max(0, count - part.clock)
          part.clock += known
          part.len -= known
        }
        if (unsaved.length) insertions.clients.set(window, unsaved)
        else insertions.clients.delete(window)
      }
      // Who takes something out twice does no harm. But what isn't saved yet may stand in its place.
      if (!insertions.clients.size) deletions.clients.clear()
    }
    if (this.others.undoStack.every(({ insertions }) => !insertions.clients.size)) this.others.clear()
  }
}

/** Marks a change that only says what was saved. */
const SAVED_TEXT = 'saved text'

/** Tells of a text that a window saves as it leaves, without what it did to its own copy for that. */
const lastChange = (everything: Uint8Array, text: string, state: string): Uint8Array => {
  const copy = new Doc()
  applyUpdate(copy, everything)
  const before = encodeStateVector(copy)
  copy.transact(() => {
    copy.getArray<Saved>('saved').push([{ id: textId(text), state }])
    copy.getMap<string>('left').set('text', text)
  })
  const change = encodeStateAsUpdate(copy, before)
  copy.destroy()
  return change
}

const stateIn = ({ state }: Saved): ReadonlyMap<number, number> => decodeStateVector(fromBase64(state))

/** Texts differ in their last line ends by where they come from. */
const textId = (text: string): number => hashOf(`\n${text.trim()}`)
