/*
 * Draws the messages in the order given, then the text being streamed, then a working line while
 * the agent's status says so. It keeps no state, so the caller has to empty streamed once the
 * finished reply is among the messages, or the words stand there twice.
 */
import type { AgentInfo } from '../../shared/agents'
import type { ChatMessage } from '../../shared/chat'
import { clockTime } from '../ui/format'
import { Spinner } from '../ui/Spinner'

type TranscriptProps = {
  readonly agent: AgentInfo
  /** Oldest first. */
  readonly messages: readonly ChatMessage[]
  /** What the agent is writing right now. */
  readonly streamed: string
}

/** What was said, and what the agent is writing. */
export const Transcript = ({ agent, messages, streamed }: TranscriptProps) => (
  <div className="transcript">
    {messages.map(message => (
      <Message key={message.id} message={message} />
    ))}
    {streamed && <div className="reply">{streamed}</div>}
    {agent.status === 'working' && (
      <p className="live-status">
        <Spinner /> Working…
      </p>
    )}
  </div>
)

const Message = ({ message }: { readonly message: ChatMessage }) => {
  switch (message.kind) {
    case 'user':
      // The time must be a valid date, because toISOString throws on an invalid one.
      return (
        <div className="mine">
          <div className="bubble">{message.text}</div>
          <time dateTime={new Date(message.at).toISOString()}>{clockTime(message.at)}</time>
        </div>
      )
    case 'assistant':
      return <div className="reply">{message.text}</div>
    case 'note':
      // A note without a tone gets the class chat-note-info.
      return <p className={`chat-note chat-note-${message.tone ?? 'info'}`}>{message.text}</p>
    // Other kinds of message are left out without a trace.
    default:
      return null
  }
}
