import { takingTurns } from '../../shared/basics/takingTurns'

const lanes = [takingTurns(), takingTurns()]
let asked = 0

/** Does what nobody waits for, two pieces at a time: all projects together would ask git for more than a computer does at once. */
export const atLeisure = <Result>(work: () => Promise<Result>): Promise<Result> => {
  asked += 1
  const lane = lanes[asked % lanes.length]
  return lane ? lane(work) : work()
}
