/**
 * The cost log: a folder that keeps every model call and every task's outcome for good, for analysis outside
 * the app. The records lie in one file a day; "records.csv" and "summary.csv" show them as tables.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as pause } from 'node:timers/promises'
import { isCostRecord, type CostRecord, type OutcomeRecord } from '../../shared/accounts/costs'
import { localDay } from '../../shared/basics/localDay'
import type { Timestamp } from '../../shared/basics/timestamp'
import { appendLines, appendRecords, beginsWithLine, readRecords, recordsFromEnd } from '../files/jsonLines'
import { saveTextSoon, writeText } from '../files/store'
import { RECORD_COLUMNS, recordRows } from './costRows'
import { addToSummary, newSummary, summaryCsv } from './costSummary'
import { addToTask, outcomeRecord, type Outcome, type TaskCost } from './taskCosts'

let log: CostLog | undefined

/** Opens the log, and completes when all that earlier runs recorded is counted. Nobody has to wait for that. */
export const openCostLog = (folder: string): Promise<void> => {
  log = new CostLog(folder)
  return log.catchUp()
}

/** Keeps a record. Nothing is kept while no log is open. */
export const logCost = (record: CostRecord): void => log?.take(record)

/** Keeps how a task ended, with what its calls add up to. */
export const recordOutcome = (outcome: Outcome): OutcomeRecord => {
  const record = outcomeRecord({ ...outcome, at: Date.now() }, log?.costOf(outcome))
  logCost(record)
  return record
}

/** Writes what is waiting, because the app quits. */
export const flushCostLog = (): void => log?.flush()

/** What a log's day files hold from after a moment, oldest first. The app does without what can't be read. */
export const recordsAfter = (folder: string, moment: Timestamp): readonly CostRecord[] => {
  const later: CostRecord[] = []
  try {
    for (const day of dayFiles(folder).toReversed()) {
      for (const { record } of recordsFromEnd(join(folder, day))) {
        if (!isCostRecord(record)) continue
        if (record.at <= moment) return later.toReversed()
        later.push(record)
      }
    }
  } catch (error) {
    console.error("Couldn't read the cost log", error)
  }
  return later.toReversed()
}

const APPEND_AFTER_MS = 1000
const SUMMARY_AFTER_MS = 60_000

const DAY_FILE = /^\d{4}-\d\d-\d\d\.jsonl$/

/** The files of a log's days, in order; none when the log is new. */
const dayFiles = (folder: string): readonly string[] =>
  existsSync(folder)
    ? readdirSync(folder)
        .filter(name => DAY_FILE.test(name))
        .toSorted()
    : []

class CostLog {
  readonly #folder: string
  readonly #summary = newSummary()
  readonly #tasks = new Map<string, TaskCost>()
  /** What is not on disk yet, oldest first. */
  #waiting: CostRecord[] = []
  #timer: NodeJS.Timeout | undefined
  /** Whether the earlier runs are counted. Until then new records only wait. */
  #isCaughtUp = false
  #isQuitting = false

  constructor(folder: string) {
    this.#folder = folder
  }

  async catchUp(): Promise<void> {
    await this.#readDays().catch((error: unknown) => console.error("Couldn't read the cost log", error))
    // What a quit wrote meanwhile may have been read or not. The next start counts all of it.
    if (this.#isQuitting) return
    this.#isCaughtUp = true
    for (const record of this.#waiting.splice(0)) {
      this.take(record.kind === 'outcome' ? outcomeRecord(record, this.costOf(record)) : record)
    }
  }

  take(record: CostRecord): void {
    this.#waiting.push(record)
    if (!this.#isCaughtUp) return
    this.#count(record)
    this.#saveSummary()
    this.#timer ??= setTimeout(() => this.#append(), APPEND_AFTER_MS)
  }

  costOf({ taskId }: { readonly taskId?: string }): TaskCost | undefined {
    return taskId === undefined ? undefined : this.#tasks.get(taskId)
  }

  flush(): void {
    this.#isQuitting = true
    this.#append()
  }

  async #readDays(): Promise<void> {
    await pause()
    mkdirSync(this.#folder, { recursive: true })
    const days = dayFiles(this.#folder)
    const columns = RECORD_COLUMNS.join()
    // An earlier version's had others.
    const rows = beginsWithLine(this.#table, columns) ? undefined : [columns]
    for (const day of days) {
      for (const record of readRecords(join(this.#folder, day)).filter(isCostRecord)) {
        this.#count(record)
        rows?.push(...recordRows(record))
      }
      // Years of days take a while, and the app is just starting.
      await pause()
      if (this.#isQuitting) return
    }
    if (rows) writeText(this.#table, `${rows.join('\n')}\n`)
    if (days.length) this.#saveSummary()
  }

  #count(record: CostRecord): void {
    addToSummary(this.#summary, record)
    addToTask(this.#tasks, record)
  }

  #saveSummary(): void {
    saveTextSoon(join(this.#folder, 'summary.csv'), () => summaryCsv(this.#summary), SUMMARY_AFTER_MS)
  }

  #append(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    try {
      for (const [day, ofDay] of byDay(this.#waiting)) {
        appendRecords(join(this.#folder, `${day}.jsonl`), ofDay)
        const written = new Set(ofDay)
        this.#waiting = this.#waiting.filter(record => !written.has(record))
        // A table that is missing is made from the day files at the next start.
        if (existsSync(this.#table)) appendLines(this.#table, ofDay.flatMap(recordRows))
      }
    } catch (error) {
      // What isn't written goes with the next record, or with the quit.
      console.error("Couldn't append to the cost log", error)
    }
  }

  get #table(): string {
    return join(this.#folder, 'records.csv')
  }
}

const byDay = (records: readonly CostRecord[]): ReadonlyMap<string, readonly CostRecord[]> => {
  const days = new Map<string, CostRecord[]>()
  for (const record of records) {
    const day = localDay(record.at)
    const ofDay = days.get(day)
    if (ofDay) ofDay.push(record)
    else days.set(day, [record])
  }
  return days
}
