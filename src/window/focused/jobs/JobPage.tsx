/*
 * Draws one job as a sheet over the page: who does it, how it stands, what it needs of the owner,
 * its result, what was asked and its progress. JobPage works these out from the card and the
 * office state on each render and hands the pieces below what they draw. One reply, made here,
 * goes to both JobNeed and JobActions, so what is sent through one counts as sent in the other
 * too. Undoing goes to act directly, outside that reply.
 */
import type { ReactNode } from 'react'
import { useState } from 'react'
import type { AgentInfo } from '../../../shared/agents/agents'
import { dotted } from '../../../shared/basics/words'
import { type BoardCard, isUnstartedColumn } from '../../../shared/board/board'
import { partsFromBrief } from '../../../shared/board/briefs'
import { doneByPerson } from '../../../shared/board/doneNotes'
import { checkerName, uncheckedDone } from '../../../shared/board/reviewMarks'
import { changesElsewhere, reportOf } from '../../../shared/board/workReport'
import type { OfficeAction } from '../../../shared/channels/actions'
import type { Note } from '../../../shared/documents/notes'
import { saidBefore } from '../../../shared/focused/jobs/saidBefore'
import type { ProgressLine } from '../../../shared/focused/jobs/jobState'
import { jobState, jobTimeline } from '../../../shared/focused/jobs/jobState'
import { jobNotes, splitBrief } from '../../../shared/focused/jobs/jobTexts'
import { causeOf } from '../../../shared/focused/needs/jobs'
import { wasGivenBack } from '../../../shared/tasks/startable'
import type { Task } from '../../../shared/tasks/tasks'
import { findTask, isFinished } from '../../../shared/tasks/taskStates'
import { Avatar } from '../../agents/Avatar'
import { everyone } from '../../agents/everyone'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { Sheet } from '../../board/card/Sheet'
import { cardAgent } from '../../board/cardPeople'
import { Markdown } from '../../markdown/Markdown'
import { WrittenOnCard } from '../../markdown/Written'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { Status } from '../../ui/signs/Dot'
import { useNow } from '../../ui/useNow'
import { askOfCard, rowOfCard } from '../needs/officeNeeds'
import { DocGlyph } from '../tiles/DocGlyph'
import { JobFiles } from './JobFiles'
import { JobActions, JobNeed } from './JobNeed'
import { SeeSite } from './SeeSite'
import { UndoJob } from './UndoJob'
import { useReply } from './useReply'
import { when } from '../../ui/when'
import './JobPage.css'

/**
 * An agent's id and a note's id both pass through this as plain strings, so mixing up onOpenAgent
 * and onOpenNote would still compile.
 */
type Open = (id: string) => void

type JobPageProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  /**
   * Reached in two ways: through useReply, which marks the need as answered and may first ask
   * about typed text, and straight from UndoJob.
   */
  readonly act: (action: OfficeAction) => void
  readonly onClose: () => void
  /** To the card that it was opened from. */
  readonly onBack: (() => void) | undefined
  readonly onOpenAgent: Open
  readonly onOpenNote: Open
}

