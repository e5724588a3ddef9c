/** Which Claude Code runs for the connection: the person's own on their plan, the agent SDK's for all else. */
import { PRODUCT_NAME } from '../../shared/app/brand'
import { SYSTEM } from '../../shared/app/systemWords'
import { claudeBinaryPath, installedClaude, usualClaude } from '../runtimes/claudeCode'
import { runProgram } from '../runtimes/runProgram'
import { apiKey } from './apiKey'
import { connectionMethod, requiresApiKey, sdkEnv, usesPlanRoute } from './connection'

/** The program for the agent SDK. It would find its own, but that holds up the engine at every turn. */
export const claudeExecutable = (): string | undefined =>
  usesPlanRoute() ? (installedClaude() ?? usualClaude()) : claudeBinaryPath()

/** Why agents can't run now, as a sentence for the person; nothing when they can. */
export const connectionProblem = (): string | undefined => {
  if (usesPlanRoute() && !installedClaude(sdkEnv())) {
    return `${PRODUCT_NAME} runs on the Claude Code installed on this ${SYSTEM.computer}, and it isn't installed. Install it in Settings → Connection, then try again.`
  }
  if (connectionMethod() === 'apiKey' && lacksKey()) {
    return 'Add your API key in Settings → Connection, then try again.'
  }
  return undefined
}

/** Whether an API key is missing. Without one, Claude Code would bill whatever account it finds signed in on this computer. */
export const lacksKey = (): boolean => !apiKey() && (requiresApiKey() || !bringsOwnKey())

/** The environment may lead to a gateway, which takes a key or a token of its own. */
const bringsOwnKey = (): boolean => {
  const { ANTHROPIC_API_KEY: key, ANTHROPIC_AUTH_TOKEN: token } = sdkEnv()
  return [key, token].some(Boolean)
}

/** The program for Claude Code's own commands, such as its sign-in. */
export const planBinary = (): string | undefined =>
  usesPlanRoute() ? installedClaude(sdkEnv()) : claudeBinaryPath()

const COMMAND_MS = 15_000

/** Runs one of Claude Code's own commands and gives what it printed. */
export const runClaude = async (args: readonly string[], limitMs = COMMAND_MS): Promise<string> => {
  const file = planBinary()
  if (!file) throw new Error("Couldn't find the Claude Code binary.")
  return runProgram({ file, args }, { env: sdkEnv(), limitMs })
}
