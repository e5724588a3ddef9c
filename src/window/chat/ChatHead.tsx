/*
 * Draws the header above a chat in one of two layouts, chosen by the view. The simple view gets a
 * role line with the agent's standing, the side button and a menu for hires. The other views get a
 * status badge, the last reply, sprint history, resets for learned start shifts, planning and
 * recall of earlier messages. Both layouts receive the full set of props and take out what they
 * use, so a prop may matter in one view alone. Changes leave through act, raise or a callback, and
 * the header redraws from the agent, office and messages it is handed.
 */
import type { ReactNode } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import { roleOf } from '../../shared/agents/roleOf'
import type { OfficeAction } from '../../shared/channels/actions'
import type { ChatMessage } from '../../shared/chat/chat'
import { MANAGER } from '../../shared/focused/firstRun'
import { raise } from '../app/appEvents'
import type { OfficeState } from '../app/state/officeState'
import { useTerm, useView } from '../app/view'
import { TeamHistory } from '../board/sprints/TeamHistory'
import { Avatar } from '../agents/Avatar'
import { StatusBadge } from '../agents/StatusBadge'
import { openKnows } from '../focused/knows/KnowsSheet'
import { letGo, TrustItem } from '../focused/people/hireMenu'
import { Button } from '../ui/buttons/Button'
import { Chip } from '../ui/signs/Chip'
import { timeAgo } from '../ui/format'
import { MenuItem } from '../ui/overlays/Menu'
import { MenuButton } from '../ui/buttons/MenuButton'
import { useNow } from '../ui/useNow'
import { HeadStatus } from './HeadStatus'
import { TurnRecall } from './TurnRecall'
import './ChatHead.css'

type ChatHeadProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly projectId: string
  /**
   * Handed on to TurnRecall in the detailed layout, where a new key brings the recall bar back to
   * the latest message.
   */
  readonly chatKey: string
  readonly messages: readonly ChatMessage[]
  readonly typing: boolean
  /**
   * Hides the plan button while true, even if onPlan is there.
   */
  readonly busy: boolean
  /** Opens what stands beside a chat that is wide enough. */
  readonly sideButton: ReactNode
  readonly onRecall: (messageId: string) => void
  /** Absent while nothing can plan a sprint. */
  readonly onPlan?: (() => void) | undefined
  readonly onOpenAgent: (id: string) => void
  /**
   * Without it the simple view has no Back button. A built-in agent's chat has none either way.
   */
  readonly onOpenHome?: (() => void) | undefined
}

/** Who the chat is with, how they stand, and what can be done beside writing to them. */
export const ChatHead = (props: ChatHeadProps) => {
  const { agent } = props
  const view = useView()
  return (
    <header className="chat-head">
      {view === 'simple' && !agent.builtIn && props.onOpenHome && (
        <Button kind="quiet" icon="arrow-left" onClick={props.onOpenHome}>
          Back
        </Button>
      )}
      <Avatar agent={agent} size={36} />
      {view === 'simple' ? <PlainHead {...props} /> : <DetailedHead {...props} />}
    </header>
  )
}

const PlainHead = ({ agent, office, act, projectId, sideButton, onOpenAgent }: ChatHeadProps) => {
  // An orchestrator for whom roleOf gives nothing is called by the manager's role. Another agent
  // without a role gets no role text, and the dot between role and standing goes with it.
  const role = roleOf(agent) ?? (agent.orchestrator ? MANAGER.role : undefined)
  // May be undefined. The callback handed to letGo then opens no other chat.
  const lead = office.agents.find(({ orchestrator }) => orchestrator)
  // The menu can let an agent go, so the orchestrator and built-in agents are kept out of it.
  const isHire = !agent.orchestrator && !agent.builtIn
  return (
    <>
      <div className="chat-who">
        <h1 className="clip">{agent.name}</h1>
        <p className="chat-role">
          {role && <span className="clip">{role}</span>}
          {role && !agent.builtIn && ' · '}
          {!agent.builtIn && <HeadStatus agent={agent} office={office} />}
        </p>
      </div>
      {sideButton}
      {isHire && (
        <MenuButton
          icon="more"
          label={`More for ${agent.name}`}
          tip="More"
          align="end"
          closeOnLeave
          menu={
            <>
              <MenuItem onClick={() => openKnows({ kind: 'hire', id: agent.id })}>
                What {agent.name} knows
              </MenuItem>
              <TrustItem agent={agent} act={act} />
              <MenuItem
                danger
                onClick={() => void letGo(projectId, office, agent, () => lead && onOpenAgent(lead.id))}
              >
                Let go
              </MenuItem>
            </>
          }
        />
      )}
    </>
  )
}

const DetailedHead = ({
  agent,
  office,
  act,
  chatKey,
  messages,
  typing,
  busy,
  onRecall,
  onPlan,
}: ChatHeadProps) => {
  const term = useTerm()
  // Unlike PlainHead, this has no fallback to the manager's role. LastReply is told whether a role
  // came before it, so that it knows whether to begin with a dot.
  const role = roleOf(agent)
  return (
    <>
      <div className="chat-who">
        <div className="chat-name">
          <h1 className="clip">{agent.name}</h1>
          <StatusBadge agent={agent} typing={typing} />
        </div>
        <p className="chat-role">
          {role && <span className="clip">{role}</span>}
          <LastReply messages={messages} afterRole={role !== undefined} />
        </p>
        {!agent.orchestrator && <TeamHistory agentId={agent.id} office={office} />}
        {agent.startShifts?.map(({ difficulty, reason }) => (
          <p key={difficulty} data-tip="Learned from how this agent's cards went (shared/learn)">
            {reason}{' '}
            <Button
              kind="link"
              onClick={() => act({ type: 'start_shift_reset', agentId: agent.id, difficulty })}
            >
              Reset
            </Button>
          </p>
        ))}
      </div>
      {office.autoStart && (
        <Chip
          data-tip="Tasks the lead hands to any specialist in this project start without asking. Change it in Project settings → Tasks."
          onClick={() => raise('app:project-settings', { section: 'tasks' })}
        >
          Auto-start on
        </Chip>
      )}
      {agent.orchestrator && !busy && onPlan && (
        <Button
          data-tour="plan"
          tip="The lead plans cards with estimates for you to review on the board"
          onClick={onPlan}
        >
          Plan {term('aSprint')}
        </Button>
      )}
      <TurnRecall messages={messages} chatKey={chatKey} onGo={onRecall} />
    </>
  )
}

type LastReplyProps = Pick<ChatHeadProps, 'messages'> & { readonly afterRole: boolean }

/**
 * The separating dot is drawn here and not by DetailedHead, so a chat without a reply doesn't end
 * its role line in a stray dot.
 */
const LastReply = ({ messages, afterRole }: LastReplyProps) => {
  // Has to stay above the early return, because React needs the same hooks in the same order at
  // each render.
  const now = useNow()
  // Searches from the end, which is the newest message as the list runs oldest first. With the
  // kinds assistant, user, assistant, note it skips the note and takes the third.
  const reply = messages.findLast(({ kind }) => kind === 'assistant')
  if (!reply) return null
  return (
    <>
      {afterRole && ' · '}
      <span data-tip={new Date(reply.at).toLocaleString()}>last reply {timeAgo(reply.at, now)}</span>
    </>
  )
}
