/*
 * Draws the text of a chat message through the shared Markdown renderer, with a link component of
 * its own. That component matches each address against the mention and ref schemes and draws a
 * mention, a card, note or pull request chip, or, for other addresses, the ordinary file link.
 * What a link must know about the office reaches it through a context and not through props, so
 * the element made for a message depends on its body alone.
 */
import type { ReactNode } from 'react'
import { createContext, use } from 'react'
import { cardsById } from '../../../shared/board/cardIndex'
import { linkAddress } from '../../../shared/documents/addresses'
import { safeUrl } from '../../../shared/server/chatLinks'
import type { OfficeState } from '../../app/state/officeState'
import { MaybeFileLink } from '../../code/files/FileLink'
import { columnTitle } from '../../markdown/cardLinks'
import type { OwnLinks } from '../../markdown/draw'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { ChatRef } from './ChatRef'
import { PrChip } from './PrChip'
import './ChatMarkdown.css'

/** What the links of a message are about, and what opens it. */
export type ChatLinksTo = {
  readonly projectId: string
  readonly office: OfficeState
  /** The person's, on the team server. */
  readonly userId: string | undefined
  readonly onOpenCard: (cardId: string) => void
  readonly onOpenNote: (noteId: string) => void
  readonly onOpenAgent: (agentId: string) => void
}

/** For all messages inside it: a change of the office redraws only their links. */
export const ChatLinks = createContext<ChatLinksTo | undefined>(undefined)

/** The text of one message. */
export const ChatMarkdown = ({ body }: { readonly body: string }) => <Markdown text={body} links={LINKS} />

type LinkProps = { readonly href: string; readonly words: string; readonly children: ReactNode }

const ChatLink = (link: LinkProps) => {
  const to = use(ChatLinks)
  // For `ref:card:c1` the kind is `ref:card` and the id `c1`. Without a match the empty array
  // leaves `kind` undefined, which the next line tests.
  const [, kind, id = ''] =
    /^(mention:user|mention:agent|ref:card|ref:note|ref:pr):(.*)$/s.exec(link.href) ?? []
  // Outside a `ChatLinks` provider even a mention goes this way, as there is no office to look its
  // id up in.
  if (!to || !kind) return <MaybeFileLink {...link} />
  // One leading `#` is dropped, so `#Menu` gives the label `Menu`.
  const label = visibleText(link.words.replace(/^#/, ''))
  switch (kind) {
    case 'mention:user':
      return <span className={classes('mention', id === to.userId && 'mention-me')}>{link.children}</span>
    case 'mention:agent':
      return <AgentMention id={id} to={to} {...link} />
    case 'ref:card':
      return <CardRef id={id} label={label} to={to} />
    case 'ref:note':
      return <NoteRef id={id} label={label} to={to} />
    // Only `ref:pr` is left by now, and its id is the whole address of the pull request.
    default:
      return <PrChip projectId={to.projectId} url={id} label={label} />
  }
}

/** One module-level object, so that no text is drawn anew for it. */
const LINKS: OwnLinks = { addressOf: written => safeUrl(written) || linkAddress(written), a: ChatLink }

type Linked = { readonly id: string; readonly to: ChatLinksTo }

/** Another project's agent has no chat here to open. */
const AgentMention = ({ id, to, children }: Linked & LinkProps) => {
  if (!to.office.agents.some(agent => agent.id === id)) return <span className="mention">{children}</span>
  return (
    <button
      type="button"
      className="mention mention-agent"
      data-tip="Open this agent's chat"
      onClick={() => to.onOpenAgent(id)}
    >
      {children}
    </button>
  )
}

const CardRef = ({ id, label, to }: Linked & { readonly label: string }) => {
  // Looked up at each draw, so title and column follow the board. The label from the message
  // serves only when the card isn't found.
  const card = cardsById(to.office.board).get(id)
  if (!card) return <ChatRef icon="board" label={label} tip="Card not on this board" />
  const title = visibleText(card.title)
  const column = columnTitle(card.column)
  return (
    <ChatRef icon="board" label={title} tip={`${title}, ${column}`} onClick={() => to.onOpenCard(id)}>
      <span className="muted">{column}</span>
    </ChatRef>
  )
}

const NoteRef = ({ id, label, to }: Linked & { readonly label: string }) => {
  const note = to.office.notes.find(known => known.id === id)
  const title = note ? visibleText(note.title) : label
  // For an unknown note `onClick` is undefined, and `ChatRef` then draws a plain span instead of a
  // button.
  return <ChatRef icon="note" label={title} tip={title} onClick={note && (() => to.onOpenNote(id))} />
}
