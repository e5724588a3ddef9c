/** What the person has begun to answer, until it is sent. It outlives the page, as a message in the box does. */
import { useEffectEvent, useLayoutEffect } from 'react'
import { isListOf, isRecord, isText } from '../../../shared/basics/shapes'
import type { AskPick } from '../../../shared/chat/askUser'
import type { PermissionRequest } from '../../../shared/permissions/permissions'
import { windowMap } from '../../app/state/windowMap'
import { draftMap } from '../composer/drafts'

/** What was chosen so far, by the text of the question. */
export type Picks = ReadonlyMap<string, AskPick>

/** Who waits for the answer: an agent's id counts in its project. */
type Asker = { readonly projectId?: string | undefined; readonly agentId: string }

type Begun = Asker & { readonly id: string; readonly picks: readonly Picked[] }

type Picked = AskPick & { readonly question: string }

const isPicked = (value: unknown): value is Picked =>
  isRecord(value) &&
  isText(value.question) &&
  isListOf(isText, value.picked) &&
  (value.other === undefined || isText(value.other))

const isBegun = (value: unknown): value is Begun =>
  isRecord(value) &&
  isText(value.id) &&
  isText(value.agentId) &&
  (value.projectId === undefined || isText(value.projectId)) &&
  isListOf(isPicked, value.picks)

const stored = draftMap('answers', [], (value): value is readonly Begun[] => isListOf(isBegun, value))
const ALL = 'all'

/** By request. */
const begun = new Map(stored.get(ALL).map(answer => [answer.id, answer]))

/** By request: the person may look something up elsewhere before they answer the last question. */
const picksOf = windowMap<Picks>(new Map())
for (const { id, picks } of begun.values()) {
  picksOf.change(id, () => new Map(picks.map(({ question, ...pick }) => [question, pick])))
}

export const usePicks = picksOf.useValue

export const keepPicks = (id: string, asker: Asker, picks: Picks): void => {
  picksOf.change(id, () => picks)
  begun.set(id, { ...asker, id, picks: [...picks].map(([question, pick]) => ({ ...pick, question })) })
  store()
}

/** The answer is on its way, or the person gives none. */
export const forgetBegun = (id: string): void => {
  if (begun.delete(id)) store()
}

const store = (): void => stored.change(ALL, () => [...begun.values()])

/**
 * Hands over what the person was writing when an agent's question no longer waits for it, wherever they were then: the
 * agent takes it from the message box as well, where the rest of their sentence goes.
 */
export const useUnsentAnswer = (
  { projectId, agentId }: Asker,
  requests: readonly PermissionRequest[],
  onUnsent: (words: string) => void,
): void => {
  const handOver = useEffectEvent(onUnsent)
  useLayoutEffect(() => {
    for (const { id, picks, ...asker } of begun.values()) {
      if (asker.projectId !== projectId || asker.agentId !== agentId) continue
      if (requests.some(request => request.id === id)) continue
      forgetBegun(id)
      const written = picks.flatMap(({ other }) => other || [])
      if (written.length) handOver(written.join('\n'))
    }
  }, [projectId, agentId, requests])
}
