import { useEffect, useEffectEvent } from 'react'
import { MINUTE } from '../../../shared/basics/durations'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { catchUpLine } from '../../../shared/focused/jobs/lately'
import { api } from '../../app/state/api'
import { raise } from '../../app/appEvents'
import type { OfficeState } from '../../app/state/officeState'
import { needsCount } from '../needs/officeNeeds'

type Absence = { readonly awayAt: Timestamp; readonly backAt: Timestamp }

/** By project: when the owner was away, while its home has to tell them what they missed. */
export const catchUps = new Map<string, Absence>()

/** What they missed, with what needs them by now: they may have seen to some of it since they are back. */
export const catchUpOf = (office: OfficeState, { awayAt, backAt }: Absence): string | undefined =>
  catchUpLine(office, awayAt, backAt, needsCount(office))

/** By project: when the owner was last there. The engine keeps that too, but tells it only with a snapshot. */
const stamps = new Map<string, Timestamp>()

const STAMP_MS = 5 * MINUTE

type PresenceProps = { readonly projectId: string; readonly office: OfficeState }

/** Notes when the owner has a business before them, and what they missed when they come back to it. */
export const Presence = ({ projectId, office }: PresenceProps): null => {
  const catchUp = useEffectEvent(() => {
    const { welcome, ownerAwayAt = 0 } = office
    if (welcome && !welcome.seen) return
    const awayAt = Math.max(ownerAwayAt, stamps.get(projectId) ?? 0)
    const absence = { awayAt, backAt: Date.now() }
    if (!awayAt || !catchUpOf(office, absence)) return
    catchUps.set(projectId, absence)
    raise('app:catch-up', projectId)
  })
  const hasArrived = office.projectId === projectId

  useEffect(() => {
    if (!hasArrived) return undefined
    // The last stamp is made when another project is open already, so each names its own.
    const stamp = (): void => {
      stamps.set(projectId, Date.now())
      api.act(projectId, { type: 'owner_away' })
    }
    const back = (): void => {
      catchUp()
      stamp()
    }
    const listening = new AbortController()
    const { signal } = listening
    window.addEventListener('blur', stamp, { signal })
    window.addEventListener('pagehide', stamp, { signal })
    window.addEventListener('focus', back, { signal })
    document.addEventListener('visibilitychange', () => (document.hidden ? stamp() : back()), { signal })
    const timer = setInterval(() => document.hasFocus() && stamp(), STAMP_MS)
    back()
    return () => {
      listening.abort()
      clearInterval(timer)
      stamp()
    }
  }, [hasArrived, projectId])
  return null
}
