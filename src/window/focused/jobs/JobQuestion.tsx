import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { StepWhy } from '../../chat/asks/StepWhy'
import { Markdown } from '../../markdown/Markdown'
import { visibleStep, visibleText } from '../../markdown/visibleText'
import './JobQuestion.css'

type JobAskProps = {
  readonly need: NeedsYouItem
  /** The name of who does the job. */
  readonly worker: string | undefined
}

/** What a job that stopped wants of the owner: it asks something, wants to take a step, or something is in its way. */
export const JobAsk = ({ need, worker = 'your hire' }: JobAskProps) => {
  const { question, step, sentence } = need
  if (question !== undefined) return <JobQuestion {...need} />
  if (step) return <StepWhy request={step} name={worker} lead={sentence} />
  return sentence && <p className="muted">{visibleText(sentence)}</p>
}

type JobQuestionProps = Pick<NeedsYouItem, 'question' | 'exact' | 'impartial'>

/** What a job asks. A risky step stands there to the letter, and one that is named only in part whole under it. */
export const JobQuestion = ({ question = '', exact, impartial }: JobQuestionProps) => (
  <>
    <div className="job-question read">
      {impartial ? <WithStep text={visibleText(question)} /> : <Markdown text={question} />}
    </div>
    {exact && <pre className="printed job-step">{visibleStep(exact)}</pre>}
  </>
)

/** A command has marks of its own, so only the first and the last can be those around it. */
const WithStep = ({ text }: { readonly text: string }) => {
  const [, before, step, after] = /^([^`]*)`([^]*)`([^`]*)$/.exec(text) ?? []
  if (step === undefined) return text
  return (
    <>
      {before}
      <code>{step}</code>
      {after}
    </>
  )
}
