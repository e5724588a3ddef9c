/** The project's lead and the teams' leads: who reports to them, and what they hear with their next turn. */
import type { LiveAgent } from './liveAgent'
import type { Office } from './office'

export const leadsMethods = {
  /** Whether an agent leads the project or a team. */
  isLead(this: Office, { config }: LiveAgent): boolean {
    return config.orchestrator || config.lead
  },

  /** The agents that a lead hands work to. */
  reportsOf(this: Office, leadId: string): readonly LiveAgent[] {
    return [...this.agents.values()].filter(({ config }) => config.reportsTo === leadId && !config.builtIn)
  },

  /** Tells an agent something at the start of its next turn. */
  note(this: Office, agentId: string, text: string): void {
    this.state.inbox.set(agentId, [...(this.state.inbox.get(agentId) ?? []), text])
    this.persist()
  },
}
