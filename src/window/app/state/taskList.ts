import type { Task } from '../../../shared/tasks/tasks'

/**
 * Where each task stands in its list. Lists made from one another share one index, which therefore may know
 * tasks that only some of them hold; it is complete for the latest.
 */
type TaskIndex = {
  readonly at: Map<string, number>
  latest: readonly Task[]
}

const indexes = new WeakMap<readonly Task[], TaskIndex>()

/** A new list with the task in place of its earlier version, or at the end. */
export const putTask = (tasks: readonly Task[], task: Task): readonly Task[] => {
  let index = indexes.get(tasks) ?? indexTasks(tasks)
  let place = placeIn(tasks, index, task.id)
  if (place === undefined && index.latest !== tasks) {
    index = indexTasks(tasks)
    place = placeIn(tasks, index, task.id)
  }
  if (place === undefined) {
    place = tasks.length
    index.at.set(task.id, place)
  }
  const list = [...tasks]
  list[place] = task
  index.latest = list
  indexes.set(list, index)
  return list
}

/** Finds the tasks of a list by their ids, without a look at each. */
export const tasksById = (tasks: readonly Task[]): { readonly get: (id: string) => Task | undefined } => ({
  get: id => {
    let index = indexes.get(tasks)
    if (!index || (index.latest !== tasks && placeIn(tasks, index, id) === undefined)) {
      index = indexTasks(tasks)
      indexes.set(tasks, index)
    }
    const place = placeIn(tasks, index, id)
    return place === undefined ? undefined : tasks[place]
  },
})

/** An index of this list alone. */
const indexTasks = (tasks: readonly Task[]): TaskIndex => ({
  at: new Map(tasks.map((task, place) => [task.id, place])),
  latest: tasks,
})

const placeIn = (tasks: readonly Task[], index: TaskIndex, id: string): number | undefined => {
  const place = index.at.get(id)
  return place !== undefined && tasks[place]?.id === id ? place : undefined
}
