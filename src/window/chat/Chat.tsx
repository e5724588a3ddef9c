import { useLayoutEffect, useRef } from 'react'
import type { OfficeAction } from '../../shared/actions'
import type { AgentInfo } from '../../shared/agents'
import type { OfficeState } from '../app/officeState'
import { useStreaming } from '../app/streaming'
import { AgentAvatar, statusOf } from '../team/AgentAvatar'
import { Status } from '../ui/Dot'
import { Composer } from './Composer'
import { Transcript } from './Transcript'
import './Chat.css'

type ChatProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly chatKey: string
  readonly drafts: Map<string, string>
}

/** The conversation with one agent. */
export const Chat = ({ agent, office, act, chatKey, drafts }: ChatProps) => {
  const messages = office.messages[agent.id] ?? []
  const streamed = useStreaming(office.projectId, agent.id)
  const list = useRef<HTMLDivElement>(null)
  const atEnd = useRef(true)

  // New text keeps the end in view unless the person has scrolled up to read.
  useLayoutEffect(() => {
    if (atEnd.current) list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [messages.length, streamed])

  const { tone, label } = statusOf(agent, streamed !== '')
  return (
    <main className="chat">
      <header className="chat-head">
        <AgentAvatar agent={agent} size={36} />
        <div>
          <h1>
            {agent.name} <Status tone={tone}>{label}</Status>
          </h1>
          {agent.role !== agent.name && <p>{agent.role}</p>}
        </div>
      </header>
      <div
        ref={list}
        className="chat-list"
        onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
          atEnd.current = scrollHeight - scrollTop - clientHeight < 40
        }}
      >
        <Transcript agent={agent} messages={messages} streamed={streamed} />
      </div>
      <Composer agent={agent} act={act} chatKey={chatKey} drafts={drafts} />
    </main>
  )
}
