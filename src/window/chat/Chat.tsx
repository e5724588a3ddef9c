/*
 * Draws the conversation with one agent: a head, the scrolling messages, and a dock with the
 * composer and its controls. The office's state comes in through props, is narrowed to the
 * messages for the current view, and goes down to the parts; what the person does goes back up
 * through `act` and the callbacks. The parts don't know each other: the chat holds the handles of
 * the composer and of the scrolling, and passes a suggestion, a reply or a dropped file from one
 * to the other. Beside the messages stands either an opened document or the side panel, not both.
 */
import { useMemo, useRef, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import type { OfficeAction } from '../../shared/channels/actions'
import type { ChatMessage } from '../../shared/chat/chat'
import { atFirstUse } from '../app/atFirstUse'
import type { OfficeState } from '../app/state/officeState'
import { memoOnOffice, useStable } from '../app/state/stable'
import { useTyping } from '../app/state/streaming'
import { useView } from '../app/view'
import { PlanDialog } from '../board/screen/PlanDialog'
import { GettingStarted } from '../focused/start/GettingStarted'
import { useAccount } from '../settings/useAccount'
import { Button } from '../ui/buttons/Button'
import { useUnsentAnswer } from './asks/begunAnswers'
import { SideButton, SidePanel, useOpenedDocument, useSideContent } from './BesideChat'
import { chatStart, shownMessages } from './chatFacts'
import { ChatHead } from './ChatHead'
import type { ComposerHandle } from './composer/Composer'
import { Composer } from './composer/Composer'
import { meansToClear } from './composer/meansToClear'
import { ComposerControls } from './composer/ComposerControls'
import { Conversation } from './Conversation'
import type { Drafts } from './composer/drafts'
import { goToMessage } from './transcript/messagePlaces'
import type { ReplyRef } from '../../shared/chat/reply'
import { withReply } from '../../shared/chat/reply'
import { useChatScroll } from './useChatScroll'
import { DropHint } from '../ui/fields/DropHint'
import { useFileDrop } from '../ui/fields/useFileDrop'
import './Chat.css'

/**
 * The dynamic import leaves the document view to be loaded apart from the chat. This has to stay
 * at module level: a component made inside ChatView would be a new type at each render, and React
 * would discard its state.
 */
const DocBeside = atFirstUse(async () => (await import('../documents/DocBeside')).DocBeside)

export type ChatProps = {
  readonly agent: AgentInfo
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly projectId: string
  /** The project's id and the agent's, joined by ":". Each chat is an instance of its own. */
  readonly chatKey: string
  readonly drafts: Drafts
  /** Where each chat was left. */
  readonly scrolls: Map<string, number>
  readonly onOpenAgent: (id: string) => void
  /** Whether the composer holds something that wasn't sent. */
  readonly onUnsentChange: (has: boolean) => void
  readonly onShowPane: (id: string) => void
  readonly onSettings: () => void
  readonly onOpenDoc: (id: string) => void
  readonly onOpenCard: (id: string) => void
  /**
   * Without it neither the side panel nor its button is drawn.
   */
  readonly onOpenHome?: (() => void) | undefined
}

/**
 * One array shared by chats that have no messages yet. A fresh `[]` at each render would count as
 * a change to the memo below and defeat it.
 */
const NO_MESSAGES: readonly ChatMessage[] = []

const ChatView = (props: ChatProps) => {
  const { agent, office, act, projectId, chatKey, drafts, scrolls } = props
  const { onOpenAgent, onOpenDoc, onOpenCard, onOpenHome } = props
  const here = { agent, office, act, projectId }
  const view = useView()
  const account = useAccount()
  const composer = useRef<ComposerHandle>(null)
  const [planning, setPlanning] = useState(false)

  // Being listed is what counts, whatever the entry holds.
  const typing = Object.hasOwn(useTyping(projectId), agent.id)
  const busy = agent.status !== 'idle'
  const loaded = office.messages[agent.id] ?? NO_MESSAGES
  // Renders come for many other reasons, such as typing or a dialog, so the list is worked out
  // again only when one of its four sources changes.
  const messages = useMemo(
    () => shownMessages(agent.id, loaded, office.tasks, view),
    [agent.id, loaded, office.tasks, view],
  )
  // Decides three things below: whether GettingStarted is shown, whether the composer is in its
  // starting state, and whether it offers a team.
  const start = chatStart(agent, office, messages, view, typing)

  // The first three are refs and must stay on their elements below. `away` brings up the button to
  // the bottom, and `scroll` is the handle that the callbacks here use.
  const { list, column, dock, away, scroll } = useChatScroll({
    chatKey,
    scrolls,
    messages,
    busy,
    hasOlder: office.olderMessages[agent.id] ?? false,
    onLoadOlder: () => act({ type: 'load_older', agentId: agent.id }),
  })
  // The handlers sit on the whole chat, so a file may be dropped anywhere in it and still lands in
  // the composer.
  const drop = useFileDrop(files => composer.current?.addFiles(files))
  useUnsentAnswer({ projectId, agentId: agent.id }, office.permissions, words => drafts.add(chatKey, words))

  const { docId, close: closeDoc, writing } = useOpenedDocument(agent, office)
  const content = useSideContent(agent, office)
  // An open document takes this place, and closing it brings the panel back. The check of
  // onOpenHome is needed because the chat may lack it while the panel requires it.
  const side = content && !docId && onOpenHome && { content, office, act, onOpenDoc, onOpenCard, onOpenHome }

  // The handle is read when the call comes, not at render, since the ref is still null during the
  // first one.
  const suggest = useStable((line: string) => composer.current?.suggest(line))
  const reply = useStable((to: ReplyRef) => composer.current?.reply(to))
  // Sends straight away, past the composer, so a half-written message there is left alone. That is
  // also why it has to call follow itself, which onSend does for an ordinary message.
  const clarify = useStable((passage: ReplyRef) => {
    scroll.current?.follow()
    const text = withReply(passage, 'What does this mean?')
    act({ type: 'send', agentId: agent.id, text, clarify: true })
  })
  // Lets go of the end before the jump, so that a list kept at its end doesn't pull away from the
  // message.
  const recall = useStable((messageId: string) => {
    scroll.current?.leaveEnd()
    goToMessage(messageId)
  })
  const backToEnd = (): void => {
    scroll.current?.toBottom()
    // The button that was pressed is drawn only while `away`, so the focus moves on rather than
    // vanish with it.
    composer.current?.focus()
  }

  return (
    <main className="chat" {...drop.handlers}>
      <ChatHead
        {...here}
        {...{ chatKey, messages, typing, busy, onOpenAgent, onOpenHome }}
        sideButton={side && <SideButton {...side} />}
        onRecall={recall}
        onPlan={() => setPlanning(true)}
      />
      {planning && (
        <PlanDialog
          onClose={() => setPlanning(false)}
          onPlan={goal => {
            // Without a goal the action carries no `goal` key at all.
            act({ type: 'sprint_plan_request', ...(goal && { goal }) })
            setPlanning(false)
          }}
        />
      )}
      <div className="chat-body">
        <div className="chat-messages">
          {start.gettingStarted && <GettingStarted {...{ agent, office, act, onOpenAgent, onOpenDoc }} />}
          <div ref={list} className="chat-list">
            <div ref={column} className="chat-column">
              <Conversation
                {...here}
                {...{ messages, start, typing, list, onOpenAgent, onOpenCard }}
                onSuggest={suggest}
                onReply={reply}
                onClarify={clarify}
              />
            </div>
          </div>
          <div ref={dock} className="chat-dock">
            {away && (
              <Button
                className="chat-to-end"
                icon="arrow-down"
                label="Go to the bottom"
                onClick={backToEnd}
              />
            )}
            <Composer
              ref={composer}
              {...{ agent, act, projectId, chatKey, drafts, busy }}
              agents={office.agents}
              starting={start.screen !== undefined}
              offersTeam={start.newProject && messages.length > 0 && !busy}
              newestId={messages.findLast(({ kind }) => kind === 'user')?.id}
              mayClear={() => meansToClear(agent, office)}
              onSend={() => scroll.current?.follow()}
              onUnsentChange={props.onUnsentChange}
              onShowPane={props.onShowPane}
              onSettings={props.onSettings}
            />
            <ComposerControls
              {...{ agent, account, act }}
              spend={{
                today: office.spendToday,
                isUnpriced: Boolean(office.tokensToday.unpriced),
                cap: office.dailyBudget,
              }}
            />
          </div>
        </div>
        {docId && (
          <div className="chat-doc" {...writing}>
            <DocBeside
              {...{ office, act, projectId, docId, onOpenCard }}
              onClose={closeDoc}
              onPopOut={() => {
                // The document moves out: once it is handed over it is closed here, which brings
                // up the next one if one was waiting.
                onOpenDoc(docId)
                closeDoc()
              }}
            />
          </div>
        )}
        {side && <SidePanel {...side} />}
      </div>
      {drop.dragging && <DropHint>Drop files to attach</DropHint>}
    </main>
  )
}

/** The conversation with one agent. */
export const Chat = memoOnOffice(ChatView)
