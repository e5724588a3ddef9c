/** How long an agent's turn takes through the app, beside the same turn through the agent SDK alone. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { query } from '@anthropic-ai/claude-agent-sdk'
import { setContextStore } from '../src/main/files/profile'
import { setUserDataFolder } from '../src/shell/folders'
import { startModel } from './model'
import { openChat } from './office'
import { print, ratio } from './ratio'

const TURNS = 15
const ASKED = 'What do guests order?'

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const folder = join(root, 'project')
const data = join(root, 'data')
mkdirSync(join(folder, '.halvo', 'agents'), { recursive: true })
writeFileSync(
  join(folder, '.halvo', 'agents', 'lead.md'),
  '---\nname: Lead\norchestrator: true\n---\nBe kind.\n',
)
setUserDataFolder(data)
setContextStore(data)
const stopModel = await startModel(root, 'Most guests order one of the first ten dishes. '.repeat(20))

const { office, ask } = openChat(folder, data)
const throughApp = (): Promise<void> => ask(ASKED)

let session: string | undefined
const throughSdk = async (): Promise<void> => {
  const options = {
    cwd: folder,
    resume: session,
    includePartialMessages: true,
    systemPrompt: { type: 'preset', preset: 'claude_code' },
  } as const
  for await (const message of query({ prompt: ASKED, options })) session = message.session_id
}

const timed = async (turn: () => Promise<void>): Promise<number> => {
  const start = performance.now()
  await turn()
  return performance.now() - start
}

// The first ones of each begin a session and load the SDK.
await throughApp()
await throughSdk()
const app: number[] = []
const sdk: number[] = []
// By turns, so that a busy moment of the computer slows down both.
for (let turn = 0; turn < TURNS; turn++) {
  app.push(await timed(throughApp))
  sdk.push(await timed(throughSdk))
}
print('A turn through the app, beside the agent SDK alone', ratio(app, sdk), 'at most 1.1')
office.dispose()
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })
