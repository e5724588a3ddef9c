/**
 * Lists that travel with the project's folder, each in one JSON file that people and git can read: the board
 * and the sprints. Other programs change these files too, at any moment.
 */
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { DATA_FOLDER } from '../../shared/app/brand'
import { isRecord } from '../../shared/basics/shapes'
import type { Timestamp } from '../../shared/basics/timestamp'
import { conflictSides, hasConflictMarks } from './conflictMarks'
import { mayBeTracked } from './gitIndex'
import { isInPlace } from './projectPlace'
import { PartlyDamaged, readIfThere, readOpened, readParsed, readRegular } from './readFile'
import { entriesAsWritten, listFileContent } from './recordJson'
import { fileMark, ownMark } from './replaceFile'
import { writeText } from './store'
import { broughtBy, difference, isOlder, withChanges } from './versions'
import { QUIET_MS } from './watchWorkspace'

type Entry = { readonly id: string; readonly updatedAt?: Timestamp }

/** What a file held when it was last read or written here. */
type Known<T> = {
  readonly mark?: string | undefined
  /** The file's own mark at that time. */
  readonly own?: string | undefined
  readonly records: readonly T[]
  /** The latest save, which is on disk once the file's own mark is no longer this one. */
  readonly saving?: { readonly records: readonly T[]; readonly markBefore: string | undefined }
}

/** The records of a list, and whether they say all that its entries said. */
type Found<T> = { readonly records: readonly T[]; readonly isWhole: boolean }

/**
 * One such file of every project. `toRecord` checks an entry and fills in what is missing; it gives nothing for
 * one that can't be used.
 */
export class ListFile<T extends Entry> {
  readonly fileName: string
  private readonly listName: string
  readonly toRecord: (entry: Readonly<Record<string, unknown>>) => T | undefined
  private readonly known = new Map<string, Known<T>>()

  constructor(fileName: string, listName: string, toRecord: ListFile<T>['toRecord']) {
    this.fileName = fileName
    this.listName = listName
    this.toRecord = toRecord
  }

  path(folder: string): string {
    return join(folder, DATA_FOLDER, this.fileName)
  }

  /**
   * The list as it is on disk; nothing when the file is missing or damaged. A record that is as it was before is
   * the same object.
   */
  read(folder: string, before: ReadonlyMap<string, T> = new Map()): readonly T[] | undefined {
    const file = this.path(folder)
    const mark = fileMark(file)
    const records = this.listIn(file)?.map(record => {
      const known = before.get(record.id)
      return known && difference(known, record) === 'none' ? known : record
    })
    this.known.set(file, { mark, own: ownMark(file), records: records ?? [] })
    return records
  }

  /** Whether the file holds something that was neither read nor written here. */
  changedOutside(folder: string): boolean {
    const file = this.path(folder)
    const [mark, known, own] = [fileMark(file), this.known.get(file), ownMark(file)]
    // One that was first written since, and is gone again, was missing before too.
    if (mark === undefined) return known?.mark !== undefined || own !== known?.own
    return mark !== known?.mark && mark !== own
  }

  /** The project's folder has another name, and what is known of its file goes along. */
  follow(from: string, to: string): void {
    const [before, after] = [this.path(from), this.path(to)]
    const [records, mark, own] = [this.held(from), fileMark(after), ownMark(before)]
    const known = this.known.get(before)
    this.known.delete(before)
    this.known.set(after, { mark: mark === own ? mark : known?.mark, own: ownMark(after), records })
  }

  /** Whether the file was missing or had nothing in it when it was last read or written here. */
  wasEmpty(folder: string): boolean {
    return !this.held(folder).length
  }

  /**
   * Whether another program is in the middle of writing the file: what it holds makes no sense yet, and it changed
   * a moment ago. Replaced now, the rest would go into a file that nobody finds.
   */
  isHalfWritten(folder: string): boolean {
    if (gitAtWork.has(folder)) return true
    const file = this.path(folder)
    const changed = existsSync(file) ? statSync(file, { throwIfNoEntry: false })?.mtimeMs : undefined
    if (changed === undefined || Date.now() - changed > QUIET_MS || !this.changedOutside(folder)) return false
    try {
      JSON.parse(readRegular(file).toString())
      return false
    } catch {
      return true
    }
  }

