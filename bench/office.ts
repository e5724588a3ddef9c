/** A project's office without the rest of the app. */
import { join } from 'node:path'
import type { Plans } from '../src/main/accounts/plans'
import { loadTeam } from '../src/main/agents/loadTeam'
import { Office } from '../src/main/office/office'
import { AgentBrowser } from '../src/main/browser/agentBrowser'
import { McpHost } from '../src/main/tools/mcpHost'
import type { OfficeEvent } from '../src/shared/channels/officeEvents'

/**
 * Without `emit`, the office's events go nowhere, which suits a caller that only awaits its
 * methods.
 */
export const openOffice = (
  folder: string,
  userData: string,
  emit: (event: OfficeEvent) => void = () => undefined,
  plans?: Plans,
): Office =>
  new Office({
    projectId: 'bench',
    projectName: 'Bench',
    folder,
    stateFile: join(userData, 'state.json'),
    // A function and not a list, so the agents' files are read anew whenever the office asks for
    // them.
    loadRoster: () => loadTeam(folder, 'Bench').agents,
    emit,
    browser: new AgentBrowser(() => undefined),
    mcpHost: new McpHost(),
    plans,
  })

/** An office whose lead can be asked: each answer is there once all agents are free again. */
export const openChat = (
  folder: string,
  userData: string,
  plans?: Plans,
): { readonly office: Office; readonly ask: (text: string) => Promise<void> } => {
  // Does nothing until the first question, since the office may send events before anyone waits
  // for an answer.
  let onIdle = (): void => undefined
  const hear = (event: OfficeEvent): void => {
    if (event.type === 'busy' && !event.busy) onIdle()
  }
  const office = openOffice(folder, userData, hear, plans)
  const ask = (text: string): Promise<void> =>
    new Promise(resolve => {
      // Set before the message is sent, so that an answer can't come too early to be heard. There
      // is room for one waiting question: await each before asking the next, or the earlier
      // promise never settles.
      onIdle = resolve
      office.act({ type: 'send', agentId: 'lead', text })
    })
  return { office, ask }
}
