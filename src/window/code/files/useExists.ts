/** Whether the paths that texts mention are files of the project. What one screen asks goes out together. */
import { useCallback, useSyncExternalStore } from 'react'
import { grouped } from '../../../shared/basics/lists'
import { api } from '../../app/state/api'
import { normalize } from './fileRef'

type Asked = { readonly projectId: string; readonly path: string }

/** Such a file stays a link as long as the window lasts. One that isn't there may be what an agent writes next. */
const known = new Map<string, boolean>()
/** Who shows a path. They are told when the file is there. */
const readers = new Map<string, Set<() => void>>()
/** What was asked and isn't answered. */
const pending = new Set<string>()
let queued: Asked[] = []

/** Nothing while the first answer is out. Each text that mentions a missing file asks for it again. */
export const useExists = (projectId: string | undefined, path: string): boolean | undefined => {
  const asked = normalize(path)
  const key = `${projectId}\0${asked}`
  const watch = useCallback(
    (tell: () => void) => {
      if (projectId === undefined || known.get(key)) return () => undefined
      const all = readers.get(key) ?? new Set()
      readers.set(key, all.add(tell))
      if (!pending.has(key)) ask(key, { projectId, path: asked })
      return () => {
        all.delete(tell)
        if (!all.size && readers.get(key) === all) readers.delete(key)
      }
    },
    [projectId, asked, key],
  )
  return useSyncExternalStore(watch, () => (projectId === undefined ? false : known.get(key)))
}

const ask = (key: string, asked: Asked): void => {
  pending.add(key)
  queued.push(asked)
  if (queued.length === 1) queueMicrotask(flush)
}

const flush = (): void => {
  const byProject = grouped(queued, ({ projectId }) => projectId)
  queued = []
  for (const [projectId, asked] of byProject) {
    const paths = asked.map(({ path }) => path)
    // After a failure the paths stay as they are, and whoever shows them next asks again.
    api.filesExist(projectId, paths).then(
      answers => settle(projectId, paths, answers),
      () => settle(projectId, paths),
    )
  }
}

const settle = (projectId: string, paths: readonly string[], answers?: readonly boolean[]): void => {
  for (const [at, path] of paths.entries()) {
    const key = `${projectId}\0${path}`
    pending.delete(key)
    if (!answers || known.get(key) === answers[at]) continue
    known.set(key, answers[at] ?? false)
    for (const tell of readers.get(key) ?? []) tell()
  }
}
