/** The programs besides Claude Code that agents can run on, and how each is found on this computer. */
import { existsSync } from 'node:fs'
import { delimiter, isAbsolute } from 'node:path'
import { RUNTIME_NAMES, type RuntimeId } from '../../../shared/accounts/accounts'
import { commandWords } from '../../../shared/accounts/runtimeLabel'
import type { CustomRuntime, RuntimeOption } from '../../../shared/channels/editor'
import { findInDirs } from '../findProgram'
import { antigravityLaunch } from '../google/profile'
import { AGY_INSTALL_COMMAND } from '../google/program'
import { findTool } from '../installFolders'
import { programCommand } from '../platform'
import { runProgram } from '../runProgram'
import { codexAdapterLaunch } from './codexAdapter'
import type { Launch } from './protocol'

type AcpRuntime = {
  readonly id: RuntimeId
  readonly name: string
  /** A program with its fixed arguments; the first that is found is taken. */
  readonly commands: readonly (readonly [program: string, ...args: string[]])[]
  /** Shown when the program is missing. */
  readonly install: string
  readonly note: string
  /** The app's own copy of it, if there is one. */
  readonly ownLaunch?: () => Launch | undefined
  /** What it needs besides its fixed arguments. */
  readonly extras?: () => Pick<Launch, 'args' | 'env'>
}

const ACP_RUNTIMES: readonly AcpRuntime[] = [
  {
    id: 'codex',
    name: RUNTIME_NAMES.codex,
    commands: [['codex-acp']],
    install: 'Connect ChatGPT in Settings, under Connect your AI',
    note: "OpenAI's coding agent",
    ownLaunch: () => codexAdapterLaunch(),
  },
  {
    id: 'opencode',
    name: RUNTIME_NAMES.opencode,
    commands: [['opencode', 'acp']],
    install: 'npm i -g opencode-ai',
    note: 'Any provider, including local models (Ollama, LM Studio)',
  },
  {
    id: 'gemini',
    name: RUNTIME_NAMES.gemini,
    commands: [['gemini', '--experimental-acp']],
    install: 'npm i -g @google/gemini-cli',
    note: "Google's coding agent",
  },
  {
    id: 'antigravity',
    name: RUNTIME_NAMES.antigravity,
    commands: [['agy', 'acp']],
    install: `${AGY_INSTALL_COMMAND}, then sign in with Google in Settings, under Connect your AI`,
    note: "Google's coding agent (Google AI Pro or Ultra)",
    extras: () => antigravityLaunch(),
  },
  {
    id: 'goose',
    name: RUNTIME_NAMES.goose,
    commands: [['goose', 'acp']],
    install: 'Install Goose from https://github.com/block/goose',
    note: 'Any provider, including local models',
  },
]

/** Runtimes that older agent files may name, with what is said instead of starting them. */
export const RETIRED_RUNTIMES: ReadonlyMap<string, string> = new Map([
  ['grok', "Grok is no longer supported. Pick another runtime in this agent's settings (Runs on)."],
])

const VERSION_MS = 3000

export const acpRuntime = (id: string): AcpRuntime | undefined => ACP_RUNTIMES.find(row => row.id === id)

/** How a runtime is started; nothing when it isn't installed. An agent's own command line comes before its runtime. */
export const resolveAcp = (id: string, command = ''): Launch | undefined => {
  if (command.trim()) return launchOf(commandWords(command))
  const { commands = [], ownLaunch, extras } = acpRuntime(id) ?? {}
  const isReplaced = commands.some(([program]) => findInDirs(program, developerFolders()))
  const ownCopy = isReplaced ? undefined : ownLaunch?.()
  if (ownCopy) return ownCopy
  const found = commands.map(launchOf).find(Boolean)
  if (!found || !extras) return found
  try {
    const { args, env } = extras()
    return { bin: found.bin, args: [...found.args, ...args], env }
  } catch (error) {
    // Without them it would run on whatever account the person uses in a terminal.
    console.error(`Preparing ${id}`, error)
    return undefined
  }
}

/** The first line of what a program says its version is. */
const acpVersion = async (bin: string): Promise<string | undefined> => {
  const asked = runProgram(programCommand(bin, ['--version']), { env: process.env, limitMs: VERSION_MS })
  const said = await asked.catch(() => '') // It is listed without a version then.
  return said.trim().split(/\r?\n/)[0] || undefined
}

/** What the person can choose among for an agent, Claude first. */
export const listRuntimes = async (custom?: CustomRuntime): Promise<readonly RuntimeOption[]> => {
  const others = ACP_RUNTIMES.map(async ({ id, name, note, install }): Promise<RuntimeOption> => {
    const launch = resolveAcp(id, custom?.runtime === id ? custom.command : undefined)
    const version = launch && (launch.version ?? (await acpVersion(launch.bin)))
    return { id, name, note, install, installed: launch !== undefined, ...(version && { version }) }
  })
  const claude = { id: 'claude', name: RUNTIME_NAMES.claude, note: 'The Claude Agent SDK, built in' }
  return [{ ...claude, installed: true }, ...(await Promise.all(others))]
}

const launchOf = ([program = '', ...args]: readonly string[]): Launch | undefined => {
  const bin = isAbsolute(program)
    ? [program].find(file => existsSync(file))
    : (findInDirs(program, developerFolders()) ?? findTool(program))
  return bin ? { bin, args } : undefined
}

/** Where a developer has programs of their own, which come before all others. */
const developerFolders = (): readonly string[] => process.env.ACP_BIN_DIRS?.split(delimiter) ?? []
