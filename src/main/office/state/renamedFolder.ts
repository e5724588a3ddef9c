/** The files that the state names, after the project's folder was renamed or the person's home was moved. */
import { existsSync } from 'node:fs'
import { join, relative, sep } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { type TurnChanges, type WorktreeRecord, withPaths } from '../../../shared/chat/work'
import { worktreesFolder } from '../../files/dataDir'
import { isWithin } from '../../files/isWithin'
import { moveKept } from '../../files/project/checkpoints'
import type { OpenedState } from './projectState'

/**
 * The state of a project that opens in a folder. Undone where the files were before, a turn would put them into a new folder
 * of the former name.
 */
export const stateIn = (folder: string, opened: OpenedState, checkpointDir: string): OpenedState => {
  const { state, edits } = opened
  const { folder: former = folder } = state
  state.folder = folder
  for (const [cardId, record] of state.worktrees) state.worktrees.set(cardId, inThisHome(record))
  if (former === folder) return opened
  const pathNow = (path: string): string =>
    isWithin(former, path) ? join(folder, relative(former, path)) : path
  const follow = (turn: TurnChanges): TurnChanges => {
    for (const { path } of turn.files) moveKept(checkpointDir, turn.id, path, pathNow(path))
    return withPaths(turn, pathNow)
  }
  state.turns = state.turns.map(follow)
  state.outputs = state.outputs.map(output => ({ ...output, path: pathNow(output.path) }))
  return { ...opened, edits: edits.map(follow) }
}

/** A checkout where it lies now. In the home that it was made in there is none any more. */
const inThisHome = (record: WorktreeRecord): WorktreeRecord => {
  const { path, top } = record
  if (isWithin(worktreesFolder(), path) || existsSync(top ?? path)) return record
  const placeNow = (place: string): string => {
    const [, way] = place.split(FORMER_HOME)
    return way ? join(worktreesFolder(), way) : place
  }
  return { ...record, path: placeNow(path), ...(top !== undefined && { top: placeNow(top) }) }
}

const FORMER_HOME = `${sep}${join(DATA_FOLDER, 'worktrees')}${sep}`
