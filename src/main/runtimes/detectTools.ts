/** Whether this computer has the tools that the first run offers to install. */
import type { SetupTool, ToolStatus } from '../../shared/channels/setup'
import { findInDirs } from './findProgram'
import { pathFolders } from './installFolders'
import { runProgram } from './runProgram'

export type ToolDeps = {
  readonly platform: NodeJS.Platform
  /** What a program prints; nothing when it doesn't run to a good end. */
  readonly run: (file: string, args: readonly string[]) => Promise<string | undefined>
  /** A command's full path, when it is on PATH. */
  readonly which: (command: string) => string | undefined
}

export const toolDeps: ToolDeps = {
  platform: process.platform,
  run: (file, args) =>
    runProgram({ file, args }, { env: process.env, limitMs: 10_000 }).catch(() => undefined),
  which: command => findInDirs(command, pathFolders(process.env)),
}

export const detectTools = async ({ platform, run, which }: ToolDeps = toolDeps): Promise<
  readonly ToolStatus[]
> => {
  const statusOf = async (id: SetupTool, file: string | undefined): Promise<ToolStatus> => {
    const said = (file && (await run(file, ['--version']))?.trim()) || ''
    const version = versionOf(said)
    return { id, installed: said !== '', ...(version && { version }) }
  }
  const xcode: ToolStatus | undefined =
    platform === 'darwin'
      ? { id: 'xcode', installed: Boolean((await run('xcode-select', ['-p']))?.trim()) }
      : undefined
  const git = which('git')
  // Without Apple's tools, the system's git only opens their installer.
  const isPlaceholder = xcode?.installed === false && git === '/usr/bin/git'
  const tools = await Promise.all([
    statusOf('git', isPlaceholder ? undefined : git),
    statusOf('node', which('node')),
  ])
  return xcode ? [xcode, ...tools] : tools
}

const versionOf = (said: string): string | undefined => /\d+\.\d+(?:\.\d+)?/.exec(said)?.[0]
