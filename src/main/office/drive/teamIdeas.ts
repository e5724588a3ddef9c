/** The manager hears when the business could do with another team, and suggests one to the owner. */
import { instructed } from '../../../shared/agents/hireInstructions'
import type { NewTeam, Proposal, ProposedHire } from '../../../shared/agents/proposals'
import { sameName } from '../../../shared/basics/words'
import { withNewTeam } from '../../../shared/focused/areas'
import { countJob, notNowFor, putOff, teamHint, type TeamIdeas } from '../../../shared/focused/teamIdeas'
import type { Task, TaskStatus } from '../../../shared/tasks/tasks'
import { appView } from '../../basics/appView'
import { refusal, type ToolReply } from '../../tools/toolReply'
import type { Office } from '../office'

type SuggestedTeam = Omit<NewTeam, 'firstHire'> & { readonly firstHire?: Omit<ProposedHire, 'instructions'> }

const BACKLOG: ReadonlySet<TaskStatus> = new Set(['proposed', 'queued', 'waiting'])

export const teamIdeasMethods = {
  teamIdeas(this: Office): TeamIdeas {
    return this.state.drive.teamIdeas ?? {}
  },

  /** Counts a new job by its kind. */
  noteJobKind(this: Office, { title, agentId }: Task): void {
    const config = this.agents.get(agentId)?.config
    if (appView() !== 'simple' || !config || config.builtIn) return
    const areaId = config.orchestrator ? undefined : this.areaById(config.area)?.id
    const isLead = this.leadOfArea(areaId)?.config.id === agentId
    this.saveDrive({ teamIdeas: countJob(this.teamIdeas(), { title, agentId, areaId, isLead }) })
  },

  /** One line for the manager's turn when the teams no longer fit the work. It counts as given. */
  teamHintLine(this: Office): string | undefined {
    if (appView() !== 'simple' || this.suggestedTeams().length) return undefined
    const backlog = new Map<string, number>()
    for (const { agentId, status } of this.state.tasks) {
      if (BACKLOG.has(status)) backlog.set(agentId, (backlog.get(agentId) ?? 0) + 1)
    }
    const teams = this.state.areas.map(({ id, name }) => ({ name, lead: this.leadOfArea(id)?.info }))
    const ideas = this.teamIdeas()
    const now = Date.now()
    const hint = teamHint(ideas, { now, teams, backlog })
    if (hint) this.saveDrive({ teamIdeas: { ...ideas, hinted: { ...ideas.hinted, [hint.key]: now } } })
    return hint?.line
  },

  /** The suggestions of a new team that wait for the owner. */
  suggestedTeams(this: Office): readonly Proposal[] {
    return this.openProposals().filter(({ newTeam }) => newTeam)
  },

  /** Puts one new team to the owner, in the place of one that still waits. */
  suggestTeam(this: Office, fromId: string, team: SuggestedTeam): ToolReply {
    const name = team.name.trim().replace(/\s+team$/i, '')
    if (!name) return refusal('Give the team a short name.')
    if (this.state.areas.some(area => sameName(area.name, name))) {
      return refusal(`There's already a ${name} team. Hand its jobs to its lead instead.`)
    }
    const until = notNowFor(this.teamIdeas(), name, Date.now())
    if (until) {
      const date = new Date(until).toDateString()
      return refusal(
        `The owner said Not now to a ${name} team lately; don't suggest it again before ${date}.`,
      )
    }
    for (const earlier of this.suggestedTeams()) this.supersedeProposal(earlier)
    const firstHire = team.firstHire && instructed(this.firstNamed({ ...team.firstHire, instructions: '' }))
    const newTeam = {
      name,
      covers: team.covers.trim(),
      why: team.why.trim(),
      ...(firstHire && { firstHire }),
    }
    const { id } = this.createProposal({
      kind: 'setup',
      fromId,
      agent: firstHire ?? { name, role: '', instructions: '' },
      members: [],
      areas: withNewTeam(this.state.areas, newTeam),
      newTeam,
      reasoning: newTeam.why,
    })
    return {
      text: `Suggested a ${name} team (proposal ${id}). The owner sees it in Needs you with Set it up and Not now; nothing changes until they pick. Mention it in one line at most.`,
    }
  },

  /** A suggested team that the owner declined isn't suggested again for a while. */
  teamNotNow(this: Office, { newTeam }: Proposal): void {
    if (newTeam) this.saveDrive({ teamIdeas: putOff(this.teamIdeas(), newTeam.name, Date.now()) })
  },
}
