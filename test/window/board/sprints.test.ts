/*
 * Takes a sprint through its whole life in a running app, then looks closely at its budget box on
 * a board with made-up data. In the first test each stage needs the one before: the plan gives the
 * cards, the runs give the costs, the closed sprint gives the retro, and the exports read all of
 * it. The model's rules are set before the first message, and the retro is held back so that its
 * waiting state can be seen. The second test reads the messages that the page sends, to tell a
 * typed amount from one that only passed by.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Sprint } from '../../../src/shared/planning/sprints'
import { problemsOf } from '../../kit/accessibility'
import { boardOn, openTool, playBoard } from '../../kit/board'
import { hold, tool, usage } from '../../kit/model'
import { answerFileDialog, answerQuestion } from '../../kit/question'
import { finish, startTeamApp } from '../../kit/teamApp'

/**
 * `after` holds positions in the same list of cards, from 0. Soup has none and so gets no
 * reviewer, while Fish waits for card 0 and is reviewed by an agent.
 */
const planned = (title: string, after: number[]) => ({
  title,
  problem: 'It is missing.',
  solution: 'Write it.',
  doneWhen: 'It is there.',
  files: ['menu.md'],
  scope: 'project',
  assignee: 'ada',
  reviewer: after.length ? 'agent' : undefined,
  estimateUsd: 0.75,
  estimateMinutes: 30,
  after,
})

