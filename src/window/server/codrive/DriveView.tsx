import type { KeyboardEvent } from 'react'
import { memo, useEffect, useReducer } from 'react'
import { SYSTEM } from '../../../shared/app/systemWords'
import type { AgentInfo } from '../../../shared/agents/agents'
import { own } from '../../../shared/basics/shapes'
import type { ChatMessage } from '../../../shared/chat/chat'
import type { DriveGrant } from '../../../shared/server/teamServer'
import { Avatar } from '../../agents/Avatar'
import { api } from '../../app/state/api'
import { splitReply } from '../../../shared/chat/reply'
import { ToolLine } from '../../chat/transcript/Message'
import { CardText } from '../../markdown/CardText'
import { Markdown } from '../../markdown/Markdown'
import { visibleText } from '../../markdown/visibleText'
import { useAttempt } from '../../settings/useAttempt'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import type { DotTone } from '../../ui/signs/Dot'
import { Status } from '../../ui/signs/Dot'
import { useNow } from '../../ui/useNow'
import { useChatDraft } from '../chat/chatDrafts'
import { MessageForm } from '../chat/MessageForm'
import '../../chat/transcript/Transcript.css'
import '../chat/MessageList.css'
import { applyDriveEvent, left, UNKNOWN } from './driven'
import '../chat/Talk.css'
import './codrive.css'

type DriveViewProps = { readonly grant: DriveGrant; readonly onClose: () => void }

/** A teammate's agent at work, and a box to message it as oneself. */
export const DriveView = ({ grant, onClose }: DriveViewProps) => {
  const { id, expiresAt } = grant
  const owner = visibleText(grant.fromName)
  const now = useNow()
  const [{ agent, messages, writing, ended }, take] = useReducer(applyDriveEvent, UNKNOWN)
  useEffect(() => {
    const stop = api.onDriveEvent((grantId, event) => {
      if (grantId === id) take(event)
    })
    void api.driveJoin(id)
    return () => {
      stop()
      void api.driveLeave(id)
    }
  }, [id])

  const over = ended ?? (now > expiresAt ? "Time's up." : undefined)
  const name = agent && visibleText(agent.name)
  return (
    <section className="talk" aria-label={`${owner}'s ${name ?? 'agent'}`}>
      <header className="drive-head">
        {agent && <Avatar agent={agent} size={28} />}
        <div className="drive-who">
          <h2 className="clip">
            Driving <strong>{owner}</strong>'s {name ?? 'agent'}
          </h2>
          {agent && !over && <AgentStatus {...agent} owner={owner} />}
        </div>
        <span className="drive-left num">{over ?? left(expiresAt, now)}</span>
        <Button icon="close" label="Stop watching" onClick={onClose} />
      </header>
      <div className="messages">
        <div className="messages-column drive-messages">
          {!agent && !over && (
            <p className="muted">
              Connecting to {owner}'s {SYSTEM.computer}… Their app has to be open.
            </p>
          )}
          <Said messages={messages} />
          {writing && (
            <div className="streaming">
              <Markdown text={writing} growing />
            </div>
          )}
        </div>
      </div>
      <DriveBox grantId={id} owner={owner} name={name} over={over} />
    </section>
  )
}

const STATUS = {
  working: ['busy', 'Working'],
  needs_you: ['needs', 'Waiting on'],
  idle: ['free', 'Idle'],
} as const satisfies Record<AgentInfo['status'], readonly [DotTone, string]>

const AgentStatus = ({ status, owner }: Pick<AgentInfo, 'status'> & { readonly owner: string }) => {
  const [tone, words] = own(STATUS, status) ?? STATUS.idle
  return <Status tone={tone}>{tone === 'needs' ? `${words} ${owner}` : words}</Status>
}

/** Nothing here changes with each word of the reply that is being written. */
const Said = memo(({ messages }: { readonly messages: readonly ChatMessage[] }) =>
  messages.map(message => <SaidMessage key={message.id} message={message} />),
)

const SaidMessage = memo(({ message }: { readonly message: ChatMessage }) => {
  switch (message.kind) {
    case 'user':
      return (
        <div className="mine">
          <p className="bubble">{visibleText(splitReply(message.text).words)}</p>
        </div>
      )
    case 'assistant':
      return <Markdown text={message.text} />
    case 'tool':
      return <ToolLine tool={message} />
    case 'note':
      return (
        <p className={classes('chat-note', message.tone === 'error' && 'drive-error')}>
          <CardText text={message.text} />
        </p>
      )
    default:
      // All others are the owner's to decide on.
      return null
  }
})

type DriveBoxProps = {
  readonly grantId: string
  readonly owner: string
  /** The agent's, once it is known. */
  readonly name: string | undefined
  readonly over: string | undefined
}

const DriveBox = ({ grantId, owner, name, over }: DriveBoxProps) => {
  const [{ text }, setDraft] = useChatDraft(`drive:${grantId}`)
  const { running, note, attempt } = useAttempt()
  const isSending = running !== undefined
  const mayNotSend = !text.trim() || over !== undefined || name === undefined || isSending

  const submit = async (): Promise<void> => {
    if (mayNotSend) return
    const sent = await attempt('Sending', () => api.driveSend(grantId, text.trim()))
    // What was written meanwhile stays.
    if (sent) setDraft(now => ({ text: now.text.replace(text, ''), picked: [] }))
  }
  const pressKey = (press: KeyboardEvent): void => {
    if (press.key !== 'Enter' || press.shiftKey || press.nativeEvent.isComposing) return
    press.preventDefault()
    void submit()
  }

  const said = note?.text ?? (over && `${over} Ask ${owner} for more time.`)
  const placeholder = `Message ${name ?? 'the agent'} as yourself. ${owner} sees it too.`
  return (
    <MessageForm problem={said} mayNotSend={mayNotSend} onSubmit={() => void submit()}>
      <textarea
        rows={1}
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        disabled={over !== undefined}
        onChange={({ target }) => setDraft(() => ({ text: target.value, picked: [] }))}
        onKeyDown={pressKey}
      />
    </MessageForm>
  )
}
