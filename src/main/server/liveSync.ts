/**
 * Keeps a project and one copy of it on the team server the same: they are merged by time of change, at first and
 * whenever the connection is back, and in between every change travels as it is made.
 *
 * All that reads or writes the copy takes turns, and what is taken over is always what the copy has at that moment. So it
 * doesn't matter how late the server tells of a change, or in which order.
 */
import { justAfter, type Timestamp } from '../../shared/basics/timestamp'
import type { BoardCard } from '../../shared/board/board'
import { type Sprint, stillClosed } from '../../shared/planning/sprints'
import { isEdited } from '../../shared/server/teamCards'
import type { CardRun, Claim, LocalChange, RemoteChange, SyncTarget, TeamSync } from '../office/board/sharing'
import { difference, withChanges } from '../files/versions'
import { Agreed, AgreedCards, turnsWith } from './agreed'
import { CardRuns } from './cardRuns'
import { db, me } from './client'
import { NoteSync } from './noteSync'
import { type Rows, ServerCopy } from './serverCopy'
import { Told } from './told'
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

const SOON_MS = 2000

/** The time of the version that something new on the server replaces: it has none. */
const NEVER = 0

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
  private readonly notes: NoteSync
  private readonly agreed: AgreedCards
  private readonly agreedSprints: Agreed<Sprint>
  private readonly inTurn: ReturnType<typeof turnsWith>
  private readonly runs: CardRuns
  private readonly told = { cards: new Told(), sprints: new Told() }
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
    this.inTurn = turnsWith(copy.remoteId)
    this.agreed = new AgreedCards(copy.remoteId)
    this.agreedSprints = new Agreed<Sprint>('sprints', copy.remoteId)
    this.notes = new NoteSync({ copy, target, userId })
    const server = {
      begin: (run: CardRun) => copy.beginRun(run, this.agreed.finishedRuns(run.cardIds)),
      cards: async (ids: readonly string[]) => this.cardsIn(await copy.rowsOf('cards', ids)),
      agreed: (ids: readonly string[]) => byId(ids.flatMap(id => this.agreed.base(id) ?? [])),
      agree: (cards: readonly BoardCard[]) => {
        this.agreed.set(cards)
        // They were read between the turns, so the server may have newer ones by now.
        for (const { id } of cards) this.told.cards.hear(id)
        this.takeSoon()
      },
    }
    this.runs = new CardRuns(server, target)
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
        if (table === 'notes') this.notes.hear(id, at)
        else this.told[table].hear(id, at)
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
    this.notes.end()
    this.copy.leave()
  }

  /** Fails when the server didn't take the change. A later merge sends it. */
  async push(change: LocalChange): Promise<void> {
    if (change.deleteNote) this.notes.hearLocalDeletion(change.deleteNote)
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

  claim(work: string, lastsMs: number): Promise<Claim | undefined> {
    return this.copy.claim(work, lastsMs)
  }

  endClaim(work: string): Promise<void> {
    return this.copy.endClaim(work)
  }

  private async send({ card, cards = [], sprint, deleteCard, note, deleteNote }: LocalChange): Promise<void> {
    // To send one again that a merge has sent meanwhile would bring it back if it was deleted since.
    const unsent = [card ?? [], cards]
      .flat()
      .filter(({ id, updatedAt }) => this.agreed.get(id)?.updatedAt !== updatedAt)
    await this.write({ cards: unsent, sprints: sprint ? [sprint] : [] })
    // If it is back by now, somebody had changed it.
    if (deleteCard && !this.target.cards([deleteCard]).length) await this.removeCard(deleteCard)
    if (note) await (note.individual ? this.notes.remove(note.id) : this.notes.send(note.id))
    if (deleteNote) await this.notes.removeDeleted(deleteNote)
  }

  /**
   * Writes each over the version that it was made from. A merge, which has just looked at all of them, gives the `times` of
   * those that are there.
   */
  private async write(
    { cards = [], sprints = [] }: RemoteChange,
    times?: ReadonlyMap<string, Timestamp>,
  ): Promise<void> {
    const { agreed, copy, userId } = this
    for (const sprint of sprints.filter(isSound)) await this.sendSprint(sprint)
    // Whether the server has what got no answer shows now.
    if (!times) await this.lookAtCards(agreed.inDoubt(cards.map(({ id }) => id)))
    const due = this.due(cards).filter(isSound)
    const before = due.map(({ id }) => {
      const base = agreed.base(id)
      return [id, isoTime(base ? timeOf(base) : (times?.get(id) ?? NEVER))] as const
    })
    const rows = due.map(card => toCardRow(copy.remoteId, card, userId, this.target.hires))
    agreed.offer(due)
    const changed = new Set(await copy.writeCards(rows, Object.fromEntries(before)))
    agreed.set(due.filter(({ id }) => !changed.has(id)))
    agreed.refused(changed)
    // Nothing of them went up. What comes of both sides' changes is sent by the office.
    await this.lookAtCards([...changed])
  }

  /** Sends a sprint as it is now over the version that it was made from. */
  private async sendSprint(sprint: Sprint): Promise<void> {
    const { copy, userId, agreedSprints: agreed } = this
    const { id } = sprint
    await this.lookAtSprints(agreed.inDoubt([id]))
    const now = this.target.sprints().find(other => other.id === id)
    if (now?.updatedAt !== sprint.updatedAt) return
    const row = toSprintRow(copy.remoteId, sprint, userId)
    const before = agreed.get(id)
    agreed.offer([sprint])
    const isWritten = before
      ? await copy.replace('sprints', toSprintRow(copy.remoteId, before, userId), row)
      : (await copy.add('sprints', [row])).has(id)
    if (isWritten) return agreed.set([sprint])
    agreed.refused([id])
    await this.lookAtSprints([id])
  }

  /** Takes over some sprints as the server has them now. */
  private async lookAtSprints(ids: readonly string[]): Promise<void> {
    if (!ids.length) return
    const { rows, gone } = await this.copy.look('sprints', ids)
    this.takeSprints(sprintsIn(rows))
    this.agreedSprints.refused(ids)
    for (const id of gone) this.agreedSprints.forget(id)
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
    let before = agreed.base(id)
    while (before && !(await copy.remove('cards', id, timeOf(before)))) {
      const [theirs] = this.cardsIn((await copy.look('cards', [id])).rows)
      if (!theirs || timeOf(theirs) === timeOf(before)) break
      if (isEdited(theirs, before)) {
        agreed.forget(id)
        return this.takeCards([theirs])
      }
      before = theirs
    }
    agreed.forget(id)
  }

  /** Those that were deleted here, and that the server isn't known to have taken off. */
  private deletedHere(): readonly string[] {
    const { target, agreed } = this
    return target.deletedCards().filter(id => agreed.base(id) && !target.cards([id]).length)
  }

  /** Takes off the server what was deleted here, of those that are there. */
  private async removeDeleted(there: { readonly has: (id: string) => boolean }): Promise<void> {
    for (const id of this.deletedHere()) if (there.has(id)) await this.removeCard(id)
  }

  /** Takes over some cards as the server has them now, or has them no longer. */
  private async lookAtCards(ids: readonly string[]): Promise<void> {
    if (!ids.length) return
    const { rows, gone } = await this.copy.look('cards', ids)
    this.takeCards(this.cardsIn(rows))
    for (const id of gone) this.dropCard(id)
    await this.removeDeleted(new Set(rows.map(({ id }) => id)))
    this.agreed.refused(ids)
  }

  /** Takes over cards as the server has them, beside what was changed on them here since both were the same. */
  private takeCards(found: readonly BoardCard[]): void {
    const { target, agreed } = this
    const here = byId(target.cards(found.map(({ id }) => id)))
    const deleted = new Set(this.deletedHere())
    const cards = found.filter(theirs => {
      const { id } = theirs
      if (deleted.has(id)) return false
      const [mine, known] = [here.get(id), agreed.timeOf(id)]
      // Git may have set it back to an older state here, or taken it off the board.
      return timeOf(theirs) > known || (timeOf(theirs) === known && !(mine && timeOf(mine) >= known))
    })
    if (this.stopped || !cards.length) return
    const changed = cards.flatMap(theirs => {
      const mine = here.get(theirs.id)
      const before = mine && agreed.beforeBoth(mine, theirs)
      return before ? [[theirs.id, before] as const] : []
    })
    target.applyRemote({ cards, agreedCards: new Map(changed) })
    const now = byId(target.cards(cards.map(({ id }) => id)))
    // What is done here with a card that came, such as landing its work, is no change of it.
    agreed.set(
      cards.map(card => {
        const taken = now.get(card.id)
        return taken?.updatedAt === card.updatedAt ? taken : card
      }),
    )
  }

  /** The server has a card no longer. What was changed on it here, and they never saw, brings it back. */
  private dropCard(id: string): void {
    const { target, agreed } = this
    const [mine] = target.cards([id])
    const before = agreed.get(id)
    if (!before) return agreed.forget(id, mine && agreed.base(id)) // It is new, or goes up again.
    const isBack = mine && timeOf(mine) > timeOf(before) && isEdited(mine, before)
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

  private takeSoon(): void {
    if (this.stopped) return
    const wait = Date.now() - this.lastTaken < GATHER_MS ? GATHER_MS : 0
    this.takeOver ??= setTimeout(() => {
      this.takeOver = undefined
      this.lastTaken = Date.now()
      void this.inTurn(() => this.takeTold()).catch(this.failedToTake)
    }, wait)
  }

  /** Takes over what the server told of, unless it is known here by now. */
  private async takeTold(): Promise<void> {
    if (this.stopped) return
    const { told, agreed, agreedSprints } = this
    await told.sprints.take(agreedSprints, ids => this.lookAtSprints(ids))
    await told.cards.take(agreed, async ids => {
      await this.lookAtCards(ids)
      // Of one that is new here, nobody may have said that the server had it before it was deleted there.
      await this.write({ cards: this.target.cards(ids).filter(({ id }) => !agreed.get(id)) })
    })
    await this.notes.takeTold()
  }

  private readonly failedToTake = (error: unknown): void => {
    console.error("Couldn't take over what a teammate changed", error)
    this.mergeLater()
  }

  /** Takes over what is newer in the copy, and sends what is newer here. */
  private async merge(): Promise<void> {
    const { target, agreed, agreedSprints } = this
    await this.runs.settleAnew()
    await this.takeTold()
    const [sprints, cards] = await Promise.all([
      this.find('sprints', this.heardSprints),
      this.find('cards', this.heardCards),
    ])
    await this.copy.ensureThere()
    if (this.stopped) return
    // What is newer here goes up again, and what is missing there wasn't deleted.
    if (agreed.isSetBack(cards.times) || agreedSprints.isSetBack(sprints.times)) {
      agreed.clear()
      agreedSprints.clear()
    }
    agreed.settle(cards.times)
    agreedSprints.settle(sprints.times)
    this.takeSprints(sprintsIn(newer(sprints.rows, this.heardSprints())))
    agreedSprints.set(target.sprints().filter(sprint => timeOf(sprint) === sprints.times.get(sprint.id)))
    this.takeCards(this.cardsIn(newer(cards.rows, this.heardCards())))
    await this.removeDeleted(cards.times)
    const gone = target.board().filter(({ id }) => agreed.get(id) && !cards.times.has(id))
    for (const { id } of gone) this.dropCard(id)
    agreed.set(target.board().filter(card => timeOf(card) === cards.times.get(card.id)))
    const mine = {
      sprints: unsent(target.sprints(), sprints.times),
      cards: unsent(target.board(), cards.times),
    }
    await this.write(mine, cards.times)
    await this.notes.merge()
    this.failures = 0
    this.isHurried = false
  }

  /** The cards in the latest versions that both this computer and the server are known to have had. */
  private readonly heardCards = (): readonly BoardCard[] =>
    this.target.board().map(card => this.agreed.before(card) ?? card)

  private readonly heardSprints = (): readonly Sprint[] =>
    this.target.sprints().map(sprint => this.agreedSprints.before(sprint) ?? sprint)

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

  private cardsIn(rows: readonly Rows['cards'][]): readonly BoardCard[] {
    return rows.flatMap(row => fromCardRow(row, this.userId, this.target.hires) ?? [])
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
  return { ...both, updatedAt: justAfter(Math.max(timeOf(mine), timeOf(theirs)), both) }
}

/** Those rows that are newer than what is here. */
const newer = <Row extends SyncedRow>(rows: readonly Row[], here: readonly Synced[]): readonly Row[] => {
  const known = timesOf(here)
  return rows.filter(row => isSound(row) && Date.parse(row.updated_at) > (known.get(row.id) ?? -1))
}

const unsent = <Kind extends Synced>(
  here: readonly Kind[],
  times: Found<unknown>['times'],
): readonly Kind[] => here.filter(entry => timeOf(entry) > (times.get(entry.id) ?? -1))

const isSound = ({ id }: { readonly id: string }): boolean => isSoundId(id)

const byId = (cards: readonly BoardCard[]): ReadonlyMap<string, BoardCard> =>
  new Map(cards.map(card => [card.id, card]))

const timesOf = (entries: readonly Synced[]): ReadonlyMap<string, Timestamp> =>
  new Map(entries.map(entry => [entry.id, timeOf(entry)]))
