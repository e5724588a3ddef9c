import { setTimeout as pause } from 'node:timers/promises'

/** A one-shot model call: a prompt in, the answer's text out. */
export type Ask = (prompt: string) => Promise<string>

/**
 * The call itself, or, when a variable of the environment is set, its value in place of every answer, so that the
 * whole app can run without a model.
 */
export const askOr = (variable: string, ask: Ask, { afterMs = 0 } = {}): Ask => {
  const answer = process.env[variable]
  if (!answer) return ask
  return async () => {
    if (afterMs) await pause(afterMs)
    return answer
  }
}
