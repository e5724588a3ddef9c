/** Where Claude stands in the list of AI services, by the word of the Claude Code that the person installed. */
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { ServiceRow, SignedInPlan } from '../../../shared/channels/connection'
import { installedClaude, OLDEST_CLAUDE, soundClaude, updateClaude } from '../../runtimes/claudeCode'
import { probeClaude } from '../../runtimes/claudeProbe'
import { CLAUDE_INSTALL_COMMAND, installClaude } from '../../runtimes/installers'
import { withInstallDirs } from '../../runtimes/installFolders'
import { compareVersions } from '../../runtimes/versions'
import { runClaude } from '../claudeProgram'
import { getConfig, sdkEnv, signInEnv } from '../connection'
import { testConnection } from '../testConnection'
import { RowCache, rowsOf } from './rowCache'

/** Asks Claude Code itself. It never fails; trouble is a state, too. */
export const checkClaude = async (): Promise<ServiceRow> => {
  const env = sdkEnv()
  const { program, version } = (await soundClaude(env, OLDEST_CLAUDE)) ?? {}
  if (!program) return row('notInstalled')
  if (!version) {
    const message = "Claude Code is installed but doesn't start. Update it, or reinstall it."
    return row('problem', { message })
  }
  if (compareVersions(version, OLDEST_CLAUDE) < 0) {
    const message = `Your Claude Code (${version}) is too old for ${PRODUCT_NAME}. Update it to continue.`
    return row('outdated', { version, message })
  }

  const probe = await probeClaude(program, env)
  if (probe.kind === 'signedOut') return row('signedOut', { version })
  if (probe.kind === 'problem') return row('problem', { version, message: probe.message })
  const failure = probe.kind === 'unclear' ? await requestFailure() : undefined
  if (failure === undefined) return row('connected', { version, plan: probe.plan, detail: probe.email })
  if (isAboutSignIn(failure)) {
    const message = 'Your Claude sign-in has expired or was revoked. Sign in again.'
    return row('signedOut', { version, message })
  }
  const message = 'Claude Code is signed in, but a test request failed. Try again in a moment.'
  return row('problem', { version, message })
}

const row = rowsOf('claude', CLAUDE_INSTALL_COMMAND)

/** Why a real request doesn't get through, by Claude Code's own name for it; nothing when it does. */
const requestFailure = () =>
  testConnection().then(
    () => undefined,
    (error: unknown) => String((error instanceof Error && error.cause) || error),
  )

const isAboutSignIn = (failure: string) =>
  /authenticat|401|log ?in|sign ?in|token|expired|revoked|credential|oauth/i.test(failure)

// A change of the connection is another record, so that an answer from before it doesn't count.
const cache = new RowCache(checkClaude, () => [process.env.PATH, process.env.CLAUDE_CONFIG_DIR, getConfig()])

export const claudeRow = (force?: boolean): Promise<ServiceRow> => cache.row(force)

export const forgetClaudeCheck = (): void => cache.forget()

/** The plan that Claude Code is signed in to, whether agents work by it or by another connection. */
export const signedInPlan = async (): Promise<SignedInPlan | undefined> => {
  const env = signInEnv()
  const program = installedClaude(env)
  const probe = program ? await probeClaude(program, env) : undefined
  return probe && 'plan' in probe ? { plan: probe.plan, email: probe.email } : undefined
}

/** Installs Claude Code, unless there is one that works. */
export const installClaudeCode = async (onTick: (seconds: number) => void): Promise<void> => {
  await installClaude(sdkEnv(), onTick)
  forgetClaudeCheck()
}

export const updateClaudeCode = async (): Promise<void> => {
  const program = installedClaude(sdkEnv())
  if (!program) throw new Error("Claude Code isn't installed.")
  await updateClaude(program, withInstallDirs(sdkEnv()))
  forgetClaudeCheck()
}

/** Has Claude Code sign out. The app itself keeps nothing of a sign-in. */
export const claudeLogout = async (): Promise<void> => {
  await runClaude(['auth', 'logout'])
  forgetClaudeCheck()
}
