/** What the owner taught the team. */
import type { Timestamp } from '../basics/timestamp'

/** Something the owner taught, in one plain sentence. */
export type Lesson = {
  readonly id: string
  readonly text: string
  readonly at: Timestamp
  /** Where it came from, shown beside it. */
  readonly from: string
  /** Whom it binds: one hire, one team or the whole business. */
  readonly level: 'hire' | 'team' | 'business'
}

export const MOST_LESSONS = 12
export const LONGEST_LESSON = 200

/** A list with one more lesson at its end. A full one loses the lesson with the id `drop`, or else its oldest. */
export const addLesson = (list: readonly Lesson[], lesson: Lesson, drop?: string): readonly Lesson[] => {
  const others = list.filter(({ text }) => gist(text) !== gist(lesson.text))
  const kept = others.length < MOST_LESSONS ? others : others.filter(({ id }) => id !== drop)
  return [...kept, lesson].slice(-MOST_LESSONS)
}

/** A lesson's letters and digits, in whatever alphabet. */
const gist = (text: string): string =>
  text
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{M}\p{N} ]/gu, '')
    .trim() || text

/** Lessons as a list under a line; empty when there are none. */
export const lessonLines = (line: string, lessons: readonly Lesson[]): string =>
  lessons.length ? [line, ...lessons.map(({ text }) => `- ${text}`)].join('\n') : ''

/** What the owner taught an agent, as a part of its instructions. */
export const lessonsBlock = (lessons: readonly Lesson[], title = 'How the owner likes things'): string =>
  lessonLines(
    `## ${title}\n\nLearned from the owner's corrections. Follow these unless a brief says otherwise:`,
    lessons,
  )
