/** Eight agents that write 100 words a second each, and how smooth the window stays meanwhile. */
import { once } from 'node:events'
import { mkdir, writeFile } from 'node:fs/promises'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'

const AGENTS = Array.from({ length: 8 }, (_, place) => `agent-${place + 1}`)
const WORDS_A_SECOND = 100

/** Longer than any frames are watched. */
const SECONDS = 40

/** A frame of a screen that draws 60 a second, with the clock's own rounding. */
const FRAME_MS = 16.7 + 1

/** Gives a project its agents; the first leads. */
export const hireWriters = async (projectFolder: string): Promise<void> => {
  const files = join(projectFolder, '.halvo', 'agents')
  await mkdir(files, { recursive: true })
  for (const [place, id] of AGENTS.entries()) {
    const lead = place === 0 ? 'orchestrator: true\n' : ''
    await writeFile(join(files, `${id}.md`), `---\nname: Agent ${place + 1}\n${lead}---\nYou write.\n`)
  }
}

/** Starts their model. Gives the environment for the engine, and what ends the model. */
export const startWritingModel = async (folder: string) => {
  const model = createServer((request, response) => {
    request.resume()
    if (request.url?.startsWith('/v1/messages')) void write(response)
    else response.end('{}')
  }).listen(0, '127.0.0.1')
  await once(model, 'listening')
  return {
    env: {
      ANTHROPIC_BASE_URL: `http://127.0.0.1:${(model.address() as AddressInfo).port}`,
      ANTHROPIC_API_KEY: 'sk-bench',
      CLAUDE_CONFIG_DIR: join(folder, 'claude'),
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    },
    end: (): void => {
      model.close()
      model.closeAllConnections()
    },
  }
}

/** Has every agent answer, and waits until all of them write. */
export const allWrite = (page: Page, projectId: string): Promise<void> =>
  page.evaluate(
    (project, agents) =>
      new Promise<void>(resolve => {
        const writing = new Set<string>()
        app.onEvent((_, event) => {
          if (event.type === 'delta') writing.add(event.agentId)
          if (writing.size === agents.length) resolve()
        })
        for (const agentId of agents) app.act(project, { type: 'send', agentId, text: 'Write.' })
      }),
    projectId,
    AGENTS,
  )

/** How long each frame takes, for so many milliseconds. */
export const timeFrames = (page: Page, duration: number): Promise<number[]> =>
  page.evaluate(async ms => {
    const frames: number[] = []
    let last = await new Promise(requestAnimationFrame)
    for (const end = last + ms; last < end;) {
      const now = await new Promise<number>(requestAnimationFrame)
      frames.push(now - last)
      last = now
    }
    return frames
  }, duration)

/** The share of these times that fit into one frame. */
export const withinAFrame = (times: readonly number[]): string =>
  `${((times.filter(ms => ms <= FRAME_MS).length / times.length) * 100).toFixed(1)} %`

/** Answers as the model does, word by word. */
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
  for (let word = 0; word < WORDS_A_SECOND * SECONDS && !response.destroyed; word++) {
    const text = word % 40 === 39 ? 'word.\n\n' : 'word '
    send({ type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } } as { type: string })
    await wait(1000 / WORDS_A_SECOND)
  }
  response.destroy()
}
