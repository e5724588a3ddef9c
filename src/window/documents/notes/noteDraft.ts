/**
 * What one window makes of a note. Of every text it hands over, the engine learns what it was made from, and brings it
 * together with what others wrote. That comes back here the same way, so nobody's words are lost or there twice.
 */
import type { NoteTexts } from '../../../shared/channels/editor'
import { mergeTexts, withHeard } from '../../../shared/documents/mergeTexts'
import type { LiveRoom } from '../editor/liveRoom'
import type { Page } from '../editor/page'

/** A live room whose text is the note's own, and the saved text that both have. */
export type Joined = { readonly room: LiveRoom; readonly saved: string }

type Options = {
  readonly texts: NoteTexts
  /** `before` is the body that the new one was made from. Of one that was heard, others may have all that is new. */
  readonly save: (patch: Partial<NoteTexts>, before?: string, isHeard?: boolean) => void
  /** The note as the engine has it, with all that was saved before; nothing when it is gone. */
  readonly read: () => Promise<NoteTexts | null>
  readonly show: (texts: NoteTexts) => void
  /** Has the body be written in a room, or here alone. */
  readonly move: (joined: Joined | undefined) => void
  /** Somebody else took the note away while it was open. What was written since then is kept nowhere. */
  readonly tellLost: (title: string, written: string) => void
}

/** In milliseconds after the last change. */
const PAUSE = 500

/** Whoever writes on without a pause has their words saved all the same, so that a crash costs no more, in milliseconds. */
const LONGEST = 2000

/** How long each window in a room leaves it to those before it to save, in milliseconds. */
const TURN = 3000

/** How long what someone in the room saved may take to come through the room, in milliseconds. */
const LATE = 1000

export class NoteDraft {
  private readonly options: Options
  private texts: NoteTexts
  /** The engine has all of this body. What the shown one says besides is this window's to save. */
  private base: string
  /** The engine's note, as it was read last. */
  private saved: NoteTexts
  private page: Page | undefined
  private room: LiveRoom | undefined
  private joined: Joined | undefined
  /** The room's text is here, and all that was written without it has gone into it. */
  private isIn = false
  /** Who else is there may take a moment to show. */
  private enteredAt = 0
  private hasNewTitle = false
  /** The body was written in a room, which this window has left since it saved. */
  private isHeard = false
  private pause: ReturnType<typeof setTimeout> | undefined
  /** Since when something here waits to be saved. */
  private waitsSince: number | undefined
  private turn: ReturnType<typeof setTimeout> | undefined
  private isMyTurn = false
  private isSettling = false
  private isWanted = false
  private hasEnded = false

  constructor(options: Options) {
    this.options = options
    this.texts = options.texts
    this.saved = options.texts
    this.base = options.texts.body
  }

  /** Takes what the person wrote, or others in the room. It is saved after a pause. */
  write(patch: Partial<NoteTexts>): void {
    if (patch.body !== undefined && !this.page) return
    this.hasNewTitle ||= patch.title !== undefined
    this.put(patch)
    this.settleSoon()
  }

  /** The engine's note has changed. This is only a sign of it, which may be older than what was read since. */
  hear({ title, body }: NoteTexts): void {
    if (title !== this.saved.title || body !== this.saved.body) this.look()
  }

  /** Takes in what is new, as far as that may be shown now. */
  look(): void {
    // What is typed meanwhile is saved soon, and the answer tells.
    if (!this.pause || this.isIn) void this.settle()
  }

  /** The place where the body is written has changed. */
  turnTo(page: Page | undefined): void {
    this.page = page
    if (page && this.joined && !this.isIn) void this.enter(page, this.joined)
  }

  /** There is a live room now, or none any more. */
  offer(room: LiveRoom | undefined): void {
    if (this.room === room) return
    this.leave()
    this.room = room
    room?.collab.doc.on('update', this.follow)
    this.join()
  }

  /** Saves what isn't yet. */
  end(): void {
    if (this.hasEnded) return
    this.leave()
    this.save()
    this.drop()
    void this.tellIfLost()
  }

