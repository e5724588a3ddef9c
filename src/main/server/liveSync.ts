/**
 * Keeps a project and one copy of it on the team server the same: they are merged by time of change, at first and
 * whenever the connection is back, and in between every change travels as it is made.
 *
 * All that reads or writes the copy takes turns, and what is taken over is always what the copy has at that moment. So it
 * doesn't matter how late the server tells of a change, or in which order.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { type BoardCard, isFinishedColumn } from '../../shared/board/board'
import type { Note } from '../../shared/documents/notes'
import type { Sprint } from '../../shared/planning/sprints'
import type { CardRun, LocalChange, SyncTarget, TeamSync } from '../office/board/sharing'
import { Agreed, turnsWith } from './agreed'
import { CardRuns } from './cardRuns'
import { db, me } from './client'
import { cardRecords, noteRecords, sprintRecords } from './records'
import { ServerCopy } from './serverCopy'
import { fromCardRow, isSoundId } from './syncRows'
import { TableSync } from './tableSync'

/** How long after a failure it is tried again. Each further failure doubles that, up to three quarters of an hour. */
export const waitAfter = (failures: number): number => 5000 * 2 ** Math.min(failures, 9)

const SOON_MS = 2000

/** A single change is taken over at once. Those that follow are gathered, since each new card sends the whole board. */
const GATHER_MS = 250

/** Fails when the server is out of reach. */
export const startSync = async (remoteId: string, target: SyncTarget): Promise<TeamSync> => {
  const user = await me()
  if (!user) return { stop: () => undefined, push: async () => undefined }
  const sync = new LiveSync(new ServerCopy(await db(), remoteId), target, user.id)
  await sync.start()
  return sync
}

export class LiveSync implements TeamSync {
  readonly userId: string
  private readonly copy: ServerCopy
  private readonly target: SyncTarget
  private readonly cards: TableSync<'cards', BoardCard>
  private readonly notes: TableSync<'notes', Note>
  private readonly sprints: TableSync<'sprints', Sprint>
  private readonly inTurn: ReturnType<typeof turnsWith>
  private readonly runs: CardRuns
  private takeOver: NodeJS.Timeout | undefined
  private lastTakeAt = 0
  private failures = 0
  /** The merge that is due was brought forward. Should it fail all the same, the next ones keep to their times. */
  private isHurried = false
  private again: NodeJS.Timeout | undefined
  private stopped = false

  constructor(copy: ServerCopy, target: SyncTarget, userId: string) {
    this.copy = copy
    this.target = target
    this.userId = userId
    this.inTurn = turnsWith(copy.remoteId)
    const agreed = {
      cards: new Agreed<BoardCard>('cards', copy.remoteId),
      notes: new Agreed<Note>('notes', copy.remoteId),
      sprints: new Agreed<Sprint>('sprints', copy.remoteId),
    }
    this.runs = new CardRuns(
      {
        begin: run => copy.beginRun(run, finishedRuns(agreed.cards, run)),
        cards: async ids => (await copy.rowsOf('cards', ids)).flatMap(row => fromCardRow(row, userId) ?? []),
        agreed: ids => new Map(ids.flatMap(id => entryOf(agreed.cards.base(id)))),
        agree: cards => {
          agreed.cards.set(cards)
          // They were read between the turns, so the server may have newer ones by now.
          for (const { id } of cards) this.cards.hear(id)
          this.takeSoon()
        },
      },
      target,
    )
    // A merge makes up for what fails.
    const push = (change: LocalChange): void => void this.push(change).catch(() => undefined)
    const sides = { copy, target, userId, push }
    this.cards = new TableSync(
      copy,
      cardRecords(sides, () => this.runs.undecided()),
      agreed.cards,
    )
    this.notes = new TableSync(copy, noteRecords(sides, agreed.notes), agreed.notes)
    this.sprints = new TableSync(copy, sprintRecords(sides), agreed.sprints)
  }

  private get tables() {
    return [this.sprints, this.cards, this.notes]
  }

  /**
   * A copy that can't be read whole is merged later, since what is missing there counts as older than what is here. The
   * server is asked all the same whether a teammate has a card that starts here.
   */
  async start(): Promise<void> {
    await this.mergeAgain()
    await this.copy.listen({
      onChange: (table, id, at) => {
        if (!isSoundId(id)) return
        this[table].hear(id, at)
        this.takeSoon()
      },
      onLive: () => void this.mergeAgain(),
    })
  }

