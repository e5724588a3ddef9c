/** Tries the connection out with one very small request, sent the way an agent's turn is. */
import type { SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { homeFolder } from '../../shell/folders'
import { startClaudeCode } from '../runtimes/agentProcesses'
import { guarded } from '../team/builtInPrompts'
import { claudeExecutable, connectionProblem } from './claudeProgram'
import { sideEnv } from './connection'
import { metered } from './metering'

/** Gives the reply. What it fails with is for the person. */
export const testConnection = async (): Promise<string> => {
  const problem = connectionProblem()
  if (problem) throw new Error(problem)
  const { query } = await import('@anthropic-ai/claude-agent-sdk')
  const session = query({
    prompt: 'Reply with exactly: connected',
    options: {
      model: 'haiku',
      systemPrompt: guarded('Reply with exactly what the user asks for.'),
      tools: [],
      maxTurns: 1,
      persistSession: false,
      settingSources: [],
      cwd: homeFolder(),
      env: sideEnv(),
      pathToClaudeCodeExecutable: claudeExecutable(),
      spawnClaudeCodeProcess: startClaudeCode,
    },
  })
  const { text, error } = await readReply(metered('connection check', session))
  if (error) throw new Error(`The request failed: ${error}`)
  const reply = text?.trim()
  if (!reply) throw new Error('No reply came back.')
  return reply
}

/** Reads up to the result. After one that tells of a failure, the agent SDK would also throw. */
const readReply = async (
  messages: AsyncIterable<SDKMessage>,
): Promise<{ readonly text?: string; readonly error?: string | undefined }> => {
  let error: string | undefined
  for await (const message of messages) {
    // What failed for a moment is forgotten with the next answer.
    if (message.type === 'assistant') error = message.error
    if (message.type !== 'result') continue
    if (message.subtype !== 'success') return { error: message.subtype }
    return message.is_error ? { error: error ?? message.result } : { text: message.result, error }
  }
  return { error }
}
