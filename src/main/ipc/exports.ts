/** The channels of what leaves the app as a file, and of the whole changelog. */
import { cutText } from '../../shared/basics/cutText'
import { isText } from '../../shared/basics/shapes'
import { slug } from '../../shared/basics/words'
import { getProject } from '../app/projects/projects'
import { offices } from '../app/state'
import { boardSnapshotHtml } from '../documents/boardPage'
import { handle } from './channels'
import { saveAs } from './saveAs'

/**
 * Cuts pages out of the changelog and writes board snapshots and cost reports to files through
 * saveAs. Both file names pass through the same helper, which makes them short and never empty.
 */
export const registerExports = (): void => {
  handle('changelog:page', (projectId, range) => {
    const all = offices.get(projectId)?.changelog ?? []
    // Pages are counted back from the end. With 120 entries, before 100 and limit 30 give indexes
    // 70 to 99; without a range, all come back. The clamps keep a range that is too large or
    // negative inside the list.
    const end = Math.max(0, Math.min(range?.before ?? all.length, all.length))
    return { entries: all.slice(Math.max(0, end - (range?.limit ?? end)), end), total: all.length }
  })
  handle('board:export', (projectId, { sprintId, costs }) => {
    const projectName = getProject(projectId).name
    const office = offices.get(projectId)
    if (!office) return null
    const sprint = office.sprints.find(({ id }) => id === sprintId)
    const agents = [...office.agents.values()].map(({ info }) => info)
    // With no matching sprint, the file is named after the project.
    const name = `${fileName(sprint?.goal ?? projectName)}-board.html`
    return saveAs(
      { title: 'Export board snapshot', name, type: { name: 'Web page', extension: 'html' } },
      boardSnapshotHtml({ projectName, cards: office.board.list, agents, sprint, costs: costs === true }),
    )
  })
  handle('costs:exportCsv', (projectId, name, csv) => {
    if (!isText(name) || !isText(csv)) throw new Error("That report can't be saved.")
    const file = `${fileName(name || getProject(projectId).name)}-costs.csv`
    return saveAs({ title: 'Export cost report', name: file, type: { name: 'CSV', extension: 'csv' } }, csv)
  })
}

const LONGEST_NAME = 50

/**
 * The cut comes before callers add their ending, so a long name can't lose its extension.
 */
const fileName = (name: string): string => cutText(slug(name) || 'project', LONGEST_NAME)
