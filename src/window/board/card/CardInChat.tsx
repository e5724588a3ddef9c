/*
 * Lists the chat messages that mention a card and lets the person share the card there. Nothing is
 * asked of the chat until a team with teammates is known, because only then does the inner
 * component mount and send its request. The card's reference string ties it together: it is the
 * search key, the mark on the stored answer and the target of the shared link. Opening a message
 * or the chat goes through an app event.
 */
import { useEffect, useState } from 'react'
import { hasTeammates } from '../../../shared/board/people'
import { chatLink } from '../../../shared/server/chatLinks'
import { plainMessage } from '../../../shared/server/plainMessage'
import type { InboxMessage } from '../../../shared/server/teamServer'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import { visibleText } from '../../markdown/visibleText'
import { shareToChat } from '../../server/chat/pendingShare'
import { useKnownTeam } from '../../server/useTeam'
import { Button } from '../../ui/buttons/Button'
import { timeAgo } from '../../ui/format'

/**
 * Caps the rows only. The "Not mentioned yet" text tests the full answer.
 */
const SHOWN = 5

type CardInChatProps = { readonly cardId: string; readonly title: string }

/** Where a card came up in the team's chat, for who has a team. */
export const CardInChat = (card: CardInChatProps) => {
  const team = useKnownTeam()
  return team && hasTeammates(team) && <Mentions {...card} />
}

/** The newest come first. */
const Mentions = ({ cardId, title }: CardInChatProps) => {
  const link = `ref:card:${cardId}`
  // The answer is kept with the link it was asked for, so that messages of one card never show
  // under another after the props change.
  const [found, setFound] = useState<{ readonly link: string; readonly messages: readonly InboxMessage[] }>()
  useEffect(() => {
    void api
      .chatMentions(link)
      .catch(() => []) // Without a team account there is no chat to look in.
      .then(messages => setFound({ link, messages }))
  }, [link])
  // Undefined means no answer yet, and shows neither rows nor the empty text. A failed request
  // counts as an empty list, and so does show that text.
  const mentions = found?.link === link ? found.messages : undefined
  // The text is handed over before the chat is told to open, so it is already waiting there. The
  // space at the end lets the person type on after the link.
  const share = (): void => {
    shareToChat(`${chatLink(`#${title}`, link)} `)
    raise('app:open-chat', {})
  }
  return (
    <section>
      <header>
        <h3>In chat</h3>
        <Button kind="link" onClick={share}>
          Share in chat
        </Button>
      </header>
      {mentions?.length === 0 && (
        <p className="muted">Not mentioned yet. Link it with # in chat so the team can pick it up.</p>
      )}
      {mentions
        ?.slice(0, SHOWN)
        .map(({ id, teamId, channelId, channelKind, channelName, attachments, authorName, body, at }) => (
          <button
            key={id}
            type="button"
            className="card-mention"
            data-tip="Open in chat"
            onClick={() => raise('app:open-chat', { teamId, channelId, messageId: id })}
          >
            <span className="muted small">
              {`${attachments.find(({ kind }) => kind === 'agent')?.label ?? authorName} in ${channelKind === 'dm' ? 'a DM' : `#${channelName}`}, ${timeAgo(at)}`}
            </span>
            <span className="card-line-text">{visibleText(plainMessage(body))}</span>
          </button>
        ))}
    </section>
  )
}
