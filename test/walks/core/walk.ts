/**
 * Plays what can happen in random order, and looks after every step whether all promises hold.
 *
 *     play('money', { start: openShop, steps: STEPS, promises: PROMISES })
 *
 * A failure says in words what happened, cut to the steps that it takes, and the seed that repeats it. docs/tests.md says
 * how to add a step and a promise.
 */
import * as fc from 'fast-check'
import { test, vi } from 'vitest'
import { KNOWN_FAULTS } from '../knownFaults'
import { connect } from './computer'

/** Where a walk takes place. It is made for each walk, and closed with it. */
export type World = {
  readonly close: () => Promise<void>
  /** A moment passes, as between any two things that happen. */
  readonly rest: () => Promise<void>
}

/** Something that can happen. */
export type Step<Place extends World> = {
  /** How often it comes, beside the others. */
  readonly often: number
  /** Whether it can happen now. */
  readonly mayCome: (world: Place) => boolean
  /** Has it happen, and says in words what that was. `pick` chooses among what it can happen to. */
  readonly take: (world: Place, pick: number) => Promise<string>
}

/** Something that is true after every step, whatever came before. */
export type Vow<Place extends World> = {
  readonly says: string
  /** What has broken it since it was last asked. Each is a sentence that names the cause as far as it can be seen. */
  readonly broken: (world: Place) => readonly string[]
}

export type Walk<Place extends World> = {
  /** By the seed, a walk may begin in one way or another. */
  readonly start: (seed: number) => Promise<Place>
  readonly steps: readonly Step<Place>[]
  readonly promises: readonly Vow<Place>[]
  /** What `npm test` plays of it, where its steps take longer than others. */
  readonly inTests?: Partial<InTests>
}

/** How many walks are played on each of these seeds, and how many steps are drawn for each. */
type InTests = { readonly seeds: readonly number[]; readonly times: number; readonly longest: number }

/** Makes a step that can happen to one of several things. It can't while there is none. */
export const step = <Place extends World, Thing>(
  among: (world: Place) => readonly Thing[],
  take: (world: Place, thing: Thing) => Promise<string>,
  often = 1,
): Step<Place> => ({
  often,
  mayCome: world => among(world).length > 0,
  take: async (world, pick) => {
    const things = among(world)
    const thing = things[pick % things.length]
    return thing === undefined ? 'Nothing.' : take(world, thing)
  },
})

/** So many steps are drawn for a walk. A good part of them can't happen when their turn comes. */
const LONGEST = 120
/** A walk shares git, the disk and the team server with all other tests, and waits at each of its steps until all is quiet. */
const LONGEST_TEST_MS = 600_000
/** How long a failure is cut down to the steps that it takes. */
const SHORTEN_MS = 120_000
const IN_TESTS: InTests = { seeds: [1, 2, 3], times: 8, longest: LONGEST }

/** Plays a walk on a few fixed seeds, on the one that `WALK_SEED` names, or with `WALK_ON` on new ones for ever. */
export const play = <Place extends World>(name: string, walk: Walk<Place>): void => {
  const { WALK_SEED: seed, WALK_ON: isOn } = process.env
  if (isOn) {
    test(`${name} goes on`, { timeout: 0 }, async () => {
      await connect()
      const since = performance.now()
      for (let [steps, at] = [0, randomSeed()]; ; at++) {
        steps += await goOnce(name, walk, at)
        const minutes = (performance.now() - since) / 60_000
        console.log(`walked ${JSON.stringify({ steps, minutes, met: Object.fromEntries(met) })}`)
      }
    })
    return
  }
  const { seeds } = { ...IN_TESTS, ...walk.inTests }
  test.each(seed ? [Number(seed)] : seeds)(`${name}, seed %i`, { timeout: LONGEST_TEST_MS }, async at => {
    await connect()
    await goOnce(name, walk, at)
  })
}

const randomSeed = (): number => Math.floor(Math.random() * 2 ** 30)

/** Numbers from 0 to 1 that look random, and are the same for the same seed. */
const chancesOf = (seed: number): (() => number) => {
  const most = 2 ** 31 - 1
  let last = (seed % (most - 1)) + 1
  return () => {
    last = (last * 48_271) % most
    return last / most
  }
}

