/** Reading what a model was asked to answer as JSON. It may wrap that in prose or a fence, and get any field wrong. */
import { isRecord, isText, listOf } from './shapes'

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

/** An answer without the code fence that a model may have put around the whole of it. */
export const unfenced = (answer: string): string => {
  const text = answer.trim()
  const [, fence = '', inside] = /^(`{3,})[^\n`]*\n([^]*?)\n?\1$/.exec(text) ?? []
  // A text that begins with one block of code and ends with another closes a fence before it opens one.
  const closesEarly =
    inside
      ?.split('\n')
      .find(line => line.startsWith(fence))
      ?.trim() === fence
  return inside === undefined || closesEarly ? text : inside.trim()
}

/** A field as a trimmed text; anything else is an empty one. */
export const textOf = (field: unknown): string => (isText(field) ? field.trim() : '')
