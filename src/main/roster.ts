import type { AgentConfig } from '../shared/agents'
import type { Project } from '../shared/projects'
import { loadTeam, runtimeFor } from './office/pending'
import { getProject } from './projects'
import { offices } from './state'

/** A project's agents as its files name them, each on the program it will run on. */
export const teamOf = ({ folder, name }: Project): readonly AgentConfig[] =>
  loadTeam(folder, name).map(config => {
    const runtime = runtimeFor(config.runtime)
    return { ...config, ...(runtime && { runtime }), ...(config.runtime && { fileRuntime: config.runtime }) }
  })

/** Reads the agents' files again; what changed applies from each agent's next turn. */
export const reloadTeam = (projectId: string): void => {
  const team = teamOf(getProject(projectId))
  offices.get(projectId)?.setTeam(team)
}
