/** What the window does when the engine wants to show an agent that finished or needs the person. */
import type { NavigateOptions } from '../../../shared/channels/app'

export type NavigationRequest = NavigateOptions & { readonly projectId: string; readonly agentId: string }

type NavigationContext = {
  /** The open chat holds something that wasn't sent, or a dialog something that wasn't saved. */
  readonly unsent: boolean
  /** How long ago the person went somewhere themselves. */
  readonly sinceManualNavMs: number
  /** How long they are left alone after that. */
  readonly graceMs: number
}

type NavigationDecision =
  /** The person is busy: they are told, and go there when they like. */
  | { readonly kind: 'hold' }
  | { readonly kind: 'autopilot'; readonly projectId: string }
  | { readonly kind: 'card'; readonly projectId: string; readonly agentId: string; readonly cardId: string }
  | { readonly kind: 'chat'; readonly projectId: string; readonly agentId: string }

/** Follows what the person asked for at once, and everything else only while they aren't busy. */
export const routeNavigation = (
  { projectId, agentId, force, cardId, view }: NavigationRequest,
  { unsent, sinceManualNavMs, graceMs }: NavigationContext,
): NavigationDecision => {
  if (!force && (unsent || sinceManualNavMs < graceMs)) return { kind: 'hold' }
  if (view === 'autopilot') return { kind: 'autopilot', projectId }
  return cardId ? { kind: 'card', projectId, agentId, cardId } : { kind: 'chat', projectId, agentId }
}
