/** The usage log: the latest model calls of all projects, for the breakdown of what they cost. */
import { paidBy, sidePurpose } from '../../shared/accounts/costPurpose'
import { isCostRecord, type CallRecord, type KeptCalls } from '../../shared/accounts/costs'
import { toCredits } from '../../shared/accounts/pricing'
import type { Timestamp } from '../../shared/basics/timestamp'
import type { UsageSummary } from '../../shared/channels/dev'
import { hurrySave, readJson, saveSoon } from '../files/store'
import { logCost, recordsAfter } from './costLog'
import { summarizeUsage } from './usageSummary'

const MOST_RECORDS = 20_000
/** To write so many takes a while. What a crash costs here, the cost log has. */
const SAVE_AFTER_MS = 60_000

let file: string | undefined
/** When measuring began. */
let since: Timestamp = Date.now()
/** Oldest first. It grows to twice the limit before the oldest are dropped, so that no record pays for it alone. */
let records: CallRecord[] = []

/** Reads the log, and what the cost log in a folder kept after it was saved last. */
export const openUsageLog = (logFile: string, costLog: string): void => {
  file = logFile
  const saved: { readonly since?: unknown; readonly records?: unknown } = readJson(file, {})
  since = typeof saved.since === 'number' && saved.since ? saved.since : Date.now()
  records = Array.isArray(saved.records) ? saved.records.filter(isCallRecord) : []
  // Those of a day on which the clock ran ahead are later than any that came after.
  const saidLast = records.findLast(({ at }) => at <= Date.now())?.at ?? since
  const known = new Set(records.flatMap(record => (record.at > saidLast ? JSON.stringify(record) : [])))
  const later = recordsAfter(costLog, saidLast).filter(isCallRecord)
  records.push(...later.filter(record => !known.has(JSON.stringify(record))))
  if (!saved.since) saveAtOnce()
}

/** A call as it is reported; who pays and what a side call was for follow from its name where they are absent. */
export type MeteredCall = Omit<CallRecord, 'at' | 'credits' | 'paidBy'> & Partial<Pick<CallRecord, 'paidBy'>>

/** Keeps a call here and in the cost log. */
export const recordUsage = (call: MeteredCall): void => {
  const record: CallRecord = {
    ...call,
    purpose: call.purpose ?? (call.kind === 'side' ? sidePurpose(call.what) : undefined),
    paidBy: call.paidBy ?? paidBy(call.kind, call.what),
    at: Date.now(),
    credits: toCredits(call.usd),
  }
  records.push(record)
  if (records.length >= 2 * MOST_RECORDS) records = records.slice(-MOST_RECORDS)
  save()
  logCost(record)
}

/** Starts measuring anew. The cost log keeps what it has. */
export const resetUsage = (from: Timestamp = Date.now()): void => {
  since = from
  records = []
  saveAtOnce()
}

/** The latest calls, oldest first. */
export const usageRecords = (): readonly CallRecord[] => records.slice(-MOST_RECORDS)

/** What is still here of a project's calls. */
export const callsOf = (projectId: string): KeptCalls => {
  const kept = usageRecords()
  return {
    records: kept.filter(record => record.projectId === projectId),
    since: kept.length < MOST_RECORDS ? undefined : kept[0]?.at,
  }
}

/** What the calls since measuring began cost, in all and by whom. */
export const usageSummary = (): UsageSummary => summarizeUsage(since, usageRecords())

const save = () => {
  if (file) saveSoon(file, () => ({ since, records: usageRecords() }), SAVE_AFTER_MS)
}

/** When measuring began must be known after a crash, too. */
const saveAtOnce = () => {
  save()
  if (file) hurrySave(file)
}

const isCallRecord = (saved: unknown): saved is CallRecord => isCostRecord(saved) && saved.kind !== 'outcome'
