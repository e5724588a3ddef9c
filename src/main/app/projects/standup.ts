/** The stand-up of all open projects, and the last one that was written, from which the next one counts. */
import { join } from 'node:path'
import { DAY, MINUTE } from '../../../shared/basics/durations'
import { isRecord, isText } from '../../../shared/basics/shapes'
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { BoardRequests, Standup, StandupProject } from '../../../shared/channels/board'
import { dataDir } from '../../files/dataDir'
import { readJson, writeJson } from '../../files/store'
import { getSettings } from '../settings'
import { app, offices } from '../state'
import { shouldAutoStandup, summarize } from './standupLines'

const FIRST_CHECK_MS = MINUTE / 2
const CHECK_MS = 30 * MINUTE

export const currentStandup = (): Standup => {
  const last = lastStandup()
  const since = last.at ?? Date.now() - DAY
  return { ...last, since, projects: projectsSince(since) }
}

/** The answer still shows the period that it was written about. */
export const generateStandup = (): ReturnType<BoardRequests['standup:generate']> => {
  const { since, projects } = currentStandup()
  const written = { at: Date.now(), summaries: summarize(projects) }
  writeJson(standupFile(), written)
  return { ...written, since, projects }
}

/** Writes one a day by itself, if the person wants that and something moved. */
export const startDailyStandups = (): void => {
  setTimeout(() => {
    writeIfDue()
    setInterval(writeIfDue, CHECK_MS)
  }, FIRST_CHECK_MS)
}

const writeIfDue = (): void => {
  const enabled = getSettings().standupDaily === true
  if (!enabled) return
  try {
    const { at: lastAt, projects } = currentStandup()
    if (shouldAutoStandup({ enabled, lastAt, now: Date.now(), projects })) generateStandup()
  } catch (error) {
    console.error("Couldn't write the daily stand-up", error) // The next check tries again.
  }
}

const projectsSince = (since: Timestamp): readonly StandupProject[] =>
  app.projects.flatMap(({ id, name }) => offices.get(id)?.standupData(id, name, since) ?? [])

type Written = Pick<Standup, 'at' | 'summaries'>

const standupFile = (): string => join(dataDir(), 'standup.json')

/** A file of another shape counts as none. */
const lastStandup = (): Written => {
  const { at, summaries }: Readonly<Record<string, unknown>> = readJson(standupFile(), {})
  if (typeof at !== 'number' || !isRecord(summaries)) return { summaries: {} }
  const lines = Object.entries(summaries).filter((entry): entry is [string, string] => isText(entry[1]))
  return { at, summaries: Object.fromEntries(lines) }
}
