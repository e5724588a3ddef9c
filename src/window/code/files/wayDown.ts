/** Git names files from the repository's top, which may lie above the project. */
import { api } from '../../app/state/api'

const ways = new Map<string, Promise<string>>()

/** The way from the repository's top down to a project, such as "apps/shop/". Once it is known, it is kept. */
export const wayDown = (projectId: string): Promise<string> => {
  const way = ways.get(projectId) ?? ask(projectId)
  ways.set(projectId, way)
  return way
}

const ask = async (projectId: string): Promise<string> => {
  const status = await api.gitStatus(projectId).catch(() => undefined)
  if (!status?.repo) ways.delete(projectId)
  return status?.below ?? ''
}

/** A path from the project's folder as git counts it. */
export const fromTop = (path: string, below: string): string => {
  const way: string[] = []
  for (const step of `${below}${path}`.split('/')) {
    if (step === '..') way.pop()
    else way.push(step)
  }
  return way.join('/')
}

/** A path of git's as counted from the project's folder. One that lies outside leads up first. */
export const fromProject = (path: string, below: string): string =>
  path.startsWith(below) ? path.slice(below.length) : below.replaceAll(/[^/]+/g, '..') + path
