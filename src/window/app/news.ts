/** What comes in while somebody works, in words to be heard. */
import type { AssistantMessage, ChatMessage } from '../../shared/chat/chat'
import { ASK_USER_TOOL, readQuestions } from '../../shared/chat/askUser'
import type { View } from '../../shared/app/view'
import type { PermissionRequest } from '../../shared/permissions/permissions'
import { NEEDS_FIELDS } from '../../shared/focused/needs/list'
import { needOfCard, whyNeedsYou } from '../../shared/standing/cardNeeds'
import { canStart } from '../../shared/tasks/startable'
import { officeNeeds } from '../focused/needs/officeNeeds'
import type { OfficeState } from './state/officeState'
import { STANDING_FIELDS, standingsOf, whileSame } from './state/standings'

/** By what tells each from the others. */
export type News = ReadonlyMap<string, string>

/** What needs the person in the open project, as the view's own screens tell it. */
export const needsNews = (office: OfficeState, view: View): News =>
  view === 'simple' ? ownersNeeds(office) : needs(office)

const ownersNeeds = whileSame(
  NEEDS_FIELDS,
  (office): News =>
    new Map(
      // A job goes by its own title, which doesn't say what became of it.
      officeNeeds(office).items.map(({ id, title, sentence }) => [
        id,
        [title, sentence].filter(Boolean).join('. '),
      ]),
    ),
)

const needs = whileSame([...STANDING_FIELDS, 'permissions'], (office): News => {
  const standings = standingsOf(office)
  return new Map([
    ...office.permissions.map(request => [request.id, asked(request, office)] as const),
    ...office.board
      .filter(card => card.draftBrief && canStart(card, standings.tasks))
      .map(({ id, title }) => [`${id} draft`, `The drafted brief of “${title}” waits for you`] as const),
    ...office.board.flatMap(card => {
      const why = whyNeedsYou(card, standings, 'developer')
      // What its agent asks in the chat is told already.
      if (!why || needOfCard(card, standings)?.kind === 'chat') return []
      return [[`${card.id} ${why}`, `“${card.title}” needs you: ${why}`] as const]
    }),
  ])
})

const asked = ({ toolName, input, agentId }: PermissionRequest, { agents }: OfficeState): string => {
  const name = agents.find(({ id }) => id === agentId)?.name ?? 'An agent'
  const question = toolName === ASK_USER_TOOL && readQuestions(input)?.[0]?.question
  return question ? `${name} asks: ${question}` : `${name} asks to be allowed a step`
}

/** The last answer in a chat. */
export const replyNews = (name: string, messages: readonly ChatMessage[]): News => {
  const reply = messages.findLast(
    (message): message is AssistantMessage => message.kind === 'assistant' && !message.thought,
  )
  return new Map(reply && [[reply.id, `${name}: ${reply.text.replace(LINK, '$1').replace(MARKUP, '')}`]])
}

/** Signs that would be read out one by one. */
const MARKUP = /\*\*|`+|^[ \t]*(?:#+|>|[-*])[ \t]/gm

/** Of a link, only its words are heard. */
const LINK = /!?\[([^[\]\n]*)\]\([^()\s]*\)/g
