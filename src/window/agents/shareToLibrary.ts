import type { AgentInfo } from '../../shared/agents/agents'
import type { Project } from '../../shared/app/projects'
import { api } from '../app/state/api'
import { errorText } from '../ui/format'

/** Offers an agent to the person's team, and gives what came of it in a sentence. */
export const shareToLibrary = async (project: Project, { id, name }: AgentInfo): Promise<string> => {
  try {
    const { teams } = await api.teamState()
    // Signed out, or with the server out of reach, the request says so itself.
    const teamId = project.share?.teamId ?? teams[0]?.id
    if (!teamId) return 'Join a team first (Settings → Account) to share agents.'
    await api.publishAgent(project.id, id, teamId)
    const team = teams.find(known => known.id === teamId)
    return `${name} is in ${team?.name ?? 'the team'}'s library.`
  } catch (error) {
    return errorText(error)
  }
}
