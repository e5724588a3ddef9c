/** A project's notes and documents: a Markdown file each in the data folder, whose name is the note's id. */
import { readdirSync, statSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { sameValue } from '../../../shared/basics/sameValue'
import { isRecord, isText, isTime } from '../../../shared/basics/shapes'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { mergeTexts } from '../../../shared/documents/mergeTexts'
import { withoutMarks } from '../../../shared/documents/withoutMarks'
import type { Note } from '../../../shared/documents/notes'
import { changeFrontmatter, parseFrontmatter } from '../frontmatter'
import { agreedText, conflictSides, hasConflictMarks } from '../conflictMarks'
import { readInFolder } from '../inFolder'
import { keepInProject } from '../placeInFolder'
import { isInPlace } from '../projectPlace'
import { readParsed } from '../readFile'
import { fileMark, ownMark } from '../replaceFile'
import { writeText } from '../store'
import { timeAfter, withChanges } from '../versions'
import { deleteText } from './ownTexts'

export const notesDir = (folder: string): string => join(folder, DATA_FOLDER, 'notes')

/** The note's own file, wherever an id from a teammate or an agent would like to lead. */
export const noteFile = (folder: string, id: string): string =>
  join(notesDir(folder), `${basename(id.replaceAll('\\', '/'))}.md`)

/** In bytes. What is written here can be read again, also a log that someone pasted. */
const LONGEST_NOTE = 100_000_000

/** The marks of the note files as they were read last, by folder. */
const marksRead = new Map<string, Map<string, string | undefined>>()

/** All notes that can be read, the latest change first. A file that can't be parsed is left as it is. */
export const readNotes = (folder: string): readonly Note[] => {
  const files = noteFiles(folder)
  marksRead.set(folder, new Map(files.map(file => [file, fileMark(file)])))
  return files.flatMap(file => readNote(file) ?? []).toSorted((a, b) => b.updatedAt - a.updatedAt)
}

/** Whether a note came, changed or went by another hand since the notes were read here. */
export const notesChanged = (folder: string): boolean => {
  const files = noteFiles(folder)
  const read = marksRead.get(folder)
  const gone = [...(read?.keys() ?? [])].some(file => !files.includes(file))
  // One that was missing may come back just as it was written here.
  const isBack = files.some(file => read?.has(file) === false)
  return gone || isBack || files.some(file => !isKnown(folder, file, fileMark(file)))
}

/** Whether a file with this mark is as it was last read or written here. */
const isKnown = (folder: string, file: string, mark: string | undefined): boolean =>
  mark === marksRead.get(folder)?.get(file) || mark === ownMark(file)

/**
 * Writes a note, and gives it as its file has it now. What another program wrote there since the file held `before`
 * is taken in, and what others keep in it besides, such as keys of their own, stays.
 */
export const writeNote = (folder: string, note: Note, before?: Note): Note => {
  if (!isInPlace(folder)) return note
  const file = noteFile(folder, note.id)
  const mark = fileMark(file)
  // An empty one is about to be written by someone.
  const isTheirs = mark !== undefined && !isKnown(folder, file, mark) && statSync(file).size > 0
  const theirs = before && isTheirs ? readNote(file) : undefined
  const whole = before && theirs ? bothChanges(before, note, theirs) : note
  const content = newContent(file, whole)
  if (Buffer.byteLength(content) > LONGEST_NOTE) throw new Error(`“${note.title}” is longer than 100 MB`)
  // Writing takes a moment, in which the file may change once more.
  let isUntouched = true
  writeText(file, content, undefined, () => (isUntouched = fileMark(file) === mark))
  if (!isUntouched) return writeNote(folder, note, before)
  // Known from now on, it is missed when it goes.
  marksRead.get(folder)?.set(file, ownMark(file))
  return whole
}

/** Of a field that both changed, this side's counts; of the text, each side's words. */
export const bothChanges = (before: Note, mine: Note, theirs: Note): Note => {
  const both = { ...withChanges(before, mine, theirs), body: mergeTexts(before.body, mine.body, theirs.body) }
  return { ...both, updatedAt: timeAfter(theirs, both) }
}

/** What a file was before two sides changed it, and what each has made of it. */
export type Sides = {
  readonly base: string
  readonly mine: string
  readonly theirs: string
  /** The team's server brings their changes too, so what is newer here was made from them. */
  readonly isTeams?: boolean
}

/** The same for the texts of a note's file. Nothing where one of them can't be read. */
export const joinedNote = ({ base, mine, theirs, isTeams = false }: Sides): string | undefined => {
  try {
    if (isSameNote(mine, theirs)) return theirs
    const [before, own, other] = [parseFrontmatter(base), parseFrontmatter(mine), parseFrontmatter(theirs)]
    const at = ({ values }: typeof own): Timestamp => timeOf(values.updated) ?? 0
    if (isTeams && at(before) < at(other) && at(other) < at(own)) return mine
    const keys = ['title', 'cards'].filter(key => sameValue(own.values[key], before.values[key]))
    const changes = Object.fromEntries(keys.map(key => [key, other.values[key]]))
    return changeFrontmatter(mine, changes, mergeTexts(before.body, own.body, other.body))
  } catch {
    return undefined
  }
}

/** Whether two texts of a note's file differ at most in who wrote it and when: to each computer, "me" is somebody else. */
export const isSameNote = (one: string, other: string): boolean => {
  const saidIn = (file: string): readonly unknown[] => {
    const { values, body } = parseFrontmatter(file)
    return [{ ...values, ...NO_STAMPS }, body]
  }
  try {
    return sameValue(saidIn(one), saidIn(other))
  } catch {
    return false
  }
}

const NO_STAMPS = { created: undefined, updated: undefined, createdBy: undefined, updatedBy: undefined }

/** What a note's file is to hold. */
const newContent = (file: string, note: Note): string => {
  // In the middle of a merge, what others keep there may be in conflict too.
  const before = readParsed(file, saved => withSoundTitle(conflictSides(saved)[0])) ?? ''
  const { title, cardIds, createdAt, updatedAt, updatedBy, visibility, ownerId, createdBy } = note
  const keys = {
    title,
    cards: cardIds,
    created: createdAt,
    updated: updatedAt,
    updatedBy: updatedBy ?? 'me',
    visibility: visibility ?? 'project',
    owner: ownerId,
    createdBy,
    individual: note.individual,
    source: note.source,
    kind: note.kind,
    team: note.team,
  }
  // Without the blank lines around it. Blanks before its first word may make it code.
  const body = note.body.trimEnd().replace(/^(?:[ \t]*\r?\n)+/, '')
  return changeFrontmatter(before, keys, `\n${body}\n`)
}

/** What a note's file held before, under what the app itself writes above the text now: only the words differ then. */
export const underHeadOf = (file: string, before: string): string => {
  const now = withSoundTitle(file)
  // Who wrote the whole file anew may have left that out.
  if (parseFrontmatter(now).values.updated === undefined) return before
  const { text, body } = parseFrontmatter(withSoundTitle(before))
  return changeFrontmatter(now, { title: text('title') }, body)
}

export const deleteNote = (folder: string, id: string): void => {
  const file = noteFile(folder, id)
  keepInProject(notesDir(folder))
  deleteText(file)
  marksRead.get(folder)?.delete(file)
}

/** A note's source as it was saved or sent, in one of the two forms there are. */
export const toSource = (value: unknown): Note['source'] => {
  if (!isRecord(value)) return undefined
  const { kind, agentId, cardId } = value
  if (kind === 'chat' && isText(agentId)) return { kind, agentId }
  if (kind === 'card' && isText(cardId)) return { kind, cardId }
  return undefined
}

const noteFiles = (folder: string): readonly string[] => {
  try {
    keepInProject(notesDir(folder))
    const names = readdirSync(notesDir(folder)).filter(name => name.endsWith('.md'))
    return names.map(name => join(notesDir(folder), name))
  } catch {
    return [] // No folder, no notes.
  }
}

/** Nothing when it can't be read. */
export const readNote = (file: string): Note | undefined => {
  try {
    const saved = readInFolder(dirname(file), file, LONGEST_NOTE).toString()
    try {
      return noteFrom(file, saved)
    } catch {
      return hasConflictMarks(saved) ? noteInConflict(file, saved) : noteFrom(file, withSoundTitle(saved))
    }
  } catch (error) {
    console.error(`Couldn't read the note ${file}`, error)
    return undefined
  }
}

/** Agents and people write titles such as "Menu: summer" without the quotes that YAML asks for. */
const withSoundTitle = (saved: string): string => {
  try {
    parseFrontmatter(saved)
    return saved
  } catch {
    const title = /^(---[ \t]*\r?\n(?:(?!---).*\n)*?title:[ \t]+)(.*\S)/
    const quoted = saved.replace(title, (_, before: string, words: string) => before + JSON.stringify(words))
    parseFrontmatter(quoted)
    return quoted
  }
}

/** Two people's edits always conflict in the time of the change. The note has both sides' words until it is saved. */
const noteInConflict = (file: string, saved: string): Note => {
  const [ours, theirs] = conflictSides(saved)
  const note = noteFrom(file, ours)
  const agreed = noteFrom(file, agreedText(saved))
  return { ...note, body: mergeTexts(agreed.body, note.body, noteFrom(file, theirs).body) }
}

const noteFrom = (file: string, saved: string): Note => {
  const { values, text, texts, body } = parseFrontmatter(saved)
  const updatedAt = timeOf(values.updated) ?? Math.round(statSync(file).mtimeMs)
  return {
    id: basename(file, '.md'),
    title: text('title') ?? headingOf(body) ?? 'Untitled',
    body: body.replace(/^\n/, ''),
    cardIds: texts('cards') ?? [],
    createdAt: timeOf(values.created) ?? updatedAt,
    updatedAt,
    updatedBy: text('updatedBy') ?? 'me',
    visibility: values.visibility === 'workspace' ? 'workspace' : 'project',
    ownerId: text('owner'),
    createdBy: text('createdBy'),
    individual: values.individual === true || undefined,
    source: toSource(values.source),
    kind: values.kind === 'document' ? 'document' : undefined,
    team: values.team === true || undefined,
  }
}

/** What a Markdown file is called that somebody laid here, if it begins with a heading. */
const headingOf = (body: string): string | undefined => {
  const heading = /^\s*(#{1,6}[ \t]+.*)/.exec(body)?.[1]?.replace(/[ \t]+#+[ \t]*$/, '')
  return heading && (withoutMarks(heading).trim() || undefined)
}

/** Other programs may write a number there that is no time. */
const timeOf = (value: unknown): number | undefined =>
  typeof value === 'number' && isTime(value) && value ? value : undefined
