/** Agents that are on the team of somebody who shares the project, and not on this one, whatever they are called. */
import {
  type Hire,
  hireAsHired,
  hireBeside,
  hireCalled,
  isTeammatesToDo,
  type KnownAgents,
  theirHire,
} from '../../../shared/agents/hires'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardCard } from '../../../shared/board/board'
import type { Office } from '../office'

/** How agents are named where several computers read it. */
export type HireNames = {
  /** Who is called so here. */
  readonly toTeam: (called: string) => Hire
  /** What somebody is called here whom another computer has named. */
  readonly fromTeam: (hire: Hire) => string
}

export const theirHiresMethods = {
  hireNames(this: Office): HireNames {
    return {
      toTeam: called => {
        const { id, hiredAt = this.hiredAt(id) } = hireCalled(called)
        return hireAsHired({ id, hiredAt })
      },
      fromTeam: hire => this.hireHere(hire) ?? (this.isShared() ? theirHire(hire) : hire.id),
    }
  },

  /** When somebody was hired who is on the team here, or was. */
  hiredAt(this: Office, agentId: string): Timestamp | undefined {
    const { info } = this.agents.get(agentId) ?? {}
    return (info ?? this.state.former.find(({ id }) => id === agentId))?.hiredAt
  },

  /** What an agent is called that is on the team here, or was; nothing when only a teammate has it. */
  hireHere(this: Office, hire: Hire): string | undefined {
    if (hire.hiredAt === undefined) return hire.id
    return [hire.id, hireBeside(hire)].find(id => this.hiredAt(id) === hire.hiredAt)
  },

  /** The team is another one: git may have brought the file of an agent that only a teammate had until now. */
  greetHires(this: Office): void {
    const met = this.board.list.flatMap(card => {
      const hire = hireCalled(card.assignee ?? '')
      const assignee = hire.hiredAt === undefined ? undefined : this.hireHere(hire)
      return assignee === undefined ? [] : { ...card, assignee }
    })
    if (!met.length) return
    for (const card of met) this.board.put(card)
    // For the team, nothing has changed.
    this.saveBoard(new Set(met.map(({ id }) => id)))
  },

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
