/** The project's lead and the teams' leads: who reports to them, and what agents pass on to one another. */
import type { Office } from '../office'
import type { LiveAgent } from './liveAgent'

export const leadsMethods = {
  /** Whether an agent leads the project or a team. */
  isLead(this: Office, { config }: LiveAgent): boolean {
    return config.orchestrator || config.lead
  },

  /** The agents that a lead hands work to. */
  reportsOf(this: Office, leadId: string): readonly LiveAgent[] {
    return [...this.agents.values()].filter(({ config }) => config.reportsTo === leadId && !config.builtIn)
  },

  /** A team's lead reports to the lead above it. */
  report(this: Office, { config, info }: LiveAgent, summary: string, final: boolean): void {
    const lead = this.agents.get(config.reportsTo ?? '')
    if (!lead) return
    const from = `${final ? 'Final report' : 'Update'} from ${info.name}`
    this.addMessage(lead.info.id, { kind: 'note', text: `${from}.` })
    this.enqueue(lead, { prompt: `[${from}, your sub-lead]\n\n${summary}`, source: 'update' })
  },

  /** Has IT help the owner with something; gives whether the project has IT. */
  handToIt(this: Office, from: string, request: string): boolean {
    const it = this.agents.get('it')
    if (!it) return false
    this.addMessage('it', { kind: 'note', tone: 'info', text: `${from} asked IT: ${request}` })
    const prompt = `${from} asked you to help the owner with this:\n\n${request}\n\nThe owner hasn't been walked through anything yet. Start with one short message to them: the one thing you need from them, or say what you're about to do.`
    this.enqueue(it, { prompt, source: 'update' })
    return true
  },

  /** Tells an agent something at the start of its next turn. */
  note(this: Office, agentId: string, text: string): void {
    this.state.inbox.set(agentId, [...(this.state.inbox.get(agentId) ?? []), text])
    this.persist()
  },

  /** Takes back what an agent hasn't heard yet. A turn that is just beginning has it already. */
  withdrawNote(this: Office, agentId: string, text: string): void {
    const notes = this.state.inbox.get(agentId)
    const told = this.agents.get(agentId)?.telling?.notes ?? 0
    if (!notes) return
    this.state.inbox.set(
      agentId,
      notes.filter((note, at) => at < told || note !== text),
    )
    this.persist()
  },
}
