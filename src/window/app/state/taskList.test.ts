import { expect, test } from 'vitest'
import type { Task } from '../../../shared/tasks/tasks'
import { putTask } from './taskList'

const task = (id: string, title = id): Task => ({
  id,
  title,
  agentId: 'lead',
  brief: '',
  status: 'queued',
  createdAt: 1,
  updatedAt: 1,
})
const titles = (tasks: readonly Task[]): string => tasks.map(({ title }) => title).join(' ')

test('a task takes the place of its earlier version, or goes last', () => {
  const first = [task('a'), task('b')]
  const second = putTask(first, task('c'))
  const third = putTask(second, task('a', 'A'))
  expect([first, second, third, putTask(third, task('c', 'C'))].map(titles)).toEqual([
    'a b',
    'a b c',
    'A b c',
    'A b C',
  ])
})

test('lists that grew apart from one another never lose or repeat a task', () => {
  const base = [task('a'), task('b')]
  const one = putTask(putTask(base, task('x')), task('y'))
  const other = putTask(putTask(base, task('a', 'A')), task('y'))
  expect(titles(putTask(other, task('y', 'Y')))).toBe('A b Y')
  expect(titles(putTask(one, task('y', 'Y')))).toBe('a b x Y')
  expect(titles(putTask(putTask(other, task('x')), task('x', 'X')))).toBe('A b y X')
})
