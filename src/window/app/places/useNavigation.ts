/** Where the person is: the open project, and what each project shows. It is remembered for the next start. */
import { useRef, useState } from 'react'
import { isText } from '../../../shared/basics/shapes'
import type { IdRecord } from '../state/idRecord'
import { whenLeft } from './leaveGuard'
import { recall, remember, storageKey } from '../state/local'
import { useStable } from '../state/stable'
import { useStoredMap } from '../state/storedMap'

const LAST_PROJECT = storageKey('lastProject')
const LAST_AGENTS = storageKey('lastAgents')
const VIEWS = storageKey('views')

export type Navigation = {
  /** The open project; null on home. */
  readonly projectId: string | null
  /** The agent that each project shows. */
  readonly agents: IdRecord<string>
  /** The place that each project shows. */
  readonly places: IdRecord<string>
  /** Opens a project, or home, once the person agrees to leave. */
  readonly openProject: (id: string | null) => void
  /** Shows an agent's chat the next time that its project is open, which may be now. */
  readonly selectAgent: (projectId: string, agentId: string) => void
  readonly setPlace: (projectId: string, place: string) => void
  /** Goes to a project because the engine wants it, not the person. */
  readonly followTo: (projectId: string | null) => void
  /** The same, to the chat of one of its agents. */
  readonly followToAgent: (projectId: string, agentId: string) => void
  /** The person went somewhere by their own hand. */
  readonly noteMove: () => void
  /** How long ago that was, in milliseconds. */
  readonly sinceMove: () => number
}

export const useNavigation = (): Navigation => {
  const [projectId, setProjectId] = useState(() => recall(LAST_PROJECT))
  const [agents, putAgent] = useStoredMap(LAST_AGENTS, isText)
  const [places, setPlace] = useStoredMap(VIEWS, isText)
  const movedAt = useRef(0)

  const show = (id: string | null): void => {
    setProjectId(id)
    remember(LAST_PROJECT, id)
  }
  const noteMove = useStable(() => {
    movedAt.current = Date.now()
  })
  return {
    projectId,
    agents,
    places,
    setPlace,
    noteMove,
    sinceMove: useStable(() => Date.now() - movedAt.current),
    openProject: useStable((id: string | null) =>
      whenLeft(() => {
        noteMove()
        show(id)
      }),
    ),
    selectAgent: useStable((project: string, agentId: string) => {
      noteMove()
      putAgent(project, agentId)
      setPlace(project, 'chat')
    }),
    followTo: useStable(show),
    followToAgent: useStable((project: string, agentId: string) => {
      show(project)
      putAgent(project, agentId)
      setPlace(project, 'chat')
    }),
  }
}
