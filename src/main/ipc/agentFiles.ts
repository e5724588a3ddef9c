/** The channels of a project's agent files. After each change the team works by what the files then say. */
import { mkdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import { DATA_FOLDER } from '../../shared/app/brand'
import { ADVANCED_ONLY_NOTICE } from '../../shared/app/view'
import type { AgentFile } from '../../shared/channels/agents'
import { openPath } from '../../shell/open'
import { agentFileById, readAgentFiles, teamDir, updateAgentFile } from '../agents/agentFiles'
import { changeAgent, draftAgent, draftContext } from '../agents/draftInstructions'
import { folderOf } from '../app/projects/projects'
import { hire, reloadTeam } from '../app/projects/roster'
import { offices } from '../app/state'
import { appView } from '../basics/appView'
import { rememberMode } from '../files/project/folderTrust'
import { isInPlace } from '../files/projectPlace'
import { areaNoteFile, readAreaNote, writeAreaNote } from '../files/project/areaNotes'
import { deleteText } from '../files/project/ownTexts'
import { askAgentDraft } from '../office/turns/oneShotCalls'
import { askFor } from './askFor'
import { handle } from './channels'

export const registerAgentFiles = (): void => {
  handle('team:files', projectId => readAgentFiles(folderOf(projectId)))

  handle('team:update', (projectId, agentId, patch) => {
    // What counts is that the key is there, not its value: `{ model: '' }` is refused in the
    // simple view as well. The check stands before the first write, so a mixed patch changes
    // nothing.
    const isAdvanced = ADVANCED_KEYS.some(key => Object.hasOwn(patch, key))
    if (isAdvanced && appView() === 'simple') throw new Error(ADVANCED_ONLY_NOTICE)
    updateAgentFile(agentFile(projectId, agentId).path, patch)
    // An empty mode is remembered as none, while a patch without the key leaves the remembered
    // mode alone.
    if (patch.permissionMode !== undefined)
      rememberMode(folderOf(projectId), agentId, patch.permissionMode || undefined)
    offices.get(projectId)?.takeInChoice([agentId])
  })

  // Works without an open office too, and then only the file goes. `fileToDelete` throws for an
  // agent that has to stay, so it is asked before anything is stopped. The team is taken in last,
  // when the file is gone.
  handle('team:delete', (projectId, agentId) => {
    const office = offices.get(projectId)
    const agent = office?.agents.get(agentId)
    // One whose file went before is only there until its work is done.
    const path = agent?.isAway ? undefined : fileToDelete(projectId, agentId)
    if (agent) {
      office?.act({ type: 'stop', agentId })
      agent.isAway = undefined
    }
    if (path) deleteText(path)
    office?.takeInChoice()
  })

  handle('team:add', (projectId, agent) => {
    // The office is given the id that hiring came up with, as the caller doesn't know it yet.
    const id = hire(projectId, agent)
    offices.get(projectId)?.takeInChoice([id])
  })

  handle('team:reload', projectId => {
    offices.get(projectId)?.reloadSettings()
    reloadTeam(projectId)
  })

  handle('team:open', projectId => {
    const folder = folderOf(projectId)
    // `recursive` makes missing parents as well. Without this check, a project folder that is
    // missing would be made anew, with nothing in it but the team's.
    if (isInPlace(folder)) mkdirSync(teamDir(folder), { recursive: true })
    openPath(teamDir(folder))
  })

  handle('agent:draft', (projectId, sketch) => {
    const folder = folderOf(projectId)
    return draftAgent(sketch, draftContext(folder, readAgentFiles(folder)), askFor(askAgentDraft, projectId))
  })

  handle('agent:change', (projectId, agentId, instructions, change) => {
    const folder = folderOf(projectId)
    // The agent to be changed is handed over on its own, so the context holds only its colleagues.
    const others = readAgentFiles(folder).filter(({ id }) => id !== agentId)
    return changeAgent(
      instructions,
      change,
      agentFile(projectId, agentId),
      draftContext(folder, others),
      askFor(askAgentDraft, projectId),
    )
  })

  handle('agent:area-note:get', (projectId, agentId) => {
    const folder = folderOf(projectId)
    const dataDir = join(folder, DATA_FOLDER)
    const path = relative(folder, areaNoteFile(dataDir, agentId))
    // The order matters: what was read replaces the defaults, and where there is no note,
    // spreading nothing leaves them. The path comes last and is given even when no note is written
    // yet.
    return { text: '', draft: false, ...readAreaNote(dataDir, agentId), path }
  })

  handle('agent:area-note:set', (projectId, agentId, text) => {
    if (appView() === 'simple') throw new Error(ADVANCED_ONLY_NOTICE)
    // Throws when the agent has no file, so no note is written for an id that is nobody's. Reading
    // has no such check.
    const { id } = agentFile(projectId, agentId)
    writeAreaNote(join(folderOf(projectId), DATA_FOLDER), id, text)
  })
}

/** What only the Advanced view changes in an agent's file. */
const ADVANCED_KEYS = ['instructions', 'model', 'permissionMode'] as const

/**
 * Finds the file to delete, or throws when there is none or the agent has to stay.
 */
const fileToDelete = (projectId: string, agentId: string): string => {
  const { name, path, orchestrator, builtIn } = agentFile(projectId, agentId)
  // Of several files that name themselves the lead's, or none, the team goes by one.
  const leadId = offices.get(projectId)?.leadId
  // An open office knows its lead: if that is `boss`, a file `lead` that also says `orchestrator`
  // may go. Without one, no file that says so may be deleted.
  if (leadId ? agentId === leadId : orchestrator) throw new Error("The main lead can't be deleted.")
  if (builtIn) throw new Error(`${name} can't be let go.`)
  return path
}

const agentFile = (projectId: string, agentId: string): AgentFile => {
  const file = agentFileById(folderOf(projectId), agentId)
  if (!file) throw new Error(`No agent file for ${agentId}`)
  return file
}
