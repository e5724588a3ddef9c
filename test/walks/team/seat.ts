/** One of a team, at their own computer. */
import { vi } from 'vitest'
import type { Office } from '../../../src/main/office/office'
import { type Person, newPerson } from '../../kit/teamServer'
import { type Home, homes } from '../core/home'
import { Line } from '../core/line'
import type { Laptop } from './laptop'

export class Seat {
  readonly name: string
  readonly person: Person
  readonly laptop: Laptop
  readonly #home: Home

  /** A new person signs in on a new computer. */
  static async take(name: string): Promise<Seat> {
    const person = await newPerson(name)
    vi.resetModules()
    const { laptop } = await import('./laptop')
    const home = { line: new Line(), ahead: 0 }
    await homes.run(home, () => laptop.signIn(person))
    return new Seat(name, person, laptop, home)
  }

  private constructor(name: string, person: Person, laptop: Laptop, home: Home) {
    this.name = name
    this.person = person
    this.laptop = laptop
    this.#home = home
  }

  get office(): Office {
    return this.laptop.computer.office
  }

  get line(): Line {
    return this.#home.line
  }

  /** By how many milliseconds the computer's clock is fast. */
  set ahead(ms: number) {
    this.#home.ahead = ms
  }

  /** Turns the computer off for good. */
  async leave(): Promise<void> {
    await this.at(() => this.laptop.close())
    this.line.set('cut')
  }

  /** Does something on this computer. */
  at<T>(work: () => T): T {
    return homes.run(this.#home, work)
  }
}
