/*
 * Asks for confirmation with the consequences spelled out, then moves the selection off the agent
 * and sends the deletion. A failure is told through say and doesn't reject the promise.
 */
import type { AgentInfo } from '../../shared/agents/agents'
import { plural } from '../../shared/basics/words'
import { api } from '../app/state/api'
import { errorText } from '../ui/format'
import { askFirst } from '../ui/overlays/askFirst'
import type { SidebarParts } from './Sidebar'

/** Deletes an agent, if the person means it. */
export const deleteAgent = async (parts: SidebarParts, { id, name }: AgentInfo): Promise<void> => {
  const { project, office, lead, current, onSelectAgent, say } = parts
  const reports = office.agents.filter(({ reportsTo }) => reportsTo === id).length
  const follows = [
    'This removes its agent file.',
    reports > 0 && `Their ${plural(reports, 'specialist')} will report to the main lead.`,
    'Its chat history stays.',
  ]
  // With no reports the middle sentence is false, and the filter drops it before joining.
  const text = follows.filter(Boolean).join(' ')
  if (!(await askFirst({ question: `Delete ${name}?`, text, deed: 'Delete', danger: true }))) return
  // Runs without waiting for the deletion, so the selection moves even if that fails later.
  if (current === id && lead) onSelectAgent(lead.id)
  api.deleteAgent(project.id, id).catch((error: unknown) => say(errorText(error)))
}
