import { useEffect, useState } from 'react'
import { api } from './api'
import { followEngine, NOT_LOADED } from './engineFeed'
import type { AppState } from './officeState'
import { useStable } from './stable'

/**
 * Asks the engine to change a project's office. It answers with events, never directly; they change what
 * is on screen.
 */
const act: typeof api.act = (projectId, action) => api.act(projectId, action)

/** The other projects come soon also in a window that is never idle. */
const LONGEST_WAIT_MS = 500

const whenIdle = (run: () => void): void => void requestIdleCallback(run, { timeout: LONGEST_WAIT_MS })

/**
 * The live state of all projects, that of the open one first. The App uses it once, for as long as the window lasts.
 */
export const useApp = (open: string | null): { readonly state: AppState; readonly act: typeof act } => {
  const [state, setState] = useState(NOT_LOADED)
  const [first] = useState(open)
  const openNow = useStable(() => open)
  useEffect(() => followEngine(api, setState, { first, openNow, whenIdle }), [first, openNow])
  return { state, act }
}
