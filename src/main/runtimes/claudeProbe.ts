/** Asks Claude Code whether it is signed in, without a prompt and without cost. */
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { homeFolder } from '../../shell/folders'
import { startClaudeCode } from './agentProcesses'
import { agentSdk } from './agentSdk'
import { EVERY_SESSION } from './claudeCode'
import type { Environment } from './installFolders'

type ClaudeProbe =
  /** Signed in. When that is unclear, the service hasn't confirmed it: the sign-in may have been revoked. */
  | { readonly kind: 'connected' | 'unclear'; readonly plan: string; readonly email: string | undefined }
  | { readonly kind: 'signedOut' }
  | { readonly kind: 'problem'; readonly message: string }

const ANSWER_MS = 30_000

/** It never fails; whatever goes wrong is a problem with a sentence for the person. */
export const probeClaude = async (program: string, env: Environment): Promise<ClaudeProbe> => {
  const stop = new AbortController()
  const stopped = new Promise<undefined>(resolve => {
    stop.signal.addEventListener('abort', () => resolve(undefined))
  })
  const limit = setTimeout(() => stop.abort(), ANSWER_MS)
  try {
    const { query } = await agentSdk()
    // No message ever comes: the session lasts until it is stopped.
    const noPrompt = { next: async () => ({ done: true, value: await stopped }) as const }
    const session = query({
      prompt: { [Symbol.asyncIterator]: () => noPrompt },
      options: probeOptions(program, env, stop),
    })
    const start = await Promise.race([session.initializationResult(), stopped])
    if (!start) return { kind: 'problem', message: 'Claude Code took too long to answer.' }

    const { email, subscriptionType, apiKeySource, tokenSource = 'none' } = start.account
    if (!email && !subscriptionType && !apiKeySource && tokenSource === 'none') return { kind: 'signedOut' }

    // Only the service hands out limits, so they confirm the sign-in. An answer without them leaves it open.
    const usage = await Promise.race([
      session.usage_EXPERIMENTAL_MAY_CHANGE_DO_NOT_RELY_ON_THIS_API_YET({ skipBehaviors: true }),
      stopped,
    ]).catch(() => undefined)
    const subscription = subscriptionType || usage?.subscription_type || undefined
    return {
      kind: usage?.rate_limits_available && subscription ? 'connected' : 'unclear',
      plan: subscription || email ? planName(subscription) : 'Claude Console',
      email,
    }
  } catch (error) {
    const why = process.env.DEBUG_CONNECT ? ` (${String(error).slice(0, 120)})` : ''
    return { kind: 'problem', message: `Claude Code didn't start. Try updating it, then check again.${why}` }
  } finally {
    clearTimeout(limit)
    stop.abort()
  }
}

const probeOptions = (program: string, env: Environment, abortController: AbortController): Options => ({
  pathToClaudeCodeExecutable: program,
  spawnClaudeCodeProcess: startClaudeCode,
  abortController,
  cwd: homeFolder(),
  // Nothing of the person's own set-up takes part.
  persistSession: false,
  settingSources: [],
  ...EVERY_SESSION,
  allowedTools: [],
  mcpServers: {},
  strictMcpConfig: true,
  env: {
    ...env,
    ENABLE_CLAUDEAI_MCP_SERVERS: 'false',
    CLAUDE_CODE_AUTO_CONNECT_IDE: '0',
    CLAUDE_CODE_IDE_SKIP_AUTO_INSTALL: '1',
  },
})

/** A plan's name from what Claude Code calls it, such as "max". */
const planName = (subscription?: string): string => {
  if (!subscription) return 'Claude account'
  if (/^claude/i.test(subscription)) return subscription
  return `Claude ${subscription.charAt(0).toUpperCase()}${subscription.slice(1)}`
}
