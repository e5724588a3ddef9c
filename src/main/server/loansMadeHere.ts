/** Which agents were lent from this computer. The person may share the project on others too. */
import { join } from 'node:path'
import type { DriveGrant } from '../../shared/server/teamServer'
import { dataDir } from '../files/dataDir'
import { hurrySave, readJson, saveSoon } from '../files/store'

const file = (): string => join(dataDir(), 'team-loans.json')

/** Their ids. */
export const loansMadeHere = (): readonly string[] => readJson<readonly string[]>(file(), [])

/** Keeps a new loan with those of before that are still in force. */
export const keepLoan = ({ id }: DriveGrant, inForce: readonly DriveGrant[]): void => {
  const before = loansMadeHere().filter(known => inForce.some(grant => grant.id === known))
  saveSoon(file(), [...before, id])
  // The agent is lent, also where this can't be written yet.
  hurrySave(file())
}
