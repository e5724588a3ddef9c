/**
 * A project's office without the rest of the app.
 *
 *     const { office, events, reopen } = await openOffice(await temporaryProject())
 *     office.addMessage('lead', { kind: 'note', text: 'Hello' })
 *     expect(events.at(-1)?.type).toBe('message')
 *     const again = await reopen()                  // as after a quit
 */
import { join } from 'node:path'
import type { Plans } from '../../src/main/accounts/plans'
import { loadTeam } from '../../src/main/agents/loadTeam'
import { flushSaves } from '../../src/main/files/store'
import { Office, type OfficeOptions } from '../../src/main/office/office'
import { AgentBrowser } from '../../src/main/browser/agentBrowser'
import { endAgentProcesses } from '../../src/main/runtimes/agentProcesses'
import { McpHost } from '../../src/main/tools/mcpHost'
import type { PlanState } from '../../src/shared/accounts/accounts'
import type { OfficeEvent } from '../../src/shared/channels/officeEvents'
import { atEnd } from './cleanup'
import { temporaryFolder } from './project'

export type OpenedOffice = {
  readonly office: Office
  /** Everything it announced, in order. */
  readonly events: readonly OfficeEvent[]
  /** Where the app keeps what it remembers of the project. */
  readonly userData: string
  /** Ends this office as a quit does and opens the project again, with other options if any are given. */
  readonly reopen: (changed?: Partial<OfficeOptions>) => Promise<OpenedOffice>
}

/** Opens a project's office until the test ends. */
export async function openOffice(
  { folder }: { readonly folder: string },
  options: Partial<OfficeOptions> = {},
): Promise<OpenedOffice> {
  const userData = await temporaryFolder()
  return open(folder, userData, options)
}

function open(folder: string, userData: string, options: Partial<OfficeOptions>): OpenedOffice {
  const events: OfficeEvent[] = []
  const office = new Office({
    projectId: 'project',
    projectName: 'Project',
    folder,
    stateFile: join(userData, 'state.json'),
    loadRoster: how => loadTeam(folder, 'Project', how).agents,
    emit: event => events.push(event),
    browser: new AgentBrowser(() => undefined),
    mcpHost: new McpHost(),
    ...options,
  })
  atEnd(() => office.dispose())
  const reopen: OpenedOffice['reopen'] = async changed => {
    flushSaves()
    office.disposed = true
    await endAgentProcesses()
    return open(folder, userData, { ...options, ...changed })
  }
  return { office, events, userData, reopen }
}

/** The plans of someone who is signed in to those that `list` gives. */
export const plansOf = (list: () => readonly PlanState[] = () => [{ runtime: 'claude' }]): Plans => ({
  list,
  isRead: () => true,
  refresh: async () => undefined,
  markOut: () => undefined,
  forgetOut: () => undefined,
  markRefused: () => undefined,
  testMode: () => undefined,
})
