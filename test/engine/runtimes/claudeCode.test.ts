/*
 * Runs Claude Code through its SDK against a scripted model, to pin down the behaviour that the
 * app builds on: streaming, permissions, retries and errors. A test first lays down the model's
 * replies, then `turn` sends one prompt and collects the messages until the stream ends.
 * `permissions` stands in for the person who is asked. What the model was sent can be read from
 * `model.requests` afterwards.
 */
import { query } from '@anthropic-ai/claude-agent-sdk'
import type { CanUseTool, Options, PermissionMode, SDKMessage } from '@anthropic-ai/claude-agent-sdk'
import { expect, test } from 'vitest'
import { atEnd } from '../../kit/cleanup'
import { cut, failure, hold, scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'

test('an answer arrives in pieces, while the model is still speaking', async () => {
  const model = await scriptedModel()
  // The second half is held back until the first has been heard. If the answer came in one piece
  // at the end, nothing would release it and the turn could not finish.
  const held = hold()
  model.replies('Good morning', held, ' and good night.')

  let heard = ''
  const messages = await turn('Hello?', { includePartialMessages: true }, message => {
    // Partial messages also report starts and stops; just the text deltas add up to the answer.
    if (message.type !== 'stream_event' || message.event.type !== 'content_block_delta') return
    if (message.event.delta.type === 'text_delta') heard += message.event.delta.text
    // The rest can't come before this lets it.
    if (heard === 'Good morning') held.release()
  })

  expect(heard).toBe('Good morning and good night.')
  expect(messages.at(-1)).toMatchObject({ type: 'result', is_error: false, result: heard })
  expect(model.requests.map(request => request.text)).toEqual(['Hello?'])
})

test('a command waits for permission, and the model gets its result', async () => {
  const project = await temporaryProject()
  const model = await scriptedModel()
  // The tool call ends the first answer, and the text answers the request that carries the tool's
  // result.
  model.replies(tool('Bash', { command: 'mkdir made && ls' }), 'Made it.')

  const { asked, canUseTool } = permissions()
  const messages = await turn('Make a folder.', { cwd: project.folder, canUseTool })

  expect(asked).toEqual(['Bash'])
  // The second request is the output of `ls`, which shows that the command ran in the project's
  // folder and after the permission.
  expect(model.requests.map(request => request.text)).toEqual(['Make a folder.', 'README.md\nmade'])
  expect(messages.at(-1)).toMatchObject({ result: 'Made it.' })
})

// Where the service's own safety check is missing, plan mode asks only with this setting.
const settings = { useAutoModeDuringPlan: false }

test.each<[PermissionMode, readonly string[]]>([
  ['default', ['Write', 'Bash']],
  ['acceptEdits', ['Bash']],
  ['plan', ['Write', 'Bash']],
  ['bypassPermissions', []],
])('the mode "%s" asks for %j', async (permissionMode, expected) => {
  const project = await temporaryProject()
  const model = await scriptedModel()
  // Both calls are in one answer, so the order of the questions is that of the calls.
  model.replies([
    tool('Write', { file_path: `${project.folder}/a.txt`, content: 'a' }),
    tool('Bash', { command: 'node --eval 1' }),
  ])

  const { asked, canUseTool } = permissions()
  await turn('Go on.', {
    cwd: project.folder,
    permissionMode,
    allowDangerouslySkipPermissions: true,
    settings,
    canUseTool,
  })

  expect(asked).toEqual(expected)
  // The file is written in all four modes, plan mode included, because `canUseTool` allows
  // whatever it is asked.
  expect(await project.read('a.txt')).toBe('a')
})

test('what fails for a moment is tried again', async () => {
  const model = await scriptedModel()
  // An overloaded service comes first, then an answer that breaks off, then a whole one. The
  // result is the last text alone, so the broken half is not joined to it.
  model.replies(failure(529), 'Half of it', cut, 'All of it.')

  const messages = await turn('Go on.')

  expect(messages).toContainEqual(expect.objectContaining({ subtype: 'api_retry', error: 'overloaded' }))
  expect(messages.at(-1)).toMatchObject({ is_error: false, result: 'All of it.' })
})

test('what fails for good ends the turn with its reason, and the next turn has its own script', async () => {
  const model = await scriptedModel()
  // The pattern waits for a matching prompt. `Odd.` doesn't match and takes the failure, which
  // leaves the second turn to the pattern.
  model.on(/capital of France/, 'Paris.')
  model.replies(failure(400, 'The prompt is odd.'))

  expect((await turn('Odd.')).at(-1)).toMatchObject({
    is_error: true,
    result: 'API Error: 400 The prompt is odd.',
  })
  expect((await turn('What is the capital of France?')).at(-1)).toMatchObject({ result: 'Paris.' })
})

// `test.fails` passes only when its test fails, so the request without a reply has to count as a
// failure of the test.
test.fails('a turn that no script answers fails the test', async () => {
  await scriptedModel()
  expect((await turn('Anyone there?')).at(-1)).toMatchObject({ is_error: true })
})

/** Runs one turn of the real Claude Code and gives all it reported. */
async function turn(
  prompt: string,
  options: Options = {},
  onMessage: (message: SDKMessage) => void = () => {},
): Promise<readonly SDKMessage[]> {
  const messages: SDKMessage[] = []
  const claude = query({ prompt, options })
  // Registered before the first message is read, so the program is closed even when the loop
  // throws.
  atEnd(() => claude.close())
  try {
    for await (const message of claude) {
      messages.push(message)
      onMessage(message)
    }
  } catch (error) {
    // An error result is also thrown once it has been reported.
    if (messages.at(-1)?.type !== 'result') throw error
  }
  return messages
}

/** Allows everything, and notes what it was asked for. */
function permissions(): { readonly asked: readonly string[]; readonly canUseTool: CanUseTool } {
  // The caller holds this same array, which fills while the turn runs, so it is complete once
  // `turn` has returned.
  const asked: string[] = []
  return {
    asked,
    canUseTool: (name, input) => {
      asked.push(name)
      // The input goes back unchanged, so the tool does exactly what the model asked for.
      return Promise.resolve({ behavior: 'allow', updatedInput: input })
    },
  }
}
