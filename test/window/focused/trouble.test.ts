/** Trouble with the account and the money reads true on the home, and what waits there outlives the app. */
import { once } from 'node:events'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Bridge } from '../../../src/bridge'
import { failure, type ScriptedModel, tool } from '../../kit/model'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { TEAM_FILES } from '../../kit/team'

/**
 * This emits no code. The name exists only inside the window, so it may be used only in functions
 * handed to `page.evaluate`, not in the test's own process.
 */
declare const app: Bridge

const FINISH = tool('mcp__workspace__finish_card', { status: 'done', sure: true })

const openProject = sharedApp()

/**
 * The project opens on the home of the simple view with the team's files in place. What
 * `openProject` returned is passed on whole, with three helpers added for reading needs, pressing
 * buttons in the main area and starting jobs.
 */
const openHome = async (script: (model: ScriptedModel) => void) => {
  const home = await openProject({ view: 'simple', home: true, files: TEAM_FILES, script })
  const { app: started, act, textsOf } = home
  return {
    ...home,
    started,
    rows: () => textsOf('[data-need]'),
    press: (label: string) =>
      started.page.locator(`main ::-p-aria([name="${label}"][role="button"])`).click(),
    /** A job that nobody checks, whose brief is "Make the <id>." */
    start: async (id: string, assignee = 'ada'): Promise<void> => {
      // The id ends up in the description, and that is what the scripts match: 'menu' becomes
      // "Make the menu.", which /Make the menu/ answers. The card has to be saved first, because
      // delegating sends nothing but its id and the agent's.
      const card = { id, assignee, title: id, description: `Make the ${id}.`, stakes: 'low' as const }
      await act({ type: 'card_save', card })
      await act({ type: 'card_delegate', id, agentId: assignee })
    },
  }
}

// Each of the five jobs ends in another kind of trouble or result: a question, a finished job to
// look at, an expired sign-in, a command that wants approval and an empty account.
test('five needs come back after a kill, and each can be answered', async () => {
  const { model, project, id, started, textsOf, rows, press, start } = await openHome(model => {
    // This matches every request, so the test counts on the rules added after it to win over it.
    model.on(/./, 'Fine.')
    model.on(
      /Make the menu/,
      tool('mcp__workspace__ask_user', { question: 'Which price?', options: ['$4', '$5'] }),
    )
    model.on(/Make the poster/, FINISH, 'The poster is blue.')
    model.on(/Make the flyer/, failure(401, 'OAuth token has expired'))
    model.on(/Make the list/, tool('Bash', { command: 'git push --force origin main' }))
    model.on(/Make the sign/, failure(400, 'Credit balance is too low'))
  })
  const readTrue = [
    'Which price?',
    'git push --force',
    'The poster is blue.',
    'Your AI plan signed you out.',
    'Your AI plan has no credit left.',
  ].map(words => expect.stringContaining(words))

  // The index shares the jobs out by turns: menu, flyer and sign (0, 2, 4) go to Ada, poster and
  // list (1, 3) to Ben.
  for (const [at, job] of ['menu', 'poster', 'flyer', 'list', 'sign'].entries())
    await start(job, at % 2 ? 'ben' : 'ada')
  // Three of the five needs are shown at first. The others have to be unfolded before the rows are
  // compared, and again after the restart.
  await expect.poll(() => textsOf('.business-more')).toEqual(['Show 2 more'])
  await press('Show 2 more')
  await expect.poll(rows).toEqual(expect.arrayContaining(readTrue))

  // A burst of changes is saved a moment after its first.
  const saved = async () => {
    // What must survive is spread over two files: tasks and inbox in the app's own data, the marks
    // on cards in the project's board. While a pattern has no match its count is undefined, which
    // simply keeps the poll going.
    const { tasks, taskInbox } = JSON.parse(
      await readFile(join(started.userData, 'projects', id, 'state.json'), 'utf8'),
    )
    const board = await project.read('.halvo/board.json')
    return [
      JSON.stringify(tasks).match(/"status":"input"/g)?.length,
      taskInbox.length,
      board.match(/"(?:needsInput|blocked|firstJobs)"/g)?.length,
    ]
  }
  // The kill has to wait for this. SIGKILL gives the engine no chance to write anything more, so a
  // need not yet on disk would be lost.
  await expect.poll(saved).toEqual([2, 3, 5])
  started.engine.kill('SIGKILL')
  // The listener is added without an await after the kill, so the exit can't slip by before it.
  // Restarting sooner could let the old engine overlap with the new one.
  await once(started.engine, 'exit')
  await started.restart()
  await press('Show 2 more')
  await expect.poll(rows).toEqual(expect.arrayContaining(readTrue))

  // Added last, this takes over from the rules that caused the trouble, so a job that goes on now
  // finishes. The dollar is escaped because the owner's answer '$4' is matched as text.
  model.on(/Make the|\$4/, FINISH, 'It is made.')
  // Rows move as answered ones leave, so the pointer could miss.
  const answer = async (button: string) =>
    (await started.page.waitForSelector(button))?.evaluate(
      found => found instanceof HTMLElement && found.click(),
    )
  for (const label of ['$4', 'Stop, unfinished', 'Approve'])
    await answer(`main ::-p-aria([name="${label}"][role="button"])`)
  // The ids are collected before the first click, since answering makes rows leave and would
  // change a list that is read along the way.
  const failed = await started.page.$$eval('[data-need^=inbox]', all =>
    all.map(row => row.getAttribute('data-need')),
  )
  for (const id of failed) await answer(`[data-need="${id}"] .button-soft`)
  // The comparison covers the length too: exactly three rows may be left, so the other needs must
  // be gone and not just joined by new ones.
  await expect.poll(rows).toEqual(Array(3).fill(expect.stringContaining('It is made.')))
})

test("the day's limit is a need only while it stops the team", async () => {
  const { id, started, rows, start } = await openHome(model => {
    model.on(/./, 'Fine.')
    model.on(/Make the/, FINISH, 'It is made.')
  })
  const made = expect.stringContaining('It is made.')
  // The function runs in the window and can't see the test's variables, which is why the id is
  // passed as an argument.
  await started.page.evaluate(async id => {
    // A plan has no limit in dollars.
    await app.setConnection({ method: 'apiKey' })
    // The current settings are read and spread first, so that only the budget changes.
    const settings = await app.getProjectSettings(id)
    await app.setProjectSettings(id, { ...settings, budget: { perTaskUsd: 5, dailyUsd: 0.001 } })
  }, id)
  await start('menu')
  await expect.poll(rows).toEqual([made])
  // The daily limit of 0.001 dollars was already set while 'menu' ran, and no need came of it.
  // Only with this flag off does the next job run into it.
  await started.page.evaluate(() => app.setDevFlags({ unlimitedUsage: false }))
  await start('poster')
  await expect.poll(rows).toEqual([made, expect.stringContaining("The team reached today's limit")])
  const { named, press, type, sees } = screenOf(started.page)
  await press('Change the limit')
  await type('Dollars a day', '0')
  await sees('Type more than 0, or leave this empty for no limit.')
  // This deletes the refused 0 and leaves the field empty, which means no limit. Saving then lets
  // the held job finish, hence the two equal rows.
  await started.page.keyboard.press('Backspace')
  await press('Save')
  await expect.poll(rows).toEqual([made, made])
  // Whoever has lifted the limit can set one again.
  await started.page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  await named('Dollars a day', 'textbox').wait()
})
