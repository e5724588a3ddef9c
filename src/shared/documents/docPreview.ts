import { cutText } from '../basics/cutText'
import { withoutMarks } from './withoutMarks'

/** The first line of prose in a document, as plain words; empty when it has none. */
export const docPreview = (body: string, max = 160): string => {
  let inCode = false
  for (const line of body.split(/\r?\n/).map(line => line.trim())) {
    if (/^(?:```|~~~)/.test(line)) inCode = !inCode
    else if (!inCode && line && !RULE.test(line)) {
      const words = plainWords(line)
      if (words.length > max) return `${cutText(words, max - 1).trimEnd()}…`
      if (words) return words
    }
  }
  return ''
}

const RULE = /^(?:-{3,}|\*{3,}|_{3,})$/

const plainWords = (line: string): string =>
  withoutMarks(line.replace(/^\d+[.)]\s+/, '').replaceAll(/!\[[^\]]*\]\([^)]*\)/g, '')).trim()
