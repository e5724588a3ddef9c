/** The brief of a handoff, which a model writes from the agent's chat. */
import { endOfText } from '../../../shared/basics/cutText'
import { paragraphs } from '../../../shared/basics/words'
import type { ChatMessage } from '../../../shared/chat/chat'
import { sideCall, type SideQuestion } from '../../accounts/sideCall'

/**
 * Builds one prompt from an agent's recent chat, its files, its branch and the person's note, and
 * has a model answer it with the brief. `writeBrief` is the way in; `briefPrompt` puts the parts
 * together and `lineOf` turns each message into a line. The whole `Work` goes on to `sideCall`,
 * since it is also the side question. The chat and the file list are cut to their ends, so a long
 * history doesn't make an endless prompt.
 */
type Work = SideQuestion & {
  readonly agentName: string
  /** What the person adds. */
  readonly note?: string
  readonly messages: readonly ChatMessage[]
  /** The files that the agent wrote or edited, from the project's folder. */
  readonly outputs: readonly string[]
  readonly branch?: string | undefined
  readonly folder: string
}

export const writeBrief = async (work: Work): Promise<string> => {
  const role = 'You write precise handoff notes between engineers.'
  const brief = (await sideCall('handoff note', role, briefPrompt(work), work)).trim()
  // `createHandoff` catches this and shows it in the chat, so no handoff is saved with an empty
  // brief.
  if (!brief) throw new Error("Couldn't write the handoff brief.")
  return brief
}

const MOST_MESSAGES = 60
const LONGEST_TRANSCRIPT = 40_000
const MOST_OUTPUTS = 30

const briefPrompt = ({ agentName, note = '', messages, outputs, branch }: Work): string => {
  // The cut comes before messages without a line are dropped: of 100 messages the last 60 are
  // looked at, and fewer lines may result.
  const lines = messages.slice(-MOST_MESSAGES).flatMap(message => lineOf(message, agentName) ?? [])
  return paragraphs(
    `Write a handoff brief so that a teammate can continue this work with their own copy of the agent "${agentName}".
Use exactly these sections: "## Goal", "## Done so far", "## Next steps", "## Open questions", "## Files touched". Be specific and short, and invent nothing that isn't in the conversation.`,
    note.trim() && `The person handing off says: ${note.trim()}`,
    branch && `Git branch: ${branch}`,
    `Files the agent wrote or edited:\n${outputs.slice(-MOST_OUTPUTS).join('\n') || '(none recorded)'}`,
    `Conversation:\n${endOfText(lines.join('\n'), LONGEST_TRANSCRIPT)}`,
  )
}

const lineOf = (message: ChatMessage, agentName: string): string | undefined => {
  if (message.kind === 'user') return `USER: ${message.text}`
  if (message.kind === 'assistant') return `${agentName.toUpperCase()}: ${message.text}`
  if (message.kind === 'tool') return `(tool ${message.name}: ${message.summary})`
  return message.kind === 'note' ? `(note: ${message.text})` : undefined
}
