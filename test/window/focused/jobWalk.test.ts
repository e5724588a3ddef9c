/** A job from its first question to its approval, all on its page, and then on the board. */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { card } from '../../kit/card'
import { tool } from '../../kit/model'
import { screenOf } from '../../kit/screen'
import { finish, startTeamApp } from '../../kit/teamApp'

const ask = (question: string, ...options: string[]) =>
  tool('mcp__workspace__ask_user', { question, options })

test("an owner's day: a job, its checker and a new tool", async () => {
  // The card starts out assigned but idle. It is handed over further down, once the model's
  // replies are in place.
  const menu = card('menu', { assignee: 'ada', description: 'Make the menu.', sensitive: true })
  const { app, model, project, act, cardOf, office, textsOf } = await startTeamApp([menu], { view: 'simple' })
  // Limited to the job's page, so the clicks prove that the job can be answered there, without the
  // chat or the home.
  const press = (label: string) =>
    app.page.locator(`.job-page ::-p-aria([name="${label}"][role="button"])`).click()
  const progress = () => textsOf('.job-page-progress li > :first-child')
  // Each reply waits for the answer to the one before: the price leads to the colour question, and
  // the colour to the finished job.
  model.on(/Make the menu/, ask('Which price?', 'Fourpence', 'Sixpence'))
  model.on(/Fourpence/, ask('Which colour?', 'Cobalt', 'Crimson'))
  // Used twice. The model writes an empty file here, and a real screenshot replaces it before the
  // board has to show the picture.
  const picture = join(project.folder, 'menu.png')
  model.on(
    /Their answer: Cobalt/,
    tool('Write', { file_path: picture, content: '' }),
    finish,
    'The menu is made.',
  )
  model.on(/It has no drinks/, finish, 'It has drinks.')
  // Worked out when a review is asked for: it fails while the log holds no more than one review
  // request and passes from the second on, which gives exactly one round of changes.
  model.on(/Review this finished job/, () =>
    model.requests.filter(({ text }) => text.includes('Review this finished job')).length > 1
      ? 'VERDICT: PASS'
      : '- It has no drinks\nVERDICT: FAIL',
  )

  // Starts the work without a click. The page is then opened through the window's own event.
  await act({ type: 'card_delegate', id: 'menu', agentId: 'ada' })
  await app.page.evaluate(() =>
    dispatchEvent(new CustomEvent('app:open-card', { detail: { cardId: 'menu' } })),
  )
  await press('Fourpence')
  await press('Cobalt')
  // The click waits for the button, and by then the failed check, the rework and the second check
  // may all have run.
  await press('Approve')
  await expect.poll(() => cardOf('menu')).toMatchObject({ column: 'done' })
  // The page still tells of the round that failed, although the job ended as done.
  await expect.poll(progress).toContainEqual(expect.stringContaining('sent back for changes'))

  // Gives the empty picture real content, so the viewer opened below has an image to load.
  await app.page.screenshot({ path: picture })
  await app.page.keyboard.press('Escape')
  await app.page.evaluate(() => dispatchEvent(new CustomEvent('app:open-board')))
  await app.page.locator('[aria-label="New idea"]').fill('A gift card')
  await app.page.keyboard.press('Enter')
  await expect.poll(() => textsOf('[aria-label=Ideas] .simple-card-title')).toEqual(['A gift card'])
  await app.page.locator('[aria-label="See the picture for menu"]').click()
  await app.page.locator('.viewer').wait()
  await app.page.keyboard.press('Escape')

  // The checker's page tells of it, and takes what the owner wants looked for.
  const { press: push, type, sees } = screenOf(app.page)
  // Direct children only, so that text nested deeper in the list isn't taken for a line.
  const lines = () => expect.poll(() => textsOf('.looked-for > p'))
  await app.page.locator('.sidebar ::-p-text(Quality check)').click()
  await sees('Sent back: It has no drinks')
  await sees('Then: Fixed, then passed')
  await type('Add something for Priya to look for', 'Prices in pence')
  await app.page.keyboard.press('Enter')
  await lines().toEqual(['Prices in pence'])
  await push('Change')
  await type('Change this line', 'Prices in pounds')
  await push('Save')
  await lines().toEqual(['Prices in pounds'])
  await push('Remove')
  await lines().toEqual([])

  // A tool that IT connects shows while the page is open.
  const servers = { mcpServers: { gmail: { command: 'true' } } }
  // The model changes the project's tool list with an ordinary file write, which first has to be
  // allowed.
  const list = join(project.folder, '.mcp.json')
  model.on(/connect: my mail/, tool('Write', { file_path: list, content: JSON.stringify(servers) }), 'Done.')
  await app.page.locator('.sidebar ::-p-text(Tools)').click()
  await sees('Nothing connected yet.')
  await act({ type: 'send', agentId: 'it', text: "I'd like to connect: my mail" })
  // Gives undefined while nothing is asked, which is what the poll waits to see change.
  const asked = async () => (await office()).permissions[0]?.id
  await expect.poll(asked).toBeDefined()
  // The poll has already seen an id, so the empty string merely satisfies the type.
  await act({ type: 'permission_decision', id: (await asked()) ?? '', allow: true })
  // The name comes from the key in the file, "gmail", shown with a capital.
  await expect.poll(() => textsOf('.tool-name')).toEqual(['Gmail'])
})
