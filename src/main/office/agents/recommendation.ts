/**
 * The lead is asked whom the team should have. Asked from the sidebar, its turn stays out of the chat, and the sidebar
 * shows whom it has named.
 */
import type { SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk'
import { profileBrief } from '../../../shared/agents/projectProfile'
import { paragraphs } from '../../../shared/basics/words'
import { detectParts } from '../../agents/detection'
import type { Office } from '../office'
import type { LiveAgent } from './liveAgent'

export const recommendationMethods = {
  /** Has the project's lead recommend a team, or those that the team is missing. */
  async askForRecommendations(
    this: Office,
    agentId: string,
    { sidebar }: { readonly sidebar: boolean },
  ): Promise<void> {
    const lead = this.mustGet(agentId)
    if (!lead.config.orchestrator) return
    const { profile } = this.settings
    const brief = profile && profileBrief({ ...profile, extras: [] }, await detectParts(this.folder))
    if (this.disposed || lead.info.recommending || lead.queue.some(({ quiet }) => quiet)) return
    const hasTeam = this.reportsOf(agentId).length > 0
    const request = hasTeam
      ? "Recommend specialists we're missing."
      : 'Explore this folder and recommend a team.'
    const prompt = paragraphs(request, (hasTeam ? whoIsMissing : firstTeam)(sidebar), brief)
    if (sidebar) return this.enqueue(lead, { prompt, source: 'system', quiet: true })
    // The chat offers this until the lead is at work, and again while that waits for a plan or a budget.
    const said = this.chatOf(agentId).list.findLast(message => message.kind === 'user')
    if (said?.text === request && (lead.running || lead.queue.length)) return
    this.addMessage(agentId, { kind: 'user', text: request })
    this.enqueue(lead, { prompt, source: 'user', purpose: 'onboarding' })
  },

  /** Reads the recommendation while it is still being written. */
  streamRecommendation(this: Office, agent: LiveAgent, event: SDKPartialAssistantMessage['event']): void {
    const { quiet } = agent
    if (!quiet) return
    if (event.type === 'content_block_start') {
      const { content_block: block, index } = event
      if (block.type === 'thinking') this.setActivity(agent, 'thinking', '')
      if (block.type === 'tool_use' && block.name.endsWith('recommend_team')) {
        agent.quiet = { text: '', block: index }
      }
    }
    if (event.type !== 'content_block_delta' || event.index !== quiet.block) return
    if (event.delta.type !== 'input_json_delta') return
    const text = quiet.text + event.delta.partial_json
    agent.quiet = { ...quiet, text }
    const draft = namedIn(text)
    // A turn that the app itself reads shows nobody.
    if (draft.length <= (agent.info.recommending?.draft.length ?? Infinity)) return
    agent.info = { ...agent.info, recommending: { draft } }
    this.emitAgent(agent)
  },
}

const whoIsMissing = (sidebar: boolean): string =>
  `Review the folder, the current team and what the user has said. Recommend only roles that add something the team can't already do. Call \`recommend_team\` once, each role with instructions tailored to this project and a one-line \`why\`. If nothing is missing, say so${sidebar ? ' in one or two sentences instead' : ''}.`

const firstTeam = (sidebar: boolean): string => {
  const reply = sidebar
    ? "The user sees the suggestions in the app's sidebar, not your reply, so keep your reply to one short line."
    : 'Before the card, sum up what you learned in a few lines.'
  return `This is a new project. Look through the folder (the README, docs and notes, how it is organised, anything on what it is and where it is going), and combine that with what the user has said. Then call \`recommend_team\` once with 2 to 6 roles, each with clear instructions tailored to this project and a one-line \`why\`. ${reply}`
}

type Named = NonNullable<LiveAgent['info']['recommending']>['draft'][number]

const TEXT = String.raw`"((?:[^"\\]|\\.)*)"`
const NAME_AND_ROLE = new RegExp(String.raw`"name"\s*:\s*${TEXT}\s*,\s*"role"\s*:\s*${TEXT}`, 'g')

/** Everybody whose name and role are complete in the beginning of a JSON text. */
export const namedIn = (json: string): readonly Named[] =>
  [...json.matchAll(NAME_AND_ROLE)].map(([, name = '', role = '']) => ({
    name: unescaped(name),
    role: unescaped(role),
  }))

const unescaped = (text: string): string => {
  try {
    return String(JSON.parse(`"${text}"`))
  } catch {
    return text
  }
}
