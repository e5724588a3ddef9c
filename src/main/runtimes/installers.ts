/** Runs the vendors' own one-line installers. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { homeFolder } from '../../shell/folders'
import { soundClaude } from './claudeCode'
import {
  addInstallDirsToPath,
  type Environment,
  findTool,
  toolsHome,
  withInstallDirs,
} from './installFolders'
import { commandShell, endGroup, inOwnGroup, type ProgramStart } from './platform'

const INSTALL_TIMEOUT_MS = 900_000

/** How a shell ends that was asked for a program it doesn't find. */
const NO_SUCH_PROGRAM = 127

type Install = {
  /** A line for the shell. */
  readonly command: string
  readonly env: Environment
  /** The product's name, for messages. */
  readonly label: string
  /** Hears every second how many have passed. */
  readonly onTick: (seconds: number) => void
  readonly limitMs?: number
  readonly folder?: string
}

/** Runs an installer to its end, without input. Whether the program then works is the caller's to check. */
export const runInstaller = async ({
  command,
  env,
  label,
  onTick,
  limitMs = INSTALL_TIMEOUT_MS,
  folder = toolsHome(),
}: Install): Promise<void> => {
  const start = Date.now()
  // Such a line pipes a download into a shell. Without the option, only how that shell ended would count, and it
  // ends well when nothing came.
  const shell: ProgramStart =
    process.platform === 'win32'
      ? commandShell(command)
      : { file: 'bash', args: ['-o', 'pipefail', '-c', command] }
  const child = spawn(shell.file, shell.args, {
    ...inOwnGroup(shell),
    cwd: folder,
    env,
    stdio: 'ignore',
  })
  const ticker = setInterval(() => onTick(Math.round((Date.now() - start) / 1000)), 1000)
  let late = false
  const limit = setTimeout(() => {
    late = true
    void endGroup(child)
  }, limitMs)
  try {
    const [code] = await once(child, 'exit')
    if (late) throw new Error(`The ${label} installer took too long and was stopped.`)
    if (code !== 0) {
      const [downloader = ''] = command.split(' ')
      if (code === NO_SUCH_PROGRAM && !findTool(downloader, env)) {
        throw new Error(`The ${label} installer needs the program ${downloader}, which isn't installed.`)
      }
      throw new Error(`The ${label} installer didn't finish. Check your internet connection and try again.`)
    }
  } finally {
    clearInterval(ticker)
    clearTimeout(limit)
  }
}

/** Also shown to the person, who may run it themselves. */
export const CLAUDE_INSTALL_COMMAND =
  process.platform === 'win32'
    ? 'irm https://claude.ai/install.ps1 | iex'
    : 'curl -fsSL https://claude.ai/install.sh | bash'

const DOWNLOAD_PAGE = 'https://claude.com/product/claude-code'

/** Installs Claude Code, unless there is one that works, and gives the program. */
export const installClaude = async (env: Environment, onTick: Install['onTick']): Promise<string> => {
  const found = await workingClaude(env)
  if (found) return found
  if (process.platform === 'win32') {
    throw new Error(`Install Claude Code from ${DOWNLOAD_PAGE}, then press Check again.`)
  }
  await runInstaller({
    command: CLAUDE_INSTALL_COMMAND,
    env: withInstallDirs(env),
    label: 'Claude Code',
    onTick,
    folder: homeFolder(),
  })
  addInstallDirsToPath()
  const installed = await workingClaude(env)
  if (!installed) throw new Error("Claude Code was installed but doesn't start.")
  return installed
}

const workingClaude = async (env: Environment) => {
  const found = await soundClaude(withInstallDirs(env))
  return found?.version && found.program
}
