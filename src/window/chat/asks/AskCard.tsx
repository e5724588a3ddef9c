import { useContext, useEffectEvent, useLayoutEffect } from 'react'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { AskedQuestion, AskPick } from '../../../shared/chat/askUser'
import { answersFor, readQuestions } from '../../../shared/chat/askUser'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { OfficeContext } from '../../app/officeContext'
import { windowMap } from '../../app/state/windowMap'
import { Button } from '../../ui/buttons/Button'
import { onePress } from '../../ui/buttons/onePress'
import { classes } from '../../ui/classes'
import { AskedQuestionField } from './AskedQuestionField'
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
  const questions = readQuestions(props.request.input)
  return questions && <Questions questions={questions} {...props} />
}

/** What was chosen so far, by the text of the question. */
type Picks = ReadonlyMap<string, AskPick>

/** By request: the person may look something up elsewhere before they answer the last question. */
const picksOf = windowMap<Picks>(new Map())
/** Who waits for an answer that the person has begun, by request: an agent's id counts in its project. */
const begun = new Map<string, Asker>()

type Asker = { readonly projectId: string | undefined; readonly agentId: string }

/**
 * Hands over what the person was writing when an agent's question no longer waits for it, wherever they were then: the
 * agent takes it from the message box as well, where the rest of their sentence goes.
 */
export const useUnsentAnswer = (
  { projectId, agentId }: Asker,
  requests: readonly PermissionRequest[],
  onLeft: (words: string) => void,
): void => {
  const handOver = useEffectEvent(onLeft)
  useLayoutEffect(() => {
    for (const [id, asker] of begun) {
      if (asker.projectId !== projectId || asker.agentId !== agentId) continue
      if (requests.some(request => request.id === id)) continue
      begun.delete(id)
      const written = [...picksOf.get(id).values()].flatMap(({ other }) => other || [])
      if (written.length) handOver(written.join('\n'))
    }
  }, [projectId, agentId, requests])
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
  const picks = picksOf.useValue(id)
  const several = questions.length > 1
  const oneClick = !several && !questions[0]?.multiSelect
  const writing = questions.some(({ question }) => picks.get(question)?.other !== undefined)

  const send = (chosen: Picks): void => {
    const answers = answersFor(questions, chosen)
    if (!answers) return
    begun.delete(id)
    act({ type: 'permission_decision', id, allow: true, answers })
  }
  const skip = (): void => {
    begun.delete(id)
    act({ type: 'permission_decision', id, allow: false })
  }
  const choose = (question: string, pick: AskPick): void => {
    const chosen = new Map(picks).set(question, pick)
    begun.set(id, { projectId, agentId })
    picksOf.change(id, () => chosen)
    if (oneClick && pick.picked.length) send(chosen)
  }

  return (
    <fieldset
      className={classes('asked', compact ? 'asked-compact' : 'card ask')}
      aria-label={several ? 'Questions for you' : 'A question for you'}
      data-unfolds
      onClickCapture={oneClick ? onePress : undefined}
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
      <div className="ask-answers" onClickCapture={onePress}>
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
