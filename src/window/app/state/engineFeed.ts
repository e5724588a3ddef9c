/** Keeps the window's app state in step with the engine: whole snapshots, and the events between them. */
import { flushSync } from 'react-dom'
import type { Bridge } from '../../../bridge'
import type { AppSnapshot } from '../../../shared/channels/app'
import { unique } from '../../../shared/basics/lists'
import { showHomeAs } from '../../ui/format'
import { frameQueue } from './frameQueue'
import type { Schedule } from './frameQueue'
import { idRecord } from './idRecord'
import { applyEvents, officeFrom } from './officeState'
import type { AppState, OfficeChange, OfficeState } from './officeState'
import { streaming } from './streaming'

export const NOT_LOADED: AppState = { loaded: false, projects: [], offices: idRecord() }

/** How long until the snapshot is asked for again after a request that failed, in milliseconds. */
const ASK_AGAIN = 1000

type FeedOptions = {
  /** The project that shows before the others are read. */
  readonly first?: string | null
  /** The project that the person has open by now: it comes next. */
  readonly openNow?: () => string | null
  readonly schedule?: Schedule
  /** Calls the given function once, as soon as the window has nothing else to do. */
  readonly whenIdle?: Schedule
}

/**
 * Starts following the engine, and gives the function that stops it. Only one may run in a window: each
 * would add every chunk of streamed text once more.
 */
export const followEngine = (
  engine: Pick<Bridge, 'getSnapshot' | 'onEvent' | 'onProjectsChanged'>,
  update: (change: (state: AppState) => AppState) => void,
  { first, openNow = () => null, schedule, whenIdle = run => run() }: FeedOptions = {},
): (() => void) => {
  let live = true
  let retry: ReturnType<typeof setTimeout> | undefined

  /** The projects whose offices are still to come, with all that has happened there by then. */
  let awaited: ReadonlySet<string> = new Set()

  const queue = frameQueue<OfficeChange>(batch => {
    const changes: OfficeChange[] = []
    for (const [projectId, event] of batch) {
      if (event.type === 'delta') streaming.append(projectId, event.agentId, event.text)
      else if (event.type === 'delta_clear') streaming.clear(projectId, event.agentId)
      else if (!awaited.has(projectId)) changes.push([projectId, event])
    }
    // One redraw for both, so that a finished reply takes the place of its streamed text.
    flushSync(() => {
      if (changes.length) update(state => applyEvents(state, changes))
      streaming.notify()
    })
  }, schedule)

  const refresh = async (): Promise<void> => {
    const snapshot = await engine.getSnapshot().catch(() => undefined)
    if (!live) return
    clearTimeout(retry)
    if (!snapshot) {
      retry = setTimeout(() => void refresh(), ASK_AGAIN)
      return
    }
    // Events that came before the answer are part of it; only their streamed text is not.
    queue.flush()
    awaited = new Set()
    update(() => loadedFrom(snapshot))
  }

  const begin = async (id: string): Promise<void> => {
    const snapshot = await engine.getSnapshot({ only: id }).catch(() => undefined)
    if (!live) return
    // A home without its projects would say that nothing is going on.
    if (!snapshot?.offices[id]) return refresh()
    queue.flush()
    awaited = new Set(snapshot.projects.flatMap(project => (project.id === id ? [] : project.id)))
    const isPart = awaited.size > 0
    flushSync(() => update(() => ({ ...loadedFrom(snapshot), isPart })))
    while (await addNext());
  }

  /** Takes in one more project. Each by itself holds up neither the engine nor the page. Gives whether more may come. */
  const addNext = async (): Promise<boolean> => {
    await new Promise<void>(whenIdle)
    const wanted = openNow()
    const id = wanted !== null && awaited.has(wanted) ? wanted : [...awaited][0]
    if (!live || id === undefined) return false
    const snapshot = await engine.getSnapshot({ only: id }).catch(() => undefined)
    // All were read anew meanwhile.
    if (!live || !awaited.has(id)) return false
    if (!snapshot) {
      void refresh()
      return false
    }
    queue.flush()
    const others = new Set([...awaited].filter(other => other !== id))
    awaited = others
    update(({ offices, problems = [] }) => {
      const next = loadedFrom(snapshot)
      const told = unique([...problems, ...(next.problems ?? [])])
      const all = idRecord({ ...offices, ...next.offices })
      return { ...next, offices: all, isPart: others.size > 0, problems: told }
    })
    return true
  }

  const stopEvents = engine.onEvent((projectId, event) => queue.push([projectId, event]))
  const stopProjects = engine.onProjectsChanged(() => void refresh())
  void (first ? begin(first) : refresh())

  return () => {
    live = false
    clearTimeout(retry)
    queue.dispose()
    stopEvents()
    stopProjects()
  }
}

const loadedFrom = ({ projects, offices, problems, homeFolder, ...build }: AppSnapshot): AppState => {
  showHomeAs(homeFolder)
  const opened = idRecord<OfficeState>()
  for (const [projectId, snapshot] of Object.entries(offices)) opened[projectId] = officeFrom(snapshot)
  return { loaded: true, projects, offices: opened, problems, build }
}
