import { linksAsWords } from '../../../shared/server/plainMessage'
import type { TeamMessage } from '../../../shared/server/teamServer'

const LATEST = 15

/** The end of a conversation, for an agent that is asked in it. */
export const threadContext = (messages: readonly TeamMessage[]): string =>
  messages
    .slice(-LATEST)
    .map(({ authorName, body }) => `${authorName}: ${linksAsWords(body)}`)
    .join('\n')
