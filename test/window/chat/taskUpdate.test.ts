/*
 * Runs the whole app with a scripted model and reads the lead's replies turn by turn. The person's
 * message makes the first turn. A card moved to "doing" then sets Ada to work, and her report
 * reaches the lead as a second turn, which `held` stops before its first step so that the state in
 * between can be checked.
 */
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { hold, scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { TEAM_FILES } from '../../kit/team'

test('the lead’s answer stays in sight while and after it looks into a task’s report', async () => {
  const model = await scriptedModel()
  const held = hold()
  model.on(/Plan the menu/, tool('Glob', { pattern: '*.md' }), 'Ada can write it.')
  model.on(/\[Task update\]/, held, tool('Glob', { pattern: '*.txt' }), 'The menu is there.')
  model.on(/New task from/, 'Written.')
  // This hold is never released, so the review can't finish and lead to further turns while the
  // two are compared.
  model.on(/Review this finished job/, hold())
  const { page } = await startApp({ project: await temporaryProject({ files: TEAM_FILES }) })
  const turns = () =>
    page.$$eval('.turn', all =>
      all.map(turn => [...turn.querySelectorAll('.reply .md')].map(each => each.textContent).join()),
    )

  await page.locator('.composer textarea').fill('Plan the menu')
  await page.keyboard.press('Enter')
  await expect.poll(turns).toEqual(['Ada can write it.'])
  await page.evaluate(() => {
    app.act('project', { type: 'card_save', card: { id: 'menu', title: 'Write the menu', assignee: 'ada' } })
    app.act('project', { type: 'card_move', id: 'menu', column: 'doing' })
  })
  await held.reached
  // The second turn is there without any words yet, which reads as an empty string. The first
  // answer must not be gone or moved into it.
  await expect.poll(turns).toEqual(['Ada can write it.', ''])
  held.release()
  await expect.poll(turns).toEqual(['Ada can write it.', 'The menu is there.'])
})
