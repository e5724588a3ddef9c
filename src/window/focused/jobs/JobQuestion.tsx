import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { StepWhy } from '../../chat/asks/StepWhy'
import { visibleText } from '../../markdown/visibleText'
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

/** What a job asks, as it was asked. A step that it names only in part stands whole under it. */
export const JobQuestion = ({ question = '', exact }: Pick<NeedsYouItem, 'question' | 'exact'>) => (
  <>
    <p className="job-question read">{visibleText(question)}</p>
    {exact && <pre className="printed job-step">{visibleText(exact)}</pre>}
  </>
)
