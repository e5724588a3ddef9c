/*
 * Draws the messages of a channel and moves the view: to a message that was sought, or back to the
 * end after one of the person's own. The list works out what depends on a neighbour or on the
 * clock, and hands each message finished values, so that a memoized message can skip drawing while
 * they stay the same. Links, faces and chips further down read the office from the context by
 * themselves. Messages are expected oldest first, as grouping looks at the one before and the last
 * one counts as the newest.
 */
import { memo, use, useEffect, useLayoutEffect, useRef } from 'react'
import type { ChatAttachment, TeamMessage } from '../../../shared/server/teamServer'
import { Avatar } from '../../agents/Avatar'
import { visibleText } from '../../markdown/visibleText'
import { classes } from '../../ui/classes'
import { useNow } from '../../ui/useNow'
import { when } from '../../ui/when'
import { ChatLinks, ChatMarkdown } from './ChatMarkdown'
import { ChatRef } from './ChatRef'
import './MessageList.css'

type MessageListProps = {
  readonly messages: readonly TeamMessage[]
  /** The person's, on the team server. */
  readonly userId: string | undefined
  /** The message that was asked for from elsewhere, until it has been shown. */
  readonly soughtId: string | undefined
  readonly onFound: () => void
}

/**
 * How long the sought message stays marked before `onFound` lets the owner forget it.
 */
const FOUND_MS = 2200

/** A channel's messages. The end stays in view for as long as the person doesn't scroll away from it. */
export const MessageList = ({ messages, userId, soughtId, onFound }: MessageListProps) => {
  const list = useRef<HTMLDivElement>(null)
  const now = useNow()
  // Stays -1 while the sought message isn't in the list. The effect below then does nothing, and
  // runs once a later load brings the message in.
  const foundAt = messages.findIndex(({ id }) => id === soughtId)
  useEffect(() => {
    if (foundAt < 0) return
    // The place in `messages` is also the place among the `.message` elements, because each
    // message draws one such element, in order. An element with that class inside a message would
    // shift the count.
    list.current?.querySelectorAll('.message')[foundAt]?.scrollIntoView({ block: 'center' })
    // If messages put in front move the index from 4 to 6, the cleanup drops this timer, and the
    // scroll and the wait start over.
    const timer = setTimeout(onFound, FOUND_MS)
    return () => clearTimeout(timer)
  }, [foundAt, onFound])

  const last = messages.at(-1)
  // Undefined when the last message is someone else's, so their messages don't move the view. One
  // by the person's agent carries the person's `authorId` and does.
  const ownId = last && last.authorId === userId ? last.id : undefined
  // A layout effect runs before the browser paints, so the new message isn't first shown out of
  // view. At the first draw a sought message still wins, since its effect runs after this one.
  useLayoutEffect(() => {
    if (ownId) list.current?.scrollTo({ top: 0 })
  }, [ownId])
  return (
    // Its children stand from the bottom up, so that its end is where it begins.
    <div ref={list} className="messages">
      <ol className="messages-column" aria-label="Messages">
        {messages.map((message, at) => (
          <Message
            key={message.id}
            {...{ message, userId }}
            isGrouped={goesOn(messages[at - 1], message)}
            isSought={message.id === soughtId}
            time={now - message.at < NEW_MS ? 'just now' : when(message.at, now)}
          />
        ))}
      </ol>
    </div>
  )
}

/**
 * At an age of 59,999 ms a message still reads "just now"; at 60,000 `when` words it.
 */
const NEW_MS = 60_000
/**
 * The gap is measured between neighbours, not from the start of the group: messages four minutes
 * apart can go on as one group for an hour.
 */
const GROUPED_MS = 300_000

/**
 * An attachment of this kind names the agent that speaks in place of the author, so it goes in the
 * head and not among the chips. Two messages without one both give undefined, and `goesOn` then
 * compares only author and time.
 */
const agentOf = ({ attachments }: TeamMessage): ChatAttachment | undefined =>
  attachments.find(({ kind }) => kind === 'agent')

/** Whether the same speaker goes on soon after. */
const goesOn = (before: TeamMessage | undefined, message: TeamMessage): boolean =>
  before !== undefined &&
  before.authorId === message.authorId &&
  agentOf(before)?.id === agentOf(message)?.id &&
  message.at - before.at < GROUPED_MS

type MessageProps = {
  readonly message: TeamMessage
  readonly userId: string | undefined
  readonly isGrouped: boolean
  readonly isSought: boolean
  readonly time: string
}

const Message = memo(({ message, userId, isGrouped, isSought, time }: MessageProps) => {
  const { authorId, body, attachments } = message
  const agent = agentOf(message)
  const isMine = authorId === userId
  const chips = attachments.filter(({ kind }) => kind !== 'agent')
  return (
    <li
      className={classes(
        'message',
        isMine && !agent && 'message-mine',
        agent && 'message-agent',
        isGrouped && 'message-grouped',
        isSought && 'message-sought',
      )}
    >
      {!isGrouped && <Head {...{ message, agent, isMine, time }} />}
      {body && (
        <div className="message-text">
          <ChatMarkdown body={body} />
        </div>
      )}
      {chips.length > 0 && (
        <p className="message-chips">
          {chips.map((chip, at) => (
            // oxlint-disable-next-line react/no-array-index-key -- one thing may be attached twice
            <AttachmentChip key={at} {...chip} />
          ))}
        </p>
      )}
    </li>
  )
})

type HeadProps = {
  readonly message: TeamMessage
  readonly agent: ChatAttachment | undefined
  readonly isMine: boolean
  readonly time: string
}

const Head = ({ message: { authorName, at }, agent, isMine, time }: HeadProps) => (
  <p className="message-head">
    {agent && <AgentFace name={agent.id} isMine={isMine} />}
    <span className="message-name clip">{visibleText(agent?.id ?? (isMine ? 'You' : authorName))}</span>
    {agent && <span className="clip">{isMine ? 'your agent' : `${visibleText(authorName)}'s agent`}</span>}
    <time dateTime={new Date(at).toISOString()} data-tip={new Date(at).toLocaleString()}>
      {time}
    </time>
  </p>
)

/** A teammate's agent looks like nobody's here. */
const AgentFace = ({ name, isMine }: { readonly name: string; readonly isMine: boolean }) => {
  const to = use(ChatLinks)
  // The name passed in is the attachment's `id`, and it is compared with the names of the agents
  // here, not with their ids. Without a match the avatar is made from that name and a fixed icon.
  const agent = isMine ? to?.office.agents.find(known => known.name === name) : undefined
  return <Avatar agent={agent ?? { name, icon: 'preset:lead' }} size={18} />
}

const AttachmentChip = ({ kind, id, label }: ChatAttachment) => {
  const to = use(ChatLinks)
  // The label is the one that was sent. Unlike a card link in the text, a chip isn't looked up on
  // the board.
  const words = visibleText(label)
  if (kind === 'card')
    return <ChatRef icon="board" label={words} tip={words} onClick={() => to?.onOpenCard(id)} />
  if (kind === 'note')
    return <ChatRef icon="note" label={words} tip={words} onClick={() => to?.onOpenNote(id)} />
  // Other kinds and schemes get no `href`, so `ChatRef` draws them as a span that opens nothing.
  const isWeb = kind === 'url' && /^https?:\/\//i.test(id)
  return <ChatRef icon="arrow-out" label={words} tip={isWeb ? id : words} {...(isWeb && { href: id })} />
}