test('a sprint is planned, paused by its budget, raised, closed and learned from, and its costs are saved', async () => {
  const { app, model, project, office, write, textsOf } = await startTeamApp([])
  const { page } = app
  const { press, sees, typeInto, keys } = boardOn(page)
  // The title starts with "=" because a spreadsheet would take such a cell for a formula. The
  // saved file is checked for it below.
  const cards = [planned('=Soup', []), planned('Fish', [0])]
  // Without the second condition, a task update that still holds the first message would be
  // answered with another plan.
  model.on(
    // The lead also hears of it with its news.
    ({ text }) => text.includes('Plan lunch') && !text.includes('[Task update]'),
    tool('mcp__office__plan_sprint', { goal: 'Open for Lunch/Dinner', cards, budgetUsd: 0.05 }),
    'Planned.',
  )
  // The reported tokens give each run a cost, which the budget and the saved table need.
  model.on(/New task from/, [usage({ output_tokens: 20_000 }), finish], 'It is there.')
  const thinks = hold()
  const agentEdits = [
    {
      agentId: 'ada',
      rationale: 'It cost too much.',
      newInstructions: 'Write briefly.\n\n## Lessons\n- Less is more.',
    },
  ]
  const retro = { summary: 'Lunch is open.', wentWell: ['The soup'], wentBadly: ['The budget'], agentEdits }
  model.on(/propose_retro/, thinks, tool('mcp__office__propose_retro', retro))

  // The project's settings are read and spread, so that only `autoApproveTasks` changes. With it
  // both tasks get to done without anyone approving them.
  await page.evaluate(async () => {
    await globalThis.app.setDevFlags({ unlimitedUsage: false })
    await globalThis.app.setProjectSettings('project', {
      ...(await globalThis.app.getProjectSettings('project')),
      autoApproveTasks: true,
    })
  })
  await write('Plan lunch.')
  // Twice 0.75 is 1.50, which the plan rounds to $2 and the sprint bar shows in full. Twice 30
  // minutes make the hour.
  await sees('2 cards, about $2, about an hour. Budget $0.05.', '.sprint-plan')
  await press('Review on the board')
  await sees('Estimate $1.50', '.sprint-bar')
  await press('Start sprint')
  await sees('Paused', '.sprint-bar')
  await sees('7 days left', '.sprint-bar')
  await typeInto('Budget $', '25')
  await keys('Enter')
  await sees('Active', '.sprint-bar')
  await expect.poll(async () => (await office()).tasks.map(({ status }) => status)).toEqual(['done', 'done'])

  await press('Close sprint')
  // `answerQuestion` presses the named button and gives back the question, so one line checks the
  // wording and confirms it.
  expect(await answerQuestion(page, 'Close sprint')).toBe('Close “Open for Lunch/Dinner” and run its retro?')
  await press('Retro…')
  await sees('The lead is running the retro for')
  thinks.release()
  // The plus sign marks an added line, and the dash after it is the list mark from the new
  // instructions.
  await sees('+ - Less is more.', 'dialog')
  expect(await problemsOf(page)).toEqual([])
  await press('Accept')
  await sees('Accepted', 'dialog')
  expect(await project.read('.halvo/agents/ada.md')).toContain('Less is more.')
  await keys('Escape')

  await openTool(page, 'Costs')
  await sees('Sonnet', '.costs-table')
  await press('Export CSV')
  // The name is made from the goal. Its slash has to go, as it would otherwise split the name into
  // a folder and a file.
  expect(
    await page
      .locator('.path-dialog [name=file]')
      .map(box => (box as HTMLInputElement).value)
      .wait(),
  ).toBe('open-for-lunch-dinner-costs.csv')
  const file = join(project.folder, 'costs.csv')
  await answerFileDialog(page, file)
  await sees(`Saved to ${file}`)
  // Rows end in a carriage return and a line feed. Soup's cell has a quote in front, which keeps
  // the title as text, and 0.75 is the estimate, followed by the real cost with two decimals.
  expect(await readFile(file, 'utf8')).toMatch(/^Card,.*\r\n'=Soup,Ada,claude.*,0\.75,0\.\d\d\r\nFish,/)
  expect(await problemsOf(page)).toEqual([])
  await press('Export CSV')
  // Not even an administrator can write there.
  await answerFileDialog(page, '/proc/costs.csv')
  await sees("Couldn't save", '.costs')
  // The earlier "Saved to" message must be gone, or it would stand beside the error.
  expect(await textsOf('.costs output')).toEqual([])
  await keys('Escape')

  await openTool(page, 'Export')
  await sees("One web page of this sprint's cards")
  await press('Save…')
  // A failed save leaves the dialog open, so Save can be pressed again. Only the second one, which
  // works, closes it.
  await answerFileDialog(page, '/proc/board.html')
  await sees("Couldn't save", '.board-export')
  await press('Save…')
  await answerFileDialog(page, join(project.folder, 'board.html'))
  await page.waitForSelector('.board-export', { hidden: true })
  expect(await project.read('board.html')).toMatch(/Open for Lunch\/Dinner[^]*Fish/)

  await page.locator('.sidebar ::-p-text(Lead)').click()
  await sees('Accepted', '.retro-card')
  await page.locator('.sidebar-row ::-p-text(Ada)').click()
  await sees('1 sprint', '.team-history')
})

test('the budget box follows its sprint, and sends only an amount that the person typed', async () => {
  const sprint: Sprint = {
    id: 's',
    goal: 'Lunch',
    status: 'active',
    createdAt: 1,
    cardIds: [],
    burndown: [],
    budgetUsd: 10,
  }
  const { page, board, send, sent } = await playBoard({ sprints: [sprint] })
  const budget = () => board.valueOf('Budget $')
  // Puts the cursor into the box without typing. The new budget of 40 must still show, and leaving
  // with Tab must send nothing.
  await board.press('Budget $', 'textbox')
  send({ type: 'sprints', sprints: [{ ...sprint, budgetUsd: 40 }] })
  await expect.poll(budget).toBe('40')
  await board.keys('Tab')
  // Neither an unfinished number nor a negative one is an amount. The box goes back to 40 and
  // nothing is sent.
  for (const slip of ['25e', '-5']) {
    await board.typeInto('Budget $', slip)
    await board.keys('Tab')
  }
  expect([await sent(), await budget()]).toEqual([[], '40'])

  // An emptied box is an answer too: it takes the budget away, which is sent as undefined.
  await board.typeInto('Budget $', '')
  await board.keys('Tab')
  // The comma counts as a decimal point, so this is 7.5. The box is not left by a key here: the
  // page changes to the chat, and the amount must be sent all the same.
  await board.typeInto('Budget $', '7,50')
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:talk-to-lead')))
  await page.waitForSelector('.composer')
  expect(await sent()).toEqual([
    { type: 'sprint_save', sprint: { id: 's', budgetUsd: undefined } },
    { type: 'sprint_save', sprint: { id: 's', budgetUsd: 7.5 } },
  ])
})
