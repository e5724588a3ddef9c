/**
 * Programs that are agents themselves. Nobody judges the steps of one that an agent starts, and what it uses counts in
 * no budget, so starting one is never an ordinary step.
 */
import type { RuntimeId } from '../../../shared/accounts/accounts'
import { allCommands } from '../commandLine/allCommands'
import type { Allowance } from '../commandLine/allowance'
import { commandWords, programName } from '../commandLine/commandWords'
import { sshCall } from '../commandLine/sshCall'
import { launched } from './launchers'

/** Why such a program can't be checked, as a sentence about it. */
export const IS_AGENT = "it's an agent of its own, and nobody checks its steps"

/** What each runtime's program and package are called. */
const PROGRAMS: Readonly<Record<RuntimeId, RegExp>> = {
  claude: /^(?:claude|@anthropic-ai\/claude-code)$/,
  codex: /^(?:codex|codex-acp|@openai\/codex|@[\w-]+\/codex-acp)$/,
  opencode: /^opencode(?:-ai)?$/,
  gemini: /^(?:gemini|@google\/gemini-cli)$/,
  antigravity: /^(?:agy|antigravity)$/,
  goose: /^goose$/,
}

/**
 * The agent that a command starts here or on another computer, by its program's name; nothing when it only asks one for
 * its version or help.
 */
export const startedAgent = (words: readonly string[], allowance: Allowance): string | undefined => {
  const { line } = sshCall(commandWords(words)) ?? {}
  if (line === undefined) return agentIn(words)
  for (const command of allCommands(line, undefined, allowance)) {
    const agent = agentIn(command.words)
    if (agent) return agent
  }
  return undefined
}

const agentIn = (words: readonly string[]): string | undefined => {
  const [written = '', ...args] = launched(commandWords(words))
  const first = WHERE_IT_LIES.exec(written)?.[1] ?? written
  // Claude Code tells its commands where it lies itself.
  if (/^\$\{?CLAUDE_CODE_EXECPATH\b/.test(first)) return 'claude'
  const named = first.startsWith('@')
    ? first.replace(/(?<=.)@.*$/s, '')
    : programName(first).replace(/@.*$/s, '')
  const name = named.replace(/\.(?:exe|cmd|ps1)$/i, '')
  const [id] = Object.entries(PROGRAMS).find(([, names]) => names.test(name)) ?? []
  const [script = ''] = /^(?:node|bun|deno)$/.test(name) ? args.filter(arg => !arg.startsWith('-')) : []
  if (AGENT_PACKAGE.test(script)) return programName(script)
  const asksOnly =
    args.length < 3 && ASKS.test(args.at(-1) ?? '') && (args.length === 1 || /^\w/.test(args[0] ?? ''))
  // Another program of that name changes databases.
  const isOther = id === 'goose' && args.length > 0 && !GOOSE_AGENT.test(args.join(' '))
  return id && !asksOnly && !isOther ? name : undefined
}

/** As in "$(which claude)". */
const WHERE_IT_LIES = /^(?:\$\(|`)\s*(?:which|command -v|type -[pP])\s+([\w-]+)\s*[)`]$/

const ASKS = /^(?:-[vVh]|--version|--help)$/
const GOOSE_AGENT = /^(?:run|session|acp|web|serve|schedule|recipe|term)\b/
const AGENT_PACKAGE =
  /node_modules\/(?:@anthropic-ai\/claude-|@openai\/codex|opencode-ai|@google\/gemini-cli)/

/** Whether a program's text uses an agent as a library. */
export const usesAgent = (text: string): boolean => AGENT_LIBRARY.test(text)

const AGENT_LIBRARY =
  /["'`](?:@anthropic-ai\/claude-(?:agent-sdk|code)|@openai\/codex-sdk|@opencode-ai\/sdk)\b|\b(?:import|from)\s{1,9}claude_(?:agent|code)_sdk\b/
