/** One person's computer as far as the team's cards, notes and sprints go: an office that only keeps them, and its line to the server. */
import { vi } from 'vitest'
import { LiveSync } from '../../../src/main/server/liveSync'
import type { Table } from '../../../src/main/server/serverCopy'
import { boardMethods } from '../../../src/main/office/board/board'
import { cardMethods } from '../../../src/main/office/board/cardChanges'
import { Cards } from '../../../src/main/office/board/cards'
import { notesMethods } from '../../../src/main/office/board/notes'
import { sharingMethods } from '../../../src/main/office/board/sharing'
import type { Office } from '../../../src/main/office/office'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Note } from '../../../src/shared/documents/notes'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { standInCopy, type Tables } from '../../kit/standInCopy'

type News = readonly [table: Table, id: string, at: number | undefined]

export class Desk {
  readonly name: string
  readonly office: Office
  /** Nothing gets through, or the answer to the next request gets lost. */
  line: 'up' | 'cut' | 'loses an answer' = 'up'
  isOut = false
  /** What the server says gets here only when all is quiet. */
  isLate = false
  /** By how much its clock is fast, in milliseconds. */
  ahead = 0
  /** What the server has said, and hasn't got here yet. */
  #news: News[] = []
  readonly #copy: ReturnType<typeof standInCopy>
  /** Decides how long the next request takes, from the seed on. */
  #pace: number

  constructor(name: string, rows: Tables, pace: number, onWrite: () => void) {
    this.name = name
    this.#pace = pace
    this.#copy = standInCopy(rows, name)
    const { copy } = this.#copy
    for (const [asked, answer] of Object.entries(copy)) {
      if (typeof answer !== 'function' || asked === 'listen' || asked === 'leave') continue
      const throughLine = async (...how: readonly unknown[]): Promise<unknown> => {
        if (this.line === 'cut') throw new Error('There is no network.')
        // What others ask meanwhile may overtake it.
        await this.#travel()
        const found: unknown = await answer(...how)
        onWrite()
        await this.#travel()
        if (this.line !== 'loses an answer') return found
        this.line = 'up'
        throw new Error('The answer got lost.')
      }
      Object.assign(copy, { [asked]: throughLine })
    }
    this.office = keeperOf()
  }

  /** The app starts. It still knows what it had, and what the server had. */
  async start(): Promise<void> {
    const target = sharingMethods.syncTarget.call(this.office)
    const sync = new LiveSync(this.#copy.copy, target, this.name)
    this.office.setSync(sync)
    await sync.start()
  }

  async #travel(): Promise<void> {
    this.#pace = (this.#pace * 16_807 + 1) % (2 ** 31 - 1)
    for (let turns = this.#pace % 8; turns > 0; turns -= 1) await Promise.resolve()
  }

  setOut(isOut: boolean): void {
    this.isOut = isOut
    this.#copy.setInSight(!isOut)
  }

  hear(...news: News): void {
    if (this.line !== 'cut' && !this.isOut) this.#news.push(news)
  }

  takeNews(): void {
    if (this.isLate) return
    for (const [table, id, at] of this.#news.splice(0)) this.#copy.tell(table, id, at)
  }

  async catchUp(): Promise<void> {
    await (this.office.sync as LiveSync).catchUp({ mayHaveMissed: true })
  }

  save(card: BoardCard): void {
    this.#byItsClock(office => {
      office.board.put(card)
      office.saveBoard()
    })
  }

  saveSprint(changed: Sprint): void {
    this.#byItsClock(office => {
      office.sprints = [...office.sprints.filter(({ id }) => id !== changed.id), changed]
      office.saveSprints()
    })
  }

  delete(id: string): void {
    this.#byItsClock(office => office.deleteCard(id))
  }

  /** Changes a note as it stands on the person's screen. */
  saveNote(note: Pick<Note, 'id' | 'body'>): void {
    this.#byItsClock(office => void office.saveNote(note))
  }

  deleteNote(id: string): void {
    this.#byItsClock(office => office.deleteNote(id))
  }

  #byItsClock(change: (office: Office) => void): void {
    vi.setSystemTime(Date.now() + this.ahead)
    change(this.office)
    vi.setSystemTime(Date.now() - this.ahead)
  }

  close(): void {
    this.office.setSync(undefined)
    for (const cancel of this.office.timers.values()) cancel()
  }
}

/** An office without agents, files or a window. What travels is kept by an office's own rules. */
const keeperOf = (): Office => {
  const nothing = (): void => undefined
  const timers = new Map<string, () => void>()
  const keeper = {
    ...boardMethods,
    ...cardMethods,
    ...notesMethods,
    ...sharingMethods,
    isShared: () => true,
    board: new Cards(),
    sprints: [] as readonly Sprint[],
    sprintSeen: new Map<string, Sprint>(),
    pushCards: new Set<string>(),
    notes: [] as readonly Note[],
    get teamNotes(): readonly Note[] {
      return keeper.notes
    },
    notesHeard: new Map<string, string>(),
    notesDue: new Map<string, Note>(),
    putNote: (note: Note): Note => {
      keeper.notes = [...keeper.notes.filter(({ id }) => id !== note.id), note]
      return note
    },
    dropNote: (id: string): void => {
      keeper.notes = keeper.notes.filter(note => note.id !== id)
    },
    settings: {},
    state: { deletedCards: [] as readonly string[], deletedNotes: [] as readonly string[] },
    joined: new AbortController(),
    timers,
    setTimer: (name: string, ms: number, run: () => void): void => {
      timers.get(name)?.()
      const timer = setTimeout(() => {
        timers.delete(name)
        run()
      }, ms)
      timers.set(name, () => clearTimeout(timer))
    },
    sprintById: (id: string) => keeper.sprints.find(sprint => sprint.id === id),
    receivedCard: (card: BoardCard) => card,
    saveBoard: (received?: ReadonlySet<string>): void => {
      const office = keeper as unknown as Office
      office.settleCards(received)
      office.flushSoon()
    },
    cardRuns: () => [],
    ...Object.fromEntries(UNUSED.map(name => [name, nothing])),
  }
  return keeper as unknown as Office
}

const UNUSED = [
  'emit',
  'followTeammate',
  'freeWaiting',
  'mayAssign',
  'notifyMyReviews',
  'persist',
  'pumpSoon',
  'pumpSprints',
  'refreshOutcome',
  'soon',
  'stopDeleted',
  'tellDeleted',
  'watchPullRequests',
  'writeSprints',
] as const satisfies readonly (keyof Office)[]
