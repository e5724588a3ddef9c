/** One of a team, at their own computer. */
import { vi } from 'vitest'
import type { Office } from '../../../src/main/office/office'
import { type Person, newPerson } from '../../kit/teamServer'
import { type Home, homes } from '../core/home'
import { Line } from '../core/line'
import type { ENDS } from '../core/ends'
import type { Call } from '../core/model'
import type { Laptop } from './laptop'

/** All of the app, loaded anew. */
const newLaptop = async (): Promise<Laptop> => {
  vi.resetModules()
  return (await import('./laptop')).laptop
}

/** No two computers' clocks agree to the millisecond, by which the app tells versions apart. */
const offBy = (name: string): number => (name.codePointAt(0) ?? 0) * 7

export class Seat {
  readonly name: string
  readonly person: Person
  #laptop: Laptop
  /** What was asked of a model before the app last ended. */
  #earlier: readonly Call[] = []
  #home: Home

  /** A new person signs in on a new computer. */
  static async take(name: string): Promise<Seat> {
    const person = await newPerson(name)
    const laptop = await newLaptop()
    const home = { line: new Line(), ahead: offBy(name) }
    await homes.run(home, () => laptop.signIn(person))
    return new Seat(name, person, laptop, home)
  }

  private constructor(name: string, person: Person, laptop: Laptop, home: Home) {
    this.name = name
    this.person = person
    this.#laptop = laptop
    this.#home = home
  }

  /** Its app, as long as that runs. */
  get laptop(): Laptop {
    return this.#laptop
  }

  /** Everything that was ever asked of a model here. */
  get calls(): readonly Call[] {
    return [...this.#earlier, ...this.#laptop.calls]
  }

  /** The app ends, and starts anew from what is on the disk. */
  async restart(how: (typeof ENDS)[number]): Promise<void> {
    this.#earlier = this.calls
    const kept = await this.at(() => this.#laptop.end(how))
    // What is left of the ended app in this process reaches nobody any more.
    const { line, ahead } = this.#home
    this.#home = { line: line.successor(), ahead }
    this.#laptop = await newLaptop()
    await this.at(() => this.#laptop.startAgain(kept))
  }

  get office(): Office {
    return this.laptop.computer.office
  }

  get line(): Line {
    return this.#home.line
  }

  /** By how many milliseconds the computer's clock is fast. */
  set ahead(ms: number) {
    this.#home.ahead = ms + offBy(this.name)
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
