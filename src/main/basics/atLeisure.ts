import { takingTurns } from '../../shared/basics/takingTurns'

const [one, other] = [takingTurns(), takingTurns()]
let isOthers = false

/** Does what nobody waits for, two pieces at a time: all projects together would ask git for more than a computer does at once. */
export const atLeisure = <Result>(work: () => Promise<Result>): Promise<Result> => {
  isOthers = !isOthers
  return (isOthers ? other : one)(work)
}
