/**
 * Keeps a project and one copy of it on the team server the same: they are merged by time of change, at first and
 * whenever the connection is back, and in between every change travels as it is made.
 */
import { takingTurns } from '../../shared/basics/takingTurns'
import { justAfter, type Timestamp } from '../../shared/basics/timestamp'
import type { BoardCard } from '../../shared/board/board'
import { type Sprint, stillClosed } from '../../shared/planning/sprints'
import { isEdited } from '../../shared/server/teamCards'
import type { CardRun, LocalChange, RemoteChange, SyncTarget, TeamSync } from '../office/board/sharing'
import { difference, withChanges } from '../files/versions'
import { Agreed, AgreedCards } from './agreed'
import { CardRuns } from './cardRuns'
import { db, me } from './client'
import { NoteSync } from './noteSync'
import { type Rows, ServerCopy, type Table } from './serverCopy'
import { Unheard } from './unheard'
import {
  fromCardRow,
  fromSprintRow,
  isoTime,
  isSoundId,
  type Synced,
  type SyncedRow,
  timeOf,
  toCardRow,
  toSprintRow,
} from './syncRows'

/** What a merge reads of a table: when each row was changed, and those that may be newer than what is here. */
type Found<Row> = { readonly times: ReadonlyMap<string, Timestamp>; readonly rows: readonly Row[] }

/** How long after a failure it is tried again. Each further failure doubles that, up to three quarters of an hour. */
export const waitAfter = (failures: number): number => 5000 * 2 ** Math.min(failures, 9)

/** When a merge looks for what was sent and never came back. */
const UNHEARD_MS = 60_000
const SOON_MS = 2000

/** How long a busy server may take to tell that a note was deleted. After that it comes back with what was written here. */
const DELETION_MS = 15_000

/** A single change is taken over at once. Those that follow are gathered, since each new card sends the whole board. */
const GATHER_MS = 250

