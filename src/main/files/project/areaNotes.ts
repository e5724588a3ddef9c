/** Area notes: each specialist's short map of its part of the code, one file each in the project's data folder. */
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { AREA_NOTE_WORDS } from '../../../shared/agents/agents'
import { wordCount } from '../../../shared/basics/words'
import type { AreaNote } from '../../../shared/channels/agents'
import { mergeLines } from '../../../shared/documents/mergeTexts'
import { ANY_TEXT, textInFolder } from '../inFolder'
import { readIfThere } from '../readFile'
import { writeText } from '../store'
import { deleteText } from './ownTexts'

export const AREA_NOTES_FOLDER = 'area-notes'
/** Begins a note that the app drafted, until its agent or the person rewrites it. */
const DRAFT_MARK = '<!-- draft -->'
/** What can be a file's name on every system. An agent's file that somebody made by hand may be called "Café müller.md". */
const AGENT_ID = /^[\p{L}\p{N}_ -]+$/u

export const readAreaNote = (dataDir: string, agentId: string): Omit<AreaNote, 'path'> | undefined => {
  const saved =
    (AGENT_ID.test(agentId) && textInFolder(dataDir, areaNoteFile(dataDir, agentId), ANY_TEXT)) || ''
  const draft = saved.startsWith(DRAFT_MARK)
  const text = saved.slice(draft ? DRAFT_MARK.length : 0).trim()
  return text ? { text, draft } : undefined
}

/** Whether a file is such a note, and nobody has rewritten it since the app drafted it. */
export const isDraft = (path: string, text: string): boolean =>
  path.startsWith(`${DATA_FOLDER}/${AREA_NOTES_FOLDER}/`) && text.startsWith(DRAFT_MARK)

/**
 * Adds to a note what another place or computer has noted of the same agent, each made from `base` if that is known. The
 * app's own draft gives way.
 */
export const joinIntoAreaNote = (file: string, mine: string, base = ''): void => {
  if (!mine) return
  const theirs = readIfThere(file) ?? ''
  if (theirs && mine.startsWith(DRAFT_MARK)) return
  if (!theirs || theirs.startsWith(DRAFT_MARK)) return writeText(file, mine)
  // Git may have given them other line ends.
  const plain = (text: string): string => text.replaceAll('\r\n', '\n')
  writeText(file, mergeLines(plain(base), plain(mine), plain(theirs)))
}

/** Replaces an agent's note, or removes it for a blank text. Fails with a sentence when it can't. */
export const writeAreaNote = (
  dataDir: string,
  agentId: string,
  text: string,
  { draft = false } = {},
): void => {
  const problem = areaNoteProblem(text)
  if (problem) throw new Error(problem)
  const file = areaNoteFile(dataDir, agentId)
  if (text.trim()) writeText(file, `${draft ? `${DRAFT_MARK}\n` : ''}${text.trim()}\n`)
  else deleteText(file)
}

export const areaNoteProblem = (text: string): string | undefined => {
  const words = wordCount(text)
  return words > AREA_NOTE_WORDS
    ? `That's ${words} words; an area note is at most ${AREA_NOTE_WORDS}. Trim it (keep the structure, key files, conventions and traps) and save it again.`
    : undefined
}

export const areaNoteFile = (dataDir: string, agentId: string): string => {
  if (!AGENT_ID.test(agentId)) throw new Error(`Not an agent id: ${agentId}`)
  return join(dataDir, AREA_NOTES_FOLDER, `${agentId}.md`)
}
