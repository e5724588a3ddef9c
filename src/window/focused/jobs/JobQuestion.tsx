import type { NeedsYouItem } from '../../../shared/focused/needs/items'
import { visibleText } from '../../markdown/visibleText'
import './JobQuestion.css'

/** What a job asks, as it was asked. A step that it names only in part stands whole under it. */
export const JobQuestion = ({ question = '', exact }: Pick<NeedsYouItem, 'question' | 'exact'>) => (
  <>
    <p className="job-question read">{visibleText(question)}</p>
    {exact && <pre className="job-step">{visibleText(exact)}</pre>}
  </>
)
