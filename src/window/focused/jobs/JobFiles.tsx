/*
 * Shows what a job made, as buttons that open each file through api.openPath. If changesElsewhere
 * has something to say, the files are only named in a sentence, taken from the card's report.
 * Otherwise jobFiles gathers the paths from the last run and the earlier ones.
 */
import { use, useState } from 'react'
import { PRODUCT_ID } from '../../../shared/app/brand'
import { workUrl } from '../../../shared/app/fileUrl'
import { unique } from '../../../shared/basics/lists'
import { andMore, isAre } from '../../../shared/basics/words'
import type { BoardCard } from '../../../shared/board/board'
import { changesElsewhere } from '../../../shared/board/workReport'
import { findTask, isFinished } from '../../../shared/tasks/taskStates'
import { OfficeContext } from '../../app/officeContext'
import { api } from '../../app/state/api'
import type { OfficeState } from '../../app/state/officeState'
import { tasksById } from '../../app/state/taskList'
import { changedFiles } from '../../board/touches'
import { visibleText } from '../../markdown/visibleText'
import { Icon } from '../../ui/signs/Icon'

type JobFilesProps = { readonly card: BoardCard; readonly office: OfficeState }

/** The files that a job made, such as a spreadsheet. Each opens in the program that this computer has for it. */
export const JobFiles = ({ card, office }: JobFilesProps) => {
  const { projectId = '', folder = '' } = use(OfficeContext)
  const [failed, setFailed] = useState<string>()
  const elsewhere = changesElsewhere(card, findTask(tasksById(office.tasks), card.taskId))
  if (elsewhere) {
    const names = card.report?.files.filter(isWork).map(fileName) ?? []
    const listed = andMore(names, MOST_NAMED)
    return listed && <p className="muted">{`${visibleText(listed)} ${isAre(names)} ${elsewhere}.`}</p>
  }
  const files = jobFiles(card, office, folder)
  if (!files.length) return null
  const open = (file: string): void => {
    // Clears the old message before the new try. Only one path is kept, so a later failure
    // replaces an earlier one.
    setFailed(undefined)
    api.openPath(workUrl({ projectId, cardId: card.id, path: file })).catch(() => setFailed(file))
  }
  return (
    <>
      {files.map(file => (
        <button
          key={file}
          type="button"
          className="job-page-document card"
          data-tip={`Open ${visibleText(file)}`}
          onClick={() => open(file)}
        >
          <Icon name="file" />
          <span className="clip">{visibleText(fileName(file))}</span>
        </button>
      ))}
      {failed && (
        <p className="muted" role="alert">
          {`${visibleText(failed)} can't be opened here. Ask your manager where it is.`}
        </p>
      )}
    </>
  )
}

/**
 * What all runs of a job made: one that was sent back may have changed only a part. What the app keeps for itself is nobody's
 * work, and the documents among it have a list of their own.
 */
const jobFiles = (
  card: BoardCard,
  { tasks, turns, changelog = [] }: OfficeState,
  folder: string,
): readonly string[] => {
  const known = tasksById(tasks)
  const last = findTask(known, card.taskId)
  // A job lists nothing until it is finished or waits for review.
  if (!isFinished(card, known) && card.needsInput?.reason !== 'review') return []
  // The tasks whose turns were undone. A turn that wasn't undone, or has no task, gives an empty
  // list, which flatMap drops.
  const undone = new Set(turns.flatMap(turn => (turn.undone && turn.taskId) || []))
  // Keeps this card's finished runs, except those undone. An entry without a task counts as not
  // undone.
  const earlier = changelog.filter(
    ({ cardId, kind, taskId = '' }) => cardId === card.id && kind === 'finished' && !undone.has(taskId),
  )
  // The last task's own list is used even when it is empty; only a missing one falls back to what
  // the turns show. The last run may also be among the earlier entries, and unique takes out such
  // repeats.
  const files = [
    ...(last?.changedFiles ?? changedFiles(card, turns, folder)),
    ...(last?.madeFiles ?? []),
    ...earlier.flatMap(({ files: edited = [], taskId }) => [
      ...edited,
      ...(findTask(known, taskId)?.madeFiles ?? []),
    ]),
  ]
  return unique(files).filter(isWork)
}

const MOST_NAMED = 5

/**
 * The slash at the end matters: a name that merely begins like the app's folder still counts as
 * work.
 */
const isWork = (file: string): boolean => !file.startsWith(`.${PRODUCT_ID}/`)

/**
 * For "out/menu.csv" this gives "menu.csv"; a path without a slash comes back whole.
 */
const fileName = (path: string): string => path.split('/').at(-1) ?? path
