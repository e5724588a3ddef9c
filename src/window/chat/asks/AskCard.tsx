/*
 * Turns a permission request that carries questions into a form, and answers it with a
 * permission_decision. Picks are kept outside the component under the request's id, so begun
 * answers don't depend on this card staying mounted. A pick is stored first and, for a single
 * question with a single choice, sent in the same click. Sending and skipping both forget the
 * stored picks before they act.
 */
import { useContext } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { AskedQuestion, AskPick } from '../../../shared/chat/askUser'
import { answersFor, readQuestions } from '../../../shared/chat/askUser'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { OfficeContext } from '../../app/officeContext'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { AskedQuestionField } from './AskedQuestionField'
import { forgetBegun, keepPicks, type Picks, usePicks } from './begunAnswers'
import './AskCard.css'
import './PermissionCard.css'

type AskCardProps = {
  readonly request: PermissionRequest
  readonly act: (action: OfficeAction) => void
  /** Within a row that says already who asks. */
  readonly compact?: boolean
  readonly managerName?: string | undefined
}

/**
 * An agent's questions, with answers to click. It shows until the engine says that they were answered, and shows
 * nothing for a request that asks no readable question.
 */
export const AskCard = (props: AskCardProps) => {
  // Reading happens out here so that the hooks in Questions run only when there are questions.
  const questions = readQuestions(props.request.input)
  return questions && <Questions questions={questions} {...props} />
}

const Questions = ({
  questions,
  request,
  act,
  compact = false,
  managerName = 'Your manager',
}: AskCardProps & { readonly questions: readonly AskedQuestion[] }) => {
  const { id, agentId, suggest } = request
  const { projectId } = useContext(OfficeContext)
  const picks = usePicks(id)
  const several = questions.length > 1
  // One click is enough for a lone question with a single choice. With several questions or
  // multiple choice, the person has to say when they are done, so the send button shows.
  const oneClick = !several && !questions[0]?.multiSelect
  // An own answer counts as begun even while its text is empty, which brings the send button to a
  // one-click question too.
  const writing = questions.some(({ question }) => picks.get(question)?.other !== undefined)

  const send = (chosen: Picks): void => {
    const answers = answersFor(questions, chosen)
    // Enter in a field calls this as well, without regard to the disabled button, so incomplete
    // answers are stopped here.
    if (!answers) return
    forgetBegun(id)
    act({ type: 'permission_decision', id, allow: true, answers })
  }
  const skip = (): void => {
    forgetBegun(id)
    act({ type: 'permission_decision', id, allow: false })
  }
  const choose = (question: string, pick: AskPick): void => {
    // Copies the map so that the stored picks aren't changed in place. The question's wording is
    // the key, and a new pick replaces the earlier one for it.
    const chosen = new Map(picks).set(question, pick)
    keepPicks(id, { projectId, agentId }, chosen)
    // Sends the fresh copy, since picks still holds the state of this render. A pick with only
    // written text has an empty picked list and waits for Enter or the button.
    if (oneClick && pick.picked.length) send(chosen)
  }

  return (
    <fieldset
      className={classes('asked', compact ? 'asked-compact' : 'card ask')}
      aria-label={several ? 'Questions for you' : 'A question for you'}
      data-unfolds
    >
      {!compact && <h2>{several ? `${questions.length} questions for you` : 'A question for you'}</h2>}
      {questions.map((asked, at) => (
        <AskedQuestionField
          key={at}
          asked={asked}
          pick={picks.get(asked.question)}
          suggested={suggest?.[asked.question]}
          {...{ managerName, oneClick, compact }}
          onPick={pick => choose(asked.question, pick)}
          onEnter={() => send(picks)}
        />
      ))}
      <div className="ask-answers">
        {(!oneClick || writing) && (
          <Button kind="primary" disabled={!answersFor(questions, picks)} onClick={() => send(picks)}>
            {several ? 'Send answers' : 'Send answer'}
          </Button>
        )}
        <Button kind="quiet" tip="The agent asks in the chat instead" onClick={skip}>
          Skip
        </Button>
      </div>
    </fieldset>
  )
}
