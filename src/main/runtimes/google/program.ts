/** Google's `agy` as a program: where it is, and its own installer, updater and sign-out. */
import { messageOf } from '../../../shared/basics/messageOf'
import { runInstaller } from '../installers'
import { type Environment, findTool, installerEnv } from '../installFolders'
import { programCommand } from '../platform'
import { runProgram } from '../runProgram'
import { programVersion } from '../versions'
import { ANTIGRAVITY_SITE, antigravityEnv, noteVerified } from './profile'

export const installedAgy = (env: Environment = process.env): string | undefined => findTool('agy', env)

/** Runs one of its short commands on the app's profile, and gives what it printed. */
export const runAgy = (
  program: string,
  args: readonly string[],
  env: Environment,
  limitMs: number,
): Promise<string> =>
  runProgram(programCommand(program, args), { env: antigravityEnv(env), limitMs, endsWithApp: true })

export const agyVersion = (program: string, env: Environment): Promise<string | undefined> =>
  programVersion(program, antigravityEnv(env), 30_000)

export const updateAgy = async (program: string, env: Environment): Promise<void> => {
  try {
    await runAgy(program, ['update'], env, 300_000)
  } catch (error) {
    const lastLine = messageOf(error).split('\n').at(-1) ?? ''
    throw new Error(`Antigravity couldn't update itself. ${lastLine}`.trim(), { cause: error })
  }
}

export const signOutAgy = async (program: string, env: Environment): Promise<void> => {
  try {
    await runAgy(program, ['logout'], env, 30_000)
  } catch (error) {
    throw new Error("Antigravity couldn't sign you out. Try again in a moment.", { cause: error })
  } finally {
    noteVerified(false)
  }
}

/** Also shown to the person, who may run it themselves. */
export const AGY_INSTALL_COMMAND = `curl -fsSL ${ANTIGRAVITY_SITE}/cli/install.sh | bash`

/** Installs it, unless there is one that works, and gives the program. From then on it updates itself. */
export const installAgy = async (onTick: (seconds: number) => void): Promise<string> => {
  const found = await workingAgy()
  if (found) return found
  if (process.platform === 'win32') {
    throw new Error(`Install Antigravity from ${ANTIGRAVITY_SITE}/cli, then press Check again.`)
  }
  await runInstaller({ command: AGY_INSTALL_COMMAND, env: installerEnv(), label: 'Antigravity', onTick })
  const installed = await workingAgy()
  if (!installed) throw new Error("Antigravity was installed but doesn't start.")
  return installed
}

const workingAgy = async (): Promise<string | undefined> => {
  const program = installedAgy(installerEnv())
  return program && (await agyVersion(program, installerEnv())) ? program : undefined
}
