/** The starts that a screen has under way, and how the last one of each card failed. */
import { useMemo, useState } from 'react'
import type { BoardCard } from '../../../shared/board/board'
import { isThin } from '../../../shared/board/fleshOut'
import type { BriefSections } from '../../../shared/board/jobs'
import type { StartOutcome } from '../../../shared/channels/board'
import { ALREADY_STARTED, hasDraftTask } from '../../../shared/tasks/startable'
import type { Tasks } from '../../../shared/tasks/taskStates'
import { api } from '../../app/state/api'
import type { IdRecord } from '../../app/state/idRecord'
import { idRecord, withEntry, withoutEntry } from '../../app/state/idRecord'
import { useStable } from '../../app/state/stable'
import { errorText } from '../../ui/format'

type Startable = BriefSections & Pick<BoardCard, 'id' | 'taskId'>

/** A brief is being written for it first, or it starts as it is. */
type Busy = 'drafting' | 'starting'

type StartFailure = { readonly text: string; readonly at: Busy }

export type Starter = {
  /** By the card's id, like the errors. */
  readonly busy: IdRecord<Busy>
  readonly errors: IdRecord<StartFailure>
  /** With `force` it doesn't wait for the cards that it is blocked by. */
  readonly start: (card: Startable, force?: boolean, tasks?: Tasks) => Promise<void>
  /** Starts a card that was just added. A running sprint may get there first, which is as good. */
  readonly startAdded: (card: Startable) => Promise<void>
  /** Makes the drafted brief the card's own and starts it, or drops the draft. */
  readonly accept: (cardId: string) => Promise<void>
  readonly discard: (cardId: string) => Promise<void>
}

export const useStarter = (
  projectId: string | undefined,
  onNeedsReview: (cardId: string) => void = () => undefined,
): Starter => {
  const [busy, setBusy] = useState(() => idRecord<Busy>())
  const [errors, setErrors] = useState(() => idRecord<StartFailure>())
  const review = useStable(onNeedsReview)

  return useMemo(() => {
    const run = async (
      id: string,
      mode: Busy,
      ask: (projectId: string) => Promise<StartOutcome | void>,
    ): Promise<void> => {
      if (!projectId || busy[id]) return
      setBusy(before => withEntry(before, id, mode))
      setErrors(before => withoutEntry(before, id))
      const outcome = await ask(projectId).catch((error: unknown) => ({ error: errorText(error) }))
      if (outcome && 'error' in outcome) {
        setErrors(before => withEntry(before, id, { text: outcome.error, at: mode }))
      }
      if (outcome && 'needsReview' in outcome) review(id)
      setBusy(before => withoutEntry(before, id))
    }
    return {
      busy,
      errors,
      start: (card, force = false, tasks = []) =>
        run(card.id, modeOf(card, tasks), project => api.startCardFromBoard(project, card.id, force)),
      startAdded: card =>
        run(card.id, modeOf(card, []), async project => {
          const outcome = await api.startCardFromBoard(project, card.id, false)
          return 'error' in outcome && outcome.error === ALREADY_STARTED ? undefined : outcome
        }),
      accept: id => run(id, 'starting', project => api.acceptDraft(project, id)),
      discard: id => run(id, 'starting', project => api.discardDraft(project, id)),
    }
  }, [projectId, busy, errors, review])
}

const modeOf = (card: Startable, tasks: Tasks): Busy =>
  isThin(card) && !hasDraftTask(card, tasks) ? 'drafting' : 'starting'
