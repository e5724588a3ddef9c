import { useEffect, useSyncExternalStore } from 'react'
import { sameValue } from '../../shared/basics/sameValue'
import type { TeamState } from '../../shared/server/teamServer'
import { api } from '../app/state/api'
import { errorText } from '../ui/format'

type Known = { readonly team?: TeamState; readonly error: string }

let known: Known = { error: '' }
/** How often it was told how things stand. */
let told = 0
let asking = false
let stop: (() => void) | undefined
const watchers = new Set<() => void>()

const take = (next: Known): void => {
  if (sameValue(next, known)) return
  known = next
  for (const watcher of watchers) watcher()
}

const setTeam = (team: TeamState): void => {
  told += 1
  take({ team, error: '' })
}

const ask = async (): Promise<void> => {
  if (asking) return
  asking = true
  const before = told
  // What it is told meanwhile is newer than the answer.
  await api.teamState().then(
    team => told === before && setTeam(team),
    (error: unknown) => told === before && take({ ...known, error: errorText(error) }),
  )
  asking = false
}

const watch = (watcher: () => void): (() => void) => {
  watchers.add(watcher)
  stop ??= api.onTeamState(setTeam)
  return () => {
    watchers.delete(watcher)
    if (watchers.size) return
    stop?.()
    stop = undefined
  }
}

/**
 * Where the person stands with the team server: nothing until that is known, what replaces it by a newer answer, and
 * why it can't be known, or "". All screens show the same, and each that opens asks anew: not everything that others
 * change in a team is told.
 */
export const useTeam = (): readonly [
  team: TeamState | undefined,
  setTeam: (team: TeamState) => void,
  error: string,
] => {
  const { team, error } = useSyncExternalStore(watch, () => known)
  useEffect(() => void ask(), [])
  return [team, setTeam, error]
}

/** The same without asking: for what opens often. */
export const useKnownTeam = (): TeamState | undefined => useSyncExternalStore(watch, () => known).team
