/** How much of a chat's prompts the model's service has in its cache: all that begins as the prompt before did. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setContextStore, writeProfile } from '../src/main/files/profile'
import { setUserDataFolder } from '../src/shell/folders'
import type { MessagesRequest } from '../test/kit/modelRequest'
import { startModel } from './model'
import { openOffice } from './office'
import { print } from './ratio'

const TURNS = 10
const REPLY = 'The menu has forty dishes, and most guests order one of the first ten. '.repeat(5)

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const folder = join(root, 'project')
const data = join(root, 'data')
mkdirSync(join(folder, '.halvo', 'agents'), { recursive: true })
for (const name of ['Lead', 'Maya', 'Omar']) {
  const file = join(folder, '.halvo', 'agents', `${name.toLowerCase()}.md`)
  writeFileSync(file, `---\nname: ${name}\n${name === 'Lead' ? 'orchestrator: true\n' : ''}---\nBe kind.\n`)
}
setUserDataFolder(data)
setContextStore(data)
writeProfile({ role: 'Owns a restaurant', preferences: ['short answers'] })

const prompts: string[] = []
const stopModel = await startModel(root, REPLY, ({ body, tools }) => {
  // Claude Code also asks on its own account, without tools.
  if (tools.length) prompts.push(promptOf(body))
})

let onIdle = (): void => undefined
const office = openOffice(folder, data, event => {
  if (event.type === 'busy' && !event.busy) onIdle()
})
for (let turn = 1; turn <= TURNS; turn++) {
  const idle = new Promise<void>(resolve => {
    onIdle = resolve
  })
  // What changes meanwhile must not change what was said before.
  if (turn === TURNS / 2) office.setSettings({ ...office.settings, instructions: 'Prices are in euros.' })
  office.act({ type: 'send', agentId: 'lead', text: `What do guests order on day ${turn}?` })
  await idle
}

let repeated = 0
let all = 0
for (const [at, prompt] of prompts.entries()) {
  const before = prompts[at - 1]
  if (before === undefined) continue
  repeated += sharedStart(before, prompt)
  all += prompt.length
}
if (prompts.length < TURNS) throw new Error(`The model was asked only ${prompts.length} times.`)
print('Prompt that repeats from turn to turn in a chat', `${((repeated / all) * 100).toFixed(1)} %`, '95 %')
office.dispose()
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })

/** What the service compares, in its order. A text counts the same whether it is sent as a block or not. */
function promptOf({ tools, system, messages }: MessagesRequest): string {
  const asBlocks = messages.map(({ role, content }) => ({
    role,
    content: typeof content === 'string' ? [{ type: 'text', text: content }] : content,
  }))
  return JSON.stringify([tools, system, asBlocks], (key, value: unknown) =>
    key === 'cache_control' ? undefined : value,
  )
}

function sharedStart(one: string, other: string): number {
  let length = 0
  while (length < one.length && one[length] === other[length]) length++
  return length
}
