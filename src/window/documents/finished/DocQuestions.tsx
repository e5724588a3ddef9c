import type { ReactNode } from 'react'
import { useState } from 'react'
import { isListOf, withTexts } from '../../../shared/basics/shapes'
import { draftMap } from '../../chat/composer/drafts'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { TextArea } from '../../ui/fields/TextField'

type Answer = { readonly question: string; readonly answer: string }

type DocQuestionsProps = {
  /** The document among those of all projects. */
  readonly docKey: string
  readonly questions: readonly string[]
  /** Of who wrote the document. */
  readonly name: string
  /** Why nothing can be sent now. What is typed stays. */
  readonly blocked: string | undefined
  /** Said once the answers are on their way. */
  readonly sent: ReactNode
  readonly onSend: (answers: readonly Answer[]) => void
}

/** By the question's text, since the writer may add and remove questions meanwhile. */
type Answers = ReadonlyMap<string, string>

/** What is typed and not sent, by document: the owner may look an answer up in another one. */
const unsent = draftMap('docAnswers', [], (stored): stored is readonly Answer[] =>
  isListOf(withTexts('question', 'answer'), stored),
)

/** What a document asks the owner, each with a box for the answer. */
export const DocQuestions = ({ docKey, questions, name, blocked, sent, onSend }: DocQuestionsProps) => {
  const [answers, setAnswers] = useState<Answers>(
    () => new Map(unsent.get(docKey).map(({ question, answer }) => [question, answer])),
  )
  const [wasSent, setWasSent] = useState(false)
  if (Boolean(sent) !== wasSent) {
    setWasSent(!wasSent)
    // A question that the writer has left in is asked anew.
    if (wasSent) setAnswers(new Map())
  }
  const write = (question: string, answer: string): void => {
    const next = new Map(answers).set(question, answer)
    unsent.change(docKey, () => [...next].map(([question, answer]) => ({ question, answer })))
    setAnswers(next)
  }
  const answered = questions.flatMap(question => {
    const answer = answers.get(question)?.trim()
    return answer ? { question, answer } : []
  })
  return (
    <div className="doc-questions">
      <h3>
        <Dot tone="needs" />
        {questions.length === 1
          ? `A question for you from ${name}`
          : `${questions.length} questions for you from ${name}`}
      </h3>
      <ol>
        {questions.map(question => (
          <li key={question}>
            <p>{visibleText(question)}</p>
            <TextArea
              rows={1}
              aria-label={`Your answer to: ${visibleText(question)}`}
              placeholder="Your answer (leave empty to skip)"
              value={answers.get(question) ?? ''}
              disabled={Boolean(sent)}
              onChange={answer => write(question, answer)}
            />
          </li>
        ))}
      </ol>
      {sent || (
        <div className="doc-questions-send">
          <Button
            kind="soft"
            disabled={!answered.length || blocked !== undefined}
            onClick={() => {
              unsent.change(docKey, () => [])
              onSend(answered)
            }}
          >
            {answered.length ? `Send answers (${answered.length})` : 'Send answers'}
          </Button>
          {blocked !== undefined && <p className="muted small">{blocked}</p>}
        </div>
      )}
    </div>
  )
}
