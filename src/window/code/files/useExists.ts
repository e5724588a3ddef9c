/** Whether the paths that texts mention are files of the project. What one screen asks goes out together. */
import { useCallback, useSyncExternalStore } from 'react'
import { grouped } from '../../../shared/basics/lists'
import { api } from '../../app/state/api'
import { normalize } from './fileRef'

type Asked = { readonly projectId: string; readonly path: string }

/** Answers last as long as the window: a file made later stays plain code where it was mentioned before. */
const known = new Map<string, boolean>()
/** Who to tell when the answer comes. */
const waiting = new Map<string, Set<() => void>>()
let queued: Asked[] = []

/** Nothing while the answer is out. */
export const useExists = (projectId: string | undefined, path: string): boolean | undefined => {
  const asked = normalize(path)
  const key = `${projectId}\0${asked}`
  const watch = useCallback(
    (tell: () => void) => {
      if (projectId === undefined || known.has(key)) return () => undefined
      const readers = waiting.get(key) ?? ask(key, { projectId, path: asked })
      readers.add(tell)
      return () => void readers.delete(tell)
    },
    [projectId, asked, key],
  )
  return useSyncExternalStore(watch, () => (projectId === undefined ? false : known.get(key)))
}

const ask = (key: string, asked: Asked): Set<() => void> => {
  const readers = new Set<() => void>()
  waiting.set(key, readers)
  queued.push(asked)
  if (queued.length === 1) queueMicrotask(flush)
  return readers
}

const flush = (): void => {
  const byProject = grouped(queued, ({ projectId }) => projectId)
  queued = []
  for (const [projectId, asked] of byProject) {
    const paths = asked.map(({ path }) => path)
    // After a failure the paths stay plain, and whoever shows them next asks again.
    api.filesExist(projectId, paths).then(
      answers => settle(projectId, paths, answers),
      () => settle(projectId, paths),
    )
  }
}

const settle = (projectId: string, paths: readonly string[], answers?: readonly boolean[]): void => {
  for (const [at, path] of paths.entries()) {
    const key = `${projectId}\0${path}`
    const readers = waiting.get(key)
    waiting.delete(key)
    if (!answers) continue
    known.set(key, answers[at] ?? false)
    for (const tell of readers ?? []) tell()
  }
}
