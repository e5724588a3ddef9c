/**
 * A window's place in a note's room. Messages there may get lost, come twice or come late: a window notices what it
 * missed and asks for it, and texts that began apart never flow into one.
 */
import {
  applyAwarenessUpdate,
  Awareness,
  encodeAwarenessUpdate,
  removeAwarenessStates,
} from 'y-protocols/awareness'
import { applyUpdate, Doc, encodeStateAsUpdate, encodeStateVector } from 'yjs'
import type { NoteCollabMessage, TextStart } from '../../../shared/channels/editor'
import type { NoteCollab, Presence } from './liveRoom'
import { hashOf } from '../../../shared/basics/hashOf'
import { fromBase64, toBase64 } from './noteBytes'
import { SavedTexts } from './savedTexts'

/** A text as another window sent it whole. */
export type SentText = { readonly start: TextStart; readonly data: string }

type Options = {
  readonly send: (message: NoteCollabMessage) => void
  readonly user: Presence
  /** Another text takes this one's place: the others' elder one, or a new one when nobody writes here any more. */
  readonly onOther: (text?: SentText) => void
  /** A text to go on with. */
  readonly text?: SentText | undefined
  /** How long others have to answer, in milliseconds. */
  readonly wait?: number
}

/** How many changes there are of each window. */
type Counts = NonNullable<NoteCollabMessage['heard']>

type Ready = { readonly heardFromPeers: boolean }

type Changed = { readonly [Kind in 'added' | 'updated' | 'removed']: readonly number[] }

type Words<Message = NoteCollabMessage> = Message extends unknown
  ? Omit<Message, 'from' | 'sent' | 'start'>
  : never

const WAIT = 700
/** How often that is waited when the others have a text and none of it arrives. */
const WAITS = 5
/** What is only late isn't asked for, in milliseconds. */
const LATE = 300
const BETWEEN_QUESTIONS = 1000
/** How long a window that waits to write in the others' text goes without a word from them, in milliseconds. */
const PATIENCE = 3000
/** Who hasn't answered by then won't, in milliseconds. */
const SILENCE = 10_000

export class LiveNote implements NoteCollab {
  readonly doc = new Doc()
  readonly awareness = new Awareness(this.doc)
  readonly provider = { awareness: this.awareness }
  /** Settles once it is known whether somebody has the text already. */
  readonly ready: Promise<Ready>

  private readonly options: Options
  /** The document's own id changes while a note is begun. */
  private readonly id = this.doc.clientID
  private start: TextStart | undefined
  private readonly saved = new SavedTexts(this.doc, this)
  private sent = 0
  /** How many changes of each window are in the text. They come in in their order. */
  private readonly heard = new Map<number, number>()
  /** Changes that came before those they follow, by their window and count. */
  private readonly early = new Map<string, string>()
  /** How many others have told of since this window asked last. */
  private readonly told = new Map<number, number>()
  /** Since then, somebody was heard who writes in another text. */
  private isApart = false
  /** The windows that should have saved, and weren't heard of since. */
  private readonly silent = new Set<number>()
  private othersHaveText = false
  /** The person writes in this text. Until then this window only listens, and its copy is nobody's to join. */
  private isIn = false
  /** Since this window asked last, somebody was heard who writes in the same text. */
  private isInUse = false
  private hasLeft = false
  private destroyed = false
  private settle: (ready: Ready) => void = () => undefined
  private waiting: ReturnType<typeof setTimeout> | undefined
  private question: ReturnType<typeof setTimeout> | undefined
  private watch: ReturnType<typeof setTimeout> | undefined
  private askedAt = 0
  private asked = 0
  /** The last question that each other window has answered. */
  private readonly answered = new Map<number, number>()
  /** Look whether those have answered that somebody waits for. */
  private readonly checks = new Set<() => void>()

  constructor(options: Options) {
    const { user, text, wait = WAIT } = options
    this.options = options
    const { doc, awareness } = this
    awareness.setLocalStateField('user', user)
    doc.on('update', (update: Uint8Array, origin: unknown) => {
      if (origin === this || this.hasLeft) return
      this.sent += 1
      this.say({ k: 'u', data: toBase64(update) })
    })
    awareness.on('update', ({ added, updated, removed }: Changed, origin: unknown) => {
      if (origin !== this) this.sayWhoIsHere([...added, ...updated, ...removed])
      // Whoever has left answers nothing any more.
      for (const check of this.checks) check()
    })
    if (text) this.take(text)
    this.ready = new Promise(resolve => {
      this.settle = resolve
    })
    this.catchUp()
    if (text) this.settle({ heardFromPeers: true })
    else this.waitForText(wait, 1)
  }

