/**
 * What each agent last read or wrote of a note. Its tools replace a note's text whole, so what others have written
 * since would be gone without anyone's wish.
 */
import type { Note } from '../../../shared/documents/notes'
import type { LiveAgent } from '../agents/liveAgent'

type Text = Pick<Note, 'id' | 'body' | 'updatedBy'>

const seen = new WeakMap<LiveAgent, Map<string, string>>()

export const noteSeen = (agent: LiveAgent, { id, body }: Text): void => {
  const texts = seen.get(agent) ?? new Map<string, string>()
  seen.set(agent, texts.set(id, body.trim()))
}

/**
 * Whether others have changed the text since. What an agent saw before a restart isn't known any more; then the text is
 * as it expects only if nobody else wrote it last.
 */
export const changedSinceSeen = (agent: LiveAgent, { id, body, updatedBy }: Text): boolean => {
  const own = updatedBy === agent.info.id ? body.trim() : ''
  return (seen.get(agent)?.get(id) ?? own) !== body.trim()
}
