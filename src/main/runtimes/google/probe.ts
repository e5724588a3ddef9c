/** Asks Google, through `agy`, whether the sign-in works and how much of the plan is used. */
import { tmpdir } from 'node:os'
import type { LimitWindow } from '../../../shared/accounts/accounts'
import { messageOf } from '../../../shared/basics/messageOf'
import { parsedJson } from '../../../shared/basics/parsedJson'
import { fieldsOf, own } from '../../../shared/basics/shapes'
import { AcpAgent } from '../acp/acpAgent'
import { entriesOf, NEEDS_SIGN_IN, textOf } from '../acp/protocol'
import type { Environment } from '../installFolders'
import { RpcError } from '../jsonRpc'
import { ProgramFailure } from '../runProgram'
import { ANTIGRAVITY_SITE, antigravityLaunch, noteVerified } from './profile'
import { runAgy } from './program'

/**
 * `windows` is absent when only a session was opened, since that proves the sign-in but tells
 * nothing of the limits.
 */
type AgyProbe =
  | { readonly kind: 'connected'; readonly windows?: readonly LimitWindow[] }
  | { readonly kind: 'signedOut' }
  | { readonly kind: 'problem'; readonly message: string }

/** "Unknown" is from an `agy` that can't tell. */
type UsageProbe = AgyProbe | { readonly kind: 'unknown' }

/** It never fails; trouble is an answer, too. */
export const probeAgyUsage = async (program: string, env: Environment): Promise<UsageProbe> => {
  try {
    const windows = parseUsage(await runAgy(program, ['usage', '--json'], env, 45_000))
    // Only limits that could be read count as proof. Any other output clears the note, and
    // `antigravityHasLogin` goes by file names again.
    noteVerified(windows !== undefined)
    return windows ? { kind: 'connected', windows } : { kind: 'unknown' }
  } catch (error) {
    // The program's complaint may be on either stream, so both are searched. An error of another
    // kind leaves this empty and ends as a problem below.
    const said = error instanceof ProgramFailure ? error.stderr + error.stdout : ''
    if (/please sign in/i.test(said)) {
      noteVerified(false)
      return { kind: 'signedOut' }
    }
    // An `agy` without this command says nothing about the sign-in, so the earlier note stays as
    // it was.
    if (said.includes('unexpected argument "usage"')) return { kind: 'unknown' }
    return { kind: 'problem', message: "Antigravity couldn't read your plan. Try again in a moment." }
  }
}

/** The limits in what the usage command printed; nothing without any. Each group of models is metered apart. */
const parseUsage = (output: string): readonly LimitWindow[] | undefined => {
  // An older one prints a table.
  const { status, command } = fieldsOf(parsedJson(output))
  if (status !== 'SUCCESS') return undefined
  // A bucket that `windowOf` can't read is dropped alone; the others of its group stay.
  const windows = entriesOf(fieldsOf(fieldsOf(command).data).groups).flatMap(({ name, buckets }) =>
    entriesOf(buckets).flatMap(bucket => windowOf(textOf(name)?.trim() || 'Antigravity', bucket) ?? []),
  )
  // An empty list becomes undefined, so the caller answers "unknown" and not "connected" with no
  // limits.
  return windows.length ? windows : undefined
}

const SPANS = { '5h': '5-hour', weekly: 'Weekly' }

const windowOf = (group: string, bucket: Readonly<Record<string, unknown>>): LimitWindow | undefined => {
  const { id, name, window, remaining_fraction: left, reset_time: resetTime } = bucket
  // Without a usable number there is no share to show. Zero is a number and stays: it means all is
  // used.
  if (typeof left !== 'number' || !Number.isFinite(left)) return undefined
  // A window "5h" in group "A" gives "A · 5-hour". A window not in `SPANS` shows the bucket's own
  // name, or "Quota" without one.
  const label = `${group} · ${own(SPANS, textOf(window) ?? '') ?? (textOf(name)?.trim() || 'Quota')}`
  // A missing time becomes the epoch and an unreadable one NaN. Neither is above zero, so
  // `resetsAt` is left out and `toISOString` never throws on an invalid date.
  const resets = new Date(textOf(resetTime) ?? 0)
  // What is left turns into what is used: 0.25 gives 75. A fraction outside 0 to 1 is clamped, so
  // 1.2 gives 0 and not -20.
  return {
    id: typeof id === 'number' ? String(id) : (textOf(id) ?? label),
    label,
    utilization: Math.min(100, Math.max(0, (1 - left) * 100)),
    ...(resets.getTime() > 0 && { resetsAt: resets.toISOString() }),
  }
}

const SESSION_MS = 60_000

/** Opens one session as an agent would, to settle what the usage command can't. */
export const agySession = async (program: string, base: Environment): Promise<AgyProbe> => {
  // Declared outside the `try` so that both the timer and `finally` reach it; it is still
  // undefined if the launch fails first.
  let agent: AcpAgent | undefined
  const limit = setTimeout(() => void agent?.stop(), SESSION_MS)
  try {
    const { args, env } = antigravityLaunch(base)
    agent = new AcpAgent('Antigravity', program, ['acp', ...args], tmpdir(), env)
    await agent.initialize()
    await agent.newSession(tmpdir(), [])
    return { kind: 'connected' }
  } catch (error) {
    return whyNoSession(error)
  } finally {
    clearTimeout(limit)
    // The session was only a trial, so the agent ends after success too. Nobody waits for that,
    // and the answer isn't held up.
    void agent?.stop()
  }
}

const whyNoSession = (error: unknown): AgyProbe => {
  const said = messageOf(error)
  // Comes before the looser search for sign-in words, so that a missing plan isn't reported as
  // signed out when the message mentions both.
  if (said.includes('SUBSCRIPTION_REQUIRED')) {
    const message = `Google needs an eligible Google AI plan on this account for Antigravity. Check your plan at ${ANTIGRAVITY_SITE}.`
    return { kind: 'problem', message }
  }
  const asksForSignIn = error instanceof RpcError && error.code === NEEDS_SIGN_IN
  if (asksForSignIn || /no browser is available|sign ?in|log ?in|authenticat/i.test(said)) {
    return { kind: 'signedOut' }
  }
  const message = "Antigravity is installed but didn't start a session. Try again, or update it."
  return { kind: 'problem', message }
}