/** Fails when the copy can't be read whole, since what is missing there counts as older than what is here. */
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
  private readonly notes: NoteSync
  private readonly agreed: AgreedCards
  private readonly agreedSprints: Agreed<Sprint>
  private readonly inTurn = takingTurns()
  /** What came live, or was deleted here, since the merge began to read. It is newer than what that finds. */
  private readonly touched = new Set<string>()
  private readonly unheard = new Unheard()
  private readonly runs: CardRuns
  /** What came live and is taken over soon, by the record's id. */
  private readonly arrived = new Map<string, RemoteChange>()
  /** What came live for a record that was on its way up. It counts if that isn't written after all. */
  private readonly heldBack = new Map<string, RemoteChange>()
  private takeOver: NodeJS.Timeout | undefined
  private lastTaken = 0
  private failures = 0
  /** The merge that is due was brought forward. Should it fail all the same, the next ones keep to their times. */
  private isHurried = false
  private again: NodeJS.Timeout | undefined
  private stopped = false

  constructor(copy: ServerCopy, target: SyncTarget, userId: string) {
    this.copy = copy
    this.target = target
    this.userId = userId
    this.agreed = new AgreedCards(copy.remoteId)
    this.agreedSprints = new Agreed<Sprint>('sprints', copy.remoteId)
    this.notes = new NoteSync({ copy, target, userId, mergeSoon: () => this.mergeIn(DELETION_MS) })
    const server = {
      begin: (run: CardRun) => copy.beginRun(run, this.agreed.finishedRuns(run.cardIds)),
      cards: async (ids: readonly string[]) => this.cardsIn(await copy.rowsOf('cards', ids)),
      agreed: (ids: readonly string[]) => byId(ids.flatMap(id => this.agreed.base(id) ?? [])),
    }
    this.runs = new CardRuns(server, target)
  }

  async start(): Promise<void> {
    await this.inTurn(() => this.merge())
    await this.copy.listen({
      onRow: {
        cards: row => this.take(row.id, { cards: this.cardsIn([row]) }),
        notes: row => {
          this.notes.hear(row)
          this.takeSoon()
        },
        sprints: row => this.take(row.id, { sprints: sprintsIn([row]) }),
      },
      onEcho: (id, table, at) => {
        // What others did before it is overwritten there.
        this.arrived.delete(id)
        this.heldBack.delete(id)
        this.unheard.heard(id)
        void this.inTurn(() => this.takeEcho(id, table, at)).catch(this.failedToTake)
      },
      onDeletion: (table, id, isBack) => {
        if (table === 'cards' && !isBack) this.take(id, { deleteCard: id })
        if (table === 'notes') {
          this.notes.hearDeletion(id, isBack)
          this.takeSoon()
        }
      },
      onLive: () => {
        // What is on its way up now may arrive before the server begins to tell.
        void this.inTurn(async () => this.unheard.live())
        void this.mergeAgain()
      },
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
    this.arrived.clear()
    this.notes.end()
    this.copy.leave()
  }

  /** Fails when the server didn't take the change. A later merge sends it. */
  async push(change: LocalChange): Promise<void> {
    const { card = [], cards = [], sprint = [], deleteCard, deleteNote } = change
    const changed = this.unsentStill([card, cards].flat())
    if (deleteCard) this.touched.add(deleteCard)
    if (deleteNote) this.notes.hearLocalDeletion(deleteNote)
    try {
      await this.announced([changed, sprint].flat(), () => this.inTurn(() => this.send(change, changed)))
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

  /** Fails when the server doesn't answer. A later merge asks again. */
  async settleRuns(): Promise<void> {
    try {
      const cards = this.target.cards(await this.runs.settle())
      // Nobody who starts a card waits for that, and a merge makes up for it.
      if (cards.length) void this.push({ cards }).catch(() => undefined)
    } catch (error) {
      this.mergeLater()
      throw error
    }
  }

  private async announced(entries: readonly Synced[], write: () => Promise<void>): Promise<void> {
    const ids = entries.map(({ id }) => id)
    this.unheard.sending(ids)
    try {
      await write()
    } finally {
      this.unheard.sent(ids)
    }
  }

  /** Those that no merge has sent meanwhile. To send one again would bring it back if it was deleted since. */
  private unsentStill(cards: readonly BoardCard[]): readonly BoardCard[] {
    return cards.filter(({ id, updatedAt }) => this.agreed.get(id)?.updatedAt !== updatedAt)
  }

  private async send(
    { sprint, deleteCard, note, deleteNote }: LocalChange,
    changed: readonly BoardCard[],
  ): Promise<void> {
    const cards = this.unsentStill(changed)
    for (const card of changed) if (!cards.includes(card)) this.leaveUnwritten(card.id)
    await this.write({ cards, sprints: sprint ? [sprint] : [] })
    // If it is back by now, somebody had changed it.
    if (deleteCard && !this.target.cards([deleteCard]).length) await this.removeCard(deleteCard)
    if (note) await (note.individual ? this.notes.remove(note.id) : this.notes.send(note.id))
    if (deleteNote) await this.notes.remove(deleteNote)
  }

  private async write({ cards = [], sprints = [] }: RemoteChange): Promise<void> {
    const { copy, userId } = this
    const { remoteId } = copy
    const due = this.due(cards).filter(isSound)
    for (const card of cards) if (!due.includes(card)) this.leaveUnwritten(card.id)
    for (const sprint of sprints.filter(isSound)) await this.sendSprint(sprint)
    // A new one may be there by now, though no answer said so, and somebody may have changed it since.
    const before = due.flatMap(({ id }) => {
      const base = this.agreed.base(id)
      return base ? [[id, isoTime(timeOf(base))]] : []
    })
    const rows = due.map(card => toCardRow(remoteId, card, userId))
    this.agreed.offer(due)
    const changed = new Set(await copy.writeCards(rows, Object.fromEntries(before)))
    this.agreed.set(due.filter(({ id }) => !changed.has(id)))
    this.agreed.refused(changed)
    if (!changed.size) return
    // Nothing of them went up. What comes of both sides' changes is sent by the office.
    for (const id of changed) {
      this.heldBack.delete(id)
      this.unheard.heard(id)
    }
    this.takeCards(this.cardsIn(await copy.rowsOf('cards', [...changed])))
  }

  /** Sends a sprint as it is now over the version that it was made from. */
  private async sendSprint(sprint: Sprint): Promise<void> {
    const { copy, userId, agreedSprints: agreed } = this
    const { id } = sprint
    const now = this.target.sprints().find(other => other.id === id)
    if (now?.updatedAt !== sprint.updatedAt) return this.leaveUnwritten(id)
    const row = toSprintRow(copy.remoteId, sprint, userId)
    const before = agreed.get(id)
    const isFirst = !agreed.base(id)
    agreed.offer([sprint])
    const isWritten = before
      ? await copy.replace('sprints', toSprintRow(copy.remoteId, before, userId), row)
      : (await copy.add('sprints', [row])).has(id)
    if (isWritten) return agreed.set([sprint])
    // What is there was never made from this one.
    if (isFirst) agreed.forget(id)
    this.heldBack.delete(id)
    this.unheard.heard(id)
    const theirs = sprintsIn(await copy.rowsOf('sprints', [id]))
    if (theirs.length) this.takeSprints(theirs)
    else agreed.forget(id)
  }

  /** Takes over sprints as the server has them, beside what was changed on them here since both were the same. */
  private takeSprints(found: readonly Sprint[]): void {
    const { target, agreedSprints: agreed } = this
    const sprints = found.filter(sprint => timeOf(sprint) >= agreed.timeOf(sprint.id))
    if (this.stopped || !sprints.length) return
    const here = new Map(target.sprints().map(sprint => [sprint.id, sprint]))
    const both = sprints.map(theirs => {
      const mine = here.get(theirs.id)
      return mine ? sprintOfBoth(agreed.base(theirs.id), mine, theirs) : theirs
    })
    target.applyRemote({ sprints: both })
    agreed.set(sprints)
    for (const sprint of both) {
      if (!sprints.includes(sprint)) void this.push({ sprint }).catch(() => undefined) // A merge makes up for it.
    }
  }

  /** Takes a card off the server that was deleted here. What somebody has changed in it since brings it back. */
  private async removeCard(id: string): Promise<void> {
    const { agreed, copy } = this
    for (let before = agreed.base(id); ;) {
      const isGone = await copy.remove('cards', id, before && timeOf(before))
      const [theirs] = isGone || !before ? [] : this.cardsIn(await copy.rowsOf('cards', [id]))
      if (!theirs || !before || timeOf(theirs) === timeOf(before)) return agreed.forget(id)
      if (isEdited(theirs, before)) return this.takeCards([theirs])
      before = theirs
    }
  }

  /**
   * Takes over cards as the server has them, beside what was changed on them here since both were the same. The server may
   * tell late of a version that was replaced since.
   */
  private takeCards(found: readonly BoardCard[]): void {
    const { target, agreed } = this
    const cards = found.filter(card => timeOf(card) >= agreed.timeOf(card.id))
    if (this.stopped || !cards.length) return
    const ids = cards.map(({ id }) => id)
    const here = byId(target.cards(ids))
    const changed = cards.flatMap(theirs => {
      const mine = here.get(theirs.id)
      const before = mine && agreed.beforeBoth(mine, theirs)
      return before ? [[theirs.id, before] as const] : []
    })
    target.applyRemote({ cards, agreedCards: new Map(changed) })
    const now = byId(target.cards(ids))
    // What is done here with a card that came, such as landing its work, is no change of it.
    agreed.set(
      cards.map(card => {
        const taken = now.get(card.id)
        return taken?.updatedAt === card.updatedAt ? taken : card
      }),
    )
  }

  /** Somebody deleted a card. What was changed on it here, and they never saw, brings it back. */
  private dropCard(id: string): void {
    const { target, agreed } = this
    const [mine] = target.cards([id])
    const before = mine && agreed.before(mine)
    const isBack = before && isEdited(mine, before)
    agreed.forget(id, isBack ? before : undefined)
    if (!isBack) return target.applyRemote({ deleteCard: id })
    void this.push({ card: mine }).catch(() => undefined) // A merge makes up for it.
  }

  /**
   * Those of some cards that may go up now. Of others a newer version is on its way too, or what was changed on them
   * has been given up for a teammate's since.
   */
  private due(cards: readonly BoardCard[]): readonly BoardCard[] {
    const undecided = this.runs.undecided()
    const here = byId(this.target.cards(cards.map(({ id }) => id)))
    return cards.filter(({ id, updatedAt }) => here.get(id)?.updatedAt === updatedAt && !undecided.has(id))
  }

  /** Takes over a change from another computer soon. */
  private take(id: string, change: RemoteChange): void {
    if (this.stopped || !isSoundId(id)) return
    if (this.unheard.has(id)) return this.holdBack(id, change)
    this.touched.add(id)
    this.arrived.set(id, change)
    this.takeSoon()
  }

  /**
   * What was deleted before gets a later time than it was sent with. Until that is known here, what the server tells late of
   * older versions passes for newer.
   */
  private async takeEcho(id: string, table: Table, at: Timestamp): Promise<void> {
    if (table === 'notes') return this.notes.takeEcho(id, at)
    if (table !== 'cards' || !this.agreed.get(id) || at <= this.agreed.timeOf(id)) return
    this.takeCards(this.cardsIn(await this.copy.rowsOf('cards', [id])))
  }

  private holdBack(id: string, change: RemoteChange): void {
    this.heldBack.set(id, change)
    // Should what was sent never come back, a merge finds out.
    this.again ??= setTimeout(() => void this.mergeAgain(), UNHEARD_MS).unref()
  }

  /** A card was on its way up, but is the server's already, or isn't to go there. */
  private leaveUnwritten(id: string): void {
    this.unheard.heard(id)
    const change = this.heldBack.get(id)
    if (!change || this.unheard.has(id)) return
    this.heldBack.delete(id)
    this.take(id, change)
  }

  private takeSoon(): void {
    if (this.stopped) return
    const wait = Date.now() - this.lastTaken < GATHER_MS ? GATHER_MS : 0
    this.takeOver ??= setTimeout(() => this.takeArrived(), wait)
  }

  private takeArrived(): void {
    const arrived = [...this.arrived]
    clearTimeout(this.takeOver)
    this.takeOver = undefined
    this.arrived.clear()
    const changes: RemoteChange[] = []
    for (const [id, change] of arrived) {
      // Something newer may have been sent from here by now.
      if (this.unheard.has(id)) this.holdBack(id, change)
      else changes.push(change)
    }
    this.lastTaken = Date.now()
    // Whether a note that is on its way up was made from this one shows once it is there.
    this.inTurn(() => this.notes.takeArrived()).catch(this.failedToTake)
    if (!changes.length) return
    const gone = changes.filter(({ deleteCard }) => deleteCard)
    try {
      for (const { deleteCard = '' } of gone) this.dropCard(deleteCard)
      this.takeSprints(changes.flatMap(({ sprints = [] }) => sprints))
      this.takeCards(changes.flatMap(({ cards = [] }) => cards))
    } catch (error) {
      this.failedToTake(error)
    }
  }

  private readonly failedToTake = (error: unknown): void => {
    console.error("Couldn't take over what a teammate changed", error)
    this.mergeLater()
  }

  /** Takes over what is newer in the copy, and sends what is newer here. */
  private async merge(): Promise<void> {
    const { target } = this
    await this.runs.settleAnew()
    this.takeArrived()
    this.touched.clear()
    this.heldBack.clear()
    const [sprints, cards] = await Promise.all([
      this.find('sprints', this.heardSprints),
      this.find('cards', this.heardCards),
    ])
    if (this.stopped) return
    // What is newer here goes up again, and what is missing there wasn't deleted.
    const { agreed, agreedSprints, touched } = this
    if (agreed.isSetBack(cards.times, touched) || agreedSprints.isSetBack(sprints.times, touched)) {
      agreed.clear()
      agreedSprints.clear()
    }
    this.takeSprints(sprintsIn(this.newer(sprints.rows, this.heardSprints())))
    agreedSprints.set(target.sprints().filter(sprint => timeOf(sprint) === sprints.times.get(sprint.id)))
    await this.settleDeletions(cards.times)
    this.takeCards(this.cardsIn(this.newer(cards.rows, this.heardCards())))
    agreed.set(target.board().filter(card => timeOf(card) === cards.times.get(card.id)))
    const mine = {
      sprints: this.unsent(target.sprints(), sprints.times),
      cards: this.unsent(target.board(), cards.times),
    }
    await this.announced([...mine.sprints, ...mine.cards], () => this.write(mine))
    await this.notes.merge()
    this.failures = 0
    this.isHurried = false
  }

  /** The cards in the latest versions that both this computer and the server are known to have had. */
  private readonly heardCards = (): readonly BoardCard[] =>
    this.target.board().map(card => this.agreed.before(card) ?? card)

  private readonly heardSprints = (): readonly Sprint[] =>
    this.target.sprints().map(sprint => this.agreedSprints.before(sprint) ?? sprint)

  /** What was deleted on one side while they were apart goes on the other too, unless it was changed there since. */
  private async settleDeletions(times: ReadonlyMap<string, Timestamp>): Promise<void> {
    const { target, agreed, touched } = this
    const board = target.board()
    const here = new Set(board.map(({ id }) => id))
    for (const id of target.deletedCards()) {
      if (here.has(id) || !agreed.base(id) || !times.has(id)) continue
      touched.add(id)
      await this.removeCard(id)
    }
    const gone = board.filter(card => {
      const before = agreed.get(card.id)
      return before && !times.has(card.id) && !touched.has(card.id) && !isEdited(card, before)
    })
    // With the whole copy gone, what is here is all they have.
    if (gone.length && (await this.copy.isThere())) for (const { id } of gone) this.dropCard(id)
  }

  /** Reads whole rows only from the first on that is newer than what is here: mostly none are. */
  private async find<T extends 'cards' | 'sprints'>(
    table: T,
    here: () => readonly Synced[],
  ): Promise<Found<Rows[T]>> {
    const times = await this.copy.times(table)
    const known = timesOf(here())
    let first = Infinity
    for (const [id, at] of times) if (isSoundId(id) && at > (known.get(id) ?? -1)) first = Math.min(first, at)
    if (first === Infinity) return { times, rows: [] }
    const rows = await this.copy.rowsSince(table, first)
    for (const { id, updated_at: at } of rows) times.set(id, Date.parse(at))
    return { times, rows }
  }

  private newer<Row extends SyncedRow>(rows: readonly Row[], here: readonly Synced[]): readonly Row[] {
    const known = timesOf(here)
    const isNewer = ({ id, updated_at: at }: Row): boolean => Date.parse(at) > (known.get(id) ?? -1)
    return rows.filter(row => isSound(row) && !this.touched.has(row.id) && isNewer(row))
  }

  private cardsIn(rows: readonly Rows['cards'][]): readonly BoardCard[] {
    return rows.flatMap(row => fromCardRow(row, this.userId) ?? [])
  }

  private unsent<Kind extends Synced>(
    here: readonly Kind[],
    times: Found<unknown>['times'],
  ): readonly Kind[] {
    return here.filter(entry => !this.touched.has(entry.id) && timeOf(entry) > (times.get(entry.id) ?? -1))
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

const sprintsIn = (rows: readonly Rows['sprints'][]) => rows.flatMap(row => fromSprintRow(row) ?? [])

/**
 * A teammate's version of a sprint with what was changed here since `before`, when both had the same. Of what both
 * changed, the newer version's counts, and all of the newer one where nobody knows what was before. It is theirs itself when
 * nothing is left of the changes here.
 */
const sprintOfBoth = (before: Sprint | undefined, mine: Sprint, theirs: Sprint): Sprint => {
  const isNewer = timeOf(mine) > timeOf(theirs)
  if (before ? timeOf(mine) <= timeOf(before) : !isNewer) return theirs
  const [newer, older] = isNewer ? [mine, theirs] : [theirs, mine]
  const both = stillClosed(before ? withChanges(before, newer, older) : mine, theirs)
  if (difference(theirs, both) !== 'content') return theirs
  return { ...both, updatedAt: Math.max(timeOf(mine), justAfter(timeOf(theirs), both)) }
}

const isSound = ({ id }: { readonly id: string }): boolean => isSoundId(id)

const byId = (cards: readonly BoardCard[]): ReadonlyMap<string, BoardCard> =>
  new Map(cards.map(card => [card.id, card]))

const timesOf = (entries: readonly Synced[]): ReadonlyMap<string, Timestamp> =>
  new Map(entries.map(entry => [entry.id, timeOf(entry)]))
