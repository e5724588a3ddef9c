/*
 * Plays one long session of a bakery owner against a scripted model: a setup, a hire's questions,
 * a job sent back and then approved, a lesson edited, a hire let go, and credit that runs out. The
 * replies are registered before the app starts, and the steps then drive the page and poll its
 * text. The order matters, because later steps use what earlier ones left: the correction sent
 * with Loaves becomes the lesson that is edited, and the hire who learned it is the one let go.
 */
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { MANAGER_FILE } from '../../kit/business'
import { scriptFirstDay } from '../../kit/firstDay'
import { failure, scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { PATIENCE_MS } from '../../../scripts/testPatience.js'
import { typeOver } from '../../kit/typeOver'

test("an owner's first day, from asking for a setup to letting a hire go", async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({ files: MANAGER_FILE, git: false })
  scriptFirstDay(model, project.folder)
  model.on(/asked you to help the owner/, 'Please sign in to your drive.')
  model.on(
    ({ system, text }) => system.includes('You are Theo') && text.includes('Add the prices'),
    tool('mcp__workspace__finish_card', { status: 'done', sure: true }),
    'With prices.',
  )
  model.on(/\[A correction from the owner\]/, 'LEVEL: hire\nLESSON: Always name prices.')
  // This turn gets as far as a sentence and a tool call before it fails with a 400, so the last
  // check meets an error in the middle of a turn.
  model.on(
    /Open a café/,
    "I'll set that up.",
    tool('mcp__workspace__board_list'),
    failure(400, 'Credit balance is too low'),
  )
  const { page } = await startApp({ project, home: true, env: model.env })
  page.setDefaultTimeout(PATIENCE_MS)
  const { named, press, textsOf } = screenOf(page)
  // Joins the texts of all matches with a bar, so one pattern can span several elements in page
  // order, and no match at all gives an empty string.
  const shows = (selector: string) => expect.poll(async () => (await textsOf(selector)).join('|'))
  const enter = async (selector: string, text: string): Promise<void> => {
    await typeOver(page, selector, text)
    await page.keyboard.press('Enter')
  }
  const chooseFor = async (name: string, entry: string): Promise<void> => {
    await page.locator(`.sidebar-row ::-p-text(${name})`).click({ button: 'right' })
    await named(entry, 'menuitem').click()
  }

  await enter('textarea', 'I run a bakery.')
  await shows('.dock-reply').toContain('Your manager needs a decision, above.')
  await press('Set it up')
  await shows('.dock-hello').toContain('Press Start on my plan')
  await named('Include Flyer', 'checkbox').click()
  await press('Start')

  await page.locator('.tile-hire-name ::-p-text(Maya)').click()
  await enter('[aria-label="Your answer: Which prices?"]', 'Two to five euros.')
  await shows('.starting header').toContain('2 of 4 done')
  await press('Skip')
  // The rows below it move with each answer.
  await shows('.starting header').toContain('3 of 4 done')
  await press('Pick a tool')
  await enter('[aria-label="Which tool: Your files"]', 'Drive')
  await shows('.starting').toMatch(/^Started .*Drive · Needs your sign-in/)

  await page.locator('[data-tour=home]').click()
  await shows('[data-need]').toMatch(/Your first finished job.*Loaves.*There\./)
  await press('Send back')
  await enter('[data-need] input', 'Add the prices.')
  await shows('[data-need]').toContain('With prices.')
  await press('Approve')
  // An empty string means that approving left no row with any text.
  await shows('[data-need]').toBe('')
  await shows('.tile-done').toContain('Loaves')
  // The Flyer box was clicked before Start, so no request up to here may hold both its brief and
  // the tool that finishes a job.
  expect(
    model.requests.some(({ text }) => text.includes('Write the flyer.') && text.includes('finish_card')),
  ).toBe(false)

  await chooseFor('Theo', 'What Theo knows')
  await shows('.knows').toMatch(/Which oven\? Answered by Sam: The left one\..*Always name prices\./)
  await page.locator('.knows-lessons ::-p-text(Edit)').click()
  await enter('[aria-label=Lesson]', 'Name prices in euros.')
  await shows('.knows-lessons p:first-child').toBe('Name prices in euros.')
  await page.keyboard.press('Escape')

  await chooseFor('Theo', 'Let go')
  await shows('[role=alertdialog] p').toMatch(/stays\. Sam will cover Kitchen\.$/)
  await press('Let go')
  // Letting Theo go leaves his area on the map, now with Sam named as cover.
  await shows('.tile[aria-label=Kitchen]').toContain('Sam is covering')

  await enter('textarea', 'Open a café.')
  await shows('.dock-reply').toContain('Your AI plan has no credit left.')
})
