/** Consolidate and Optimize over a project's board. */
import type { Consolidation, MergeGroup } from '../../../shared/planning/consolidation'
import { consolidate, optimize } from '../../../shared/planning/optimize'
import type { Office } from '../office'

export const optimizeMethods = {
  consolidateBoard(this: Office): Promise<readonly MergeGroup[]> {
    // The list goes in as a function, so a call to it reads the board at that moment, not as it
    // was at the start.
    return consolidate(() => this.board.list, this.onSide(this.consolidateAsk))
  },

  optimizeBoard(this: Office): Promise<Consolidation> {
    return optimize(() => this.board.list, {
      askMerge: this.onSide(this.consolidateAsk),
      askSplit: this.onSide(this.splitAsk),
      hot: this.settings.hotFiles,
      // An id with no agent, or one whose name is empty, stands for itself.
      agentName: id => this.agents.get(id)?.info.name || id,
    })
  },
}
