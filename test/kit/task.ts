import type { Task, TaskStatus } from '../../src/shared/tasks/tasks'

/** A task of Ada's, named like its id. */
export const task = (id: string, status: TaskStatus, rest: Partial<Task> = {}): Task => ({
  id,
  agentId: 'ada',
  title: id,
  brief: '',
  status,
  createdAt: 1,
  updatedAt: 1,
  ...rest,
})
