import { lstatSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { pathWithin, realPath } from '../../../files/isWithin'

/** The place in a checkout of what lies in the project's repository; nothing for what others wrote, or the checkout lacks. */
export type OwnCode = (path: string) => string | undefined

export const ownCodeIn = (repository: string, checkout: string): OwnCode => {
  // Package managers write down either spelling.
  const tops = [repository, realPath(repository) ?? repository]
  return path => {
    const way = tops.map(top => pathWithin(top, path)).find(each => each !== undefined)
    if (way === undefined || INSTALLED.test(`/${way}/`)) return undefined
    const place = join(checkout, way)
    return hasContent(place) ? place : undefined
  }
}

/** What was installed within the repository is no part of it. */
const INSTALLED = /\/(?:node_modules|\.venv|vendor\/bundle)\//

/** Where nobody has fetched a submodule, its folder is empty. */
const hasContent = (path: string): boolean => {
  const entry = lstatSync(path, { throwIfNoEntry: false })
  return entry !== undefined && (!entry.isDirectory() || readdirSync(path).length > 0)
}