  /** Whether a merge has left its marks in the file. */
  hasConflict(folder: string): boolean {
    return hasConflictMarks(readIfThere(this.path(folder)) ?? '')
  }

  /**
   * What to save in the place of a file that changed outside: its list, with the records that changed here
   * since. A record that changed on both sides keeps both changes; of the same field, the one made here. A file that
   * git may have put there takes nothing away: it may be an older state or another branch's, and only git can tell.
   */
  merge(folder: string, mine: readonly T[]): readonly T[] {
    return this.joined(folder, mine) ?? mine
  }

  /** The same; nothing when the file is missing or damaged. */
  joined(folder: string, mine: readonly T[]): readonly T[] | undefined {
    const before = new Map(this.held(folder).map(record => [record.id, record]))
    const theirs = this.read(folder, before)
    if (!theirs) return undefined
    const mayBeGits = this.mayBeGits(folder)
    const changedHere = new Map(
      mine.filter(record => before.get(record.id) !== record).map(record => [record.id, record]),
    )
    const here = new Map(mine.map(record => [record.id, record]))
    const kept = theirs.filter(({ id }) => here.has(id) || !before.has(id))
    const merged = kept.map(record => {
      const [base, own] = [before.get(record.id), changedHere.get(record.id)]
      if (base && isOlder(record, base)) return here.get(record.id) ?? record
      return own && base && base !== record ? withChanges(base, own, record) : (own ?? record)
    })
    const there = new Set(theirs.map(({ id }) => id))
    const isNews = this.isNewsTo(folder)
    const stays = (record: T): boolean => changedHere.has(record.id) || mayBeGits || isNews(record)
    return [...merged, ...mine.filter(record => !there.has(record.id) && stays(record))]
  }

  /**
   * Tells the records that the file lacks because it was written before they changed. A cloud drive may bring another
   * computer's list late, and nobody there has deleted what they didn't know of.
   */
  isNewsTo(folder: string): (record: T) => boolean {
    const file = this.path(folder)
    const writtenAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? Infinity
    const inFile = new Set(this.held(folder).map(({ id }) => id))
    return ({ id, updatedAt = 0 }) => updatedAt > writtenAt && !inFile.has(id)
  }

  /** Whether git may have put an earlier list or another branch's in the file. */
  mayBeGits(folder: string): boolean {
    return mayBeTracked(this.path(folder)) || this.hasConflict(folder)
  }

  /** What to put into the file now, in the place of what it holds. */
  content(folder: string, records: readonly T[]): Uint8Array {
    const file = this.path(folder)
    const saving = { records, markBefore: ownMark(file) }
    const { mark, own } = this.known.get(file) ?? {}
    this.known.set(file, { mark, own, records: this.held(folder), saving })
    return listFileContent(this.listName, records)
  }

  /** Writes the list now. A project whose folder is gone stays gone. */
  write(folder: string, records: readonly T[]): void {
    if (isInPlace(folder)) writeText(this.path(folder), this.content(folder, records))
  }

  /** A mark of the file while it holds exactly this list, by which a later start sees that it still does. */
  markOf(folder: string, records: readonly T[]): string | undefined {
    const held = this.held(folder)
    const isHeld = held.length === records.length && held.every((record, at) => record === records[at])
    return isHeld && !this.changedOutside(folder) ? fileMark(this.path(folder)) : undefined
  }

  /** What the file held when it was last read or written here. */
  held(folder: string): readonly T[] {
    const file = this.path(folder)
    const known = this.known.get(file)
    const latest = known?.saving && known.saving.markBefore !== ownMark(file) ? known.saving : known
    return latest?.records ?? []
  }

