import { use, useState } from 'react'
import { PRODUCT_ID } from '../../../shared/app/brand'
import type { BoardCard } from '../../../shared/board/board'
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
  const { folder = '' } = use(OfficeContext)
  const [failed, setFailed] = useState<string>()
  const files = jobFiles(card, office, folder)
  if (!files.length) return null
  const place = office.worktrees[card.id]?.path ?? folder
  const open = (file: string): void => {
    setFailed(undefined)
    const path = file.startsWith('/') ? file : `${place}/${file}`
    api.openPath(path).catch(() => setFailed(file))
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
          <span className="clip">{visibleText(file.split('/').at(-1) ?? file)}</span>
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

/** Documents have a list of their own, and what the app keeps for itself is nobody's work. */
const jobFiles = (card: BoardCard, { tasks, turns }: OfficeState, folder: string): readonly string[] => {
  const known = tasksById(tasks)
  if (!isFinished(card, known)) return []
  const files = findTask(known, card.taskId)?.changedFiles ?? changedFiles(card, turns, folder)
  return files.filter(file => !file.startsWith(`.${PRODUCT_ID}/`) && !file.endsWith('.md'))
}
