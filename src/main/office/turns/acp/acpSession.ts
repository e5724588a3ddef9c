/** The process of an agent that doesn't run on Claude Code, and its session for each folder that it works in. */
import { existsSync } from 'node:fs'
import { userDataFolder } from '../../../../shell/folders'
import { isTrusted, mayStartAcp } from '../../../files/project/folderTrust'
import { agentGitEnv } from '../../../git/git'
import type { AcpAgent } from '../../../runtimes/acp/acpAgent'
import { bridgeCommand } from '../../../tools/bridgeCommand'
import type { ToolMount } from '../../../tools/mcpHost'
import type { LiveAgent, TurnRecord } from '../../agents/liveAgent'
import type { Office } from '../../office'
import type { ToolServer } from '../../tools/tool'
import { SessionGone } from '../claude/claudeTurn'
import type { LiveAcp } from './liveAcp'

export type AcpSession = { readonly client: AcpAgent; readonly sessionId: string; readonly fresh: boolean }

export const acpSessionMethods = {
  acpKey(this: Office, agent: LiveAgent): string {
    return `${this.runtimeOf(agent)}|${agent.config.command ?? ''}`
  },

  /** The sessions that an agent goes on with, by their folders. One that isn't saved is forgotten, open or not. */
  savedAcpSessions(this: Office, agent: LiveAgent): Readonly<Record<string, string>> {
    const { acp } = this.state.agents.get(agent.info.id) ?? {}
    return (acp?.runtime === this.acpKey(agent) && acp.sessions) || {}
  },

  /** Saves the session for a folder, or forgets it. */
  saveAcpSession(this: Office, agent: LiveAgent, folder: string, sessionId: string | undefined): void {
    const saved = this.savedAcpSessions(agent)
    if (saved[folder] === sessionId) return
    // Each card's checkout has one, and is gone some day.
    const others = Object.entries(saved).filter(([other]) => other !== folder && existsSync(other))
    const sessions = { ...Object.fromEntries(others), ...(sessionId && { [folder]: sessionId }) }
    this.saveAgent(agent.info.id, { acp: { runtime: this.acpKey(agent), sessions } })
  },

  /** The agent's running program with the session that a turn goes on with, or a new one, which is saved once it has heard a prompt. */
  async acpSession(
    this: Office,
    agent: LiveAgent,
    turn: TurnRecord,
    saved: string | undefined,
  ): Promise<AcpSession> {
    const folder = turn.cwd
    if (!mayStartAcp(this.folder, folder)) {
      throw new Error(
        `This folder brings settings that could start commands on this computer. ${agent.info.name} works here once you trust the folder.`,
      )
    }
    const { acp } = agent
    if (acp && (acp.key !== this.acpKey(agent) || acp.isFormerAccount || acp.agent.dead)) this.stopAcp(agent)
    const { agent: client, sessions, servers } = agent.acp ?? (await this.startAcp(agent, folder))
    if (saved === undefined) {
      const { sessionId, ...choices } = await client.newSession(folder, servers)
      sessions.set(sessionId, choices)
      return { client, sessionId, fresh: true }
    }
    try {
      if (!sessions.has(saved)) sessions.set(saved, await client.loadSession(saved, folder, servers))
    } catch (error) {
      if (agent.abort?.signal.aborted) throw error
      if (turn.isApart) this.forgetSession(agent, turn)
      else this.saveAcpSession(agent, folder, undefined)
      throw new SessionGone()
    }
    return { client, sessionId: saved, fresh: false }
  },

  async startAcp(this: Office, agent: LiveAgent, folder: string): Promise<LiveAcp> {
    const { AcpAgent, guardsFor, launchFor } = await import('../../../runtimes/acp/startAgent')
    const runtime = this.runtimeOf(agent)
    const { name, launch } = launchFor(runtime, agent.config.command)
    const closers: (() => void)[] = []
    const unmount = (): void => closers.forEach(close => close())
    try {
      const mount = await this.mountAcpServers(agent, folder)
      closers.push(mount.unmount)
      const guards = await guardsFor(runtime, {
        isTrusted: isTrusted(this.folder),
        judge: (step, gone) => this.judgeHookedStep(agent, step, gone),
      })
      closers.push(guards.close)
      const identity = await agentGitEnv(folder)
      if (this.disposed) throw new Error('The project closed.')
      agent.abort?.signal.throwIfAborted()

      const servers = Object.entries(mount.urls).map(([server, http]) => ({
        name: server,
        http,
        stdio: bridgeCommand(userDataFolder(), http),
      }))
      const client = new AcpAgent(name, launch.bin, launch.args, this.folder, {
        ...launch.env,
        ...guards.env,
        ...identity,
      })
      client.onUpdate = (sessionId, update) => this.onAcpUpdate(agent, sessionId, update)
      client.onPermission = (_sessionId, call, options) => this.acpPermission(agent, call, options)
      const acp: LiveAcp = {
        agent: client,
        key: this.acpKey(agent),
        sessions: new Map(),
        usualModels: new Map(),
        unknownModels: new Set(),
        servers,
        unmount,
      }
      // From here on Stop can end it, even if it never answers.
      agent.acp = acp
      await client.initialize()
      return acp
    } catch (error) {
      if (agent.acp) this.stopAcp(agent)
      else unmount()
      throw this.disposed ? new Error('The project closed.') : error
    }
  },

  /** Each server is made anew for every session that the program opens on it. */
  async mountAcpServers(this: Office, agent: LiveAgent, folder: string): Promise<ToolMount> {
    const served = (make: () => Promise<ToolServer | undefined>) => async () => {
      const server = await make()
      if (!server) throw new Error("That tool server isn't there any more.")
      return server.instance
    }
    const codenav = (): Promise<ToolServer | undefined> =>
      this.createCodenavServer(agent, () => agent.turn?.cwd ?? folder)
    return this.mcpHost.mount({
      workspace: served(() => this.createWorkspaceServer(agent)),
      ...(this.isLead(agent) && { office: served(() => this.createOfficeServer(agent)) }),
      browser: served(() => this.createBrowserServer(agent)),
      ...((await codenav()) && { codenav: served(codenav) }),
    })
  },

  /** Ends an agent's program, if it has one running. What waits for it fails. */
  stopAcp(this: Office, agent: LiveAgent): void {
    const { acp } = agent
    agent.acp = undefined
    acp?.unmount()
    void acp?.agent.stop()
  },
}
