/** The channels of what leaves the app as a file, and of the whole changelog. */
import { cutText } from '../../shared/basics/cutText'
import { messageOf } from '../../shared/basics/messageOf'
import { isText } from '../../shared/basics/shapes'
import { slug } from '../../shared/basics/words'
import type { FileType } from '../../shared/channels/desktop'
import { showInFolder } from '../../shell/open'
import { getProject } from '../app/projects/projects'
import { app, offices } from '../app/state'
import { errorCode } from '../files/replaceFile'
import { writeText } from '../files/store'
import { handle } from './channels'

export const registerExports = (): void => {
  handle('changelog:page', (projectId, range) => {
    const all = offices.get(projectId)?.changelog ?? []
    const end = Math.max(0, Math.min(range?.before ?? all.length, all.length))
    return { entries: all.slice(Math.max(0, end - (range?.limit ?? end)), end), total: all.length }
  })
  handle('costs:exportCsv', (projectId, name, csv) => {
    if (!isText(name) || !isText(csv)) throw new Error("That report can't be saved.")
    const file = `${fileName(name || getProject(projectId).name)}-costs.csv`
    return saveAs({ title: 'Export cost report', name: file, type: { name: 'CSV', extension: 'csv' } }, csv)
  })
}

const LONGEST_NAME = 50

const fileName = (name: string): string => cutText(slug(name) || 'project', LONGEST_NAME)

type Wanted = { readonly title: string; readonly name: string; readonly type: FileType }

/** Saves a text where the person wants it, and shows them the file. Gives its path, or null when they chose none. */
const saveAs = async (wanted: Wanted, text: string): Promise<string | null> => {
  const path = await app.win?.pickFileToSave(wanted)
  if (!path) return null
  try {
    writeText(path, text)
  } catch (error) {
    const code = errorCode(error)
    const reason = isText(code) ? code : messageOf(error)
    throw new Error(`Couldn't save ${path} (${reason}). Try another folder.`, { cause: error })
  }
  showInFolder(path)
  return path
}
