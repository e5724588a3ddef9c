import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../test/kit/project'

test('commands work one after the other, even when the first is killed at work', async () => {
  const folder = await temporaryFolder()
  const log = join(folder, 'log')
  // A copy has turns of its own: the test doesn't wait for commands of this folder.
  const copy = join(folder, 'oneAtATime.mjs')
  copyFileSync(new URL('oneAtATime.js', import.meta.url), copy)
  const script = `
    import { appendFileSync, existsSync } from 'node:fs'
    import { setTimeout as wait } from 'node:timers/promises'
    import { oneAtATime } from ${JSON.stringify(pathToFileURL(copy).href)}
    const log = ${JSON.stringify(log)}
    await oneAtATime(async () => {
      const isFirst = !existsSync(log)
      appendFileSync(log, 'begins ')
      await wait(200)
      if (isFirst) process.kill(process.pid, 'SIGKILL')
      appendFileSync(log, 'ends ')
    })
  `
  const commands = Array.from({ length: 4 }, () =>
    spawn(process.execPath, ['--input-type=module', '-e', script]),
  )
  await Promise.all(commands.map(command => once(command, 'exit')))
  expect(readFileSync(log, 'utf8')).toBe('begins begins ends begins ends begins ends ')
})

test('an app that was started from a folder counts as running until it ends, however it does', async () => {
  const folder = await temporaryFolder()
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  for (const name of ['oneAtATime.js', 'running.js']) {
    copyFileSync(new URL(name, import.meta.url), join(folder, name))
  }
  const running = pathToFileURL(join(folder, 'running.js')).href
  const { isRunning } = await import(running)
  expect(await isRunning()).toBe(false)
  const script = `
    import { markRunning } from ${JSON.stringify(running)}
    await markRunning()
    setInterval(() => {}, 1000)
  `
  const start = () => spawn(process.execPath, ['--input-type=module', '-e', script])
  const first = start()
  await expect.poll(isRunning).toBe(true)
  const second = start()
  for (const app of [first, second]) {
    await expect.poll(isRunning, { timeout: 20_000 }).toBe(true)
    app.kill('SIGKILL')
    await once(app, 'exit')
  }
  expect(await isRunning()).toBe(false)
})
