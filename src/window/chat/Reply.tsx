import { createContext, useContext } from 'react'
import { fileUrl } from '../../shared/app/fileUrl'
import { OfficeContext } from '../app/officeContext'
import { visibleText } from '../markdown/visibleText'
import { Avatar } from '../agents/Avatar'
import { Button } from '../ui/buttons/Button'
import { classes } from '../ui/classes'
import { Icon } from '../ui/signs/Icon'
import { goToMessage, messageAround } from './transcript/messagePlaces'
import type { ReplyRef } from '../../shared/chat/reply'
import { firstLine } from '../../shared/chat/reply'
import './Reply.css'

/** How a chat begins an answer to something in it. */
export type Replies = {
  /** Absent where nobody would answer. */
  readonly reply?: (to: ReplyRef) => void
  /** Asks at once what the quoted words mean. */
  readonly clarify?: (to: ReplyRef) => void
}

/** For every Reply control inside a chat. Outside of one they do nothing. */
export const ReplyContext = createContext<Replies>({ reply: () => {} })

type ReplyButtonProps = {
  /** Nothing is drawn without it. */
  readonly to?: ReplyRef
  /** With the word "Reply", for the foot of a message. */
  readonly labelled?: boolean
  readonly className?: string
}

/** Begins an answer to a message or a picture. The message it stands in is outlined meanwhile. */
export const ReplyButton = ({ to, labelled = false, className }: ReplyButtonProps) => {
  const { reply } = useContext(ReplyContext)
  if (!to || !reply) return null
  return (
    <button
      type="button"
      className={classes('reply-button', labelled ? 'reply-labelled' : 'reply-bare', className)}
      aria-label="Reply"
      data-tip={`Reply to ${to.author ?? 'this'}`}
      onPointerEnter={outline}
      onFocus={outline}
      onPointerLeave={removeOutline}
      onBlur={removeOutline}
      onClick={click => {
        removeOutline(click)
        reply(to)
      }}
    >
      <Icon name="reply" size={labelled ? 12 : 14} />
      {labelled && 'Reply'}
    </button>
  )
}

type OfButton = { readonly currentTarget: Element }

const outline = ({ currentTarget }: OfButton): void =>
  messageAround(currentTarget)?.classList.add('msg-target')

const removeOutline = ({ currentTarget }: OfButton): void =>
  messageAround(currentTarget)?.classList.remove('msg-target')

/** Who wrote a message, by avatar and name. */
const Author = ({ name }: { readonly name: string }) => {
  const { office } = useContext(OfficeContext)
  const agent = office?.agents.find(agent => agent.name === name)
  return (
    <span className="reply-author">
      <Avatar agent={agent ?? { name, color: 'var(--accent-fill)' }} size={16} />
      {visibleText(name)}
    </span>
  )
}

type ReplyChipProps = {
  readonly to: ReplyRef
  /** Offers to take the reference away again. */
  readonly onClear?: () => void
}

/** What a message answers, on one line. A click goes there. */
export const ReplyChip = ({ to, onClear }: ReplyChipProps) => {
  const { author, image, messageId } = to
  return (
    <span className="reply-chip" data-tip={visibleText(image?.name ?? to.text)}>
      <Icon name="reply" />
      <button
        type="button"
        disabled={!messageId}
        aria-label={`Show the message${author ? ` from ${author}` : ''}`}
        onClick={() => messageId && goToMessage(messageId)}
      >
        {author && <Author name={author} />}
        {image && <img src={fileUrl(image.path)} alt={image.name} />}
        <span className="reply-words">{visibleText(image?.name ?? firstLine(to.text))}</span>
      </button>
      {onClear && (
        <Button icon="close" size="small" label="Remove the reply" tip="Don't reply" onClick={onClear} />
      )}
    </span>
  )
}
