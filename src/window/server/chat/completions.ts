/** What the message box of the team's chat offers while the person types "@", "#" or "/". */
import type { AgentInfo } from '../../../shared/agents/agents'
import type { View } from '../../../shared/app/view'
import type { BoardCard } from '../../../shared/board/board'
import type { PrSummary } from '../../../shared/channels/github'
import type { Note } from '../../../shared/documents/notes'
import { chatLink } from '../../../shared/server/chatLinks'
import type { TeamMember } from '../../../shared/server/teamServer'
import type { ListedCompletion } from '../../chat/composer/CompletionList'
import { columnTitle } from '../../markdown/cardLinks'
import type { Picked } from './chatDrafts'

/** One entry of the menu. `text` goes into the draft. */
export type ChatCompletion = ListedCompletion & { readonly text: string } & Partial<Picked>

type Command = { readonly name: string; readonly hint: string }

const COMMANDS: readonly Command[] = [
  { name: '/card', hint: 'Make a card and link it: /card Fix the checkout' },
  { name: '/note', hint: 'Make a note and link it: /note Launch plan' },
  { name: '/pr', hint: "Link this branch's pull request" },
  { name: '/code', hint: 'Insert a code block' },
  { name: '/drive', hint: 'Let a teammate drive an agent: /drive @Sam 30' },
]

export type ToLink = {
  readonly view: View
  /** Without the person. */
  readonly teammates: readonly TeamMember[]
  readonly agents: readonly AgentInfo[]
  readonly cards: readonly BoardCard[]
  readonly pullRequests: readonly PrSummary[]
  readonly notes: readonly Note[]
}

const MOST = 8
const TOKEN = /(?:^|\s)([#/@])([^\s#/@]*)$/

/** The word that is being completed: where it starts, and what could take its place. */
type ChatMenu = { readonly start: number; readonly entries: readonly ChatCompletion[] }

export const completionsAt = (text: string, caret: number, known: ToLink): ChatMenu | undefined => {
  const [, sigil, query = ''] = TOKEN.exec(text.slice(0, caret)) ?? []
  if (!sigil) return undefined
  const start = caret - query.length - 1
  const sought = query.toLowerCase()
  const fits = ({ label }: ChatCompletion): boolean => label.toLowerCase().includes(sought)
  const entries =
    sigil === '/'
      ? commands(sought, known.view, !text.slice(0, start).trim())
      : (sigil === '@' ? mentions(known) : references(known)).filter(fits).slice(0, MOST)
  return entries.length ? { start, entries } : undefined
}

/** Only a message that begins with a command runs it. A code block can go anywhere. */
const commands = (sought: string, view: View, isFirst: boolean): readonly ChatCompletion[] =>
  COMMANDS.filter(({ name }) => name.startsWith(`/${sought}`))
    .filter(({ name }) => (isFirst || name === '/code') && (view === 'developer' || name !== '/pr'))
    .map(({ name, hint }) => ({ key: name, label: name, detail: hint, text: `${name} ` }))

const mentions = ({ teammates, agents }: ToLink): readonly ChatCompletion[] => [
  ...teammates.map(({ userId, name }): ChatCompletion => ({
    key: `u:${userId}`,
    label: name,
    detail: 'Teammate',
    icon: 'people',
    text: `@${name}`,
    md: chatLink(`@${name}`, `mention:user:${userId}`),
    userId,
  })),
  ...agents.map(({ id, name }): ChatCompletion => ({
    key: `a:${id}`,
    label: name,
    detail: 'Your agent: it reads the thread and replies here',
    icon: 'spark',
    text: `@${name}`,
    md: chatLink(`@${name}`, `mention:agent:${id}`),
    agentId: id,
  })),
]

const references = ({ cards, pullRequests, notes }: ToLink): readonly ChatCompletion[] => [
  ...cards.map(({ id, title, column }): ChatCompletion => ({
    key: `c:${id}`,
    label: title,
    detail: columnTitle(column) ?? '',
    icon: 'board',
    text: `#${title}`,
    md: chatLink(`#${title}`, `ref:card:${id}`),
  })),
  ...pullRequests.map(({ number, title, state, url }): ChatCompletion => ({
    key: `p:${number}`,
    label: `#${number} ${title}`,
    detail: `PR, ${state}`,
    icon: 'branch',
    text: `#${number}`,
    md: chatLink(`#${number} ${title}`, `ref:pr:${url}`),
  })),
  ...notes.map(({ id, title }): ChatCompletion => ({
    key: `n:${id}`,
    label: title,
    detail: 'Note',
    icon: 'note',
    text: `#${title}`,
    md: chatLink(`#${title}`, `ref:note:${id}`),
  })),
]

/** The message as it is sent: with links in place of what was picked. The agents in it are to be asked. */
export const linked = (
  text: string,
  picked: readonly Picked[],
): { readonly body: string; readonly agentIds: readonly string[] } => {
  // Links and code are parted from the words around them, so that no link is put into them.
  let parts: readonly string[] = text.split(LINK_OR_CODE)
  const agentIds = new Set<string>()
  for (const { text: sought, md, agentId } of picked.toSorted((a, b) => b.text.length - a.text.length)) {
    const at = parts.findIndex((part, index) => index % 2 === 0 && placeOf(sought, part) >= 0)
    const part = parts[at]
    if (part === undefined) continue
    const place = placeOf(sought, part)
    parts = [
      ...parts.slice(0, at),
      part.slice(0, place),
      md,
      part.slice(place + sought.length),
      ...parts.slice(at + 1),
    ]
    if (agentId) agentIds.add(agentId)
  }
  return { body: parts.join(''), agentIds: [...agentIds] }
}

const LINK_OR_CODE = /(\[(?:\\.|[^\\\]])*\]\([^)]*\)|```[^]*?(?:```|$)|`[^\n`]+`)/

/** Where it stands and ends as a word does: "@Sam" isn't in "@Samuel". */
const placeOf = (sought: string, text: string): number => {
  let place = text.indexOf(sought)
  while (place >= 0 && /^[\p{L}\p{N}_]/u.test(text.slice(place + sought.length))) {
    place = text.indexOf(sought, place + 1)
  }
  return place
}
