/*
 * Kills a child process at random moments while it saves without pause, and reads its files after
 * each kill to see that none is torn. The store is first built into a temporary folder, where
 * plain Node can run it beside the storm script. The runs share that folder, so a later one starts
 * among whatever the killed one before it left.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { build } from 'vite'
import { expect, test, vi } from 'vitest'
import { readJson } from './store'

/** Saves ever larger and smaller records in every way there is, until it is killed. */
const STORM = `
import { saveNow, writeTextSoon } from './store.js'
for (let n = 1; ; n++) {
  const record = { first: n, body: 'x'.repeat((n * 7919) % 300_000), last: n }
  const soon = writeTextSoon('soon.json', JSON.stringify(record))
  void writeTextSoon('both.json', JSON.stringify(record))
  saveNow('now.json', record)
  if (n % 3 === 0) saveNow('both.json', record)
  await soon
  if (n === 1) process.stdout.write('saving')
}
`

test('a process killed amid its saves leaves whole files', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'store-crash-'))
  const log = vi.spyOn(console, 'error')
  try {
    await build({
      configFile: false,
      logLevel: 'error',
      build: { ssr: join(import.meta.dirname, 'store.ts'), outDir: folder, emptyOutDir: false },
    })
    writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
    writeFileSync(join(folder, 'storm.js'), STORM)
    for (let kill = 0; kill < 15; kill++) {
      const child = spawn(process.execPath, ['storm.js'], {
        cwd: folder,
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      const exit = once(child, 'exit')
      // The child writes this word at the end of its first round, so soon.json and now.json are
      // there before the kill.
      await once(child.stdout, 'data')
      await pause(Math.random() * 60)
      child.kill('SIGKILL')
      await exit
      for (const name of ['soon.json', 'now.json', 'both.json']) {
        // A missing file gives the fallback, whose two zeros match, so the checks after the loop
        // are needed: they ask that the files exist and that no read was logged as damaged.
        const { first, last } = readJson(join(folder, name), { first: 0, last: 0 })
        expect(last).toBe(first)
      }
    }
    expect(readdirSync(folder)).toEqual(expect.arrayContaining(['soon.json', 'now.json', 'both.json']))
    expect(log).not.toHaveBeenCalled()
    expect(readdirSync(folder).filter(name => name.includes('damaged'))).toEqual([])
  } finally {
    rmSync(folder, { recursive: true })
  }
})
