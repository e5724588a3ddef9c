/** Go on the home, on drafts and on the goal behind them, under each answer to how often the team checks in. */
import { expect, test, vi } from 'vitest'
import { checkInSettings } from '../../../src/shared/focused/checkIns'
import { card } from '../../kit/card'
import { fullCard, planOf } from '../../kit/heldTurns'
import { tool } from '../../kit/model'
import { screenOf } from '../../kit/screen'
import { sharedApp } from '../../kit/sharedApp'
import { propose, TEAM_FILES } from '../../kit/team'

/**
 * Called once for the file, so the three cases below open their projects through the same helper.
 */
const openProject = sharedApp()

const GOAL = { id: 'goal', goal: 'Open', status: 'planning', createdAt: 1, cardIds: [], burndown: [] }
/**
 * Both cards carry the goal's id as their sprint, which ties them to the goal that is still in
 * planning.
 */
const STEPS = ['first', 'second'].map(id => card(id, fullCard(id, { sprintId: 'goal', stakes: 'low' })))

// The same draft and two-step plan run in each case. With "stuck" the cap is a tiny fraction of a
// cent, so the run stops for a higher limit. With "live" the owner approves the draft and then
// each step, three approvals in all.
test.each([
  { checkIn: 'stuck', capUsd: 0.000_01, afterDraft: [], inRun: ['Raise the limit'] },
  { checkIn: 'goal', capUsd: 10, afterDraft: [], inRun: ['Keep going'] },
  { checkIn: 'live', capUsd: 10, afterDraft: ['Approve'], inRun: ['Approve', 'Approve'] },
] as const)('$checkIn: the owner is asked for $inRun', async ({ checkIn, capUsd, ...asked }) => {
  const plan = planOf([{ first: {} }, { second: {} }], capUsd)
  const {
    app: opened,
    id,
    act,
    office,
  } = await openProject({
    view: 'simple',
    home: true,
    git: false,
    files: {
      ...TEAM_FILES,
      '.halvo/board.json': JSON.stringify({ cards: STEPS }),
      '.halvo/sprints.json': JSON.stringify({ sprints: [GOAL] }),
    },
    script: model => {
      model.on(/./, 'Fine.')
      model.on(
        /New task from/,
        tool('mcp__workspace__finish_card', { status: 'done', sure: true }),
        'It is made.',
      )
      model.on(/Review this finished job/, 'VERDICT: PASS')
      // Proposes a draft that does not belong to the goal, so Go has something to act on before
      // the goal's own steps are offered.
      model.on(/I need a menu/, propose('ben', 'Menu', 'menu.md'), 'Proposed.')
      // News repeats the chat, and with it what the owner asked for.
      model.on(/\[(?:Task update|Job done)\]/, 'Good.')
      model.on(/\[Autopilot\] The user wants/, tool('mcp__autopilot__autopilot_plan', plan))
    },
  })
  const { page } = opened
  const { named, press, textsOf } = screenOf(page)
  // Lays the changes over the settings just read, so the others keep their values. The function
  // runs in the window, where app is the page's global. That is why the opened app has another
  // name out here.
  const change = (settings: object) =>
    page.evaluate(
      async (id, changed) => {
        await app.setProjectSettings(id, { ...(await app.getProjectSettings(id)), ...changed })
      },
      id,
      settings,
    )
  const done = async () => (await office()).board.filter(({ column }) => column === 'done').length
  // Counts across both calls of answer. In the "live" case the draft brings it to 1, and the two
  // steps to 2 and 3, each compared with the number of finished cards.
  let approved = 0
  const answer = async (labels: readonly string[]): Promise<void> => {
    for (const label of labels) {
      const press = async (): Promise<void> => {
        // Rows move as others come and go, so the pointer could miss.
        const button = await page.waitForSelector(`[data-need] button:enabled::-p-text(${label})`)
        await button?.evaluate(found => found instanceof HTMLElement && found.click())
      }
      await press()
      // Other labels, such as "Keep going", finish no card by themselves, so there is no count to
      // wait for.
      if (label !== 'Approve') continue
      approved += 1
      // A job may show for a moment before its check begins, and is then asked for again.
      while (!(await isDone(approved))) await press()
    }
  }
  // Turns a wait of up to five seconds into true or false, so that a timeout leads to another
  // press and doesn't fail the test.
  const isDone = (count: number): Promise<boolean> =>
    vi
      .waitFor(async () => expect(await done()).toBeGreaterThanOrEqual(count), 5000)
      .then(
        () => true,
        () => false,
      )
  await page.evaluate(() => app.setDevFlags({ unlimitedUsage: false }))
  for (const agentId of ['ada', 'ben']) await act({ type: 'trust_set', agentId, mode: 'trust' })

  // Set before the draft is asked for. The case's own check-in settings come later, once the offer
  // is on the screen.
  await change({ autoApproveTasks: false })
  await page.locator('textarea').fill('I need a menu.')
  await page.keyboard.press('Enter')
  await expect.poll(() => textsOf('.offer-steps strong')).toEqual(['Menu'])
  // Takes checkpointMode out, so the settings written next leave the project's own value as it is.
  const { checkpointMode: _, ...settings } = checkInSettings(checkIn)
  await change({ ...settings, checkIn, fillIdle: { autopilot: false } })
  // Two clicks on Go must still finish a single draft: the count polled below has to be exactly 1.
  await named('Go', 'button').click({ count: 2, delay: 100 })
  await answer(asked.afterDraft)
  await expect.poll(done).toBe(1)
  // With the draft done, the offer moves on to the two steps of the goal.
  expect(await textsOf('.offer-steps strong')).toEqual(['first', 'second'])

  await press('Go')
  await answer(asked.inRun)
  // One draft and two steps make three.
  await expect.poll(done).toBe(3)
})
