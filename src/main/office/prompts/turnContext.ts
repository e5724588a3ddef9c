/**
 * What agents hear around a turn's prompt. Their instructions stay the same while a session goes on, so whatever
 * changes meanwhile comes here, once for each session.
 */
import { createHash } from 'node:crypto'
import { CLAUDE } from '../../../shared/accounts/plans'
import {
  areasBlock,
  contextBlock,
  settingsBlock,
  type SettingsFacts,
  type Speaker,
  speakerFor,
} from '../../../shared/agents/context'
import { nameWithRole } from '../../../shared/agents/roleOf'
import { teamLead } from '../../../shared/agents/teamOrder'
import { unlimitedUsage } from '../../accounts/devFlags'
import { appView } from '../../basics/appView'
import { readProfile, readWorkspaceFacts } from '../../files/profile'
import type { LiveAgent, QueueItem } from '../agents/liveAgent'
import type { Office } from '../office'
import { putLatest } from '../state/latest'
import type { Told } from '../state/projectState'
import { type Content, isCommand } from '../turns/claude/turnInput'
import { userContent } from '../turns/claude/userContent'
import { UPDATED_INSTRUCTIONS } from './promptTexts'

/** How many sessions are remembered by what they were told. */
const MOST_SESSIONS = 200
/** How many notes a session hears that nobody goes on with. They stay for the agent's own, and may be many by then. */
const MOST_NOTES_APART = 10

