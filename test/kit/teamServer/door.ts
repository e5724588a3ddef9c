/** Starts the run's one team server when the first test asks for it, and ends it with the run. */
import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { fileURLToPath } from 'node:url'

/** Where the tests' processes ask. */
export const DOOR = 'TEAM_SERVER_DOOR'

export type Opened = { readonly url: string; readonly key: string; readonly owner: string }

const SCRIPT = fileURLToPath(new URL('../../../scripts/teamServer.js', import.meta.url))

/** Answers what ends the server. */
export const keepDoor = async (): Promise<() => void> => {
  let server: ReturnType<typeof start> | undefined
  const door = createServer((_request, response) => {
    server ??= start()
    server.opened.then(
      opened => response.end(JSON.stringify(opened)),
      error => response.writeHead(500).end(String(error)),
    )
  })
  await new Promise<void>(resolve => door.listen(0, '127.0.0.1', resolve))
  process.env[DOOR] = `http://127.0.0.1:${(door.address() as AddressInfo).port}`
  return () => {
    door.close()
    server?.program.kill()
  }
}

const start = () => {
  const owner = randomUUID()
  const program = spawn(process.execPath, [SCRIPT], {
    env: { ...process.env, TEAM_SERVER_OWNER: owner },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  // Its packages report whatever is refused, and the tests have much refused. Only how it ended is worth reading.
  let complaint = ''
  program.stderr?.on('data', (words: Buffer) => {
    complaint = (complaint + words.toString()).slice(-2000)
  })
  const opened = new Promise<Opened>((resolve, reject) => {
    let said = ''
    program.stdout?.on('data', (words: Buffer) => {
      said += words.toString()
      const [, url, key] = /URL=(\S+)\n.*KEY=(\S+)\n/.exec(said) ?? []
      if (url && key) resolve({ url, key, owner })
    })
    program.once('exit', code => reject(new Error(`The team server ended with ${code}:\n${complaint}`)))
  })
  return { program, opened }
}
