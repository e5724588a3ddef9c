/** The app's own tools that an agent gets. They are loaded at the first turn, which the app's start is spared. */
import type { LiveAgent, QueueItem, TurnRecord } from '../agents/liveAgent'
import type { Office } from '../office'
import type { ToolServer } from './tool'

export const toolServersMethods = {
  /** A turn's tool servers, by their names. */
  async toolServers(
    this: Office,
    agent: LiveAgent,
    { cwd }: TurnRecord,
    { driver }: QueueItem,
  ): Promise<Record<string, ToolServer>> {
    const servers = {
      browser: driver ? undefined : await this.createBrowserServer(agent),
      workspace: await this.createWorkspaceServer(agent),
      codenav: await this.createCodenavServer(agent, () => cwd),
      office: this.isLead(agent) ? await this.createOfficeServer(agent) : undefined,
    }
    return Object.fromEntries(
      Object.entries(servers).flatMap(([name, server]) => (server ? [[name, server]] : [])),
    )
  },

  async createBrowserServer(this: Office, agent: LiveAgent): Promise<ToolServer> {
    const { browserServer } = await import('./browserServer')
    return browserServer({ office: this, agent })
  },

  async createWorkspaceServer(this: Office, agent: LiveAgent): Promise<ToolServer> {
    const { workspaceServer } = await import('./workspaceServer')
    return workspaceServer({ office: this, agent })
  },

  /** `where` gives the folder that the agent works in at that moment. Nothing where there is no code to ask about. */
  async createCodenavServer(
    this: Office,
    agent: LiveAgent,
    where: () => string,
  ): Promise<ToolServer | undefined> {
    // The code of another computer isn't here to be read.
    const runner = agent.turn ? agent.turn.runner : this.runner()
    if (runner || !this.codenav.available(where(), [this.folder])) return undefined
    const { codenavServer } = await import('./codenavServer')
    return codenavServer({ office: this, agent }, where)
  },

  async createOfficeServer(this: Office, lead: LiveAgent): Promise<ToolServer> {
    const { officeServer } = await import('./officeServer')
    return officeServer({ office: this, agent: lead })
  },
}
