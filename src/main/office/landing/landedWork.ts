/** Finished work can be looked at once its checkout has gone: what led there leads to where the work is now. */
import { relative, resolve } from 'node:path'
import { isFinishedColumn } from '../../../shared/board/board'
import { pathsOf, withPaths } from '../../../shared/chat/work'
import { isWithin, pathWithin } from '../../files/isWithin'
import { topOf } from '../../git/checkouts/places'
import type { Office } from '../office'

export const landedWorkMethods = {
  /** The work of a card, and of those that shared its checkout, is in its base now, mostly as one commit. */
  followWork(this: Office, cardId: string, commit: string | undefined): void {
    const record = this.state.worktrees.get(cardId)
    if (!record) return
    for (const { id, column } of this.cardsIn(cardId)) {
      if (commit && isFinishedColumn(column)) this.saveCard({ id, landedAs: commit })
    }
    this.followOutputs(record.path)
    const top = topOf(record)
    const pathNow = (path: string): string =>
      isWithin(top, path) ? resolve(this.folder, relative(record.path, path)) : path
    this.state.turns = this.state.turns.map(turn =>
      pathsOf(turn).some(path => isWithin(top, path))
        ? { ...withPaths(turn, pathNow), landed: { commit, at: Date.now() } }
        : turn,
    )
    this.emit({ type: 'work', turns: this.state.turns })
  },

  /** What agents wrote in a checkout that has landed is in the project's folder from now on. */
  followOutputs(this: Office, checkout: string): void {
    const moved = this.state.outputs.map(output => {
      const way = pathWithin(checkout, output.path)
      return way === undefined ? output : { ...output, path: resolve(this.folder, way) }
    })
    const latest = new Map(moved.map(output => [output.path, output]))
    this.state.outputs = moved.filter(output => latest.get(output.path) === output)
    this.emit({ type: 'work', outputs: this.state.outputs })
  },
}
