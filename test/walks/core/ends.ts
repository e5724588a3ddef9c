/** The app's own end and start, as every walk on one computer has them. */
import type { Computer } from './computer'
import { step, type Step, type World } from './walk'

export const ENDS = ['quits', 'kills'] as const

/** Ends the app in one of these ways, and says so. */
export const endApp = async (computer: Computer, how: (typeof ENDS)[number]): Promise<string> => {
  await (how === 'quits' ? computer.quit() : computer.kill())
  return how === 'quits' ? 'The person quits the app.' : 'The app is killed.'
}

type OnComputer = World & { readonly computer: Computer; readonly isOpen: boolean }

/** Nearly nothing else can happen while the app is closed, so it comes often. */
export const startsApp = <Place extends OnComputer>(): Step<Place> =>
  step(
    ({ isOpen }) => (isOpen ? [] : [true]),
    async ({ computer }) => {
      await computer.open()
      await computer.pass(60_000)
      return 'The app starts.'
    },
    20,
  )
