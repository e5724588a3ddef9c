/** What stands beside the messages: a document being written, or in the Focused view what needs the owner. */
import type { ComponentProps } from 'react'
import { useRef, useState } from 'react'
import type { AgentInfo } from '../../shared/agents/agents'
import type { OfficeState } from '../app/state/officeState'
import { useView } from '../app/view'
import type { ChatSideContent } from '../focused/needs/ChatSide'
import { ChatSide, chatSideContent } from '../focused/needs/ChatSide'
import { Button } from '../ui/buttons/Button'
import { Popover } from '../ui/overlays/Popover'
import type { ChatProps } from './Chat'
import './BesideChat.css'

/** A document counts as just opened for so long, in milliseconds. */
const JUST_OPENED = 60_000

/** The document that the agent opened for this chat, until it is closed or deleted. */
export const useOpenedDocument = ({ id }: AgentInfo, { docOpened, notes }: OfficeState): OpenedDocument => {
  const [chatOpenedAt] = useState(Date.now)
  const [seen, setSeen] = useState<OfficeState['docOpened']>()
  const [docId, setDocId] = useState<string>()
  const [nextId, setNextId] = useState<string>()
  const [isWriting, setWriting] = useState(false)
  const isThere = notes.some(note => note.id === docId)
  const [wasThere, setWasThere] = useState(false)
  const show = (shown: string | undefined): void => {
    setDocId(shown)
    setWasThere(false)
    setNextId(undefined)
    setWriting(false)
  }
  if (docOpened !== seen) {
    setSeen(docOpened)
    if (docOpened?.agentId === id && chatOpenedAt - docOpened.at < JUST_OPENED) setNextId(docOpened.docId)
  } else if (nextId !== undefined && !isWriting) {
    show(nextId)
  } else if (isThere !== wasThere) {
    setWasThere(isThere)
    if (!isThere) show(nextId)
  }
  return {
    docId,
    close: () => show(nextId),
    writing: {
      onInput: () => setWriting(true),
      onBlur: ({ currentTarget, relatedTarget }) => {
        // A text keeps its caret while the person is in another program, and they come back to go on.
        if (!currentTarget.contains(relatedTarget ?? document.activeElement)) setWriting(false)
      },
    },
  }
}

type OpenedDocument = {
  readonly docId: string | undefined
  readonly close: () => void
  /** For what is around the document: the next one waits until the person has left the text that they write. */
  readonly writing: Pick<ComponentProps<'div'>, 'onInput' | 'onBlur'>
}

type SideProps = Pick<ChatProps, 'office' | 'act' | 'onOpenDoc' | 'onOpenCard'> & {
  readonly content: ChatSideContent
  readonly onOpenHome: () => void
}

/** What stands beside the chat in the Focused view; nothing when there is nothing to show. */
export const useSideContent = (agent: AgentInfo, office: OfficeState): ChatSideContent | undefined => {
  const view = useView()
  if (view !== 'simple') return undefined
  const content = chatSideContent(office, agent)
  return content.needs.length || content.ready.length ? content : undefined
}

export const SidePanel = ({ content, office, act, ...open }: SideProps) => (
  <div className="chat-side">
    <ChatSide {...content} {...open} office={office} onCheck={id => act({ type: 'card_check', id })} />
  </div>
)

/** Opens the same beside a chat that is too narrow for it. */
export const SideButton = ({ content, office, act, onOpenDoc, onOpenCard, onOpenHome }: SideProps) => {
  const button = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const closing =
    (then: (id: string) => void) =>
    (id: string): void => {
      setOpen(false)
      then(id)
    }
  return (
    <div className="chat-side-button">
      <Button ref={button} size="small" aria-expanded={open} onClick={() => setOpen(!open)}>
        {sideLabel(content)}
      </Button>
      {open && (
        <Popover
          anchor={button}
          align="end"
          className="popover chat-side-popover"
          // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- a dialog element can't hang on a button
          role="dialog"
          aria-label="Needs you and ready to read"
          onClose={() => setOpen(false)}
        >
          <ChatSide
            {...content}
            office={office}
            popover
            onOpenHome={onOpenHome}
            onOpenDoc={closing(onOpenDoc)}
            onOpenCard={closing(onOpenCard)}
            onCheck={id => act({ type: 'card_check', id })}
          />
        </Popover>
      )}
    </div>
  )
}

const sideLabel = ({ needs, ready }: ChatSideContent): string => {
  if (!needs.length) return `${ready.length} to read`
  return needs.length === 1 ? '1 needs you' : `${needs.length} need you`
}
