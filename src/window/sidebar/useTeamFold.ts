/** Which teams of a business are folded. All lists of the same business fold together. */
import { useState } from 'react'
import { raise, useAppEvent } from '../app/appEvents'
import type { IdRecord } from '../app/idRecord'
import { withEntry } from '../app/idRecord'
import { recallJson, remember, storageKey } from '../app/local'
import { readMap } from '../app/storedMap'

/** Open or folded, by team, as far as the owner has chosen. */
export type TeamFold = IdRecord<boolean>

const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'

const readFold = (projectId: string): TeamFold => readMap(recallJson(foldKey(projectId)), isFlag)
const foldKey = (projectId: string): string => storageKey(`teamFold:${projectId}`)

export const useTeamFold = (
  projectId: string,
): readonly [fold: TeamFold, setOpen: (team: string, open: boolean) => void] => {
  const [shown, setShown] = useState(() => ({ projectId, fold: readFold(projectId) }))
  if (shown.projectId !== projectId) setShown({ projectId, fold: readFold(projectId) })
  useAppEvent('app:team-fold', changed => {
    if (changed === projectId) setShown({ projectId, fold: readFold(projectId) })
  })
  const setOpen = (team: string, open: boolean): void => {
    remember(foldKey(projectId), JSON.stringify(withEntry(readFold(projectId), team, open)))
    raise('app:team-fold', projectId)
  }
  return [shown.fold, setOpen]
}
