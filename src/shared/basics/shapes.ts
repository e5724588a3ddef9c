/** What outside data turns out to be. */
import type { Timestamp } from './timestamp'

export const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

export const isText = (value: unknown): value is string => typeof value === 'string'

/** What a record holds under a key from outside, which may be "constructor". */
export const own = <Value>(
  record: Readonly<Record<string, Value>> | undefined,
  key: string,
): Value | undefined => (record && Object.hasOwn(record, key) ? record[key] : undefined)

/** The fields of what should be a record; none of anything else. */
export const fieldsOf = (value: unknown): Readonly<Record<string, unknown>> => (isRecord(value) ? value : {})

/** The entries of what should be a list; none of anything else. */
export const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

export const isListOf = (isEntry: (entry: unknown) => boolean, value: unknown): boolean =>
  Array.isArray(value) && value.every(entry => isEntry(entry))

/** The test for a record that has a text in each of these fields. */
export const withTexts =
  (...fields: readonly string[]) =>
  (value: unknown): boolean =>
    isRecord(value) && fields.every(field => isText(value[field]))

/** The test for a record whose fields pass these tests, as far as it has them. */
export const withSound =
  (tests: Readonly<Record<string, (value: unknown) => boolean>>) =>
  (value: unknown): boolean =>
    isRecord(value) &&
    Object.entries(tests).every(([field, isSound]) => value[field] === undefined || isSound(value[field]))

export const isTextList = (value: unknown): value is readonly string[] => isListOf(isText, value)

/** A time that can be shown as a date. */
export const isTime = (value: unknown): value is Timestamp =>
  typeof value === 'number' && !Number.isNaN(new Date(value).getTime())
