import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { hold, scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { propose, TEAM_FILES } from '../../kit/team'

test('the person runs what the lead proposes and answers its agent, and the work outlasts a kill of the app', async () => {
  const model = await scriptedModel()
  model.on(
    /We need a menu/,
    [propose('ada', 'Lunch menu', 'menu.md'), propose('ben', 'Jingle', 'song.txt')],
    'Two drafts are waiting for you.',
  )
  model.on(/New task from/, tool('mcp__workspace__ask_user', { question: 'Soup or fish?' }))
  const works = hold()
  model.on(/Their answer: Soup/, tool('Bash', { command: 'echo Soup' }), 'Nearly there.', works)
  model.on(
    /interrupted by an app restart/,
    tool('mcp__workspace__finish_card', { status: 'done' }),
    'It has soup.',
  )
  model.on(/Ada finished[^]*It has soup\./, 'The menu is ready for your review.')
  const project = await temporaryProject({ files: TEAM_FILES })
  const app = await startApp({ project, env: { APP_VIEW_DEFAULT: 'developer' } })
  const write = async (text: string): Promise<void> => {
    await app.page.locator('.composer textarea').fill(text)
    await app.page.keyboard.press('Enter')
  }
  const sees = (text: string): Promise<unknown> => app.page.locator(`::-p-text(${text})`).wait()
  const openChat = (name: string): Promise<void> => app.page.locator(`.sidebar ::-p-text(${name})`).click()

  await write('We need a menu.')
  await sees('Two drafts are waiting for you.')
  await app.page.locator('.task-card[aria-label="Jingle"] [aria-label="Dismiss"]').click()
  await app.page.locator('.task-card[aria-label="Lunch menu"] [aria-label="Run now"]').click()
  await openChat('Ada')
  // The question alone shows sooner, as what Ada is doing, and what is written then is no answer yet.
  await sees('Ada asks about “Lunch menu”: Soup or fish?')
  await write('Soup')
  await works.reached
  // Until the app has saved that the answer was heard, it would be given once more.
  const saved = join(app.userData, 'projects', 'project', 'state.live.json')
  await expect.poll(() => readFile(saved, 'utf8')).not.toContain('answersCard')
  app.engine.kill('SIGKILL')
  await once(app.engine, 'exit')
  await app.restart()
  await openChat('Ada')
  await sees('It has soup.')
  await openChat('Lead')
  await sees('The menu is ready for your review.')
  const cards = await app.page.$$eval('.task-card', all => all.map(({ textContent }) => textContent))
  expect(cards).toEqual([expect.stringContaining('Done'), expect.stringContaining('Dismissed')])
})
