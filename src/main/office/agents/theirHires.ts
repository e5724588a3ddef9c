/** Agents that are on the team of somebody who shares the project, and not on this one, whatever they are called. */
import { isTeammatesToDo, type KnownAgents } from '../../../shared/agents/hires'
import type { BoardCard } from '../../../shared/board/board'
import type { Office } from '../office'

export const theirHiresMethods = {
  knownAgents(this: Office): KnownAgents {
    const former = new Set(this.state.former.map(({ id }) => id))
    return { isShared: this.isShared(), knows: id => this.agents.has(id) || former.has(id) }
  },

  /** Whether a card is a teammate's to do, by themselves or with an agent of theirs. */
  isTeammatesToDo(this: Office, card: BoardCard): boolean {
    return isTeammatesToDo(card, this.knownAgents())
  },

  /** Those of some cards that are for somebody here, or for nobody yet. */
  withoutTeammates(this: Office, cardIds: readonly string[]): readonly string[] {
    const known = this.knownAgents()
    if (!known.isShared) return cardIds
    return cardIds.filter(id => !isTeammatesToDo(this.board.get(id) ?? {}, known))
  },
}
