/**
 * What each agent last read or wrote of a note. Its tools replace a note's text whole, so what others have written
 * since would be gone without anyone's wish.
 */
import type { Note } from '../../../shared/documents/notes'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import type { LiveAgent } from '../agents/liveAgent'

type Text = Pick<Note, 'id' | 'body' | 'updatedBy'> & { readonly title?: string }

type Seen = Pick<Text, 'title' | 'body'>

const seen = new WeakMap<LiveAgent, Map<string, Seen>>()

/** Of a note that it wrote, an agent knows its own words alone, not those that others have beside them. */
export const noteSeen = (agent: LiveAgent, { id, title, body }: Text): void => {
  const texts = seen.get(agent) ?? new Map<string, Seen>()
  seen.set(agent, texts.set(id, { title, body: body.trim() }))
}

/** The title that an agent gives a note; nothing when it only says again what it read, and others have renamed it. */
export const titleBy = (agent: LiveAgent, { id }: Note, title?: string): string | undefined =>
  title === seen.get(agent)?.get(id)?.title ? undefined : title

/** What an agent is told of a name that others gave a note. */
export const renamed = (note: Note, title = note.title): string =>
  title === note.title ? '' : ` Others had renamed it, so it is called “${note.title}”.`

/**
 * An agent's new text together with what others have written since it last saw the old one; nothing where it isn't known
 * what it saw.
 */
export const withOthers = (agent: LiveAgent, note: Text, body: string): string | undefined => {
  if (!changedSinceSeen(agent, note)) return body
  const known = seen.get(agent)?.get(note.id)?.body
  return known === undefined ? undefined : mergeTexts(known, body, note.body)
}

/** What an agent is told of that. */
export const JOINED =
  ' Others had changed it since you last read it, so their changes stand in it beside yours.'

/**
 * Whether others have changed the text since. What an agent saw before a restart isn't known any more; then the text is
 * as it expects only if nobody else wrote it last.
 */
export const changedSinceSeen = (agent: LiveAgent, { id, body, updatedBy }: Text): boolean => {
  const own = updatedBy === agent.info.id ? body.trim() : ''
  return (seen.get(agent)?.get(id)?.body ?? own) !== body.trim()
}
