/** What the owner decides on a job's page. */
import type { ReactNode } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import type { OfficeAction } from '../../../shared/channels/actions'
import { cardAnswer } from '../../../shared/focused/jobs/stuckStory'
import type { NeedButton, NeedsYouItem } from '../../../shared/focused/needs/items'
import { AskCard } from '../../chat/asks/AskCard'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { takeLostFocus } from '../../ui/overlays/lostFocus'
import { JobAsk } from './JobQuestion'
import { ReplyBox } from './ReplyBox'
import type { StuckStoryProps } from './StuckStory'
import { StuckStory } from './StuckStory'
import type { Reply } from './useReply'

type JobNeedProps = Pick<StuckStoryProps, 'reply' | 'onOpenDoc'> & {
  readonly cardId: string
  readonly need: NeedsYouItem
  /** The name of who does the job. */
  readonly worker: string | undefined
}

/** Why the job stopped, what it asks, or the step that it wants to take. Finished work has its buttons further down. */
export const JobNeed = ({ cardId, need, reply, worker, onOpenDoc }: JobNeedProps) => {
  const { kind, title, story, question, ask, buttons, suggest } = need
  if (story) {
    return (
      <Need>
        <h3>Needs you</h3>
        <StuckStory onPage {...{ story, reply, onOpenDoc }} />
      </Need>
    )
  }
  if (kind === 'review') return null
  if (ask) {
    return (
      <Need>
        <h3>{visibleText(title)}</h3>
        <AskCard compact request={ask} act={reply.send} />
      </Need>
    )
  }
  const isQuestion = question !== undefined
  return (
    <Need>
      {/* Other needs go by the job's own title, which stands above. */}
      <h3>{kind === 'question' || kind === 'permission' ? visibleText(title) : 'Needs you'}</h3>
      <JobAsk {...{ need, worker }} />
      <div className="job-answers worded">
        <Choices
          {...{ buttons, reply }}
          // While the owner writes, Send leads.
          main={
            reply.isWriting ? undefined : isQuestion ? suggest : buttons.find(({ action }) => action)?.label
          }
        />
        {!reply.isWriting && buttons.some(({ answer }) => answer) && (
          <Button
            kind="quiet-link"
            disabled={reply.isSent}
            data-opens-box
            onClick={() => reply.setWriting(true)}
          >
            Type an answer
          </Button>
        )}
      </div>
      {reply.isWriting && (
        <ReplyBox
          {...boxOf(reply)}
          label="Your answer"
          placeholder="Type your answer"
          onSend={answer => reply.send(cardAnswer(cardId, answer))}
        />
      )}
    </Need>
  )
}

/** It takes the focus itself that went away with an earlier need, so that the next press answers nothing yet. */
const Need = ({ children }: { readonly children: ReactNode }) => (
  <section ref={takeLostFocus} className="job-need" tabIndex={-1}>
    {children}
  </section>
)

type ChoicesProps = {
  readonly buttons: readonly NeedButton[]
  /** The label of the one that leads. */
  readonly main: string | undefined
  readonly reply: Reply
}

const Choices = ({ buttons, main, reply }: ChoicesProps) =>
  buttons.map(
    ({ label, action }, at) =>
      action && (
        <Button
          key={at}
          kind={label === main ? 'primary' : 'secondary'}
          disabled={reply.isSent}
          onClick={() => reply.send(action)}
        >
          {visibleText(label)}
        </Button>
      ),
  )

type JobActionsProps = {
  readonly card: BoardCard
  readonly isReview: boolean
  /** Nobody has checked it yet, and that can still be done here. */
  readonly isUnchecked: boolean
  /** Starts it again, when nothing asks the owner about it. */
  readonly retry: OfficeAction | undefined
  readonly reply: Reply
}

/** What can be done with a job that has ended. */
export const JobActions = ({ card, isReview, isUnchecked, retry, reply }: JobActionsProps) => {
  const { id } = card
  const { isSent, isWriting, send } = reply
  if (!isReview && !isUnchecked && !retry) return null
  return (
    <div className={isReview ? 'job-page-decide' : undefined}>
      <div className="job-answers worded">
        {isReview && (
          <>
            <Button
              kind={isWriting ? 'secondary' : 'primary'}
              disabled={isSent}
              onClick={() => send({ type: 'card_review', id, decision: 'approve' })}
            >
              Approve
            </Button>
            <Button
              disabled={isSent}
              aria-expanded={isWriting}
              data-opens-box
              onClick={() => reply.setWriting(!isWriting)}
            >
              Send back
            </Button>
          </>
        )}
        {retry && (
          <Button disabled={isSent} onClick={() => send(retry)}>
            Try again
          </Button>
        )}
        {isUnchecked && (
          <Button disabled={isSent} onClick={() => send({ type: 'card_check', id })}>
            Have it checked
          </Button>
        )}
      </div>
      {isReview && isWriting && (
        <ReplyBox
          {...boxOf(reply)}
          label="What should change"
          placeholder="What should change?"
          deed="Send back"
          onSend={note => send({ type: 'card_review', id, decision: 'send_back', note })}
        />
      )}
    </div>
  )
}

const boxOf = ({ text, isSent, setText, setWriting }: Reply) => ({
  value: text,
  disabled: isSent,
  onChange: setText,
  onClose: () => setWriting(false),
})
