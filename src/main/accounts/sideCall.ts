/** A short question that the app puts to a cheap model on the side: no tools, one turn, and no session kept. */
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { apiErrorText } from '../../shared/accounts/apiErrors'
import type { OfProject } from '../../shared/accounts/costs'
import { homeFolder } from '../../shell/folders'
import { guarded } from '../agents/builtInPrompts'
import { after } from '../basics/timers'
import { startClaudeCode } from '../runtimes/agentProcesses'
import { agentSdk } from '../runtimes/agentSdk'
import { EVERY_SESSION } from '../runtimes/claudeCode'
import { claudeExecutable, connectionProblem } from './claudeProgram'
import { sideEnv } from './connection'
import { metered } from './metering'

/** The cheapest one. */
export const SIDE_MODEL = 'haiku'

/** Somebody always waits for the answer, and Claude Code would go on trying for many minutes. */
const LONGEST_MS = 120_000

/** The model that answers, and the project that the question is for. */
export type SideQuestion = { readonly model?: string | undefined; readonly of?: OfProject | undefined }

type SideCallOptions = SideQuestion & { readonly folder?: string }

/** Gives the reply, and records its cost under the name. What it fails with is for the person. */
export const sideCall = async (
  name: string,
  role: string,
  prompt: string,
  { folder = homeFolder(), model = SIDE_MODEL, of }: SideCallOptions = {},
): Promise<string> => {
  const problem = connectionProblem()
  if (problem) throw new Error(problem)
  const { query } = await agentSdk()
  const abortController = new AbortController()
  const session = query({
    prompt,
    options: {
      model,
      systemPrompt: guarded(role),
      tools: [],
      maxTurns: 1,
      // Others’ texts in it may name any file with "@".
      verbatimPrompts: true,
      persistSession: false,
      settingSources: [],
      ...EVERY_SESSION,
      cwd: folder,
      env: sideEnv(),
      pathToClaudeCodeExecutable: claudeExecutable(),
      spawnClaudeCodeProcess: startClaudeCode,
      abortController,
    },
  })
  const cancel = after(LONGEST_MS, () => abortController.abort(), { keepAlive: false })
  try {
    return await readReply(metered(name, session, { of }))
  } catch (error) {
    throw abortController.signal.aborted ? new Error('No reply came back.', { cause: error }) : error
  } finally {
    cancel()
  }
}

/** Reads up to the result. After one that tells of a failure, the agent SDK would also throw. */
const readReply = async (messages: AsyncIterable<SDKMessage>): Promise<string> => {
  let kind: string | undefined
  for await (const message of messages) {
    // What failed for a moment is forgotten with the next answer.
    if (message.type === 'assistant') kind = message.error
    if (message.type !== 'result') continue
    if (message.subtype !== 'success') throw failed(message.subtype)
    if (message.is_error) throw failed(kind, apiErrorText(message.result, kind))
    if (kind) throw failed(kind)
    return message.result
  }
  if (kind) throw failed(kind)
  return ''
}

/** The person reads the words; Claude Code's own name for the failure, where it has one, is the cause. */
const failed = (kind = 'unknown', words = ''): Error =>
  new Error(`The request failed: ${words || kind}`, kind === 'unknown' ? {} : { cause: kind })