  /** Saves all that shows, also what others are just writing in the room: from now on, it isn't theirs to save. */
  takeOver(): void {
    const { room, page } = this
    if (this.isIn && room && page) {
      this.put({ body: page.text() })
      room.collab.tookIn(this.texts.body)
    }
    this.save()
  }

  /** Forgets what isn't saved yet: the note is about to go. */
  drop(): void {
    this.hasEnded = true
    clearTimeout(this.pause)
    this.endTurn()
  }

  private async tellIfLost(): Promise<void> {
    const { options, texts } = this
    // A project that was closed too can't say.
    const isThere = await options.read().then(Boolean, () => true)
    if (!isThere) options.tellLost(texts.title, newLines(options.texts.body, texts.body))
  }

  private put(patch: Partial<NoteTexts>): void {
    this.texts = { ...this.texts, ...patch }
    this.options.show(this.texts)
  }

  private settleSoon(): void {
    this.waitsSince ??= Date.now()
    clearTimeout(this.pause)
    // Of those in a room who wait for the same pause, one is the first to save.
    const place = this.isIn ? (this.room?.collab.place() ?? 0) : 0
    this.pause = setTimeout(
      () => {
        this.pause = undefined
        void this.settle()
      },
      Math.min(PAUSE, Math.max(0, this.waitsSince + LONGEST - Date.now())) + place * LATE,
    )
  }

  /** Saves what is new here and takes in what is new there, again until nothing is. */
  private async settle(): Promise<void> {
    this.isWanted = true
    // While the body moves into a room, it goes there.
    if (this.isSettling || (this.joined && !this.isIn)) return
    this.isSettling = true
    while (this.isWanted && !this.hasEnded) {
      this.isWanted = false
      await (this.isIn ? this.settleInRoom() : this.settleAlone()).catch((error: unknown) =>
        console.error("Couldn't read the note again", error),
      )
    }
    this.isSettling = false
    this.join()
  }

  private async settleAlone(): Promise<void> {
    this.save()
    const { base } = this
    if (!(await this.read()) || this.isIn) return
    const { body } = this.saved
    if (isSame(base, body) || this.page?.isInUse()) return
    if (await this.revise(text => mergeTexts(base, text, body))) this.base = body
  }

  /** One window saves for all in the room. Another does if that one doesn't. */
  private async settleInRoom(): Promise<void> {
    this.saveTitle()
    const { room, saved } = this
    if (!room || !(await this.read()) || this.room !== room) return
    const isHeld = room.collab.holds(this.saved.body, this.base)
    if (isHeld && !isSame(this.base, this.saved.body)) {
      this.base = this.saved.body
      this.endTurn()
    }
    if (isHeld && isSame(this.texts.body, this.base)) return this.endTurn()
    // The person, or somebody else there, is in the middle of it.
    if (isHeld && this.pause && !this.isOverdue()) return
    if (this.leavesItToOthers(room, isHeld, !isSame(saved.body, this.saved.body))) return
    if (this.isMyTurn && isHeld) room.collab.takeTurn()
    this.endTurn()
    await this.saveForAll(room, isHeld)
  }

  /** Whether those before this window in the room may still save. If they don't, its turn comes. */
  private leavesItToOthers({ collab }: LiveRoom, isHeld: boolean, isNews: boolean): boolean {
    const place = collab.place()
    // Somebody before this window may be about to take in what is new.
    const isAgain = isNews && place > 0 && (this.isMyTurn || this.turn !== undefined)
    if (isAgain) this.endTurn()
    if (isHeld && place && collab.isSaved()) {
      this.endTurn()
      return true
    }
    const isSure = isHeld && Date.now() > this.enteredAt + TURN
    const wait = isAgain ? (place + 1) * LATE : place * TURN + (isSure ? 0 : LATE)
    if (!wait || this.isMyTurn) return false
    if (this.turn) return true
    // What is new in the saved note may be on its way through the room, however slow that is.
    const heard = collab.hearAll()
    const turn = setTimeout(() => {
      void heard.then(() => {
        if (this.turn !== turn) return
        this.turn = undefined
        // Others may have become known meanwhile.
        this.isMyTurn = collab.place() <= place
        void this.settle()
      })
    }, wait)
    this.turn = turn
    return true
  }