/** A card as the Focused view shows it over the page: a job, in plain words. Give it the card's id as its key. */
export const JobPage = ({ card, office, act, onClose, onBack, onOpenAgent, onOpenNote }: JobPageProps) => {
  const { agents, areas, notes } = office
  // A text when a person did the job, which nothingOf turns into a sentence. It also leaves task
  // and workerId undefined, so the page then names no worker and takes what was asked from the
  // card's description.
  const didIt = doneByPerson(card)
  // An agent's run isn't how it got done.
  const task = didIt ? undefined : findTask(tasksById(office.tasks), card.taskId)
  // The agent of the run goes before the one on the card. With neither, the search below matches
  // nobody, and the headings fall back to words such as "your hire".
  const workerId = didIt ? undefined : (task?.agentId ?? cardAgent(card))
  // Who was only to do it, and has left, isn't on it any more.
  const worker = (task ? everyone(office) : agents).find(({ id }) => id === workerId)
  // Besides giving the status its tone, dot decides the empty result: at 'busy' that adds that the
  // work will show here.
  const { dot, word } = jobState(card, standingsOf(office))
  const elsewhere = changesElsewhere(card, task)
  // askOfCard is tried only when the card has no row of its own. When both give nothing, JobNeed
  // isn't drawn, and only then can retryOf offer a retry.
  const need = rowOfCard(office, card.id) ?? askOfCard(office, card)
  // Stands for the one thing to be answered: it keys the draft in useReply and, as JobNeed's key,
  // mounts that anew when it changes. Keep the form of id, space, cause, because isBegun looks
  // drafts up by the same pattern. Without a need it starts with the word "undefined", which still
  // serves as a key.
  const cause = `${need?.id} ${causeOf(card)}`
  // Runs with or without a need, as a hook must, and JobActions sends a retry or a check through
  // it even when nothing is asked.
  const reply = useReply(cause, act)
  // Used twice: to show the card's blocked text under the status, and in retryOf, where it allows
  // a retry without a finished run.
  const isGivenBack = wasGivenBack(card, tasksById(office.tasks))
  const title = visibleText(card.title)
  // The || passes over an empty brief as well as a missing run, so the card's description shows in
  // both cases.
  const asked = task?.brief || card.description
  // A brief with sections says it itself.
  const gaveUp = card.needsInput?.reason === 'review' ? card.review : undefined
  // While a run is unfinished its report is held back, and the sentence from nothingOf stands
  // there instead. A card without a run may show its report, and so may one that waits on the
  // owner over a review it carries.
  const isReadable = !task || gaveUp !== undefined || isFinished(card, tasksById(office.tasks))
  // Can end up undefined, false or empty, and each of these hides the section. It is trimmed
  // because the page compares it with the trimmed question, so that the same words don't stand
  // there twice.
  const said = need?.kind === 'question' && task && saidBefore(office.messages[task.agentId], task.id)?.trim()
  // Looks in the same part of the text that Asked prints as the brief, so the condition isn't
  // shown twice. What was added later doesn't count here, and a doneWhen of nothing but spaces
  // trims away and hides the section.
  const doneWhen = partsFromBrief(splitBrief(asked).brief)?.doneWhen ? undefined : card.doneWhen?.trim()

  // For a review without a story JobNeed draws nothing. Approve and Send back come from JobActions
  // instead, which stands after the result that they judge.
  return (
    <Sheet label={`Job: ${title}`} className="job-page" onClose={onClose}>
      <header>
        {onBack && (
          <Button kind="quiet" size="small" icon="arrow-left" onClick={onBack}>
            Back
          </Button>
        )}
        <span className="job-page-kind muted small">Job</span>
        {worker && (
          <Button kind="link" className="clip" onClick={() => onOpenAgent(worker.id)}>
            {`Open ${worker.name}'s chat`}
          </Button>
        )}
        <Button icon="close" size="small" label="Close" onClick={onClose} />
      </header>
      <div className="job-page-body">
        <div className="job-page-lead">
          <h2 data-tip={title}>{title}</h2>
          <Status tone={dot}>
            <span className="clip">{word}</span>
          </Status>
          {isGivenBack && card.blocked && <p className="muted">{visibleText(card.blocked)}</p>}
          {worker && <Who worker={worker} team={areas?.find(({ id }) => id === worker.area)?.name} />}
        </div>
        {need && (
          <JobNeed
            key={cause}
            cardId={card.id}
            worker={worker?.name}
            {...{ need, reply }}
            onOpenDoc={onOpenNote}
          />
        )}
        {said && said !== need.question?.trim() && (
          <Titled title={`What ${worker?.name ?? 'your hire'} wrote before that`}>
            <Markdown text={said} />
          </Titled>
        )}
        {gaveUp?.notes.trim() && (
          <Titled title={`What ${checkerName(card, agents)} found`}>
            <Markdown text={gaveUp.notes} />
          </Titled>
        )}
        {/* What the owner came for stands first. */}
        <Result
          cardId={card.id}
          documents={jobNotes(card, notes)}
          report={isReadable ? reportOf(card, task)?.trim() : undefined}
          nothing={nothingOf(didIt, elsewhere, dot === 'busy')}
          onOpen={onOpenNote}
        >
          <JobFiles {...{ card, office }} />
          {isFinished(card, tasksById(office.tasks)) && <SeeSite cardId={card.id} />}
          <UndoJob {...{ card, office, act }} />
        </Result>
        <JobActions
          {...{ card, reply }}
          isReview={need?.kind === 'review'}
          isUnchecked={uncheckedDone(card, tasksById(office.tasks))}
          retry={need ? undefined : retryOf(card, task, isGivenBack)}
        />
        <Asked text={asked} />
        {doneWhen && (
          <Titled title="Done when">
            <Markdown text={doneWhen} />
          </Titled>
        )}
        <Progress lines={jobTimeline(card, office, worker?.name)} />
      </div>
    </Sheet>
  )
}

/**
 * The first that applies wins: a person's note, then work that is elsewhere, then the plain line.
 * With neither text and isBusy true, it gives "Nothing written yet. It shows here when it's
 * ready."
 */
