/**
 * People who share a project, each at a computer of their own: Ana owns the team, and Ben and Cleo joined it. What they
 * type is made of words that nobody else types, so each can be found again.
 */
import './standIns'
import type { ProjectShare } from '../../../src/shared/app/projects'
import { MINUTE } from '../../../src/shared/basics/durations'
import type { BoardCard } from '../../../src/shared/board/board'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import type { Note } from '../../../src/shared/documents/notes'
import { atFileEnd, setEnvironment } from '../../kit/cleanup'
import { done, newTeam, type TeamServer, teamServer } from '../../kit/teamServer'
import { clock } from '../core/clock'
import { Seat } from './seat'

const REST_MS = 1000

const NAMES = ['Ana', 'Ben', 'Cleo'] as const

/** They sign in once for all walks of a file, because that takes longer than a walk. */
let seated: Promise<readonly Seat[]> | undefined

const sitDown = async (): Promise<readonly Seat[]> => {
  clock.start(realNow())
  const seats: Seat[] = []
  for (const name of NAMES) seats.push(await Seat.take(name))
  atFileEnd(async () => {
    for (const seat of seats) {
      await seat.at(() => seat.laptop.signOff())
      seat.line.set('cut')
    }
    clock.stop()
  })
  return seats
}

/** The walk's own clock shows another time. */
const realNow = (): number => performance.timeOrigin + performance.now()

export class Crew {
  readonly seats: readonly Seat[]
  /** What somebody typed and nobody has deleted, with who it was. */
  readonly words = new Map<string, string>()
  readonly #server: TeamServer
  readonly #share: ProjectShare
  #count = 0
  #quietSince = 0

  static async gather(): Promise<Crew> {
    const server = await teamServer()
    setEnvironment(server.env)
    const seats = await (seated ??= sitDown())
    // Sign-ins last an hour, by the server's clock.
    clock.shift(realNow() - Date.now())
    const [ana, ...others] = seats.map(({ person }) => person)
    if (!ana) throw new Error('Nobody is there.')
    const teamId = await newTeam(ana, ...others)
    const row = { team_id: teamId, name: 'Bakery' }
    const { id: remoteId } = done(await ana.db.from('projects').insert(row).select().single())
    const crew = new Crew(server, seats, { teamId, remoteId, teamName: 'Harbour Bakery' })
    for (const seat of seats) await seat.at(() => seat.laptop.open(crew.#share))
    await crew.pass(1000)
    return crew
  }

  private constructor(server: TeamServer, seats: readonly Seat[], share: ProjectShare) {
    this.#server = server
    this.seats = seats
    this.#share = share
  }

  /** A number that nothing else has. */
  next(): number {
    this.#count += 1
    return this.#count
  }

  /** Somebody types a word. */
  word({ name }: Seat): string {
    const word = `word${this.next()}.`
    this.words.set(word, name)
    return word
  }

  /** Whoever deletes a text knows what it says there. */
  deleted(text: object): void {
    const seen = JSON.stringify(text)
    for (const word of this.words.keys()) if (seen.includes(word)) this.words.delete(word)
  }

  async act(seat: Seat, action: OfficeAction): Promise<void> {
    seat.at(() => seat.office.act(action))
    await this.settle()
  }

  /** Each card, with somebody who has it on their board. */
  cards(isMeant: (card: BoardCard) => boolean = () => true): readonly (readonly [Seat, BoardCard])[] {
    return this.seats.flatMap(seat =>
      seat.office.board.list.filter(isMeant).map(card => [seat, card] as const),
    )
  }

  notes(): readonly (readonly [Seat, Note])[] {
    return this.seats.flatMap(seat => seat.office.teamNotes.map(note => [seat, note] as const))
  }

  /** Waits until nothing moves on any computer, on its way, or on the server. */
  async settle(): Promise<void> {
    const lines = this.seats.map(({ line }) => line)
    const moved = (): number => lines.reduce((sum, line) => sum + line.moved, 0)
    for (let before = -1; before !== moved();) {
      before = moved()
      for (const seat of this.seats) await seat.at(() => seat.laptop.settle())
      await Promise.all(lines.map(line => line.echo()))
      // The server does one thing after another, so it has told of all that was written before this.
      await this.#server.sql('select 1')
      await Promise.all(lines.map(line => line.echo()))
    }
  }

  async pass(ms: number): Promise<void> {
    await clock.pass(ms, () => this.settle())
  }

  async rest(): Promise<void> {
    await this.pass(REST_MS)
  }

  /** Everybody has a network, and does nothing for a few minutes. */
  async becalm(): Promise<void> {
    for (const { line } of this.seats) {
      line.setLate(false)
      line.set('up')
    }
    await this.pass(4 * MINUTE)
    this.#quietSince = Date.now()
  }

  /** Whether nothing has happened since. */
  get isQuiet(): boolean {
    return Date.now() - this.#quietSince <= REST_MS
  }

  async close(): Promise<void> {
    for (const seat of this.seats) {
      seat.line.setLate(false)
      seat.line.set('up')
      seat.ahead = 0
      await seat.at(() => seat.laptop.close())
    }
    await this.#server.sql('delete from teams where id = $1', this.#share.teamId)
    await this.pass(60_000)
  }
}