  /**
   * The list in any file of this form, such as a copy. One with a merge conflict holds the records of both sides, and
   * of two with one id the newer.
   */
  listIn(file: string): readonly T[] | undefined {
    const written = readOpened(file, descriptor => {
      const entries = entriesAsWritten(descriptor, this.listName)
      const found = entries && this.recordsOf(entries)
      return found?.isWhole ? found.records : undefined
    })
    if (written) return written
    let records: readonly T[] | undefined
    readParsed(file, text => {
      const sides = (hasConflictMarks(text) ? conflictSides(text) : [text]).map(side => this.parse(side))
      records = [...newest(sides.flatMap(side => side.records)).values()]
      // The rest is worth a copy before the file is saved again.
      if (sides.some(({ isWhole }) => !isWhole)) throw new PartlyDamaged()
    })
    return records
  }

  /**
   * What a file is to hold that two sides changed from the same state: the changes of both, and of a record that both
   * changed the newer. Nothing unless all can be read whole.
   */
  joinedText(sides: Readonly<Record<'base' | 'mine' | 'theirs', string>>): Uint8Array | undefined {
    const lists = [sides.base, sides.mine, sides.theirs].flatMap(text => {
      try {
        const { records, isWhole } = text ? this.parse(text) : { records: [], isWhole: true }
        return isWhole ? [new Map(records.map(record => [record.id, record]))] : []
      } catch {
        return []
      }
    })
    const [base, mine, theirs] = lists
    if (!base || !mine || !theirs) return undefined
    /** Without what the other side deleted since. */
    const withoutDeleted = (side: ReadonlyMap<string, T>, other: ReadonlyMap<string, T>): readonly T[] =>
      [...side.values()].filter(record => {
        const before = base.get(record.id)
        return !before || other.has(record.id) || isOlder(before, record)
      })
    return listFileContent(
      this.listName,
      broughtBy(withoutDeleted(theirs, mine), withoutDeleted(mine, theirs), true),
    )
  }

  /** The same for a text. Throws for one that holds no such list. */
  parse(text: string): Found<T> {
    const saved: unknown = JSON.parse(text)
    const entries: unknown = isRecord(saved) ? saved[this.listName] : undefined
    if (!Array.isArray(entries)) throw new TypeError(`Expected a list of ${this.listName}`)
    return this.recordsOf(entries)
  }

  private recordsOf(entries: readonly unknown[]): Found<T> {
    const records: T[] = []
    let isWhole = true
    for (const entry of entries) {
      const record = isRecord(entry) ? this.toRecord(entry) : undefined
      isWhole &&= isRecord(entry) && record !== undefined && holdsAll(record, entry)
      if (record) records.push(record)
    }
    const byId = newest(records)
    // A merge may put a record of both sides into the file twice, which loses nothing.
    isWhole &&= records.every(record => {
      const kept = byId.get(record.id)
      return !kept || isOlder(record, kept) || difference(kept, record) === 'none'
    })
    return { records: [...byId.values()], isWhole }
  }
}

/** Records by their ids; of two with one id the newer. */
const newest = <T extends Entry>(records: readonly T[]): ReadonlyMap<string, T> => {
  const byId = new Map<string, T>()
  for (const record of records) {
    const other = byId.get(record.id)
    if (!other || isOlder(other, record)) byId.set(record.id, record)
  }
  return byId
}

/** The projects in which git changes files for the app, and when each is done. */
const gitAtWork = new Map<string, Promise<void>>()

/** Saves no list of a project during a step. What changes meanwhile is saved afterwards. */
export const leaveToGit = async <Result>(folder: string, step: () => Promise<Result>): Promise<Result> => {
  let end = (): void => undefined
  gitAtWork.set(folder, new Promise(resolve => (end = resolve)))
  try {
    return await step()
  } finally {
    gitAtWork.delete(folder)
    end()
  }
}

/** When the step is over that has a project's files aside; nothing while there is none. */
export const untilGitIsDone = (folder: string): Promise<void> | undefined => gitAtWork.get(folder)

/** Whether a record still says all that the entry said which it was made from. */
const holdsAll = (record: object, entry: object): boolean => {
  if (record === entry) return true
  const kept = new Map(Object.entries(record))
  return Object.entries(entry).every(
    ([field, value]) => value === null || isDeepStrictEqual(kept.get(field), value),
  )
}
