/*
 * Runs `addLesson` over whole lists and compares only ids, which `lesson` sets to the text, so
 * each row can name its dropped and expected lessons by their words.
 */
import { expect, test } from 'vitest'
import { addLesson, type Lesson } from './lessons'

const lesson = (text: string): Lesson => ({ id: text, text, at: 0, from: '', level: 'hire' })
/**
 * As many as `MOST_LESSONS`, so one more has to push one out.
 */
const TWELVE = 'a b c d e f g h i j k l'.split(' ')

test.each<[readonly string[], string, string | undefined, readonly string[]]>([
  [['No emoji!', 'Be brief'], 'no emoji', undefined, ['Be brief', 'no emoji']],
  [['Пиши коротко.'], 'Без смайлов.', undefined, ['Пиши коротко.', 'Без смайлов.']],
  [['短く書く。', '👍'], '👎', undefined, ['短く書く。', '👍', '👎']],
  [['a', 'b'], 'c', 'a', ['a', 'b', 'c']],
  [TWELVE, 'm', 'nothing', [...TWELVE.slice(1), 'm']],
  [TWELVE, 'm', 'l', [...TWELVE.slice(0, -1), 'm']],
])('%o with "%s", dropping %s', (before, text, drop, expected) => {
  expect(addLesson(before.map(lesson), lesson(text), drop).map(({ id }) => id)).toEqual(expected)
})
