import { DATA_FOLDER } from '../../../shared/app/brand'
import type { Note } from '../../../shared/documents/notes'
import { visibleText } from '../../markdown/visibleText'
import { within } from './fileRef'

/** What a note or document is called whose file this is. That is named by its id, which nobody knows it by. */
export const noteTitle = (path: string, folder: string, notes: readonly Note[]): string | undefined => {
  const [, noteId] = NOTE_FILE.exec(within(path, folder)) ?? []
  const title = noteId && notes.find(({ id }) => id === noteId)?.title
  return title ? visibleText(title) : undefined
}

const NOTE_FILE = new RegExp(`^\\${DATA_FOLDER}/notes/([^/]+)\\.md$`)
