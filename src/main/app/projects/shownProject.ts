/** The project that the window shows. The next start opens it before all others. */
import { join } from 'node:path'
import { isText } from '../../../shared/basics/shapes'
import { userDataFolder } from '../../../shell/folders'
import { after } from '../../basics/timers'
import { readJson, saveSoon } from '../../files/store'

/** A window that never says what it shows doesn't keep the projects closed. */
const LONGEST_START_MS = 5000

let shown: string | undefined
let tellUsable = (): void => undefined
const usable = new Promise<void>(resolve => {
  tellUsable = resolve
})

const shownFile = (): string => join(userDataFolder(), 'shown-project.json')

export const shownLast = (): string | undefined => {
  const { projectId }: Readonly<Record<string, unknown>> = readJson(shownFile(), {})
  shown = isText(projectId) ? projectId : undefined
  return shown
}

/** Takes note of what the window shows; of nothing, when that is its home. */
export const noteShown = (projectId: string | undefined): void => {
  tellUsable()
  if (projectId === shown) return
  shown = projectId
  saveSoon(shownFile(), () => ({ projectId }))
}

export const isShown = (projectId: string): boolean => projectId === shown

/** Resolves once the window shows something, and so can be used. */
export const windowUsable = (): Promise<void> =>
  Promise.race([
    usable,
    new Promise<void>(resolve => void after(LONGEST_START_MS, resolve, { keepAlive: false })),
  ])
