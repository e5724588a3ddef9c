/** Finding notes and documents by words, as they are written and as they read. */
import { asSought } from '../basics/words'
import type { Note } from './notes'
import { withoutMarks } from './withoutMarks'

type Texts = Pick<Note, 'title' | 'body'>

/** The notes that have what somebody looks for, or all when they look for nothing. */
export const findNotes = <Found extends Texts>(notes: readonly Found[], search: string): readonly Found[] => {
  const sought = asSought(search)
  return sought ? notes.filter(note => textOf(note).includes(sought)) : notes
}

/** Long texts are made ready once, not with each letter that is typed. */
const texts = new WeakMap<Texts, string>()

/** Words that stand in bold, or in a link, are found together with those beside them. */
const textOf = (note: Texts): string => {
  let text = texts.get(note)
  if (text === undefined) {
    text = `${asSought(`${note.title} ${note.body}`)}\n${asSought(withoutMarks(note.body))}`
    texts.set(note, text)
  }
  return text
}
