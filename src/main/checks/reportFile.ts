/** The reports that test runners write for programs to read. */
import { readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ZodType } from 'zod'
import { newId } from '../../shared/basics/newId'

export const newReportFile = (runner: 'vitest' | 'playwright'): string =>
  join(tmpdir(), `checks-${newId()}-${runner}.json`)

/** Reads a report and removes its file. A runner that broke off leaves none, or half of one. */
export const takeReport = async <Report>(
  file: string,
  shape: ZodType<Report>,
): Promise<Report | undefined> => {
  const text = await readFile(file, 'utf8').catch(() => '')
  // The system clears its temporary folder in the end.
  await rm(file, { force: true }).catch(() => undefined)
  return parseReport(text, shape)
}

export const parseReport = <Report>(text: string, shape: ZodType<Report>): Report | undefined => {
  try {
    return shape.parse(JSON.parse(text))
  } catch {
    return undefined // The exit code and the output still tell how it went.
  }
}
