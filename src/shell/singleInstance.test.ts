/*
 * Tests the lock between real processes: a small program is built once, then started several times
 * on one shared folder, and its printed words show who got the lock. The last two cases call the
 * lock in the test's own process, each with a different path. Children are recorded as they start,
 * so that they are killed before the folder is removed.
 */
import { execFile, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { takeInstanceLock } from './singleInstance'

const folder = mkdtempSync(join(tmpdir(), 'halvo-lock-'))
const started: ChildProcess[] = []

/**
 * A program that takes the lock of a folder, says what came of it, and repeats what later starts hand over. Told to
 * end, it takes its time.
 */
const PROGRAM = `
import { takeInstanceLock } from '${join(import.meta.dirname, 'singleInstance')}'
let ending = false
process.on('SIGTERM', () => {
  ending = true
  console.log('ending')
  setTimeout(() => process.exit(), 500)
})
const hear = words => console.log('heard ' + words.join(' '))
const first = await takeInstanceLock(process.env.FOLDER, hear, () => ending)
console.log(first ? 'first' : 'second')
if (first) setInterval(() => {}, 1000)
`

beforeAll(async () => {
  const entry = join(folder, 'program.ts')
  writeFileSync(entry, PROGRAM)
  const output = { entryFileNames: 'program.mjs' }
  await build({
    configFile: false,
    logLevel: 'silent',
    build: { ssr: entry, outDir: folder, emptyOutDir: false, rolldownOptions: { output } },
  })
})

afterAll(() => {
  for (const child of started) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

const start = (...words: string[]) => {
  const child = execFile(process.execPath, [join(folder, 'program.mjs'), ...words], {
    env: { FOLDER: folder },
  })
  started.push(child)
  // Output adds up from the start of the process, so `says` also finds words printed before it was
  // called.
  let said = ''
  child.stdout?.on('data', (text: string) => (said += text))
  return { child, says: (text: string) => expect.poll(() => said).toContain(text) }
}

it('gives the lock to one start, hands over the words of the next, and survives an end and a kill', async () => {
  const first = start()
  await first.says('first')
  await start('halvo://auth/x').says('second')
  await first.says('heard halvo://auth/x')

  first.child.kill()
  await first.says('ending')
  // The first engine is still in its 500 ms of ending. It answers so and holds the connection
  // until it exits; only then does this start try to listen again.
  const next = start()
  await next.says('first')
  await expect.poll(() => first.child.exitCode).toBe(0)

  next.child.kill('SIGKILL')
  // A killed engine leaves its socket behind, so six starts compete to take it over. The five that
  // lose have no timer to keep them alive and exit, which leaves one without an exit code.
  const rush = Array.from({ length: 6 }, () => start())
  for (const { says } of rush) await says('s') // Both "first" and "second" hold one.
  await expect.poll(() => rush.filter(({ child }) => child.exitCode === null).length).toBe(1)
})

it('takes the lock of an engine that ends before it has answered', async () => {
  const data = join(folder, 'ending')
  mkdirSync(data)
  // It stops listening at the first connection and hangs up without a word, so the hand-over fails
  // and the start must try for the lock again.
  const ending = createServer(socket => {
    ending.close()
    socket.destroy()
  }).listen(join(data, 'instance.sock'))
  await once(ending, 'listening')
  const lock = takeInstanceLock(
    data,
    () => undefined,
    () => false,
  )
  expect(await lock).toBe(true)
})

it('says so when nothing can be written in the folder', async () => {
  // The parent is the program's source, a file and not a folder, so making a folder beneath it
  // fails with ENOTDIR.
  const inFile = join(folder, 'program.ts', 'data')
  const lock = takeInstanceLock(
    inFile,
    () => undefined,
    () => false,
  )
  await expect(lock).rejects.toThrow(`Halvo keeps its data in ${inFile}, and can't write there (ENOTDIR).`)
})
