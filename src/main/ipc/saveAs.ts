/** Saving a file where the person wants it. */
import { messageOf } from '../../shared/basics/messageOf'
import { isText } from '../../shared/basics/shapes'
import type { FileType } from '../../shared/channels/desktop'
import { showInFolder } from '../../shell/open'
import { app } from '../app/state'
import { errorCode } from '../files/replaceFile'
import { writeText } from '../files/store'

type Wanted = { readonly title: string; readonly name: string; readonly type: FileType }

/** Saves a text where the person wants it, and shows them the file. Gives its path, or null when they chose none. */
export const saveAs = async (wanted: Wanted, text: string): Promise<string | null> => {
  const path = await app.win?.pickFileToSave(wanted)
  if (!path) return null
  await saveAt(path, () => writeText(path, text))
  showInFolder(path)
  return path
}

/** Gives the path once it is written. What the system says of a failure is put as a sentence. */
export const saveAt = async (path: string, write: () => unknown): Promise<string> => {
  try {
    await write()
    return path
  } catch (error) {
    const code = errorCode(error)
    throw new Error(
      isText(code) ? `Couldn't save ${path} (${code}). Try another folder.` : messageOf(error),
      { cause: error },
    )
  }
}