/** How often each known fault was met. */
const met = new Map<string, number>()

class Broken extends Error {}

/** Gives how many steps were taken. */
const goOnce = async <Place extends World>(
  name: string,
  { start, steps, promises, inTests }: Walk<Place>,
  seed: number,
): Promise<number> => {
  const { seeds, ...size } = { ...IN_TESTS, ...inTests }
  // The seed of a failure there has to play the same again.
  const { times, longest } = seeds.includes(seed) ? size : { times: 1, longest: LONGEST }
  let taken = 0
  let failure: { readonly story: readonly Happened[]; readonly error: unknown } | undefined
  let until = Infinity

  /** What the walk that is being played has come to. */
  let story: Happened[] = []

  class Command implements fc.AsyncCommand<Place, Place> {
    readonly #step: Step<Place>
    readonly #pick: number
    constructor(step: Step<Place>, pick: number) {
      this.#step = step
      this.#pick = pick
    }
    check(world: Readonly<Place>): boolean {
      return this.#step.mayCome(world)
    }
    async run(world: Place): Promise<void> {
      taken += 1
      const happened: Happened = { at: new Date(), what: '…' }
      story.push(happened)
      happened.what = await this.#step.take(world, this.#pick)
      await world.rest()
      const broken = promises.flatMap(({ says, broken: look }) =>
        look(world).flatMap(what => (isKnown(name, what) ? [] : `${says}\n  ${what}`)),
      )
      if (broken.length) throw new Broken(broken.join('\n'))
    }
  }

  const commands = steps.flatMap(each =>
    Array.from({ length: each.often }, () => fc.nat({ max: 999 }).map(pick => new Command(each, pick))),
  )
  // By itself, the package mostly tries short ones.
  const walks = fc.noBias(fc.commands(commands, { maxCommands: longest, size: 'max' }))
  const property = fc.asyncProperty(walks, async played => {
    // Ended by the package, a walk would go on while its project is removed.
    if (performance.now() > until) return
    story = []
    // The app checks some finished work by chance.
    const random = vi.spyOn(Math, 'random').mockImplementation(chancesOf(seed))
    const world = await start(seed)
    try {
      await fc.asyncModelRun(() => ({ model: world, real: world }), played)
    } catch (error) {
      until = Math.min(until, performance.now() + SHORTEN_MS)
      failure = { story, error }
      throw error
    } finally {
      await world.close()
      random.mockRestore()
    }
  })
  // What goes wrong on purpose, such as a full disk, fills the log.
  const log = vi.spyOn(console, 'error').mockReturnValue()
  const { failed, errorInstance } = await fc.check(property, { seed, numRuns: times })
  log.mockRestore()
  if (failure) throw new Error(tell(name, seed, failure), { cause: failure.error })
  if (failed) throw new Error(`The ${name} walk, seed ${seed}, couldn't begin.`, { cause: errorInstance })
  return taken
}

const isKnown = (walk: string, what: string): boolean => {
  const fault = KNOWN_FAULTS.find(known => known.walk === walk && known.is.test(what))
  if (fault) met.set(fault.name, (met.get(fault.name) ?? 0) + 1)
  return fault !== undefined
}

type Happened = { readonly at: Date; what: string }

const lineOf = ({ at, what }: Happened): string => {
  const time = at.toLocaleString('en-GB', {
    weekday: 'short',
    day: 'numeric',
    month: 'short',
    hour: '2-digit',
    minute: '2-digit',
  })
  return `${time}  ${what}`
}

const tell = (
  name: string,
  seed: number,
  { story, error }: { readonly story: readonly Happened[]; readonly error: unknown },
): string =>
  [
    error instanceof Broken
      ? `A promise is broken: ${error.message}`
      : `The walk came to a stop: ${String(error)}`,
    `What happened, in ${story.length} steps:`,
    ...story.map((happened, at) => `${String(at + 1).padStart(3)}. ${lineOf(happened)}`),
    `To play it again: WALK_SEED=${seed} npm test -- test/walks/${name}.test.ts`,
  ].join('\n')