  /** Whether it keeps a project in step with this copy, for this person. */
  follows(remoteId: string, userId: string): boolean {
    return !this.stopped && this.copy.isHeard && this.copy.remoteId === remoteId && this.userId === userId
  }

  /** Makes up now for what failed, rather than a while later, and for what may have gone unheard. */
  async catchUp({ mayHaveMissed = false } = {}): Promise<void> {
    if (this.again || mayHaveMissed) await this.mergeAgain()
  }

  stop(): void {
    this.stopped = true
    clearTimeout(this.again)
    clearTimeout(this.takeOver)
    for (const table of this.tables) table.end()
    this.copy.leave()
  }

  /** Fails when the server didn't take the change. A later merge sends it. */
  async push(change: LocalChange): Promise<void> {
    try {
      await this.inTurn(() => this.send(change))
    } catch (error) {
      this.mergeLater()
      throw error
    }
    if (!this.failures || this.isHurried) return
    // The server takes changes again, so those that failed needn't wait any longer.
    this.isHurried = true
    this.failures = 0
    this.mergeIn(SOON_MS)
  }

  /** Fails when the server doesn't answer any of so many tries. A later merge asks again. */
  async settleRuns(tries = 4): Promise<void> {
    try {
      const cards = this.target.cards(await this.runs.settle())
      // Nobody who starts a card waits for that, and a merge makes up for it.
      if (cards.length) void this.push({ cards }).catch(() => undefined)
    } catch (error) {
      this.mergeLater()
      if (tries === 1 || this.stopped) throw error
      // Where the network is gone for a moment, two would begin one card.
      await pause(1000, undefined, { ref: false })
      await this.settleRuns(tries - 1)
    }
  }

  private async send(change: LocalChange): Promise<void> {
    const { card, cards = [], sprint, deleteCard, note, deleteNote } = change
    if (sprint) await this.sprints.send([sprint.id])
    await this.cards.send([card ?? [], cards].flat().map(({ id }) => id))
    if (deleteCard) await this.cards.remove(deleteCard)
    if (note) await (note.individual ? this.notes.withdraw(note.id) : this.notes.send([note.id]))
    if (deleteNote) await this.notes.remove(deleteNote)
  }

  private takeSoon(): void {
    if (this.stopped) return
    const wait = Date.now() - this.lastTakeAt < GATHER_MS ? GATHER_MS : 0
    this.takeOver ??= setTimeout(() => {
      this.takeOver = undefined
      this.lastTakeAt = Date.now()
      void this.inTurn(() => this.takeTold()).catch(this.failedToTake)
    }, wait)
  }

  private async takeTold(): Promise<void> {
    if (this.stopped) return
    for (const table of this.tables) await table.takeTold()
  }

  private readonly failedToTake = (error: unknown): void => {
    console.error("Couldn't take over what a teammate changed", error)
    this.mergeLater()
  }

  private async merge(): Promise<void> {
    await this.runs.settleAnew()
    await this.takeTold()
    const merges = await Promise.all(this.tables.map(table => table.beginMerge()))
    await this.copy.ensureThere()
    if (this.stopped) return
    // What is newer here goes up again, and what is missing there wasn't deleted.
    if (merges.some(({ isSetBack }) => isSetBack)) for (const table of this.tables) table.forgetAll()
    for (const { merge } of merges) await merge()
    this.failures = 0
    this.isHurried = false
  }

  private async mergeAgain(): Promise<void> {
    clearTimeout(this.again)
    this.again = undefined
    if (this.stopped) return
    try {
      await this.inTurn(() => this.merge())
    } catch (error) {
      console.error('Team sync failed', error)
      this.mergeLater()
    }
  }

  private mergeLater(): void {
    // Of many changes that fail one after another, each would put it off.
    if (this.again && this.failures) return
    this.mergeIn(waitAfter(this.failures))
    this.failures += 1
  }

  private mergeIn(ms: number): void {
    clearTimeout(this.again)
    if (!this.stopped) this.again = setTimeout(() => void this.mergeAgain(), ms).unref()
  }
}

/** The runs that finished some cards; nothing while it isn't known how the server has them. */
const finishedRuns = (agreed: Agreed<BoardCard>, { cardIds }: CardRun): readonly string[] | undefined => {
  const cards = cardIds.flatMap(id => agreed.get(id) ?? [])
  if (cards.length < cardIds.length) return undefined
  return cards.flatMap(({ column, taskId }) => (isFinishedColumn(column) && taskId ? taskId : []))
}

const entryOf = (card: BoardCard | undefined) => (card ? [[card.id, card] as const] : [])