const nothingOf = (didIt: string | undefined, elsewhere: string | undefined, isBusy: boolean): string => {
  if (didIt) return `${visibleText(didIt)}.`
  if (elsewhere) return `The work is ${elsewhere}.`
  return `Nothing written yet.${isBusy ? " It shows here when it's ready." : ''}`
}

/** What starts a job again that stopped, here or on another computer, or that the owner has cancelled or undone. */
const retryOf = (
  { id, column }: BoardCard,
  task: Task | undefined,
  isGivenBack: boolean,
): OfficeAction | undefined => {
  // Stands before the column check, so a declined run can be retried wherever its card is.
  if (task?.status === 'declined') return { type: 'task_retry', taskId: task.id }
  // From here on, a card outside the unstarted columns gets no retry, even if its run failed.
  if (!isUnstartedColumn(column)) return undefined
  if (task?.status === 'failed') return { type: 'task_retry', taskId: task.id }
  // A finished run on an unstarted card is what an undone job looks like, so the retry names the
  // card and not the run. With any other status left here, and a card that wasn't given back,
  // there is no button.
  return task?.status === 'done' || isGivenBack ? { type: 'blocker_retry', cardId: id } : undefined
}

const Titled = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <section className="job-page-section">
    <h3>{title}</h3>
    {children}
  </section>
)

/**
 * The check on team keeps the words "undefined team" out of the line. For a team called Sales, the
 * tip gets "Sales" and the line "Sales team".
 */
const Who = ({ worker, team }: { readonly worker: AgentInfo; readonly team: string | undefined }) => (
  <div className="job-page-who">
    <Avatar agent={worker} size={28} />
    <div>
      <p className="clip" data-tip={worker.name}>
        {worker.name}
      </p>
      <p className="clip muted small" data-tip={dotted(worker.role, team)}>
        {dotted(worker.role, team && `${team} team`)}
      </p>
    </div>
  </div>
)

/**
 * splitBrief cuts the text in two. An empty first part gives the muted sentence, and an empty
 * second part leaves out the button that unfolds it.
 */
const Asked = ({ text }: { readonly text: string }) => {
  const [isUnfolded, setUnfolded] = useState(false)
  const { brief, later } = splitBrief(text)
  return (
    <Titled title="What was asked">
      {brief ? (
        <div className="job-page-brief">
          <Markdown text={brief} />
        </div>
      ) : (
        <p className="muted">No brief was written for this job.</p>
      )}
      {later && (
        <Button kind="link" aria-expanded={isUnfolded} onClick={() => setUnfolded(!isUnfolded)}>
          {isUnfolded ? 'Hide what was added later' : 'What was added later (follow-ups and changes)'}
        </Button>
      )}
      {later && isUnfolded && <Markdown text={later} />}
    </Titled>
  )
}

/**
 * The place in the list is the key, as a line brings only a time and a text. All times are worded
 * against the same now.
 */
const Progress = ({ lines }: { readonly lines: readonly ProgressLine[] }) => {
  const now = useNow()
  return (
    <Titled title="Progress">
      <ol className="job-page-progress">
        {lines.map(({ at, text }, place) => (
          <li key={place}>
            <span>{visibleText(text)}</span>
            <span className="push muted small num">{when(at, now)}</span>
          </li>
        ))}
      </ol>
    </Titled>
  )
}

type ResultProps = {
  readonly cardId: string
  readonly documents: readonly Note[]
  /** What the worker said when it was done: all there is to see of a job without documents. */
  readonly report: string | undefined
  /** What stands there while there is none. */
  readonly nothing: string
  readonly onOpen: Open
  /**
   * Stands under the result whatever that is: the files, the site button and the undo.
   */
  readonly children: ReactNode
}

/**
 * Documents win over the report, and the report over the nothing line. With two documents and a
 * report, two buttons show and the report doesn't. With no documents and an empty report, the
 * nothing line shows.
 */
const Result = ({ cardId, documents, report, nothing, onOpen, children }: ResultProps) => {
  return (
    <Titled title="Result">
      {documents.map(({ id, title }) => (
        <button
          key={id}
          type="button"
          className="job-page-document card"
          data-tip={visibleText(title)}
          onClick={() => onOpen(id)}
        >
          <DocGlyph />
          <span className="clip">{visibleText(title || 'Untitled')}</span>
        </button>
      ))}
      {!documents.length &&
        (report ? (
          <WrittenOnCard cardId={cardId}>
            <Markdown text={report} />
          </WrittenOnCard>
        ) : (
          <p className="muted">{nothing}</p>
        ))}
      {children}
    </Titled>
  )
}
