import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { isRunning } from '../../kit/isRunning'
import { hold, scriptedModel, tool, usage } from '../../kit/model'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import { TEAM_FILES } from '../../kit/team'

const SETTINGS = {
  checks: { command: 'test ! -f c.txt -o -f fixed', auto: true, maxFixes: 2 },
  defaults: { permissionMode: 'bypassPermissions' },
}

test('a kill loses neither a turn’s edits and tokens nor the fix that waits behind it, and ends the dev server', async () => {
  const server = join(await temporaryFolder(), 'server')
  const settings = { ...SETTINGS, dev: { command: `echo $$ > ${server}; sleep 600; true`, url: '' } }
  const project = await temporaryProject({
    files: { ...TEAM_FILES, 'a.txt': 'before', '.halvo/settings.json': JSON.stringify(settings) },
  })
  const pathOf = (file: string): string => join(project.folder, file)
  const write = (file: string) => tool('Write', { file_path: pathOf(file), content: 'after' })
  const big = usage({ input_tokens: 100_000 })
  const model = await scriptedModel()
  model.on(() => true, 'Finished.')
  model.on(/Do c\./, write('c.txt'))
  model.on(
    /Do d\./,
    [big, tool('Read', { file_path: pathOf('a.txt') })],
    [big, write('a.txt')],
    [big, tool('Bash', { command: 'touch began; sleep 60' })],
  )
  model.on(/interrupted by an app restart/, write('fixed'))
  const running = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
  const office = () => running.page.evaluate(async () => (await app.getSnapshot()).offices.project)
  await running.page.evaluate(() => {
    app.act('project', { type: 'trust_folder', trusted: true })
    for (const id of ['c', 'd']) {
      app.act('project', {
        type: 'card_save',
        card: { id, title: id, description: `Do ${id}.`, assignee: 'ada' },
      })
      app.act('project', { type: 'card_move', id, column: 'doing' })
    }
  })
  await running.page.evaluate(() => app.devStart('project'))
  await expect.poll(() => existsSync(pathOf('began')) && existsSync(server)).toBe(true)
  const asked = model.requests.length
  await running.kill()
  await expect.poll(async () => (await office())?.tasks.map(({ status }) => status)).toEqual(['done', 'done'])

  await expect.poll(() => isRunning(Number(readFileSync(server, 'utf8')))).toBe(false)
  const prompts = model.requests.slice(asked).map(({ text }) => text)
  // What the session may not have heard before the kill follows.
  expect(prompts[0]).toMatch(/^You were interrupted by an app restart; continue where you left off\./)
  expect(prompts).toContainEqual(expect.stringContaining("The project's checks failed"))
  const { tasks = [], turns = [], messages } = (await office()) ?? {}
  expect(tasks[1]?.changedFiles).toEqual(['a.txt', 'fixed'])
  expect(tasks[1]?.tokens).toBeGreaterThan(300_000)
  expect(turns.flatMap(({ files }) => files.map(({ path }) => path))).toContain(pathOf('a.txt'))
  expect(messages?.ada?.filter(line => line.kind === 'tool' && !line.done)).toEqual([])
})

test('an agent’s program ends with a killed app, in the middle of its answer', async () => {
  const model = await scriptedModel()
  const held = hold()
  model.replies('One moment.', held)
  const { page, engine } = await startApp({ project: await temporaryProject() })
  await page.locator('.composer textarea').fill('Hello?')
  await page.keyboard.press('Enter')
  await held.reached
  const ofClaude = ['-P', String(engine.pid), '-f', 'stream-json']
  const program = execFileSync('pgrep', ofClaude, { encoding: 'utf8' }).trim()
  const exit = once(engine, 'exit')
  engine.kill('SIGKILL')
  await exit
  await expect.poll(() => isRunning(program)).toBe(false)
})
