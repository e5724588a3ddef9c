import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { HIRE_FILES, MANAGER_FILE } from '../../kit/business'
import { hold, tool } from '../../kit/model'
import { sharedApp } from '../../kit/sharedApp'
import { startSite } from '../../kit/site'
import { propose, TEAM_FILES } from '../../kit/team'

const openProject = sharedApp()

test('the person runs what the lead proposes and answers its agent, and the work outlasts a kill of the app', async () => {
  const { app, id, model, write } = await openProject({ files: TEAM_FILES })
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
  const saved = join(app.userData, 'projects', id, 'state.live.json')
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

const LESSON = 'Keep subject lines under six words.'

test('a correction becomes a lesson for the hire and its checker, until Undo', async () => {
  const { app, model, act, office } = await openProject({
    view: 'simple',
    git: false,
    files: { ...MANAGER_FILE, ...HIRE_FILES },
  })
  const { page } = app
  const finish = tool('mcp__workspace__finish_card', { status: 'done', sure: true })
  model.on(/./, 'Fine.')
  model.on(({ system }) => system.includes('You are Maya'), finish, 'Written.')
  model.on(/Review this finished job/, 'VERDICT: PASS')
  model.on(/\[A correction from the owner\]/, `LEVEL: hire\nLESSON: ${LESSON}`)
  const soon = <Seen>(look: () => Promise<Seen>) => expect.poll(look)
  const cardOf = async (title: string) => (await office()).board.find(card => card.title === title)
  const isChecked = (title: string) =>
    soon(() => cardOf(title)).toMatchObject({ column: 'review', review: { verdict: 'pass' } })
  const decide = async (title: string, decision: 'approve' | 'send_back', note?: string): Promise<void> =>
    act({ type: 'card_review', id: (await cardOf(title))?.id ?? '', decision, note })
  /** Has Maya do a job, and gives whether she and her checker were told of the lesson for it. */
  const work = async (title: string): Promise<readonly unknown[]> => {
    const from = model.requests.length
    await act({
      type: 'card_save',
      card: { title, description: `Write ${title}.`, column: 'todo', assignee: 'maya' },
    })
    await soon(() => cardOf(title)).toBeDefined()
    await act({ type: 'card_move', id: (await cardOf(title))?.id ?? '', column: 'doing' })
    await isChecked(title)
    await decide(title, 'approve')
    const asked = model.requests.slice(from)
    const [job, check] = [/You are Maya/, /built-in reviewer/].map(who =>
      asked.find(({ system }) => who.test(system)),
    )
    // A session keeps the instructions that it began with, and later ones come with its turns.
    const told = [job?.system, ...(job?.body.messages ?? []).map(message => JSON.stringify(message))]
    return [
      told.findLast(text => text?.includes("Who you're working for"))?.includes(LESSON),
      check?.text.includes(LESSON),
    ]
  }

  await act({
    type: 'card_save',
    card: { title: 'Mail', description: 'Write it.', column: 'todo', assignee: 'maya' },
  })
  await soon(() => cardOf('Mail')).toBeDefined()
  await act({ type: 'card_move', id: (await cardOf('Mail'))?.id ?? '', column: 'doing' })
  await isChecked('Mail')
  await decide('Mail', 'send_back', 'The subject is far too long.')
  await page.locator('.sidebar ::-p-text(Maya)').click()
  await page.locator(`::-p-text(Noted for next time: ${LESSON})`).wait()
  await isChecked('Mail')
  await decide('Mail', 'approve')
  expect(await work('Offer')).toEqual([true, true])

  await page.locator('.chat-note ::-p-text(Undo)').click()
  await page.locator('.chat-note ::-p-text(Undone)').wait()
  expect(await work('Invitation')).toEqual([false, false])
  await soon(async () => (await office()).agents.find(({ id }) => id === 'maya')?.trust).toEqual({
    clean: 3,
  })
})

test('the window opens a page for an agent, and its sign-ins outlast a restart', async () => {
  const site = await startSite({
    '/': `<title>Shop</title><form action="/found"><input name="q"></form>
      <script>document.write(document.cookie); document.cookie = 'guest=Robin; max-age=3600'</script>`,
    '/found': '<title>Found</title>',
  })
  const { app, model, write } = await openProject({ view: 'simple' })
  const browser = (name: string, input = {}) => tool(`mcp__browser__browser_${name}`, input)
  const ask = async (...steps: ReturnType<typeof browser>[]): Promise<string> => {
    const from = model.requests.length
    const answer = `Looked ${from} times.`
    model.replies(browser('navigate', { url: site.address }), ...steps, answer)
    await write('Look at the shop')
    await expect.poll(() => app.page.evaluate(() => document.body.innerText)).toContain(answer)
    return model.requests
      .slice(from)
      .map(({ text }) => text)
      .join('\n')
  }

  const first = await ask(browser('type', { selector: '[name=q]', text: 'rye' }), browser('screenshot'))
  expect(first).toContain(`Loaded ${site.address}/\nTitle: Shop`)
  expect(first).toContain('Typed into [name=q]')
  await app.restart()
  const second = await ask(
    browser('read_page'),
    browser('navigate', { url: `${site.address}/found` }),
    browser('back'),
  )
  expect(second).toContain('guest=Robin')
  expect(second).toContain(`Now at ${site.address}/\nTitle: Shop`)
})
