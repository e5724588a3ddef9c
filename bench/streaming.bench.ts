/** How smooth the window stays while eight agents write 100 words a second each. */
import { once } from 'node:events'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { endEngine, startEngine, windowPage } from '../test/kit/engine'
import { print } from './ratio'

const AGENTS = 8
const WORDS_A_SECOND = 100
const SECONDS = 10

/** A frame of a screen that draws 60 a second, with the clock's own rounding. */
const FRAME_MS = 16.7 + 1

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const project = { id: 'bench', name: 'Bench', folder: join(folder, 'project') }
const agentFiles = join(project.folder, '.halvo', 'agents')
await mkdir(agentFiles, { recursive: true })
for (let number = 1; number <= AGENTS; number++) {
  const lead = number === 1 ? 'orchestrator: true\n' : ''
  await writeFile(
    join(agentFiles, `agent-${number}.md`),
    `---\nname: Agent ${number}\n${lead}---\nYou write.\n`,
  )
}
const userData = join(folder, 'data')
await mkdir(userData)
await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))

const model = createServer((request, response) => {
  request.resume()
  if (request.url?.startsWith('/v1/messages')) void write(response)
  else response.end('{}')
}).listen(0, '127.0.0.1')
await once(model, 'listening')

const engine = startEngine([`--user-data-dir=${userData}`], {
  ANTHROPIC_BASE_URL: `http://127.0.0.1:${(model.address() as AddressInfo).port}`,
  ANTHROPIC_API_KEY: 'sk-bench',
  CLAUDE_CONFIG_DIR: join(folder, 'claude'),
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
})
const page = await windowPage(userData, engine)
await page.evaluate(() => localStorage.setItem('halvo:lastProject', 'bench'))
await page.reload()
await page.waitForSelector('textarea')
const frames = await page.evaluate(watchFrames, AGENTS, SECONDS * 1000)
const kept = frames.filter(ms => ms <= FRAME_MS).length / frames.length
print('Frames kept while eight agents write', `${(kept * 100).toFixed(1)} %`, '95 %')
const keys = await page.evaluate(pressKeys, 200)
const shown = keys.filter(ms => ms <= FRAME_MS).length / keys.length
print('Key presses shown by the next frame meanwhile', `${(shown * 100).toFixed(1)} %`, '95 %')
await endEngine(engine)
model.close()
model.closeAllConnections()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

/** Has every agent answer, and times the frames once all of them write. */
async function watchFrames(agents: number, duration: number): Promise<number[]> {
  const writing = new Set<string>()
  const allWrite = new Promise<void>(resolve => {
    app.onEvent((_, event) => {
      if (event.type === 'delta') writing.add(event.agentId)
      if (writing.size === agents) resolve()
    })
  })
  for (let number = 1; number <= agents; number++) {
    app.act('bench', { type: 'send', agentId: `agent-${number}`, text: 'Write.' })
  }
  await allWrite
  const frames: number[] = []
  let last = await new Promise(requestAnimationFrame)
  for (const end = last + duration; last < end;) {
    const now = await new Promise<number>(requestAnimationFrame)
    frames.push(now - last)
    last = now
  }
  return frames
}

/** Types into the composer, and times each letter until the frame that shows it begins. */
async function pressKeys(count: number): Promise<number[]> {
  document.querySelector('textarea')?.focus()
  const took: number[] = []
  for (let key = 0; key < count; key++) {
    await new Promise(resolve => setTimeout(resolve, 20 + Math.random() * 20))
    const pressed = performance.now()
    document.execCommand('insertText', false, 'a')
    await new Promise(requestAnimationFrame)
    took.push(performance.now() - pressed)
  }
  return took
}

/** Answers as the model does, word by word, for longer than the frames are watched. */
async function write(response: ServerResponse): Promise<void> {
  const send = (event: { readonly type: string }): boolean =>
    response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`)
  const usage = { input_tokens: 1, output_tokens: 1 }
  const message = { id: 'msg', type: 'message', role: 'assistant', model: 'claude', content: [], usage }
  response.writeHead(200, { 'content-type': 'text/event-stream' })
  send({ type: 'message_start', message } as { type: string })
  send({ type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } } as {
    type: string
  })
  for (let word = 0; word < WORDS_A_SECOND * SECONDS * 3 && !response.destroyed; word++) {
    const text = word % 40 === 39 ? 'word.\n\n' : 'word '
    send({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } } as { type: string })
    await wait(1000 / WORDS_A_SECOND)
  }
  response.destroy()
}
