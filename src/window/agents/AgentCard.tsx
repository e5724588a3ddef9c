/*
 * Draws the hover card of one agent from props alone and changes nothing itself. agentFacts boils
 * the messages and tasks down to the last reply, last tool, turns, running task and finished
 * count, while agentState supplies the line on what it is doing. A one-second clock redraws the
 * card, so the running duration and the "ago" texts keep moving while it is open.
 */
import type { ReactNode } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { roleOf } from '../../shared/agents/roleOf'
import { cutText } from '../../shared/basics/cutText'
import { spentWords } from '../../shared/basics/dollars'
import { dotted, plural } from '../../shared/basics/words'
import type { ChatMessage } from '../../shared/chat/chat'
import { withoutMarks } from '../../shared/documents/withoutMarks'
import { shortTool } from '../../shared/permissions/tools'
import type { Task } from '../../shared/tasks/tasks'
import type { OfficeState } from '../app/state/officeState'
import { duration, timeAgo } from '../ui/format'
import { useNow } from '../ui/useNow'
import { agentFacts } from './agentFacts'
import { agentState } from './agentState'
import { Avatar } from './Avatar'
import { StatusBadge } from './StatusBadge'
import './AgentCard.css'

type AgentCardProps = {
  readonly agent: AgentInfo
  /**
   * Oldest first: agentFacts searches from the end and takes the first hit as the latest reply or
   * tool.
   */
  readonly messages: readonly ChatMessage[]
  readonly tasks: readonly Task[]
  readonly olderTasks?: OfficeState['olderTasks']
  readonly typing?: boolean
}

/**
 * In characters of plain text, as quote strips the Markdown before it cuts.
 */
const LONGEST_QUOTE = 160

/** What an agent is doing and has done, for the hover card of its row. */
export const AgentCard = ({ agent, messages, tasks, olderTasks, typing }: AgentCardProps) => {
  const { lastReply, lastTool, turns, current, done } = agentFacts(agent, messages, tasks, olderTasks)
  const { detail } = agentState(agent, typing)
  const now = useNow(1000)
  // Entries may be empty or undefined, and the footer filters those out. A context of 41.6 reads
  // "42% context". The texts double as React keys, so no two may be alike.
  const counts = [
    // One that only works on cards may never have been written to.
    turns > 0 ? plural(turns, 'turn') : '',
    `${plural(done, 'task')} done`,
    agent.context && `${Math.round(agent.context.percentage)}% context`,
    spentWords(agent.costUsd, agent.unpriced),
  ]
  // An idle agent with waiting cards does have a detail, such as "2 cards waiting on other work",
  // so the status is checked too, or that would appear under "Doing".
  return (
    <div className="agent-card">
      <header>
        <Avatar agent={agent} size={28} />
        <div className="agent-card-who">
          <strong>{agent.name}</strong>
          <span className="muted">{roleOf(agent)}</span>
        </div>
        <StatusBadge agent={agent} typing={typing} />
      </header>
      <dl>
        {detail && agent.status !== 'idle' && (
          <Fact label="Doing">{dotted(detail, agent.activity && duration(now - agent.activity.since))}</Fact>
        )}
        {current && <Fact label="Task">{current.title}</Fact>}
        <Fact label="Last reply">{lastReply ? timeAgo(lastReply.at) : 'none yet'}</Fact>
        {lastReply && <dd className="agent-card-quote">{quote(lastReply.text)}</dd>}
        {lastTool && <Fact label="Last tool">{`${shortTool(lastTool.name)} · ${timeAgo(lastTool.at)}`}</Fact>}
      </dl>
      <footer className="muted small num">
        {counts.filter(Boolean).map(count => (
          <span key={count}>{count}</span>
        ))}
      </footer>
    </div>
  )
}

/**
 * A fragment, so that dt and dd stay direct children of the dl. The quote above is a second dd
 * without a dt and so belongs to "Last reply".
 */
const Fact = ({ label, children }: { readonly label: string; readonly children: ReactNode }) => (
  <>
    <dt>{label}</dt>
    <dd className="clip">{children}</dd>
  </>
)

/** The beginning of a reply without its Markdown. */
const quote = (text: string): string => cutText(withoutMarks(text), LONGEST_QUOTE)
