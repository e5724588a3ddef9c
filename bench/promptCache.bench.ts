/** How much of a chat's prompts the model's service has in its cache: all that begins as an earlier prompt did. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { plans } from '../src/main/accounts/plans'
import { setAppView } from '../src/main/basics/appView'
import { setContextStore, writeProfile } from '../src/main/files/profile'
import type { Office } from '../src/main/office/office'
import type { View } from '../src/shared/app/view'
import { sum } from '../src/shared/basics/lists'
import { setUserDataFolder } from '../src/shell/folders'
import type { MessagesRequest } from '../test/kit/modelRequest'
import { startModel } from './model'
import { openChat } from './office'
import { print } from './ratio'

const TURNS = 10
const REPLY = 'The menu has forty dishes, and most guests order one of the first ten. '.repeat(5)

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const data = join(root, 'data')
setUserDataFolder(data)
setContextStore(data)
writeProfile({ role: 'Owns a restaurant', preferences: ['short answers'] })

let prompts: string[] = []
const stopModel = await startModel(root, REPLY, ({ body, tools }) => {
  // Claude Code also asks on its own account, without tools.
  if (tools.length) prompts.push(promptOf(body))
})

// What changes meanwhile must not change what was said before.
await measure('Prompt that repeats from turn to turn in a chat', 'developer', (office, turn) => {
  if (turn === TURNS / 2) office.setSettings({ ...office.settings, instructions: 'Prices are in euros.' })
})
await measure('The same in the Focused view, with automatic turns', 'simple', (office, turn) => {
  if (turn === TURNS / 2) office.addLessonAt('business', 'Name each dish as the menu does.', 'The owner')
  if (turn % 2)
    office.noteCorrection({ agentId: 'maya', said: `Not dish ${turn}.`, what: 'The owner sent back “Menu”' })
  else office.maybeLookBack({ asked: true })
})
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })

/** A new project's chat with its lead, where something happens before each message. */
async function measure(
  name: string,
  view: View,
  before: (office: Office, turn: number) => void,
): Promise<void> {
  const folder = join(root, view)
  mkdirSync(join(folder, '.halvo', 'agents'), { recursive: true })
  for (const agent of ['Lead', 'Maya', 'Omar']) {
    const file = join(folder, '.halvo', 'agents', `${agent.toLowerCase()}.md`)
    writeFileSync(
      file,
      `---\nname: ${agent}\n${agent === 'Lead' ? 'orchestrator: true\n' : ''}---\nBe kind.\n`,
    )
  }
  setAppView(view)
  prompts = []
  const { office, ask } = openChat(folder, join(data, view), view === 'simple' ? plans : undefined)
  for (let turn = 1; turn <= TURNS; turn++) {
    before(office, turn)
    await ask(`What do guests order on day ${turn}?`)
  }
  const turns = TURNS + office.autoToday()
  office.dispose()

  if (prompts.length < turns) throw new Error(`The model was asked only ${prompts.length} times.`)
  const later = prompts.slice(1)
  // Automatic turns have conversations of their own, between those with the person.
  const earlier = (at: number): readonly string[] => prompts.slice(0, at + 1)
  const repeated = sum(
    later.map((prompt, at) => Math.max(...earlier(at).map(one => sharedStart(one, prompt)))),
  )
  const share = repeated / sum(later.map(({ length }) => length))
  print(`${name} (${turns} turns)`, `${(share * 100).toFixed(1)} %`, '95 %')
}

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
