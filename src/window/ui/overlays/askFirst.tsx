/** The question before a deed that can't be taken back, in the app's own dialog. */
import { useId } from 'react'
import { windowValue } from '../../app/state/windowMap'
import { Button } from '../buttons/Button'
import { Modal } from './Dialog'
import './Question.css'

type Question = {
  /** One short question: "Delete Mika?" */
  readonly question: string
  /** What follows from a yes. Line breaks are kept. */
  readonly text?: string
  /** The button that says yes. It names the deed: "Delete", never "OK". */
  readonly deed: string
  /** The deed throws something away. Then Enter alone doesn't do it. */
  readonly danger?: boolean
  /** The button that says no, where "Cancel" would be taken for the deed. */
  readonly refusal?: string
}

/**
 * Asks the person, and gives whether they said yes. Esc and a press beside the dialog say no, and so does a newer
 * question. The world goes on meanwhile: what was true before the question may not be so after it.
 */
export const askFirst = async (question: Question): Promise<boolean> => (await askEither(question)) === true

/** The same where a no is a deed as well. What only closes the question gives nothing, and neither is done. */
export const askEither = (question: Question): Promise<boolean | undefined> =>
  new Promise(resolve => {
    open.get()?.answer()
    const asked: OpenQuestion = {
      ...question,
      id: ++lastId,
      answer: yes => {
        if (open.get() === asked) open.set(undefined)
        resolve(yes)
      },
    }
    open.set(asked)
  })

/** Shows what `askFirst` asks. It stands once, at the window's root. */
export const Questions = () => {
  const asked = open.useValue()
  return asked && <QuestionDialog key={asked.id} {...asked} />
}

type OpenQuestion = Question & { readonly id: number; readonly answer: (yes?: boolean) => void }

const open = windowValue<OpenQuestion | undefined>(undefined)
let lastId = 0

const QuestionDialog = ({ question, text, deed, danger, refusal = 'Cancel', answer }: OpenQuestion) => {
  const textId = useId()
  return (
    <Modal
      role="alertdialog"
      label={question}
      aria-describedby={text && textId}
      width={400}
      className="question-dialog"
      onClose={() => answer()}
    >
      <h2>{question}</h2>
      {text && <p id={textId}>{text}</p>}
      <div className="question-dialog-answers">
        <Button kind="quiet" data-autofocus={danger || undefined} onClick={() => answer(false)}>
          {refusal}
        </Button>
        <Button
          kind={danger ? 'danger' : 'primary'}
          data-autofocus={!danger || undefined}
          onClick={() => answer(true)}
        >
          {deed}
        </Button>
      </div>
    </Modal>
  )
}
