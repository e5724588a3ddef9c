/** The engine wants to show an agent that finished or needs the person. */
import { useEffect, useEffectEvent, useState } from 'react'
import type { Settings } from '../../../shared/app/settings'
import { POPUP_SECONDS } from '../../../shared/app/settings'
import { assertNever } from '../../../shared/basics/assertNever'
import { useSettings } from '../../settings/useSettings'
import { api } from '../state/api'
import { asksToLeave, whenLeft } from './leaveGuard'
import type { NavigationRequest } from './navigate'
import { routeNavigation } from './navigate'
import type { Frame } from '../useFrame'

/** How long a person who went somewhere themselves isn't taken elsewhere, in milliseconds. */
const MANUAL_GRACE_MS = 20_000

/** How long a toast takes to fade, in milliseconds. */
const FADE_MS = 400

type Held = Pick<NavigationRequest, 'projectId' | 'agentId'>

type Attention = {
  /** What the person hasn't been taken to. */
  readonly held: Held | undefined
  /**
   * True only in the last 400 ms before a held request in "fade" mode disappears.
   */
  readonly fading: boolean
  readonly openHeld: () => void
  readonly dropHeld: () => void
}

export const useAttention = (frame: Frame): Attention => {
  const settings = useSettings()
  const popup = popupMode(settings)
  const seconds = settings?.attentionPopupSeconds ?? POPUP_SECONDS.default
  const [held, setHeld] = useState<Held>()
  const [fading, setFading] = useState(false)

  // The held request is cleared inside the callback, so it stays on offer for as long as whenLeft
  // hasn't let the person go.
  const openChat = ({ projectId, agentId }: Held): void =>
    whenLeft(() => {
      setHeld(undefined)
      frame.followToAgent(projectId, agentId)
    })
  // followToAgent and followTo in useNavigation don't note a move, so being taken somewhere by the
  // engine doesn't restart the 20 seconds of grace. Before the first move of their own, sinceMove
  // counts from 0 and is far beyond that grace.
  const follow = useEffectEvent((request: NavigationRequest) => {
    const decision = routeNavigation(request, {
      unsent: frame.hasUnsent() || asksToLeave(),
      sinceManualNavMs: frame.sinceMove(),
      graceMs: MANUAL_GRACE_MS,
    })
    switch (decision.kind) {
      case 'hold':
        // With popups off, a request that must wait is dropped for good.
        if (popup !== 'off') setHeld({ projectId: request.projectId, agentId: request.agentId })
        return
      case 'card':
        return frame.openCard(decision.cardId, decision.projectId)
      case 'autopilot':
        setHeld(undefined)
        return whenLeft(() => {
          frame.followTo(decision.projectId)
          frame.setPlace(decision.projectId, 'autopilot')
        })
      case 'chat':
        return openChat(decision)
      default:
        return assertNever(decision)
    }
  })
  useEffect(
    () => api.onNavigate((projectId, agentId, options) => follow({ ...options, projectId, agentId })),
    [],
  )

  // With 5 seconds set, fading starts at 5000 ms and the request goes at 5400 ms. Each hold sets a
  // new object, so a later request, even for the same agent, clears both timers, resets fading and
  // starts the count again.
  useEffect(() => {
    if (!held || popup !== 'fade') return
    const timers = [
      setTimeout(() => setFading(true), seconds * 1000),
      setTimeout(() => setHeld(undefined), seconds * 1000 + FADE_MS),
    ]
    return () => {
      for (const timer of timers) clearTimeout(timer)
      setFading(false)
    }
  }, [held, popup, seconds])

  return {
    held,
    fading,
    openHeld: () => held && openChat(held),
    dropHeld: () => setHeld(undefined),
  }
}

/**
 * "Do not disturb" wins over the chosen mode. Until the settings are there, a request stays.
 */
const popupMode = (settings: Settings | undefined): NonNullable<Settings['attentionPopup']> =>
  settings?.status === 'dnd' ? 'off' : (settings?.attentionPopup ?? 'stay')
