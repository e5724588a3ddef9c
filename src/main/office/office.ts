/**
 * One project's team: its agents, their chats and everything that runs them. The class holds the fields;
 * what it does is written in groups of methods, one file per concern.
 */
import type { AgentConfig } from '../../shared/agents'
import type { ChatMessage } from '../../shared/chat'
import type { OfficeEvent } from '../../shared/officeEvents'
import { actionsMethods } from './actions'
import type { LiveAgent } from './liveAgent'
import { install, type Methods } from './methods'
import { pendingMethods } from './pending'
import { stateMethods } from './state'
import { turnsMethods } from './turns'

export interface Office
  extends
    Methods<typeof pendingMethods>,
    Methods<typeof stateMethods>,
    Methods<typeof actionsMethods>,
    Methods<typeof turnsMethods> {}

// The groups' methods are part of the type by the interface above and of the class by `install` below.
export class Office {
  readonly folder: string
  readonly projectName: string
  readonly emit: (event: OfficeEvent) => void
  projectId = ''
  readonly agents = new Map<string, LiveAgent>()
  leadId = ''
  /** Each agent's loaded chat, oldest first. */
  readonly messages = new Map<string, readonly ChatMessage[]>()
  disposed = false

  constructor(
    configs: readonly AgentConfig[],
    folder: string,
    projectName: string,
    emit: (event: OfficeEvent) => void,
  ) {
    this.folder = folder
    this.projectName = projectName
    this.emit = emit
    this.setTeam(configs)
  }

  /** The project closes: nothing new starts, and what runs is stopped. */
  dispose(): void {
    this.disposed = true
    for (const agent of this.agents.values()) agent.abort?.abort()
  }
}

install(Office, [pendingMethods, stateMethods, actionsMethods, turnsMethods])
