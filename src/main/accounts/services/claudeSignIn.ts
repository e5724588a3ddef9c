/** Signing in to Claude. It makes the person's plan the connection, and at most one sign-in runs. */
import type { ConnectionMethod } from '../../../shared/accounts/connection'
import type { SignInLink } from '../../../shared/channels/connection'
import { openAddress } from '../../../shell/open'
import { installedClaude } from '../../runtimes/claudeCode'
import { startClaudeLogin } from '../../runtimes/claudeLogin'
import { withInstallDirs } from '../../runtimes/installFolders'
import { openInTerminal, quoteArg } from '../../runtimes/platform'
import type { SignInSession } from '../../runtimes/signIn'
import { planBinary } from '../claudeProgram'
import { connectionMethod, getConfig, saveConfig, sdkEnv } from '../connection'
import { claudeRow, forgetClaudeCheck } from './claudeRow'
import { endOf, type SignInEnd } from './signInEnd'

type ClaudeSignIn = {
  readonly session: SignInSession
  /** How Claude was reached before. A sign-in that comes to nothing goes back to it. */
  readonly before: ConnectionMethod
}

let running: ClaudeSignIn | undefined

/** Gives the link to open as soon as there is one. The sign-in goes on, and `onEnd` hears how it ended. */
export const startClaudeSignIn = async (onEnd: (end: SignInEnd) => void): Promise<SignInLink> => {
  const program = installedClaude(sdkEnv())
  if (!program) throw new Error("Claude Code isn't installed yet.")
  const before = running?.before ?? connectionMethod()
  void cancelClaudeSignIn()
  saveConfig({ ...getConfig(), method: 'claude' })
  const session = startClaudeLogin(program, withInstallDirs(sdkEnv()))
  const mine: ClaudeSignIn = { session, before }
  running = mine
  void endOf(session, {
    name: 'Claude Code',
    onOver: () => {
      if (running === mine) running = undefined // A newer one may have taken its place.
      forgetClaudeCheck()
    },
    check: () => claudeRow(true),
  }).then(end => {
    if (!end.ok && !running && connectionMethod() === 'claude') saveConfig({ ...getConfig(), method: before })
    onEnd(end)
  })
  return session.link
}

/** Passes a pasted code on to the sign-in that runs. */
export const submitClaudeCode = (pasted: string): void => {
  if (!running) throw new Error("Sign-in isn't running. Start it again.")
  running.session.submitCode(pasted)
}

/** Ends the sign-in that runs, if any; its end is told as a failure. */
export const cancelClaudeSignIn = async (): Promise<void> => {
  const cancelled = running
  running = undefined
  await cancelled?.session.cancel()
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
export const claudeLoginInTerminal = (): void => {
  const program = planBinary()
  if (!program) throw new Error("Couldn't find the Claude Code binary.")
  openInTerminal(`${quoteArg(program)} auth login`)
}
