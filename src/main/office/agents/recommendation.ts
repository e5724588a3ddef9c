/** A turn that looks for specialists to recommend stays out of the chat: the sidebar shows whom it has named. */
import type { SDKPartialAssistantMessage } from '@anthropic-ai/claude-agent-sdk'
import type { Office } from '../office'
import type { LiveAgent } from './liveAgent'

export const recommendationMethods = {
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