export const turnContextMethods = {
  /** A queued turn's prompt and files, with all that its session hasn't been told yet around them. */
  withContext(this: Office, agent: LiveAgent, item: QueueItem): Content {
    const isAway = this.runtimeOf(agent) === CLAUDE && this.runnerFor(agent, item) !== undefined
    const content = userContent(item, isAway)
    agent.telling = undefined
    // A command of the agent's program only counts when it stands alone. The next turn brings the news.
    if (isCommand(item)) return content
    const { before, after } = this.newsFor(agent, item)
    if (typeof content === 'string') return [before, content, after].filter(Boolean).join('\n\n')
    const blockOf = (text: string) => (text ? [{ type: 'text', text } as const] : [])
    return [...blockOf(before), ...content, ...blockOf(after)]
  },

  /** What a turn's session is to be told before and after the prompt. */
  newsFor(
    this: Office,
    agent: LiveAgent,
    item: QueueItem,
  ): { readonly before: string; readonly after: string } {
    const { config, info, toldTeam } = agent
    const { rosterVersion } = this
    const session = this.resumedSession(agent, item)
    const told = session === undefined ? undefined : this.toldTo(agent, session)
    // Other programs are given all but their instructions with each turn.
    const known = this.runtimeOf(agent) === CLAUDE ? told : undefined

    const speaker = speakerFor(item)
    const context = speaker === 'none' ? '' : this.contextOf(agent, speaker)
    const contextHash = speaker === 'none' ? told?.contextHash : hashOf(`${speaker}\n${context}`)
    const settings = settingsBlock(this.settingsFacts(), config.orchestrator ? 'lead' : 'specialist')
    const settingsHash = hashOf(settings)
    const instructions = this.systemPromptFor(config, false)
    const promptHash = hashOf(instructions)
    // A session that nothing is known of still has those that it began with.
    const hasChanged = told?.promptHash !== undefined && told.promptHash !== promptHash
    const knowsTeam = session !== undefined && toldTeam?.get(session) === rosterVersion
    const notes = this.state.inbox.get(info.id) ?? []
    // What the person said is for no teammate.
    const talks = isTalk(item) && !item.driver && !item.replyTo
    const news = talks && item.keepSession && !item.assigns ? item.prompt : undefined
    const hearsEnd = talks || (item.source === 'system' && item.keepSession)
    agent.telling = { contextHash, settingsHash, promptHash, rosterVersion, notes: notes.length, talks, news }

    const before = [
      contextHash !== known?.contextHash && context,
      hasChanged && `${UPDATED_INSTRUCTIONS}\n\n${instructions}`,
      this.isLead(agent) && !knowsTeam && this.currentTeam(agent),
      hearsEnd && !this.tookPart(agent, session) && this.lastTalk(agent, item),
      talks && this.newsSince(agent),
      talks && this.jobsSince(agent),
      session === undefined && this.talkForTask(agent, item),
      hearsTeamIdeas(agent, item) && this.teamHintLine(),
      notes
        .slice(item.keepSession ? -MOST_NOTES_APART : 0)
        .map(note => `(${note})`)
        .join('\n'),
    ]
    const after = settingsHash === known?.settingsHash ? '' : settings
    return { before: before.filter(Boolean).join('\n\n'), after }
  },

  /**
   * A turn's session has begun, so what stood around its prompt counts as told. Whatever runs a turn calls this; a turn
   * that can't start has used nothing up.
   */
  noteTold(this: Office, agent: LiveAgent, session: string): void {
    const { info, telling, turn } = agent
    agent.telling = undefined
    this.markHeard(info.id)
    if (telling?.news !== undefined) this.keepNewsApart(agent, telling.news)
    // Nobody goes on with a session of its own, and the agent's hears the same news later.
    if (!telling || turn?.keepSession) return
    const { rosterVersion, notes, talks, news: _, ...told } = telling
    if (talks) {
      this.saveAgent(info.id, { talkedIn: session, jobsHeardAt: Date.now(), newsApart: undefined })
    }
    putLatest((agent.toldTeam ??= new Map()), session, rosterVersion, MOST_SESSIONS)
    const later = this.state.inbox.get(info.id)?.slice(notes) ?? []
    if (later.length) this.state.inbox.set(info.id, later)
    else this.state.inbox.delete(info.id)
    if (session === info.sessionId) this.saveAgent(info.id, told)
    else putLatest(this.state.told, session, told, MOST_SESSIONS)
    this.persist()
  },

  /** A session has only a summary left of what it heard, so it is told all that again. */
  forgetTold(this: Office, agent: LiveAgent, session: string): void {
    const { info, toldTeam } = agent
    toldTeam?.delete(session)
    const { promptHash } = this.toldTo(agent, session)
    const told: Told = { promptHash, contextHash: undefined, settingsHash: undefined }
    if (session === info.sessionId) this.saveAgent(info.id, told)
    else putLatest(this.state.told, session, told, MOST_SESSIONS)
  },

  /** What a session was told last. */
  toldTo(this: Office, { info }: LiveAgent, session: string): Told {
    const told = session === info.sessionId ? this.state.agents.get(info.id) : this.state.told.get(session)
    return told ?? {}
  },

  /** Whom an agent works for, and what everybody knows. */
  contextOf(this: Office, { info }: LiveAgent, speaker: Speaker): string {
    const agents = [...this.agents.values()].map(agent => agent.info)
    return contextBlock({
      speaker,
      profile: readProfile(),
      projectFacts: this.projectFacts(),
      taught: this.businessLessons(),
      workspaceFacts: readWorkspaceFacts(),
      areas: areasBlock(this.state.areas, info, agents),
    })
  },

  settingsFacts(this: Office): SettingsFacts {
    const { landingResolved: landing, ...settings } = this.getSettings()
    const { status } = this.state.autopilot
    const autopilot = status === 'running' || status === 'waiting' || status === 'checkpoint'
    const budget = unlimitedUsage() ? { perTaskUsd: 0 } : settings.budget
    return { ...settings, budget, landing, autopilot }
  },

  /** Who reports to a lead. */
  currentTeam(this: Office, { info: lead }: LiveAgent): string {
    const isSimple = appView() === 'simple'
    const agents = [...this.agents.values()].map(({ info }) => info)
    const lines = agents.flatMap(agent => {
      const { id, name, role, builtIn, reportsTo } = agent
      if (builtIn || reportsTo !== lead.id) return []
      const who = isSimple ? nameWithRole(agent) : [name, role].filter(Boolean).join(', ')
      const subLead = agent.lead ? ' (sub-lead with their own team)' : ''
      const area = isSimple ? this.state.areas.find(({ id }) => id === agent.area) : undefined
      const isAreaLead = area && teamLead(agents, area)?.id === id
      const team = area ? ` (${area.name} team${isAreaLead ? ' lead' : ''})` : ''
      return `- \`${id}\`: ${who}${subLead}${team}`
    })
    return ['[Current team]', ...(lines.length ? lines : ['(Nobody yet.)'])].join('\n')
  },
}

/** Only the conversation with the project's lead is the place for an idea about its team. */
const hearsTeamIdeas = ({ config }: LiveAgent, item: QueueItem): boolean =>
  config.orchestrator && isTalk(item)

/** Whether a turn is part of the conversation with the person. */
const isTalk = ({ source, silent, quiet }: QueueItem): boolean =>
  !silent && !quiet && (source === 'user' || source === 'update')

const hashOf = (text: string): string => createHash('sha1').update(text).digest('hex').slice(0, 16)
