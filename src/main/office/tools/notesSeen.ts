/**
 * What each agent last read or wrote of a note. Its tools replace a note's text whole, so what others have written
 * since would be gone without anyone's wish.
 */
import type { Note } from '../../../shared/documents/notes'
import type { LiveAgent } from '../agents/liveAgent'

type Text = Pick<Note, 'id' | 'body'>

const seen = new WeakMap<LiveAgent, Map<string, string>>()

export const noteSeen = (agent: LiveAgent, { id, body }: Text): void => {
  const texts = seen.get(agent) ?? new Map<string, string>()
  seen.set(agent, texts.set(id, body.trim()))
}

/** Whether others have changed the text since. One that the agent never saw is as it expects. */
export const changedSinceSeen = (agent: LiveAgent, { id, body }: Text): boolean =>
  (seen.get(agent)?.get(id) ?? body.trim()) !== body.trim()
