import { Fragment, use, useMemo, useState } from 'react'
import { workUrl } from '../../../shared/app/fileUrl'
import { unique } from '../../../shared/basics/lists'
import { type BoardCard, isFinishedColumn } from '../../../shared/board/board'
import { resultOf } from '../../../shared/focused/jobs/jobTexts'
import { briefRows, simpleCost, simpleStatus } from '../../../shared/focused/jobs/simpleBoard'
import { changeSummary } from '../../../shared/planning/phaseView'
import { needOfCard } from '../../../shared/standing/cardNeeds'
import { findTask } from '../../../shared/tasks/taskStates'
import { Avatar } from '../../agents/Avatar'
import { everyone } from '../../agents/everyone'
import { OfficeContext } from '../../app/officeContext'
import type { OfficeState } from '../../app/state/officeState'
import { standingsOf } from '../../app/state/standings'
import { tasksById } from '../../app/state/taskList'
import { pictureAt } from '../../app/useFileLinks'
import { openCard } from '../../board/cardOpen'
import { teammatesHire } from '../../board/cardPeople'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { classes } from '../../ui/classes'
import { addressAsOf, openImages } from '../../ui/images'

type SimpleCardProps = {
  readonly card: BoardCard
  readonly office: OfficeState
  /** The project has an address at which it can be seen running. */
  readonly live: boolean
  /** Its brief shows. */
  readonly isUnfolded: boolean
  readonly onFold: () => void
}

/** A job on the Focused board: who is on it, how it stands and what it cost. A finished one leads with its result. */
export const SimpleCard = ({ card, office, live, isUnfolded, onFold }: SimpleCardProps) => {
  const { agents, tasks, outputs, changelog } = office
  const task = findTask(tasksById(tasks), card.taskId)
  const agentId = card.assignee || task?.agentId
  const agent = (isFinishedColumn(card.column) ? everyone(office) : agents).find(({ id }) => id === agentId)
  const isDone = card.column === 'done'
  const shots = useMemo(
    () => (isDone ? changeSummary(card, task ? [task] : [], outputs, changelog).shots : []),
    [isDone, card, task, outputs, changelog],
  )
  const result = isDone ? resultOf(card, tasksById(tasks), shots, live) : undefined
  const need = needOfCard(card, standingsOf(office))
  const rows = briefRows(card)
  const title = visibleText(card.title)
  const open = (): void => openCard(card.id)

  return (
    <article className={classes('card simple-card', need && 'simple-card-needs')} aria-label={title}>
      <Picture {...{ shots, title, card }} />
      <button type="button" className="simple-card-title" data-tip={title} onClick={open}>
        <span>{title}</span>
      </button>
      {result && <p>{visibleText(result.sentence)}</p>}
      {result?.preview && (
        <Button kind="link" onClick={open}>
          See it live
        </Button>
      )}
      <div className="simple-card-who muted small">
        <span>
          {agent && <Avatar agent={agent} size={16} />}
          <span className="clip">
            {agent?.name ?? (teammatesHire(card, office) ? "A teammate's hire" : 'Not assigned yet')}
          </span>
        </span>
        <span className="num">{simpleCost(card, task)}</span>
      </div>
      <p className="simple-card-status small">{simpleStatus(card, task, standingsOf(office))}</p>
      {rows.length > 0 && (
        <Button kind="link" className="small" aria-expanded={isUnfolded} onClick={onFold}>
          {isUnfolded ? 'Hide details' : 'Details'}
        </Button>
      )}
      {rows.length > 0 && isUnfolded && (
        <dl>
          {rows.map(({ label, text }) => (
            <Fragment key={label}>
              <dt className="muted small">{label}</dt>
              <dd>{visibleText(text)}</dd>
            </Fragment>
          ))}
        </dl>
      )}
    </article>
  )
}

type PictureProps = {
  readonly shots: readonly string[]
  readonly title: string
  readonly card: BoardCard
}

/** The first picture, which opens them all. One whose file is gone leaves no hole. */
const Picture = ({ shots, title, card: { id, landedAs, updatedAt } }: PictureProps) => {
  const { projectId, folder = '' } = use(OfficeContext)
  const [missing, setMissing] = useState<string>()
  // One file can be named twice: by its whole path, and from the project's folder.
  const pictures = unique(shots.map(shot => pictureAt(shot, folder).path)).map(path => {
    const { name, ...file } = pictureAt(path, folder)
    // The project's folder may have an older one, or none yet.
    const picture = projectId && landedAs ? { src: workUrl({ projectId, cardId: id, path }) } : file
    // They may have changed with the job.
    return { name, ...picture, src: addressAsOf(picture.src, updatedAt) }
  })
  const src = pictures[0]?.src
  if (!src || src === missing) return null
  return (
    <button
      type="button"
      className="simple-card-picture"
      aria-label={`See the picture for ${title}`}
      onClick={() => openImages(pictures)}
    >
      <img src={src} alt="" onError={() => setMissing(src)} />
    </button>
  )
}
