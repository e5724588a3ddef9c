/** How long a chat of 100,000 messages takes to open, against one of 50. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { ChatMessage } from '../src/shared/chat/chat'
import { storageKey } from '../src/window/app/state/local'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { print, ratio, thorough } from './ratio'

const RUNS = thorough(40, 10)
/**
 * The names become those of the agents, their files and their logs, and `openChat` looks for them
 * in the page.
 */
const CHATS = { Short: 50, Long: 100_000 }

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const project = { id: 'bench', name: 'Bench', folder: join(folder, 'project') }
const userData = join(folder, 'data')
const agents = join(project.folder, '.halvo', 'agents')
/**
 * The folder is named after the project's id, and each agent's log in it after the agent.
 */
const logs = join(userData, 'projects', project.id, 'messages')
for (const path of [agents, logs]) await mkdir(path, { recursive: true })
await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))
await writeFile(join(agents, 'lead.md'), '---\nname: Lead\norchestrator: true\n---\nYou lead.\n')
for (const [name, length] of Object.entries(CHATS)) {
  await writeFile(join(agents, `${name}.md`), `---\nname: ${name}\n---\nYou write.\n`)
  await writeFile(join(logs, `${name}.jsonl`), chat(length))
}

const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: 'developer' })
const page = await windowPage(userData, engine)
// Storage can be written only once the page exists; the reload at the start of each run makes use
// of it.
await page.evaluate(key => localStorage.setItem(key, 'bench'), storageKey('lastProject'))
const took = { Short: [] as number[], Long: [] as number[] }
for (let run = 0; run < RUNS; run++) {
  // Each run begins with a page that has shown neither.
  await page.reload()
  await page.waitForSelector('.composer textarea')
  // The order swaps with each run, so that being the first chat opened after a reload falls on
  // both equally often when the number of runs is even.
  for (const name of run % 2 ? (['Short', 'Long'] as const) : (['Long', 'Short'] as const)) {
    // Goes to the lead's chat first and drops that time. If the measured chat were still open, its
    // message field would be found at once and the wait would end too early.
    await page.evaluate(openChat, 'Lead')
    took[name].push(await page.evaluate(openChat, name))
  }
}
print('Opening a chat of 100,000 messages, against 50', ratio(took.Long, took.Short), 'at most 1.2')
await endEngine(engine)
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

/**
 * Five messages repeat: a question, three tool calls and an answer. So 50 messages hold 10, 30 and
 * 10, and 100,000 hold 20,000, 60,000 and 20,000: the mix is the same and only the length differs.
 */
function chat(length: number): string {
  const messages = Array.from({ length }, (_, at): ChatMessage => {
    const id = String(at)
    if (at % 5 === 0) return { id, at, kind: 'user', text: `Question ${at}?` }
    if (at % 5 === 4)
      return { id, at, kind: 'assistant', text: `Answer ${at}.\n\n- One\n- **Two**, and \`three\`` }
    return { id, at, kind: 'tool', name: 'Read', summary: 'menu.md', toolUseId: id, input: '', done: true }
  })
  // One JSON object to a line, the last one ended by a line break too.
  return messages.map(m => `${JSON.stringify({ t: 'add', m })}\n`).join('')
}

/** From the click on an agent to the frame that shows its chat. */
async function openChat(name: string): Promise<number> {
  // Takes the first button whose text contains the name, so no other button ahead of it in the
  // navigation may contain that word.
  const row = [...document.querySelectorAll('nav button')].find(({ textContent }) =>
    textContent.includes(name),
  )
  const started = performance.now()
  if (row instanceof HTMLElement) row.click()
  // The message field carries the agent's name in its label, which tells the new chat from the one
  // shown before.
  while (!document.querySelector(`[aria-label="Message ${name}"]`)) await new Promise(requestAnimationFrame)
  // A frame's callback runs before that frame is painted. The next callback comes after it, so the
  // time includes drawing the chat.
  await new Promise(requestAnimationFrame)
  return performance.now() - started
}
