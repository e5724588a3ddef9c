/** Which teams of a business are folded. The home's map and all lists of the same business fold together. */
import { useState } from 'react'
import { isRecord } from '../../shared/basics/shapes'
import { raise, useAppEvent } from '../app/appEvents'
import type { IdRecord } from '../app/state/idRecord'
import { recallJson, remember, storageKey } from '../app/state/local'
import { readMap } from '../app/state/storedMap'

type TeamFold = {
  /** The home's map shows every team in full. */
  readonly all: boolean
  /** In the sidebar: open or folded, by team, as far as the owner has chosen. */
  readonly open: IdRecord<boolean>
}

const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'
const foldKey = (projectId: string): string => storageKey(`teamFold:${projectId}`)

const readFold = (projectId: string): TeamFold => {
  const stored = recallJson(foldKey(projectId))
  const { all, open } = isRecord(stored) ? stored : {}
  return { all: all === true, open: readMap(open, isFlag) }
}

/** A change starts from what is stored, so that no view undoes another's. */
export const useTeamFold = (
  projectId: string,
): readonly [fold: TeamFold, change: (changed: (fold: TeamFold) => TeamFold) => void] => {
  const [shown, setShown] = useState(() => ({ projectId, fold: readFold(projectId) }))
  if (shown.projectId !== projectId) setShown({ projectId, fold: readFold(projectId) })
  useAppEvent('app:team-fold', changed => {
    if (changed === projectId) setShown({ projectId, fold: readFold(projectId) })
  })
  const change = (changed: (fold: TeamFold) => TeamFold): void => {
    remember(foldKey(projectId), JSON.stringify(changed(readFold(projectId))))
    raise('app:team-fold', projectId)
  }
  return [shown.fold, change]
}
