import { withChanges } from '../../../shared/basics/withChanges'
import type { AgentFile, AgentPatch } from '../../../shared/channels/agents'
import { api } from '../../app/state/api'

/** Changes an agent's file from what was `read` of it, and gives what was changed. */
export const updateAgent = async (
  projectId: string,
  read: AgentFile,
  patch: AgentPatch,
): Promise<AgentPatch> => {
  const { instructions } = patch
  const changes =
    instructions === undefined
      ? patch
      : { ...patch, instructions: await withOthersLines(projectId, read, instructions) }
  await api.updateAgent(projectId, read.id, changes)
  return changes
}

/** A new text with the lines that others wrote meanwhile: a manager adds what its agent was taught at any moment. */
const withOthersLines = async (projectId: string, read: AgentFile, text: string): Promise<string> => {
  const files = await api.listAgentFiles(projectId)
  const current = files.find(({ id }) => id === read.id) ?? read
  return withChangedLines(current.instructions, read.instructions, text)
}

/** A text with the lines that were changed in a copy of it, which was made when it read as `before`. */
export const withChangedLines = (text: string, before: string, copy: string): string =>
  withChanges(linesOf(text), linesOf(before), linesOf(copy)).lines.join('\n')

const linesOf = (text: string): { readonly lines: readonly string[] } => ({ lines: text.split('\n') })
