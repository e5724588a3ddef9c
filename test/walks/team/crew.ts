/**
 * People who share a project, each at a computer of their own: Ana owns the team, and Ben and Cleo joined it. What they
 * type is made of words that nobody else types, so each can be found again.
 */
import { walkClock } from './standIns'
import type { ProjectShare } from '../../../src/shared/app/projects'
import { MINUTE } from '../../../src/shared/basics/durations'
import type { BoardCard } from '../../../src/shared/board/board'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import type { Note } from '../../../src/shared/documents/notes'
import { setEnvironment } from '../../kit/cleanup'
import { done, joinTeam, newTeam, type Person, type TeamServer, teamServer } from '../../kit/teamServer'
import type { HeldTurn } from '../core/model'
import { Runs } from './runs'
import { Seat } from './seat'

type Word = {
  readonly writer: Seat
  /** The card or note that it was written in. */
  readonly place: string
  /** Whether they were in the team then, and it got there before they left. */
  isTeams: boolean
  /** Those who weren't, and haven't come back since. */
  readonly hiddenFrom: Set<Seat>
}

const REST_MS = 1000

const NAMES = ['Ana', 'Ben', 'Cleo'] as const

export class Crew {
  readonly seats: readonly Seat[]
  /** Those who aren't in the team at the moment. */
  readonly out = new Set<Seat>()
  /** Those who were taken back, whose computers may not know of it yet. Nobody has heard what they did meanwhile. */
  readonly returning = new Set<Seat>()
  /** What somebody typed and nobody has deleted. */
  readonly words = new Map<string, Word>()
  readonly runs: Runs
  /** The cards whose work somebody has approved, and who that was, until somebody who knows of it wants more. */
  readonly approved = new Map<string, Seat>()
  /** The cards that somebody wrote down for the Mia whom they hired, and who that was. */
  readonly forOwnHire = new Map<string, Seat>()
  readonly #server: TeamServer
  readonly #share: ProjectShare
  #count = 0
  #quietSince = 0

  static async gather(size: number = NAMES.length): Promise<Crew> {
    const server = await teamServer()
    setEnvironment(server.env)
    // Sign-ins last for a week, by the server's clock.
    walkClock.start(Date.now())
    const seats: Seat[] = []
    for (const name of NAMES.slice(0, size)) seats.push(await Seat.take(name))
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
    this.runs = new Runs(seats)
  }

  get members(): readonly Seat[] {
    return this.seats.filter(seat => !this.out.has(seat))
  }

  /** Whoever owns the server removes somebody from the team. */
  async remove(seat: Seat): Promise<void> {
    const { teamId } = this.#share
    if (seat.line.state !== 'up') await this.#leaveUnsent(seat)
    await this.#server.sql(
      'delete from team_members where team_id = $1 and user_id = $2',
      teamId,
      seat.person.id,
    )
    this.out.add(seat)
    // Nobody may have heard of it, and their work is gone.
    for (const [id, by] of this.approved) if (by === seat) this.approved.delete(id)
    await this.settle()
  }

  /** What somebody typed without a network stays theirs alone, unless they are taken back. */
  async #leaveUnsent(seat: Seat): Promise<void> {
    const rows = await this.#server.sql(
      `select to_jsonb(card) as row from cards card where project_id = $1
       union all select to_jsonb(note) from notes note where project_id = $1
       union all select to_jsonb(sprint) from sprints sprint where project_id = $1`,
      this.#share.remoteId,
    )
    const sent = JSON.stringify(rows)
    for (const [text, word] of this.words)
      if (word.writer === seat && !sent.includes(text)) word.isTeams = false
  }

  /** Ana has them join it again. */
  async takeBack(seat: Seat): Promise<void> {
    await joinTeam(this.#owner, this.#share.teamId, seat.person)
    this.out.delete(seat)
    this.returning.add(seat)
    for (const { hiddenFrom } of this.words.values()) hiddenFrom.delete(seat)
    await this.settle()
  }

  get #owner(): Person {
    const [ana] = this.seats
    if (!ana) throw new Error('Nobody is there.')
    return ana.person
  }

  /** Somebody who manages the team forbids a command. */
  async forbid(seat: Seat, command: string): Promise<void> {
    const { teamId: team_id } = this.#share
    await seat.person.db.from('team_rules').upsert({ team_id, deny_rules: [command] })
    await this.settle()
  }

  /** A number that nothing else has. */
  next(): number {
    this.#count += 1
    return this.#count
  }

  /** Somebody types a word into a card or note. */
  word(writer: Seat, place: string): string {
    const word = `word${this.next()}.`
    this.words.set(word, { writer, place, isTeams: !this.out.has(writer), hiddenFrom: new Set(this.out) })
    return word
  }

  /** Whoever deletes a card knows what it says there: what others have just written isn't meant. */
  deleteCard(card: BoardCard): void {
    this.approved.delete(card.id)
    const seen = JSON.stringify(card)
    for (const word of this.words.keys()) if (seen.includes(word)) this.words.delete(word)
  }

  /** A note goes with all that is in it, or it would come back while somebody still types. */
  deleteNote({ id }: Note): void {
    for (const [word, { place }] of this.words) if (place === id) this.words.delete(word)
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

  /** The turns that are under way. */
  get turns(): readonly { readonly seat: Seat; readonly turn: HeldTurn }[] {
    return this.seats.flatMap(seat => seat.laptop.computer.turns.map(turn => ({ seat, turn })))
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

  /** Time passes on all computers, in so many parts at most. */
  async pass(ms: number, parts?: number): Promise<void> {
    await walkClock.pass(ms, () => this.settle(), parts)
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
    // Within two minutes, everybody looks who is in the team.
    await this.pass(2.5 * MINUTE, 10)
    this.returning.clear()
    this.#quietSince = Date.now()
  }

  /** Whether nothing has happened since. */
  get isQuiet(): boolean {
    return Date.now() - this.#quietSince <= REST_MS
  }

  async close(): Promise<void> {
    for (const seat of this.seats) await seat.leave()
    walkClock.stop()
  }
}
