/** The channels of a project's agent files. After each change the team works by what the files then say. */
import { existsSync, mkdirSync, rmSync } from 'node:fs'
import { ADVANCED_ONLY_NOTICE } from '../../shared/app/view'
import type { AgentFile } from '../../shared/channels/agents'
import { openPath } from '../../shell/open'
import { agentFileById, readAgentFiles, teamDir, updateAgentFile } from '../agents/agentFiles'
import { writeAgent } from '../agents/newAgents'
import { folderOf } from '../app/projects/projects'
import { reloadTeam } from '../app/projects/roster'
import { offices } from '../app/state'
import { appView } from '../basics/appView'
import { handle } from './channels'

export const registerAgentFiles = (): void => {
  handle('team:files', projectId => readAgentFiles(folderOf(projectId)))

  handle('team:update', (projectId, agentId, patch) => {
    const isAdvanced = ADVANCED_KEYS.some(key => Object.hasOwn(patch, key))
    if (isAdvanced && appView() === 'simple') throw new Error(ADVANCED_ONLY_NOTICE)
    updateAgentFile(agentFile(projectId, agentId).path, patch)
    reloadTeam(projectId)
  })

  handle('team:delete', (projectId, agentId) => {
    const { name, path, orchestrator, builtIn } = agentFile(projectId, agentId)
    if (orchestrator) throw new Error("The main lead can't be deleted.")
    if (builtIn) throw new Error(`${name} can't be let go.`)
    const office = offices.get(projectId)
    if (office?.agents.has(agentId)) office.act({ type: 'stop', agentId })
    rmSync(path)
    reloadTeam(projectId)
  })

  handle('team:add', (projectId, agent) => {
    const office = offices.get(projectId)
    if (office) office.writeHire(agent)
    else writeAgent(folderOf(projectId), agent)
    reloadTeam(projectId)
  })

  handle('team:reload', projectId => {
    offices.get(projectId)?.reloadSettings()
    reloadTeam(projectId)
  })

  handle('team:open', projectId => {
    const folder = folderOf(projectId)
    if (existsSync(folder)) mkdirSync(teamDir(folder), { recursive: true })
    openPath(teamDir(folder))
  })
}

/** What only the Advanced view changes in an agent's file. */
const ADVANCED_KEYS = ['instructions', 'model', 'permissionMode'] as const

const agentFile = (projectId: string, agentId: string): AgentFile => {
  const file = agentFileById(folderOf(projectId), agentId)
  if (!file) throw new Error(`No agent file for ${agentId}`)
  return file
}
