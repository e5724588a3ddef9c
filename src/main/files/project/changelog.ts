/** The project's permanent record of finished work. It travels with the folder, and its entries never change. */
import { copyFileSync, existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import { dollars } from '../../../shared/basics/dollars'
import { newId } from '../../../shared/basics/newId'
import { isListOf, isRecord, isText, isTextList, isTime, withTexts } from '../../../shared/basics/shapes'
import { withFields } from '../../../shared/basics/withFields'
import type { ChangelogEntry } from '../../../shared/board/changelog'
import { appendRecords, readRecords } from '../jsonLines'
import { isInPlace } from '../projectPlace'
import { fileMark, placeOf } from '../replaceFile'

/**
 * Every entry, oldest first; none when there is no changelog that can be read. While the project has no such file, those of
 * its copy count, and are written there with the next entry.
 */
export const readChangelog = (folder: string, copy?: string): readonly ChangelogEntry[] => {
  try {
    const mark = fileMark(changelogFile(folder))
    const isGone = copy !== undefined && mark === undefined && existsSync(copy)
    marks.set(folder, isGone ? 'gone' : mark)
    return readRecords(isGone ? copy : placeOf(changelogFile(folder)).path)
      .filter(isEntry)
      .map(withoutOddFields)
  } catch (error) {
    console.error(`Couldn't read ${changelogFile(folder)}`, error)
    return []
  }
}

/**
 * Adds an entry and gives it as written. Fails when it can't be saved. Whoever ends a task or a review catches
 * that, logs it and goes on: a full disk must not keep work from ending.
 */
export const appendChangelog = (folder: string, entry: Omit<ChangelogEntry, 'id' | 'at'>): ChangelogEntry => {
  // On a drive that was taken away, writing would make a new project folder with nothing else in it.
  if (!isInPlace(folder)) throw new Error(`There is no folder at ${folder}.`)
  const added = { id: newId(), at: Date.now(), ...entry }
  append(folder, [added])
  return added
}

/** Adds what the file has lost of these entries, which git may have set back to an older state. */
export const keepChangelog = (folder: string, entries: readonly ChangelogEntry[]): void => {
  if (!isInPlace(folder) || marks.get(folder) === fileMark(changelogFile(folder))) return
  const there = new Set(readChangelog(folder).map(({ id }) => id))
  const lost = entries.filter(({ id }) => !there.has(id))
  if (lost.length) append(folder, lost)
}

/** Copies the file out of the project's folder, where a "git clean" takes it along. It only grows. */
export const copyChangelog = (folder: string, copy: string): void => {
  const { path } = placeOf(changelogFile(folder))
  const [size, copied] = [path, copy].map(file => statSync(file, { throwIfNoEntry: false })?.size)
  if (size !== undefined && size !== copied) copyFileSync(path, copy)
}

/** Each changelog as it was last read or written here. */
const marks = new Map<string, string | undefined>()

const append = (folder: string, entries: readonly ChangelogEntry[]): void => {
  appendRecords(placeOf(changelogFile(folder)).path, entries)
  marks.set(folder, fileMark(changelogFile(folder)))
}

const entriesFor = (entries: readonly ChangelogEntry[], cardId: string): readonly ChangelogEntry[] =>
  entries.filter(entry => entry.cardId === cardId)

/** What a card leaves to whoever picks up after it: earlier notes, then its last finish and all that followed. */
export const contextFor = (entries: readonly ChangelogEntry[], cardId: string): readonly ChangelogEntry[] => {
  const own = entriesFor(entries, cardId)
  const finish = own.findLastIndex(({ kind }) => kind === 'finished')
  return own.filter(
    ({ kind }, index) => kind === 'note' || kind === 'migrated' || (finish >= 0 && index >= finish),
  )
}

/** An entry as agents read it. */
export const entryText = (entry: ChangelogEntry, agentName: string = entry.agentId): string => {
  const { at, kind, cardTitle, title, summary, files, review, costUsd } = entry
  const date = new Date(at).toISOString().slice(0, 10)
  return [
    `### ${KIND_WORDS[kind] ?? 'Note'}: ${cardTitle ?? title ?? '(no card)'} (${agentName}, ${date})`,
    summary.trim(),
    files?.length && `Files: ${files.join(', ')}`,
    review && `Verdict: ${review.verdict}${review.notes ? `. ${review.notes}` : ''}`,
    costUsd && `Cost: ${dollars(costUsd)}`,
  ]
    .filter(Boolean)
    .join('\n')
}

const KIND_WORDS: Readonly<Record<string, string>> = {
  finished: 'Finished',
  failed: "Couldn't finish",
  review: 'Review',
  migrated: 'Report',
}

const changelogFile = (folder: string) => join(folder, DATA_FOLDER, 'changelog.jsonl')

/** Teammates and other programs write this file too, so a line may hold anything. */
const isEntry = (record: unknown): record is ChangelogEntry =>
  isRecord(record) && isText(record.summary) && isTime(record.at)

/** What the window couldn't draw is left out, and the rest of the entry stays. */
const withoutOddFields = (entry: ChangelogEntry): ChangelogEntry => {
  const { at, id, kind, agentId, cardId, taskId, sprintId, cardTitle, title } = entry
  const { files, workNotes, costUsd, review, diff, startedAt } = entry
  const text = (value: unknown): string | undefined => (isText(value) ? value : undefined)
  const hasOnlyTexts = (value: unknown): boolean => isRecord(value) && Object.values(value).every(isText)
  return withFields(entry, {
    id: text(id) ?? String(at),
    kind: isText(kind) ? kind : 'note',
    agentId: text(agentId) ?? '',
    cardId: text(cardId),
    taskId: text(taskId),
    sprintId: text(sprintId),
    cardTitle: text(cardTitle),
    title: text(title),
    files: isTextList(files) ? files : undefined,
    workNotes: isListOf(withTexts('title', 'body', 'by'), workNotes) ? workNotes : undefined,
    startedAt: isTime(startedAt) ? startedAt : undefined,
    costUsd: Number.isFinite(costUsd) ? costUsd : undefined,
    review: hasOnlyTexts(review) ? review : undefined,
    diff: hasOnlyTexts(diff) ? diff : undefined,
  })
}
