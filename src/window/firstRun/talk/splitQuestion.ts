import { EMPHASIS } from '../../../shared/documents/withoutMarks'

/** A question as the heading of a screen: without the greeting before it, which stays in the chat. */
type Heading = {
  readonly title: string
  readonly hint?: string
  /** What the question is about, or its parts, as Markdown. */
  readonly list?: string
}

export const splitQuestion = (reply: string): Heading => {
  const plain = reply
    .replaceAll(/\*\*|__/g, '')
    .replaceAll(/^ {0,3}#{1,6} +/gm, '')
    .replaceAll(EMPHASIS, '$1')
    .replaceAll(/^(\s*)[•–](?=\s)/gm, '$1-')
    .replaceAll(LETTERED, '$1- $2')
  const parts = partsOf(plain.trim())
  const at = Math.max(parts.findLastIndex(asks), 0)
  const [before, part = ''] = [parts[at - 1], parts[at]]
  // Each of several questions is to be answered.
  const questions = parts.filter(asks)
  if (questions.length > 1 && !questions.some(isTable)) {
    const items = questions.flatMap(one => (isList(one) ? one.split('\n') : headingOf(one).title))
    const list = items.map((one, place) => `${place + 1}. ${one.replace(MARKS, '').trim()}`)
    return { title: 'A few questions:', list: list.join('\n') }
  }
  if (!isList(part)) {
    // A line such as "Pick one:" may stand between the two.
    const list = parts.slice(at + 1).find(isList) ?? parts.slice(0, at).findLast(isList)
    return { ...headingOf(part), ...(list && { list }) }
  }
  // Its items go on with the words before them, or say all there is to ask.
  if (before && /:$|\?/.test(before)) return { ...headingOf(before), list: part }
  return headingOf(part.replaceAll(MARKS, '').replaceAll(/\s*\n\s*/g, ' '))
}

const headingOf = (paragraph: string): Heading => {
  const sentences = sentencesOf(paragraph)
  const [first, last] = [sentences.findIndex(asks), sentences.findLastIndex(asks)]
  if (first < 0) return { title: paragraph.endsWith(':') ? (sentences.at(-1) ?? paragraph) : paragraph }
  const hint = sentences.slice(last + 1).join(' ')
  return { title: sentences.slice(first, last + 1).join(' '), ...(hint && { hint }) }
}

/** Markdown knows no lists by letters. The letter stays, as it may be the answer. */
const LETTERED = /^(\s*)(\(?[a-h][.)]\s)(?=.*\S)/gim

const MARKS = /^\s*(?:[-*+]|\d{1,2}[.)])\s+/gm

const isTable = (part: string): boolean => part.startsWith('|')

const isList = (part: string): boolean => part.search(MARKS) === 0 || isTable(part)

/** Each line is a paragraph. The items of a list stay together, with the lines that are set in under them. */
const partsOf = (text: string): readonly string[] => {
  const parts: string[] = []
  for (const line of withMarks(text.split(/[\r\n]+/).filter(one => one.trim()))) {
    const last = parts.at(-1)
    const goesOn = last !== undefined && isList(last) && (isList(line) || /^\s{2}/.test(line))
    if (goesOn && isTable(last) === isTable(line)) parts[parts.length - 1] = `${last}\n${line.trimEnd()}`
    else parts.push(line.trim())
  }
  return parts.length ? parts : [text]
}

/** What follows a question or a colon in several lines that are no sentences is there to choose from, also without marks. */
const withMarks = (lines: readonly string[]): readonly string[] => {
  const isChoice = (line = '.'): boolean =>
    !isList(line) && !/^\s|[.!?:]["'”’)\]]*\s*$/.test(line) && !asks(line)
  const marked: string[] = []
  for (const [at, line] of lines.entries()) {
    const before = lines[at - 1] ?? ''
    const opens = (asks(before) || before.trimEnd().endsWith(':')) && isChoice(lines[at + 1])
    const goesOn = marked.at(-1) === `- ${before}`
    marked.push(isChoice(line) && (opens || goesOn) ? `- ${line}` : line)
  }
  return marked
}

const asks = (text: string): boolean => text.includes('?')

/** The sentences of a paragraph. Marks at its very start belong to none. */
const sentencesOf = (paragraph: string): readonly string[] => {
  const text = paragraph.replace(/^[.!?\s]+/, '')
  const sentences: string[] = []
  let start = 0
  for (const { 0: end, index } of text.matchAll(SENTENCE_END)) {
    if (end.startsWith('.') && ABBREVIATION.test(text.slice(start, index))) continue
    sentences.push(text.slice(start, index + end.length))
    start = index + end.length
  }
  return [...sentences, text.slice(start)].map(sentence => sentence.trim()).filter(Boolean)
}

/** Marks within a price or an address end nothing. */
const SENTENCE_END = /[.!?]+["'”’)\]]*(?=\s|$)/g

/** What a full stop belongs to: a single letter, as in "e.g.", or a title, a company's form and the like. */
const ABBREVIATION = /(?<![\p{L}\p{N}])(?:\p{L}|Dr|Mrs?|Ms|St|Inc|Ltd|Co|vs|etc)$/u
