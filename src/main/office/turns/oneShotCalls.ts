/** The short questions that an office puts to a model. */
import { setTimeout as pause } from 'node:timers/promises'
import type { OfProject } from '../../../shared/accounts/costs'
import { PACKAGED } from '../../../shared/app/build'
import { sideCall } from '../../accounts/sideCall'

/** A one-shot model call: a prompt in, the answer's text out. Without a model, the cheapest answers. */
export type Ask = (prompt: string, model?: string, of?: OfProject) => Promise<string>

const asker =
  (name: string, role: string): Ask =>
  (prompt, model, of) =>
    sideCall(name, role, prompt, { model, of })

export const askDecide = asker(
  'decide',
  "You answer one question for an unattended software run, following the project's own instructions. You answer with JSON only.",
)

export const askEnding = asker(
  'ending check',
  "You read an agent's final report on a piece of work and say whether it's done or waiting on the user. You answer with JSON only.",
)

export const askStatus = asker(
  'status',
  'You read what an agent did on a task during its last turns and say whether it is still making progress or going in circles. You answer in exactly two lines.',
)

export const askHaiku = asker(
  'flesh out',
  'You turn short task notes into precise, structured briefs. You answer with JSON only.',
)

export const askRewrite = asker('rewrite', 'You edit task briefs exactly as asked.')

export const askAgentDraft = asker('agent draft', 'You write clear, specific instructions for AI agents.')

export const askAreaNote = asker(
  'area note draft',
  'You write short, accurate notes on how a codebase is put together.',
)

export const askEditJudge = asker(
  'edit check',
  "You compare an edit to a finished card's text with what was done and reviewed, and say whether it's a record fix or new work. You answer with JSON only.",
)

export const askNewCard = asker('new card', 'You write clear, short task cards.')

export const askConsolidate = asker(
  'consolidate',
  'You find task cards that are about the same feature, and merge their briefs without losing a requirement. You answer with JSON only.',
)

export const askSplit = asker(
  'split',
  'You split large task cards into smaller ones that can run side by side, without losing a requirement or a file. You answer with JSON only.',
)

/**
 * The call itself, or, when a variable of the environment is set, its value in place of every answer, so that the
 * whole app can run without a model. An installed app always asks.
 */
export const askOr = (variable: string, ask: Ask, { afterMs = 0 } = {}): Ask => {
  const answer = !PACKAGED && process.env[variable]
  if (!answer) return ask
  return async () => {
    if (afterMs) await pause(afterMs)
    return answer
  }
}
