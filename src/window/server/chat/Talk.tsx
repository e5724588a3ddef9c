/*
 * Joins what one channel needs: its messages, the context that their links read, and the composer
 * with its send function. A message goes to the team server first, and only after that to the
 * agents it asks, through `act` of the office. Errors aren't kept here: they go up through
 * `onError` and come back as `error`, which the whole chat shares.
 */
import { use } from 'react'
import type { PrSummary } from '../../../shared/channels/github'
import { linksAsWords } from '../../../shared/server/plainMessage'
import type { Channel, TeamMember } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { OfficeContext } from '../../app/officeContext'
import { visibleText } from '../../markdown/visibleText'
import { errorText } from '../../ui/format'
import { LoadingLine } from '../../ui/signs/Loading'
import { channelName, messageTo } from './channelNames'
import { ChatComposer } from './ChatComposer'
import type { ChatLinksTo } from './ChatMarkdown'
import { ChatLinks } from './ChatMarkdown'
import { MessageList } from './MessageList'
import { threadContext } from './threadContext'
import { useMessages } from './useMessages'
import './Talk.css'

type TalkProps = ChatLinksTo & {
  readonly channel: Channel
  /** The person opened it, and didn't just come to the chat. */
  readonly isChosen: boolean
  /** Without the person. */
  readonly teammates: readonly TeamMember[]
  readonly pullRequests: readonly PrSummary[]
  /** The person's, as their team knows them. */
  readonly name: string | undefined
  readonly soughtId: string | undefined
  readonly onFound: () => void
  /** What went wrong last, in the whole chat. */
  readonly error: string | undefined
  readonly onError: (error: string | undefined) => void
}

/** What is written in one channel, and the box to write there. */
export const Talk = (props: TalkProps) => {
  const { channel, projectId, office, userId, onOpenCard, onOpenNote, onOpenAgent } = props
  // The default serves only as `from` in what the agents are asked. `hasLeft` reads `props.name`,
  // which stays undefined until the person is found among the members.
  const { name = 'A teammate', soughtId, onFound, error, onError } = props
  const { act } = use(OfficeContext)
  const messages = useMessages(channel.id, onError)
  const { otherId } = channel
  // Without the person's own name, nobody's place in the team is known yet.
  const hasLeft =
    otherId !== undefined &&
    props.name !== undefined &&
    !props.teammates.some(({ userId }) => userId === otherId)

  // Gives false when the server call fails, and then no agent is asked.
  const send = async (body: string, agentIds: readonly string[]): Promise<boolean> => {
    // Built from the messages that this draw had, so the one being sent isn't in it; the agents
    // get that one separately, as `text`.
    const context = threadContext(messages ?? [])
    try {
      await api.chatSend(channel.id, body, [])
    } catch (problem) {
      onError(errorText(problem))
      return false
    }
    // Clears whatever error the chat was showing, even one that didn't come from sending.
    onError(undefined)
    // Each agent gets the same words and the same context. Nothing is awaited here, so true says
    // that the message reached the server, not that an agent has answered.
    for (const agentId of agentIds) {
      act?.({
        type: 'chat_ask',
        agentId,
        text: linksAsWords(body),
        channelId: channel.id,
        channelName: channelName(channel),
        from: name,
        context,
      })
    }
    return true
  }

  return (
    <section className="talk" aria-label={messageTo(channel)}>
      {!messages && !error && <LoadingLine />}
      {messages?.length ? (
        <ChatLinks value={{ projectId, office, userId, onOpenCard, onOpenNote, onOpenAgent }}>
          <MessageList {...{ messages, userId, soughtId, onFound }} />
        </ChatLinks>
      ) : (
        <div className="talk-none">
          {messages && <p className="muted">No messages yet. Say hi, or share a card or note.</p>}
        </div>
      )}
      {hasLeft && (
        <p className="talk-left muted">{`${visibleText(channel.name)} has left the team and can't read this.`}</p>
      )}
      {act && (
        <ChatComposer
          {...{ projectId, office, act, error }}
          channelId={channel.id}
          teammates={props.teammates}
          pullRequests={props.pullRequests}
          placeholder={messageTo(channel)}
          startsFocused={props.isChosen}
          onSend={send}
        />
      )}
    </section>
  )
}
