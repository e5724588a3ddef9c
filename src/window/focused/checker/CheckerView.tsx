/*
 * Shows the page of the agent that reviews finished work: its lessons, then the jobs it has
 * checked, revealed a page at a time. The office state gives both the reviewer and the records,
 * from which the job list is derived and memoised; without a reviewer the page stays blank. Each
 * job row works out its own verdict, tone and click target from the job record, and calls back to
 * open either the document or the card.
 */
import { useMemo, useState } from 'react'
import { CHECKER_ROLE } from '../../../shared/agents/names'
import { isOwnReviewer } from '../../../shared/agents/reviewer'
import { dayOfYear } from '../../../shared/basics/clock'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { CheckedJob } from '../../../shared/focused/jobs/checkedJobs'
import { checkedJobs, FINISHED, FIXED } from '../../../shared/focused/jobs/checkedJobs'
import { Avatar } from '../../agents/Avatar'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Dot } from '../../ui/signs/Dot'
import { Icon } from '../../ui/signs/Icon'
import { FocusedPage } from '../page/FocusedPage'
import { LooksFor } from './LooksFor'
import './CheckerView.css'

/** How many jobs show at first, and how many more each time. */
const PAGE = 100

type CheckerViewProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly onOpenCard: (id: string) => void
  /** Absent while nothing shows documents; a job's row then opens the job. */
  readonly onOpenDoc: (id: string) => void
}

/** The checker's own page: what it looks for, and every job that it checked. */
export const CheckerView = ({ office, act, onOpenCard, onOpenDoc }: CheckerViewProps) => {
  const { agents, notes, changelog } = office
  const standings = standingsOf(office)
  const checker = agents.find(isOwnReviewer)
  // The memo below depends on this id and not on the agent object, so a change to the agent's
  // other fields doesn't rebuild the list.
  const checkerId = checker?.id
  // Counts rows, not pages. With 250 jobs it goes from 100 to 200 to 300: the button first offers
  // 100 more, then 50 more, and then goes away.
  const [shown, setShown] = useState(PAGE)
  // Dependencies are compared by identity, so the list is rebuilt whenever `standings`, `notes` or
  // `changelog` is a new object. Without a reviewer the list is empty.
  const jobs = useMemo(
    () => (checkerId ? checkedJobs({ ...standings, notes, changelog }, checkerId) : []),
    [standings, notes, changelog, checkerId],
  )
  // Must stay below the hooks: React needs the same hooks to run in each render, whether or not
  // there is a reviewer.
  if (!checker) return <main className="focused-page" />
  const { name } = checker
  // Counts over the whole list, so the heading doesn't change as more rows are shown.
  const sentBack = jobs.filter(job => job.sentBack).length
  return (
    <FocusedPage label={`${name}, ${CHECKER_ROLE}`}>
      <header className="checker-head">
        <div>
          <Avatar agent={checker} size={32} />
          <h1 className="clip">
            {name} <span className="muted">· {CHECKER_ROLE}</span>
          </h1>
        </div>
        <p className="read">
          {name} gives finished work a second look before it reaches you: a team lead's own jobs, work from
          teams without a lead, and anything for customers or about money. Team leads check their teammates'
          work. Anything that isn't right goes back with a note.
        </p>
      </header>
      <LooksFor {...{ office, act, name }} />
      <section aria-label="Jobs checked">
        <h2>
          {jobs.length ? `Checked ${jobs.length} ${jobs.length === 1 ? 'job' : 'jobs'}` : 'Jobs checked'}
          {sentBack > 0 && <span className="muted">{`\u00A0· ${sentBack} sent back`}</span>}
        </h2>
        {jobs.length > 0 ? (
          <ul className="focused-rows card">
            {jobs.slice(0, shown).map(job => (
              <JobRow key={job.cardId} {...{ job, onOpenCard, onOpenDoc }} />
            ))}
          </ul>
        ) : (
          <p className="muted">
            Nothing checked yet. Finished work that needs a second look shows here once {name} has looked at
            it.
          </p>
        )}
        {jobs.length > shown && (
          <Button
            onClick={() => setShown(shown + PAGE)}
          >{`Show ${Math.min(PAGE, jobs.length - shown)} more`}</Button>
        )}
      </section>
    </FocusedPage>
  )
}

type JobRowProps = Pick<CheckerViewProps, 'onOpenCard' | 'onOpenDoc'> & { readonly job: CheckedJob }

const JobRow = ({ job, onOpenCard, onOpenDoc }: JobRowProps) => {
  const { cardId, docId, who, at, sentBack } = job
  const title = visibleText(job.title)
  // Filtering drops an empty reason along with its colon: "Sent back: Wrong price" with a reason,
  // plain "Sent back" without one.
  const said = sentBack ? ['Sent back', visibleText(sentBack.reason)].filter(Boolean).join(': ') : 'Passed'
  // Stays falsy when nobody is named, so the row starts straight with the verdict.
  const whose = who && `${who}'s work · `
  const next = sentBack && `Then: ${sentBack.next}`
  // A job that was sent back keeps the "needs" tone until its `next` equals one of the two closing
  // constants. A passed job has no `sentBack` and gets the "ready" tone.
  const isOpen = sentBack && sentBack.next !== FIXED && sentBack.next !== FINISHED
  // Decides both the click and the last line of the tip, so the two can't disagree. A job without
  // a `docId` opens its card.
  const openDoc = docId ? () => onOpenDoc(docId) : undefined
  // One line for each part, with absent parts filtered out before joining; a passed job has no
  // "Then" line.
  const tip = [title, `${whose ?? ''}${said}`, next, openDoc ? 'Opens the document' : 'Opens the job']
  return (
    <li className="checked-job">
      <button
        type="button"
        data-tip={tip.filter(Boolean).join('\n')}
        onClick={openDoc ?? (() => onOpenCard(cardId))}
      >
        <span className="checked-job-text">
          <span className="checked-job-title clip">{title}</span>
          <span className="clip muted small">
            {whose}
            <Dot tone={isOpen ? 'needs' : 'ready'} /> {said}
          </span>
          {next && <span className="clip muted small">{next}</span>}
        </span>
        <span className="push muted small num">{dayOfYear(at)}</span>
        <Icon name="chevron-right" size={14} />
      </button>
    </li>
  )
}
