/** The agents of the open projects, as their offices get them. */
import { relative } from 'node:path'
import type { AgentConfig } from '../../../shared/agents/agents'
import type { Project } from '../../../shared/app/projects'
import type { NewAgent } from '../../../shared/channels/team'
import { runtimeFor } from '../../accounts/connection'
import { type LoadOptions, loadTeam, type Team } from '../../agents/loadTeam'
import { writeAgent } from '../../agents/newAgents'
import { agentsWithoutUntrusted } from '../../files/project/folderTrust'
import { offices } from '../state'
import { getProject } from './projects'

/**
 * A project's agents as its files name them, as far as the person trusts the folder, each on the program it will
 * run on. The lead's chat names the files that can't be read.
 */
export const teamOf = (project: Project, options?: LoadOptions): readonly AgentConfig[] => {
  const { agents, unreadable } = loadTeam(project.folder, project.name, options)
  // A project that is opening has its office, and so its lead's chat, only after this step.
  queueMicrotask(() => tellUnreadable(project, unreadable))
  return agentsWithoutUntrusted(project.folder, agents).map(config => {
    const runtime = runtimeFor(config.runtime)
    return { ...config, ...(runtime && { runtime }), ...(config.runtime && { fileRuntime: config.runtime }) }
  })
}

/** Writes a new agent's file and gives its id. An open project also knows the ids of those who were let go. */
export const hire = (projectId: string, agent: NewAgent): string => {
  const office = offices.get(projectId)
  if (office) return office.writeHire(agent)
  const { folder, share } = getProject(projectId)
  return writeAgent(folder, agent, {}, share !== undefined)
}

/** Reads the agents' files again; what changed applies from each agent's next turn. Where git has none, a new team begins. */
export const reloadTeam = (projectId: string): void => {
  offices.get(projectId)?.leaveTeam()
  const team = teamOf(getProject(projectId))
  offices.get(projectId)?.setTeam(team)
}

/** The unreadable files that each project's lead told of, by their paths: each is told once until it was mended. */
const told = new Map<string, ReadonlySet<string>>()

const tellUnreadable = ({ id, folder }: Project, unreadable: Team['unreadable']) => {
  const office = offices.get(id)
  if (!office) return
  for (const { path, reason } of unreadable) {
    if (told.get(id)?.has(path)) continue
    const text = `An agent's file can't be read, so what it says doesn't count until it is mended: ${relative(folder, path)}. ${reason}`
    office.addMessage(office.leadId, { kind: 'note', tone: 'error', text })
  }
  told.set(id, new Set(unreadable.map(({ path }) => path)))
}
