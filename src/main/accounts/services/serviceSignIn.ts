/** Signing in to ChatGPT or Google. It ends whatever other sign-in runs. */
import type { SignInLink } from '../../../shared/channels/connection'
import { startCodexLogin } from '../../runtimes/chatgpt/login'
import { codexProgram } from '../../runtimes/chatgpt/program'
import { startAgyLogin } from '../../runtimes/google/login'
import { installedAgy } from '../../runtimes/google/program'
import { toolEnv } from '../../runtimes/installFolders'
import type { SignInSession } from '../../runtimes/signIn'
import { cancelClaudeSignIn, submitClaudeCode } from './claudeSignIn'
import { forgetServiceCheck, type OtherService, serviceRow } from './serviceRows'
import { endOf, type SignInEnd } from './signInEnd'

let running: { readonly session: SignInSession; cancelled?: true } | undefined

/** Gives the link to open as soon as there is one. Unless it is cancelled, `onEnd` hears how the sign-in ended. */
export const startServiceSignIn = async (
  id: OtherService,
  how: 'code' | 'browser',
  onEnd: (end: SignInEnd) => void,
): Promise<SignInLink> => {
  void cancelSignIns()
  const mine: typeof running = { session: id === 'chatgpt' ? toChatgpt(how) : toGoogle() }
  running = mine
  void endOf(mine.session, {
    name: id === 'chatgpt' ? 'ChatGPT' : 'Google',
    onOver: () => {
      if (running === mine) running = undefined // A newer one may have taken its place.
      forgetServiceCheck(id)
    },
    check: () => serviceRow(id, true),
  }).then(end => mine.cancelled ?? onEnd(end))
  return mine.session.link
}

const toChatgpt = (how: 'code' | 'browser'): SignInSession => {
  const program = codexProgram()
  if (!program) throw new Error("ChatGPT isn't set up yet.")
  return startCodexLogin(program, toolEnv(), how === 'code' ? 'device' : 'browser')
}

const toGoogle = (): SignInSession => {
  const program = installedAgy(toolEnv())
  if (!program) throw new Error("Antigravity isn't installed yet.")
  return startAgyLogin(program, toolEnv())
}

/** Passes a pasted code on to the sign-in that runs, whichever service's it is. */
export const submitSignInCode = (pasted: string): void =>
  running ? running.session.submitCode(pasted) : submitClaudeCode(pasted)

export const cancelServiceSignIn = async (): Promise<void> => {
  const cancelled = running
  running = undefined
  if (!cancelled) return
  cancelled.cancelled = true
  await cancelled.session.cancel()
}

/** Ends every sign-in that runs. */
export const cancelSignIns = async (): Promise<void> => {
  await Promise.all([cancelClaudeSignIn(), cancelServiceSignIn()])
}