  /** Asks the others for all that this window lacks. */
  private catchUp(): void {
    clearTimeout(this.question)
    this.question = undefined
    this.askedAt = Date.now()
    this.isApart = false
    this.told.clear()
    this.asked += 1
    this.say({ k: 'hello', sv: toBase64(encodeStateVector(this.doc)), ask: this.asked })
  }

  receive(message: NoteCollabMessage): void {
    const { from, sent, start } = message
    if (this.destroyed || this.hasLeft || from === this.id) return
    const known: Counts = [...(message.heard ?? []), [from, sent]]
    const isSame = start?.id === this.start?.id
    const isElder = start !== undefined && this.start !== undefined && !isSame && isBefore(start, this.start)
    this.silent.delete(from)
    this.othersHaveText ||= start !== undefined
    this.isInUse ||= start !== undefined && isSame
    switch (message.k) {
      case 'hello': {
        // Who names no text has none, or a copy of one.
        const lacks = encodeStateAsUpdate(this.doc, isSame || !start ? fromBase64(message.sv) : undefined)
        if (this.isIn) this.say({ k: 'sync', to: from, data: toBase64(lacks), ask: message.ask })
        // Also who has left: late news of them may still be on its way.
        this.sayWhoIsHere([...this.awareness.meta.keys()])
        break
      }
      case 'sync':
        if (message.to !== this.id || !start) return
        if (isElder) return this.options.onOther({ start, data: message.data })
        if (this.start && !isSame) return
        this.take({ start, data: message.data })
        raise(this.heard, known)
        for (const [id] of known) this.applyChanges(id)
        // An earlier version of the app doesn't say what it answers.
        this.answered.set(from, Math.max(message.ask ?? this.asked, this.answered.get(from) ?? 0))
        for (const check of this.checks) check()
        return this.settle({ heardFromPeers: true })
      case 'u':
        // Before the text is here, its changes come with it.
        if (!start || !this.start) return
        if (!isSame || sent <= countOf(this.heard, from)) break
        this.early.set(`${from} ${sent}`, message.data)
        this.applyChanges(from)
        break
      case 'aw':
        applyAwarenessUpdate(this.awareness, fromBase64(message.data), this)
        break
    }
    if (!start || !this.start) return
    // To ask also tells those whose text is younger of this one, unless they have just been sent it.
    if (isSame) raise(this.told, known)
    else this.isApart ||= isElder || message.k !== 'hello'
    if (this.lacksSome()) this.askSoon()
  }

  seed(noteId: string, markdown: string, write: () => void): void {
    const { doc } = this
    const id = seedClientId(noteId, markdown)
    this.start = { id, at: Date.now() }
    this.isIn = true
    doc.clientID = id
    try {
      write()
      this.tookIn(markdown)
    } finally {
      doc.clientID = this.id
    }
    // Somebody may have begun since this window asked first.
    this.catchUp()
  }

  isBegun(): boolean {
    return this.start !== undefined
  }

  holds(saved: string, since?: string): boolean {
    return this.isBegun() && this.saved.holds(saved, since)
  }

  tookIn(saved: string, since?: string): void {
    if (!this.holds(saved, since)) this.saved.tookIn(saved)
  }

  isSaved(): boolean {
    return this.saved.isSaved()
  }

  keepOwn(text: () => string): void {
    this.hasLeft = true
    const last = this.saved.keepOwn(text)
    this.sent += 1
    this.say({ k: 'u', data: toBase64(last) })
  }

  partingText(since: string): string | undefined {
    const text = this.saved.partingText()
    return text !== undefined && this.holds(text, since) ? text : undefined
  }

  enter(): void {
    this.isIn = true
    this.awareness.setLocalStateField('saves', true)
  }

  place(): number {
    return this.saversBefore().filter(id => !this.silent.has(id)).length
  }

