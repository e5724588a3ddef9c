/*
 * Shows the conversation with a former team member as a transcript without a composer. The first
 * render asks for the messages if the office has none for this agent, and scrolling can ask for
 * older ones through the same action. What arrives in office.messages is filtered for the view,
 * then goes to both the scroll hook and the transcript.
 */
import { useEffect, useMemo } from 'react'
import { roleOf } from '../../shared/agents/roleOf'
import type { ChatMessage } from '../../shared/chat/chat'
import { Avatar } from '../agents/Avatar'
import { useView } from '../app/view'
import { useSettings } from '../settings/useSettings'
import { Button } from '../ui/buttons/Button'
import type { ChatProps } from './Chat'
import { shownMessages } from './chatFacts'
import { DEFAULT_PREFS } from './Conversation'
import type { Replies } from './Reply'
import { ReplyContext } from './Reply'
import { Transcript } from './transcript/Transcript'
import { useMessageRules } from './transcript/useMessageRules'
import { useChatScroll } from './useChatScroll'

type FormerChatProps = Pick<
  ChatProps,
  'agent' | 'office' | 'act' | 'chatKey' | 'scrolls' | 'onOpenAgent' | 'onOpenHome'
>

/**
 * One shared array, because a new empty one at each render would make the memo below compute again
 * while the messages are loading.
 */
const NO_MESSAGES: readonly ChatMessage[] = []
/**
 * Leaving out reply makes the reply controls draw nothing. The context's default wouldn't do,
 * since it has a reply that does nothing and the buttons would still appear.
 */
const NO_REPLIES: Replies = {}

/** What was said with somebody who has left the team. It can be read, and nobody is there to answer. */
export const FormerChat = (props: FormerChatProps) => {
  const { agent, office, act, chatKey, scrolls, onOpenAgent, onOpenHome } = props
  const { id, name } = agent
  const view = useView()
  const prefs = useSettings()?.chat ?? DEFAULT_PREFS
  const loaded = office.messages[id]
  // An empty list counts as loaded, so a chat without messages isn't asked for again. The effect
  // depends on this flag and not on the list, and so doesn't run again as messages are added.
  const isLoaded = loaded !== undefined
  useEffect(() => {
    if (!isLoaded) act({ type: 'load_older', agentId: id })
  }, [isLoaded, act, id])
  const messages = useMemo(
    () => shownMessages(id, loaded ?? NO_MESSAGES, office.tasks, view),
    [id, loaded, office.tasks, view],
  )
  // Nobody is answering here, so busy is fixed at false. A missing entry in olderMessages means
  // there is nothing older to load.
  const { list, column, dock } = useChatScroll({
    chatKey,
    scrolls,
    messages,
    busy: false,
    hasOlder: office.olderMessages[id] ?? false,
    onLoadOlder: () => act({ type: 'load_older', agentId: id }),
  })
  const rules = useMessageRules({ agent, office, act, onOpenAgent })
  return (
    <main className="chat">
      <header className="chat-head">
        {view === 'simple' && onOpenHome && (
          <Button kind="quiet" icon="arrow-left" onClick={onOpenHome}>
            Back
          </Button>
        )}
        <Avatar agent={agent} size={36} />
        <div className="chat-who">
          <h1 className="clip">{name}</h1>
          <p className="chat-role clip">{roleOf(agent)}</p>
        </div>
      </header>
      <div className="chat-body">
        <div className="chat-messages">
          <div ref={list} className="chat-list">
            <div ref={column} className="chat-column">
              <ReplyContext value={NO_REPLIES}>
                <Transcript {...{ agent, messages, prefs }} typing={false} streaming={null} {...rules} />
              </ReplyContext>
            </div>
          </div>
          <div ref={dock} className="chat-dock">
            <p className="muted">{`${name} has left your team. Your conversation stays here to read.`}</p>
          </div>
        </div>
      </div>
    </main>
  )
}
