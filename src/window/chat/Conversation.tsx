/*
 * Puts together the body of a chat: an opening for a new project, the start screen, the
 * transcript, and a card for each request this agent waits on. The chat's facts decide where the
 * start screen stands, before the talk or after the requests. Talk gathers settings, message rules
 * and reply callbacks and hands them down, partly by context, so that controls deep in the
 * transcript can reach them. What the person decides goes back through act and the callbacks.
 */
import type { RefObject } from 'react'
import { useMemo } from 'react'
import { ASK_USER_TOOL, readQuestions } from '../../shared/chat/askUser'
import type { ChatMessage } from '../../shared/chat/chat'
import type { PermissionRequest } from '../../shared/permissions/permissions'
import { atFirstUse } from '../app/atFirstUse'
import { useComposerAfterwards } from '../app/places/useOpeners'
import { useView } from '../app/view'
import { DevViewContext } from '../code/terminal/CodeBlock'
import { useSettings } from '../settings/useSettings'
import { AskCard } from './asks/AskCard'
import type { ChatProps } from './Chat'
import type { ChatStart } from './chatFacts'
import { Kickoff } from './start/Kickoff'
import { StartScreen } from './start/StartScreen'
import type { ChatPrefs } from './transcript/drawing'
import { ReplyContext } from './Reply'
import type { ReplyRef } from '../../shared/chat/reply'
import { SelectionReply } from './SelectionReply'
import { StreamingText } from './transcript/StreamingText'
import { Transcript } from './transcript/Transcript'
import { RefusedContext, useRefused } from './transcript/refused'
import { useMessageRules } from './transcript/useMessageRules'

/** It knows every registry's domains, which are much to read at a start. */
export const PermissionCard = atFirstUse(async () => (await import('./asks/PermissionCard')).PermissionCard)

type ConversationProps = Pick<
  ChatProps,
  'agent' | 'office' | 'act' | 'projectId' | 'onOpenAgent' | 'onOpenCard'
> & {
  readonly messages: readonly ChatMessage[]
  readonly start: ChatStart
  readonly typing: boolean
  /** What scrolls. */
  readonly list: RefObject<HTMLElement | null>
  readonly onSuggest: (line: string) => void
  readonly onReply: (to: ReplyRef) => void
  readonly onClarify: (passage: ReplyRef) => void
}

/** What was said, what the agent is writing, and what it waits for; or how to begin. */
export const Conversation = (props: ConversationProps) => {
  const { agent, office, act, projectId, start, typing, onSuggest, onOpenAgent, onOpenCard } = props
  // One screen for two places: unexpanded above the talk for 'new', expanded below the requests
  // for 'kickoff'. The key gives each agent a screen of its own, so local state doesn't carry over
  // when the chat changes to another agent.
  const startScreen = (expanded: boolean) => (
    <StartScreen
      key={agent.id}
      {...{ agent, office, projectId, act, onSuggest, onOpenAgent, onOpenCard, expanded }}
    />
  )
  return (
    <>
      {start.newProject && !props.messages.length && !typing && (
        <NewProject act={act} projectId={projectId} />
      )}
      {start.screen === 'new' && startScreen(false)}
      <Talk {...props} />
      {office.permissions
        .filter(({ agentId }) => agentId === agent.id)
        .map(request => (
          <Ask key={request.id} request={request} agent={agent} office={office} act={act} />
        ))}
      {start.screen === 'kickoff' && startScreen(true)}
    </>
  )
}

/**
 * Shown while the project is new, nothing has been said and the agent isn't typing, so the first
 * message takes it away. A typed goal and a chosen template both leave as office actions.
 */
const NewProject = ({ act, projectId }: Pick<ConversationProps, 'act' | 'projectId'>) => (
  <section className="new-project">
    <h2>New project</h2>
    <p className="read">
      I've had a look at the folder. Tell me what you want to get done first, and I'll suggest a small team
      and a first sprint for it.
    </p>
    <Kickoff
      projectId={projectId}
      onKickoff={(goal, profile, writeAgentsMd) => act({ type: 'kickoff', goal, profile, writeAgentsMd })}
      onTemplate={id => act({ type: 'apply_template', id })}
    />
  </section>
)

/** Until the settings have arrived. */
export const DEFAULT_PREFS: ChatPrefs = { toolDisplay: 'detailed' }

const Talk = ({
  agent,
  office,
  act,
  projectId,
  messages,
  typing,
  list,
  onReply,
  onClarify,
  onOpenAgent,
}: ConversationProps) => {
  // The default stands in for the chat settings as a whole. It isn't merged field by field into
  // settings that have arrived.
  const prefs = useSettings()?.chat ?? DEFAULT_PREFS
  // Takes both the developer view and the setting. An unset rawSteps counts as off.
  const raw = useView() === 'developer' && prefs.rawSteps === true
  const rules = useMessageRules({ agent, office, act, onOpenAgent })
  // A context value with a new identity redraws its readers. The memo prevents that as long as the
  // parent passes stable callbacks.
  const replying = useMemo(() => ({ reply: onReply, clarify: onClarify }), [onReply, onClarify])
  const refused = useRefused(agent, messages, act)
  // Keeps the same element until the project or agent changes, so a redraw of Talk doesn't by
  // itself give the transcript a new streaming prop.
  const streaming = useMemo(
    () => <StreamingText projectId={projectId} agentId={agent.id} />,
    [projectId, agent.id],
  )
  return (
    <ReplyContext value={replying}>
      <DevViewContext value={raw}>
        <SelectionReply root={list} />
        <RefusedContext value={refused}>
          <Transcript {...{ agent, messages, typing, streaming, prefs }} {...rules} />
        </RefusedContext>
      </DevViewContext>
    </ReplyContext>
  )
}

type AskProps = Pick<ConversationProps, 'agent' | 'office' | 'act'> & { readonly request: PermissionRequest }

/** What the agent needs to know, or leave for a step. */
const Ask = ({ request, agent, office, act }: AskProps) => {
  // Stands before the branches because hooks can't be called conditionally.
  useComposerAfterwards()
  // Both tests are needed. AskCard draws nothing for questions it can't read, so such a request
  // falls through to the permission card and can still be decided there.
  if (request.toolName === ASK_USER_TOOL && readQuestions(request.input)) {
    const lead = office.agents.find(({ orchestrator }) => orchestrator)
    return <AskCard request={request} act={act} managerName={lead?.name} />
  }
  // Falls back to the agent of this chat when the one who asks isn't among the office's agents.
  const asking = office.agents.find(({ id }) => id === request.agentId) ?? agent
  return <PermissionCard request={request} act={act} name={asking.name} />
}