  hearAll(): Promise<void> {
    this.catchUp()
    const { asked } = this
    const isOpen = ([id, { saves }]: [number, { [field: string]: unknown }]): boolean =>
      Boolean(saves) && id !== this.id && countOf(this.answered, id) < asked
    return new Promise(resolve => {
      const end = (): void => {
        clearTimeout(timer)
        this.checks.delete(check)
        resolve()
      }
      const check = (): void => {
        if (![...this.awareness.getStates()].some(isOpen)) end()
      }
      const timer = setTimeout(end, SILENCE)
      this.checks.add(check)
      check()
    })
  }

  takeTurn(): void {
    for (const id of this.saversBefore()) this.silent.add(id)
  }

  private saversBefore(): readonly number[] {
    return [...this.awareness.getStates()].flatMap(([id, { saves }]) => (saves && id < this.id ? id : []))
  }

  peers(): readonly Presence[] {
    return [...this.awareness.getStates()].flatMap(([id, { user }]) =>
      id === this.id || !user ? [] : [user as Presence],
    )
  }

  destroy(): void {
    if (this.destroyed) return
    removeAwarenessStates(this.awareness, [this.id], 'local')
    this.destroyed = true
    clearTimeout(this.waiting)
    clearTimeout(this.question)
    clearTimeout(this.watch)
    this.awareness.destroy()
    this.doc.destroy()
  }

  private take({ start, data }: SentText): void {
    this.start = { id: start.id, at: Math.min(start.at, this.start?.at ?? start.at) }
    applyUpdate(this.doc, fromBase64(data), this)
    this.watch ??= this.watchText()
  }

  /** Takes in what has come of a window's changes, up to the first that is missing. */
  private applyChanges(id: number): void {
    for (;;) {
      const next = countOf(this.heard, id) + 1
      const change = this.early.get(`${id} ${next}`)
      if (change === undefined) return
      this.early.delete(`${id} ${next}`)
      applyUpdate(this.doc, fromBase64(change), this)
      this.heard.set(id, next)
    }
  }

  /** What is saved comes into a text by those who write in it. Once they have gone, nobody could join it any more. */
  private watchText(): ReturnType<typeof setTimeout> {
    return setTimeout(() => {
      if (this.isIn) return
      if (!this.isInUse) return this.options.onOther()
      this.isInUse = false
      this.catchUp()
      this.watch = this.watchText()
    }, PATIENCE)
  }

  private waitForText(wait: number, times: number): void {
    this.waiting = setTimeout(() => {
      if (!this.othersHaveText || times === WAITS) return this.settle({ heardFromPeers: false })
      this.catchUp()
      this.waitForText(wait, times + 1)
    }, wait)
  }

  private askSoon(): void {
    const pause = Math.max(LATE, this.askedAt + BETWEEN_QUESTIONS - Date.now())
    this.question ??= setTimeout(() => {
      this.question = undefined
      // What was only late has come.
      if (this.lacksSome()) this.catchUp()
    }, pause)
  }

  private lacksSome(): boolean {
    const isMissing = ([id, count]: Counts[number]): boolean =>
      id !== this.id && count > countOf(this.heard, id)
    return this.isApart || [...this.told].some(isMissing)
  }

  private sayWhoIsHere(clients: number[]): void {
    this.say({ k: 'aw', data: toBase64(encodeAwarenessUpdate(this.awareness, clients)) })
  }

  private say(words: Words): void {
    if (this.destroyed) return
    const { id, sent, start, heard } = this
    this.options.send({ ...words, from: id, sent, heard: [...heard], ...(this.isIn && { start }) })
  }
}

/** The text that more people may have been at for longer stays. */
const isBefore = (a: TextStart, b: TextStart): boolean => a.at < b.at || (a.at === b.at && a.id < b.id)

const countOf = (counts: ReadonlyMap<number, number>, id: number): number => counts.get(id) ?? 0

const raise = (counts: Map<number, number>, known: Counts): void => {
  for (const [id, count] of known) counts.set(id, Math.max(count, countOf(counts, id)))
}

/** Two who begin with the same text write it as the same client, so it is there once when they meet. */
export const seedClientId = (noteId: string, markdown: string): number => hashOf(`${noteId}\n${markdown}`)
