/** The files that the state names, after the project's folder was renamed. */
import { join, relative } from 'node:path'
import { type TurnChanges, withPaths } from '../../../shared/chat/work'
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
