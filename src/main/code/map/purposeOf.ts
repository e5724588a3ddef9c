import { shorten } from '../../../shared/basics/cutText'

const PURPOSE_WORDS = 30
/** In characters: an encoded picture in a comment is one word. */
const LONGEST_PURPOSE = 400

/** What a file is for: the first sentence of the comment at its top, after its licence. Empty when it has none. */
export const purposeOf = (text: string, file: string): string => {
  const paragraph = firstParagraph(topComment(text, file)).join(' ').replaceAll(/\s+/g, ' ')
  const end = paragraph.search(/[.!?](?: |$)/)
  const words = (end < 0 ? paragraph : paragraph.slice(0, end + 1)).split(' ')
  const kept = words.slice(0, PURPOSE_WORDS).join(' ')
  return shorten(words.length > PURPOSE_WORDS ? `${kept.replace(/[,;:]$/, '')}…` : kept, LONGEST_PURPOSE)
}

const PREAMBLE = [
  /^(['"])use (?:strict|client|server)\1;?$/,
  /^import /,
  /^export .* from /,
  /^from \S+ import /,
  /^(?:package |<!doctype|<html|<head>|<meta)/i,
]

/** The lines of the comment, without its marks. */
const topComment = (text: string, file: string): readonly string[] => {
  const lines = text
    .replace(/^\uFEFF?(?:#!.*)?/, '')
    .split('\n')
    .map(line => line.trim())
  let hasPreamble = false
  let inImport = false
  /** The line after a comment that only has the licence. */
  let inComment = 0
  for (const [at, line] of lines.entries()) {
    if (at < inComment) continue
    if (inImport) {
      inImport = !/from\s*['"]|^\};?$/.test(line)
    } else if (PREAMBLE.some(form => form.test(line))) {
      hasPreamble = true
      inImport = line.startsWith('import ') && line.lastIndexOf('{') > line.lastIndexOf('}')
    } else if (line) {
      const comment = commentAt(lines.slice(at), file)
      const after = at + comment.length
      const told = withoutLicence(comment)
      if (comment.length && !firstParagraph(told).length) {
        inComment = after
        hasPreamble = true
      } else {
        // Right above a declaration, it speaks of that.
        return hasPreamble && lines[after] ? [] : told
      }
    }
  }
  return []
}

/** Whose a file is says nothing of what it is for. The paragraphs after that are the licence, as far as they speak of it. */
const withoutLicence = (comment: readonly string[]): readonly string[] => {
  const paragraphs: string[][] = [[]]
  for (const line of comment.map(line => line.trim())) {
    if (!line || LICENCE_START.test(line)) paragraphs.push([])
    paragraphs.at(-1)?.push(line)
  }
  let inLicence = false
  const others = paragraphs.filter(paragraph => {
    const text = paragraph.join(' ').trim()
    inLicence = LICENCE_START.test(text) || (inLicence && (!text || LICENCE.test(text)))
    return !inLicence
  })
  return others.flat()
}

const LICENCE_START =
  /^(?:\(c\)|©|copyright\b|SPDX-|licen[cs]ed under|this file is (?:part of|licen[cs]ed)|permission is hereby)/i
const LICENCE = /copyright|licen[cs]e|rights reserved|redistribut|warrant|permission|liab/i

/** Where a line that begins with "#" is code or a selector. */
const HASH_IS_CODE = /\.(?:s?css|less|html|c|h|cc|cpp|hpp|mm?|cs|swift|rs)$/

/** One line for each line that the comment takes. */
const commentAt = (lines: readonly string[], file: string): readonly string[] => {
  const [first = ''] = lines
  if (first.startsWith('/*')) {
    return between(lines, '/*', '*/').map(line => line.replace(/^[*!]*/, '').replace(/^ *\*(?!\*)/, ''))
  }
  if (first.startsWith('//')) return runOf(lines, /^\/{2,}/)
  if (first.startsWith('#') && !HASH_IS_CODE.test(file)) return runOf(lines, /^#+/)
  if (first.startsWith('--') && file.endsWith('.sql')) return runOf(lines, /^-{2,}/)
  if (first.startsWith('<!--')) return between(lines, '<!--', '-->')
  const quotes = ['"""', "'''"].find(triple => first.startsWith(triple))
  return quotes ? between(lines, quotes, quotes) : []
}

const between = (
  [first = '', ...rest]: readonly string[],
  opening: string,
  closing: string,
): readonly string[] => {
  const inside: string[] = []
  for (const line of [first.slice(opening.length), ...rest]) {
    const end = line.indexOf(closing)
    if (end >= 0) return [...inside, line.slice(0, end)]
    inside.push(line)
  }
  return inside
}

const runOf = (lines: readonly string[], mark: RegExp): readonly string[] => {
  const end = lines.findIndex(line => !mark.test(line))
  return lines.slice(0, end < 0 ? undefined : end).map(line => line.replace(mark, ''))
}

const DIRECTIVE = /^(?:@|eslint|prettier|ts-|tslint|global )/
const RULER = /^[-=*#~_ ]{3,}|(?<![-=*#~_ ])[-=*#~_ ]{3,}$/g

const firstParagraph = (comment: readonly string[]): readonly string[] => {
  const kept: string[] = []
  for (const line of comment.map(line => line.trim())) {
    if (line && !DIRECTIVE.test(line)) {
      const words = line.replaceAll(RULER, '')
      if (words) kept.push(words)
    } else if (kept.length) {
      break
    }
  }
  return kept
}
