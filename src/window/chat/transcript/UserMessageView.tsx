/*
 * Draws the person's message from its stored text, which splitReply parts into the quoted
 * reference and the words themselves. Attachments, reference, bubble and sending note each appear
 * only if there is something to show, while the foot is always there.
 */
import type { UserMessage } from '../../../shared/chat/chat'
import { visibleText } from '../../markdown/visibleText'
import { Attachments, isPicture } from './Attachments'
import type { ChatOwner } from './Message'
import { messageMarks } from './messagePlaces'
import { MsgFoot } from './MsgFoot'
import type { ReplyRef } from '../../../shared/chat/reply'
import { splitReply } from '../../../shared/chat/reply'
import { ReplyChip } from '../Reply'

const AUTHOR = 'You'

type UserMessageViewProps = { readonly message: UserMessage; readonly owner?: ChatOwner }

/** What the person wrote, at the right. */
export const UserMessageView = ({ message, owner }: UserMessageViewProps) => {
  const { id, text, attachments = [], whileWorking, at } = message
  // The words, not the whole text, go into the bubble and into quotable, so a reply to a reply
  // doesn't carry the older quote along.
  const { to, words } = splitReply(text)
  return (
    <div className="mine" {...messageMarks(id, AUTHOR)}>
      {attachments.length > 0 && <Attachments items={attachments} />}
      {to && <ReplyChip to={to} />}
      {words && <p className="bubble">{visibleText(words)}</p>}
      {whileWorking && (
        <p className="mine-note">
          {whileWorking === 'waiting' && owner?.busy
            ? `Will send when ${owner.name} finishes`
            : 'Sent while working'}
        </p>
      )}
      <MsgFoot at={at} to={quotable(message, words)} />
    </div>
  )
}

/** What a reply to the message quotes: its words, or else its first picture. */
const quotable = ({ id: messageId, attachments = [] }: UserMessage, words: string): ReplyRef | undefined => {
  // Blank words don't count, but words that do are quoted untrimmed.
  if (words.trim()) return { text: words, author: AUTHOR, messageId }
  const picture = attachments.find(isPicture)
  // With no words and no picture this is undefined, so the foot gets nothing to quote.
  return picture && { text: '', author: AUTHOR, messageId, image: { name: picture.name, path: picture.path } }
}
