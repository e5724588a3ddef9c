/** Codex as a program: where it is, and how the app gets its own copy. */
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { chatgptFolder, ownCodex } from '../acp/codexAdapter'
import { runInstaller } from '../installers'
import { type Environment, findTool, toolEnv, withFolders } from '../installFolders'
import { inFolder } from '../platform'
import { programVersion } from '../versions'

/** The app's own Codex, or else the one that the person installed. */
export const codexProgram = (env: Environment = toolEnv()): string | undefined =>
  ownCodex() ?? findTool('codex', env)

export const codexVersion = (program: string, env: Environment): Promise<string | undefined> =>
  programVersion(program, env, 15_000)

/** It brings exactly what the lock file names, and runs nothing of it. */
const CODEX_INSTALL_COMMAND = 'npm ci --ignore-scripts'

/** What the person can run themselves, from anywhere. */
export const codexInstallLine = (): string => inFolder(chatgptFolder(), CODEX_INSTALL_COMMAND)

/** Whether this copy of the app has the package that names Codex and its adapter. */
export const canInstallCodex = (): boolean => existsSync(join(chatgptFolder(), 'package-lock.json'))

const DOWNLOAD_PAGE = 'https://openai.com/codex'

/**
 * Installs the app's own Codex, unless it works, and gives the program. One that the person installed is no reason
 * not to: agents need the adapter that comes with the app's.
 */
export const installCodex = async (onTick: (seconds: number) => void): Promise<string> => {
  const found = await workingCodex()
  if (found) return found
  if (!canInstallCodex()) throw new Error(`Install Codex from ${DOWNLOAD_PAGE}, then press Check again.`)
  await runInstaller({
    command: CODEX_INSTALL_COMMAND,
    // An app that was started from the desktop may have no npm on its PATH; one lies beside its Node.
    env: { ...withFolders(toolEnv(), [dirname(process.execPath)]), npm_config_include: 'optional' },
    label: 'Codex',
    onTick,
    folder: chatgptFolder(),
  })
  const installed = await workingCodex()
  if (!installed) throw new Error("Codex was installed but doesn't start.")
  return installed
}

const workingCodex = async (): Promise<string | undefined> => {
  const program = ownCodex()
  return program && (await codexVersion(program, toolEnv())) ? program : undefined
}
