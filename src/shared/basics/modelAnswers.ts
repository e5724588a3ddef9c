/** Reading what a model was asked to answer as JSON. It may wrap that in prose or a fence, and get any field wrong. */
import { isRecord, isText } from './shapes'

/** The records of an answer that is a list, or an object with that list under a name. */
export const recordsIn = (answer: string, name: string): readonly Readonly<Record<string, unknown>>[] => {
  const end = Math.max(answer.lastIndexOf('}'), answer.lastIndexOf(']'))
  try {
    const parsed: unknown = JSON.parse(answer.slice(answer.search(/[{[]/), end + 1))
    return listOf(isRecord(parsed) ? parsed[name] : parsed).filter(isRecord)
  } catch {
    return [] // An answer that can't be read offers nothing.
  }
}

/** A field as a list; anything else is an empty one. */
export const listOf = (field: unknown): readonly unknown[] => (Array.isArray(field) ? field : [])

/** A field as a trimmed text; anything else is an empty one. */
export const textOf = (field: unknown): string => (isText(field) ? field.trim() : '')
