/** An owner says how the team works with them, and who is on it. */
import { mkdir, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { MANAGER_FILE } from '../../kit/business'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'

const suggestion = {
  name: 'Nora',
  role: 'Answers the mail',
  instructions: 'Be kind.',
}

test('the answers wait for Save, and people come and go at once', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Noted.')
  model.on(/Who could help\?/, tool('mcp__office__propose_specialist', suggestion), 'Nora could.')
  const project = await temporaryProject({ files: MANAGER_FILE, git: false })
  const app = await startApp({ project, home: true, env: { APP_VIEW_DEFAULT: 'simple' } })
  const agents = join(project.folder, '.halvo/agents')
  const open = async () => {
    await app.page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
    return screenOf(app.page)
  }
  const chosen = () =>
    app.page.$$eval('dialog input:checked', all =>
      all.map(({ parentElement }) => parentElement?.querySelector('.clip')?.textContent),
    )

  let { press, type, sees } = await open()
  await sees('Only your manager so far')
  expect(await chosen()).toEqual(['After each part of the plan', 'Ask me first'])
  await app.page.locator('::-p-text(Only when stuck)').click()
  await app.page.locator('::-p-text(Do whatever it takes)').click()
  expect(await problemsOf(app.page)).toEqual([])

  await press('Open')
  await type('Name', 'Bookkeeper')
  const blocked = join(agents, 'bookkeeper.md.tmp')
  await mkdir(blocked)
  await press('Add hire')
  await sees("Couldn't add Bookkeeper: ")
  await rm(blocked, { recursive: true })
  await type('What do they do?', 'Keeps the books.')
  await app.page.keyboard.press('Enter')
  await sees('Added Bookkeeper.')
  expect(await project.read('.halvo/agents/bookkeeper.md')).toContain(
    "You are the team's Bookkeeper. Your job: Keeps the books. Do the work",
  )

  await app.page.evaluate(() =>
    globalThis.app.act('project', { type: 'send', agentId: 'lead', text: 'Who could help?' }),
  )
  await sees('Suggested next: Nora')
  await mkdir(join(agents, 'nora.md.tmp'))
  await press('Add')
  await sees("Couldn't add them: ")
  await rm(join(agents, 'nora.md.tmp'), { recursive: true })
  await press('Add')
  await sees('Added Nora.')
  await press('Let go of Bookkeeper')
  await answerQuestion(app.page, 'Let go')
  await sees('Bookkeeper has left the team. You can hire someone again any time.')
  expect(await problemsOf(app.page)).toEqual([])
  expect(await readdir(agents)).toEqual(expect.arrayContaining(['lead.md', 'nora.md']))
  expect(await readdir(agents)).not.toContain('bookkeeper.md')

  await press('Back to settings')
  await sees('Your manager and 1 hire')
  await press('Save')
  await app.page.waitForSelector('dialog', { hidden: true })
  const saved: unknown = JSON.parse(await project.read('.halvo/settings.json'))
  expect(saved).toMatchObject({
    checkIn: 'stuck',
    reviewMode: 'agent',
    autoApproveTasks: true,
    defaults: { permissionMode: 'bypassPermissions' },
    browserUnrestricted: true,
  })
  expect(saved).not.toHaveProperty('checkpointMode')

  await app.restart()
  ;({ press, sees } = await open())
  await sees('Your manager and 1 hire')
  expect(await chosen()).toEqual(['Only when stuck', 'Do whatever it takes'])
})
