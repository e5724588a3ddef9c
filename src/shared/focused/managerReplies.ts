/** Reading what the manager replies in its silent turns. What can't be read counts as no answer. */
import type { Lesson } from '../agents/lessons'
import { cutText } from '../basics/cutText'
import { sameName, unquoted } from '../basics/words'

/** Its answer, or what it would pick where the owner has to decide. With neither it has nothing to say. */
export type ManagerAnswer = { readonly answer?: string; readonly suggest?: string }

export const LONGEST_MANAGER_ANSWER = 600

/** One record for each of so many numbered questions. */
export const parseManagerAnswers = (reply: string | undefined, count: number): readonly ManagerAnswer[] => {
  const answers = Array.from({ length: count }, (): ManagerAnswer => ({}))
  for (const line of linesOf(reply)) {
    const [, number, rest] = /^\**(\d+)\s*[:.)-][\s*]*([^\s*].*)$/.exec(line) ?? []
    const at = Number(number) - 1
    if (rest && at in answers) answers[at] = answerOf(rest)
  }
  return answers
}

/** "ASK", however it is marked up or goes on, leaves the question to the owner. */
const answerOf = (said: string): ManagerAnswer => {
  const suggest = /^ask[\s:—-]+([^\s:—-].*)$/i.exec(said)?.[1]
  if (suggest) return { suggest: unquoted(suggest) }
  const isAsk = /^[^\p{L}\p{N}]*ask(?![\p{L}\p{N}])/iu.test(said)
  return isAsk ? {} : { answer: cutText(said, LONGEST_MANAGER_ANSWER) }
}

const MARK = /\s*\(recommended\)\s*/gi

/** An option without the mark by which a hire says that it prefers it. */
export const unmarked = (option: string): string => option.replaceAll(MARK, ' ').trim()

/** The option that the hire marked. */
export const recommendedOf = (options: readonly string[]): string | undefined => {
  const marked = options.find(option => option.search(MARK) >= 0)
  return marked && unmarked(marked)
}

/** The option that some words name. */
export const optionNamed = (options: readonly string[], words: string): string | undefined =>
  options.find(option => sameName(unmarked(option), unmarked(words)))

/** The options with the picked one in front. */
export const suggestFirst = (options: readonly string[], pick: string | undefined): readonly string[] => {
  const first = pick && optionNamed(options, pick)
  return first ? [first, ...options.toSpliced(options.indexOf(first), 1)] : options
}

type Taught = Pick<Lesson, 'level' | 'text'> & { readonly replaces?: string }

const LEVELS = ['hire', 'team', 'business'] as const

/** The lesson that the manager draws from a correction; nothing for a one-off fix. */
export const parseLesson = (reply: string | undefined): Taught | undefined => {
  const lines = linesOf(reply)
  const first = (pattern: RegExp): string | undefined =>
    lines.map(line => pattern.exec(line)?.[1]).find(Boolean)
  const named = first(/^\W*LEVEL:[\s*]*(hire|team|business|none)\b/i)?.toLowerCase()
  const level = LEVELS.find(known => known === named)
  const text = first(/^\W*LESSON:[\s*]*([^\s*].*)$/i)
  const replaces = first(/^\W*REPLACES:[\s*]*\[?([a-z\d-]{4,})/i)
  return level && text ? { level, text, replaces } : undefined
}

/** Its lines as plain text: an answer in bold would be none of the options that it names. */
const linesOf = (reply = ''): readonly string[] =>
  reply.split('\n').map(line => line.trim().replaceAll(EMPHASIS, '$2'))

/** Words between the same marks, as in "**Warm**". */
const EMPHASIS = /(?<![\p{L}\p{N}*_`])([*_`]{1,3})(?=[^\s*_`])([^*_`]*[^\s*_`])\1(?![\p{L}\p{N}*_`])/gu
