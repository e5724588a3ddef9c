/** Signing in to Claude. In the end it makes the person's plan the connection, and at most one sign-in runs. */
import type { ServiceRow, SignInLink } from '../../../shared/channels/connection'
import { openAddress } from '../../../shell/open'
import { installedClaude } from '../../runtimes/claudeCode'
import { startClaudeLogin } from '../../runtimes/claudeLogin'
import { withInstallDirs } from '../../runtimes/installFolders'
import { openInTerminal, quoteArg } from '../../runtimes/platform'
import type { SignInSession } from '../../runtimes/signIn'
import { planBinary } from '../claudeProgram'
import { connectionMethod, getConfig, saveConfig, signInEnv } from '../connection'
import { claudeRow, forgetClaudeCheck } from './claudeRow'
import { endOf, type SignInEnd } from './signInEnd'

let running: SignInSession | undefined

/** Gives the link to open as soon as there is one. The sign-in goes on, and `onEnd` hears how it ended. */
export const startClaudeSignIn = async (onEnd: (end: SignInEnd) => void): Promise<SignInLink> => {
  const env = signInEnv()
  const program = installedClaude(env)
  if (!program) throw new Error("Claude Code isn't installed yet.")
  void cancelClaudeSignIn()
  const session = startClaudeLogin(program, withInstallDirs(env))
  running = session
  void endOf(session, {
    name: 'Claude Code',
    onOver: () => {
      if (running === session) running = undefined // A newer one may have taken its place.
      forgetClaudeCheck()
    },
    check: connectByPlan,
  }).then(onEnd)
  return session.link
}

/**
 * Makes the plan the connection, unless Claude Code doesn't confirm the sign-in. Until the person has signed in, agents
 * work on by the connection that they have, and that is the one after a restart.
 */
const connectByPlan = async (): Promise<ServiceRow> => {
  const before = connectionMethod()
  saveConfig({ ...getConfig(), method: 'claude' })
  const row = await claudeRow(true)
  const isOver = before === 'claude' || connectionMethod() !== 'claude'
  if (row.state !== 'connected' && !isOver) saveConfig({ ...getConfig(), method: before })
  return row
}

/** Passes a pasted code on to the sign-in that runs. */
export const submitClaudeCode = (pasted: string): void => {
  if (!running) throw new Error("Sign-in isn't running. Start it again.")
  running.submitCode(pasted)
}

/** Ends the sign-in that runs, if any; its end is told as a failure. */
export const cancelClaudeSignIn = async (): Promise<void> => {
  const cancelled = running
  running = undefined
  await cancelled?.cancel()
}

/** Signs in by the person's browser, from its start to its end. */
export const claudeLogin = async (billing: string): Promise<void> => {
  if (billing !== 'claudeai') throw new Error('Sign in with your Claude plan.')
  const end = await new Promise<SignInEnd>((resolve, reject) => {
    startClaudeSignIn(resolve).then(({ url }) => openAddress(url), reject)
  })
  if (!end.ok) throw new Error(end.message)
}

/** For when a browser can't be opened from here: Claude Code's sign-in in a terminal, which nothing waits for. */
export const claudeLoginInTerminal = async (): Promise<void> => {
  const program = planBinary()
  if (!program) throw new Error("Couldn't find the Claude Code binary.")
  await openInTerminal(`${quoteArg(program)} auth login`)
}