  /** Saves the room's text, and takes what is new in the saved one into it. */
  private async saveForAll(room: LiveRoom, isHeld: boolean): Promise<void> {
    // Somebody may have written on in what they saved as they left.
    const partingText = isHeld ? undefined : room.collab.partingText(this.base)
    if (partingText !== undefined) this.base = withHeard(this.base, partingText, this.saved.body)
    room.collab.tookIn(this.texts.body, this.base)
    this.save()
    const { base } = this
    if (!(await this.read()) || this.room !== room) return
    const { body } = this.saved
    if (!isSame(base, body) && !(await this.revise(text => mergeTexts(base, text, body)))) return
    this.base = body
    room.collab.tookIn(body, base)
  }

  private isOverdue(): boolean {
    return this.waitsSince !== undefined && Date.now() >= this.waitsSince + LONGEST
  }

  private endTurn(): void {
    this.waitsSince = undefined
    clearTimeout(this.turn)
    this.turn = undefined
    this.isMyTurn = false
  }

  private save(): void {
    const { isHeard } = this
    const { body } = this.texts
    this.waitsSince = undefined
    this.isHeard = false
    const title = this.hasNewTitle ? { title: this.texts.title } : {}
    this.hasNewTitle = false
    if (isSame(body, this.base)) {
      if ('title' in title) this.options.save(title)
      return
    }
    this.options.save({ ...title, body }, this.base, isHeard)
    this.base = body
  }

  private saveTitle(): void {
    if (this.hasNewTitle) this.options.save({ title: this.texts.title })
    this.hasNewTitle = false
  }

  /** Gives whether the note is still there. */
  private async read(): Promise<boolean> {
    const saved = await this.options.read()
    if (!saved || this.hasEnded) return false
    this.saved = saved
    if (!this.hasNewTitle && saved.title !== this.texts.title) this.put({ title: saved.title })
    return true
  }

  private async revise(change: (text: string) => string): Promise<boolean> {
    const { page } = this
    const isShown = !page || ((await page.revise(change)) && page === this.page)
    if (isShown) this.put({ body: page ? page.text() : change(this.texts.body) })
    return isShown
  }

  private readonly follow = (): void => {
    // What was saved may have been taken in.
    if (this.turn) void this.settle()
    this.join()
  }

  /** Moves into the room once its text has all that is saved here. */
  private join(): void {
    const { room, saved } = this
    if (!room || this.joined || this.isSettling || this.hasEnded) return
    const { collab, heardFromPeers } = room
    if (collab.isBegun() ? !collab.holds(saved.body) : heardFromPeers) return
    this.joined = { room, saved: saved.body }
    this.options.move(this.joined)
  }

  /** What isn't saved yet goes along. */
  private async enter(page: Page, { room, saved }: Joined): Promise<void> {
    if (!room.collab.holds(saved)) return this.stay()
    const { base } = this
    const { body } = this.texts
    const isWhole = isSame(base, body) || (await page.revise(text => mergeTexts(base, body, text)))
    if (!isWhole || this.room !== room || this.page !== page) return
    this.base = saved
    this.isIn = true
    this.enteredAt = Date.now()
    room.collab.enter()
    this.put({ body: page.text() })
    this.settleSoon()
  }

  /** Somebody else has filled the room meanwhile. */
  private stay(): void {
    this.page = undefined
    this.joined = undefined
    this.options.move(undefined)
    // What was saved meanwhile isn't read yet.
    void this.settle()
  }

  private leave(): void {
    const { room, page } = this
    if (!room) return
    this.endTurn()
    room.collab.doc.off('update', this.follow)
    // What others are just writing is theirs to save.
    if (this.isIn && page && room.collab.peers().length) {
      room.collab.keepOwn(() => page.text())
      this.put({ body: page.text() })
      this.isHeard = true
    }
    this.room = undefined
    this.isIn = false
    if (this.joined) this.options.move(undefined)
    this.joined = undefined
    void this.settle()
  }
}

const newLines = (before: string, now: string): string => {
  const known = new Set(before.split('\n'))
  return now
    .split('\n')
    .filter(line => line.trim() && !known.has(line))
    .join('\n')
}

/** A note that is read from its file has one more line end. */
const isSame = (a: string, b: string): boolean => a.trimEnd() === b.trimEnd()
