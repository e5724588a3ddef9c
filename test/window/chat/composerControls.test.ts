/** The row under the composer: what each pick sends, and what the usage pill says. */
import { expect, test } from 'vitest'
import type { Account } from '../../../src/shared/accounts/accounts'
import { problemsOf } from '../../kit/accessibility'
import { lead, openWindow } from '../../kit/window'

/**
 * The effort lists differ on purpose: Sonnet offers two, Haiku has an empty one, and the default
 * entry leaves the field out. The empty list is what makes the effort control go away further
 * down.
 */
const MODELS: Account['models'] = [
  { value: 'default', displayName: 'Default', description: 'Sonnet · For most work' },
  { value: 'sonnet', displayName: 'Sonnet', description: 'For most work', efforts: ['low', 'high'] },
  { value: 'haiku', displayName: 'Haiku', description: 'For quick answers', efforts: [] },
]

/**
 * Only the 5-hour window takes the given share; the weekly one stays at 20, so at 38, 80 and 95
 * the 5-hour window is the fuller. Its reset lies in the past, for which the details say "resets
 * soon".
 */
const usedUpTo = (utilization: number): Account => ({
  models: MODELS,
  plans: [],
  limits: {
    subscription: 'Claude Max',
    at: 0,
    windows: [
      { id: 'seven_day', label: 'Weekly', utilization: 20 },
      { id: 'five_hour', label: '5-hour', utilization, resetsAt: '2020-01-01T00:00:00Z' },
    ],
  },
})

test('picks go to the engine, and the pill follows the plan or else the spend', async () => {
  const { page, actions, tell, send } = await openWindow({ spendToday: 8, dailyBudget: 10 })
  const sees = (text: string) => page.locator(`::-p-text(${text})`).wait()
  const pick = async (tip: string, entry: string): Promise<void> => {
    await page.locator(`.composer-controls [data-tip="${tip}"]`).click()
    await page.locator(`[role=menu] ::-p-text(${entry})`).click()
  }
  // No account has been told yet, so the pill speaks of the spend. 8 of 10 is 80%, which already
  // counts as a warning, just as 80% of the plan does below.
  await page.locator('.usage-warn::-p-text(Today $8.00 of $10)').wait()
  const height = () => page.$eval('.composer-controls', row => row.getBoundingClientRect().height)
  // The height at the first width is the measure. If the controls wrapped onto a second line in a
  // narrower window, the row would grow and the comparisons fail.
  const wide = await height()
  await page.setViewport({ width: 1024, height: 700 })
  expect(await height()).toBe(wide)
  // As narrow as beside a pane.
  await page.setViewport({ width: 948, height: 700 })
  expect(await height()).toBe(wide)
  tell('account:changed', usedUpTo(38))
  await sees('5h 38%')

  // Emptied in place, because the window goes on adding to this same array. What it sent before
  // the picks would otherwise break the exact comparison.
  actions.length = 0
  await pick('Permission mode', 'Ask permissions')
  await pick('Permission mode', 'Bypass permissions')
  // The cancelled question must send nothing: bypass is picked twice, yet the expected list holds
  // it once.
  await page.locator('::-p-aria(Cancel)').click()
  await pick('Permission mode', 'Bypass permissions')
  await page.locator('[role=alertdialog] .button-danger').click()
  await pick('Model', 'Sonnet')
  await pick('Model', 'Haiku')
  await pick('Reasoning effort', 'High')
  // The first mode and the first model are expected without a value, since `toEqual` takes an
  // undefined field for a missing one.
  await expect
    .poll(() => actions)
    .toEqual([
      { type: 'set_permission_mode', agentId: 'lead' },
      { type: 'set_permission_mode', agentId: 'lead', mode: 'bypassPermissions' },
      { type: 'set_model', agentId: 'lead' },
      { type: 'set_model', agentId: 'lead', model: 'haiku' },
      { type: 'set_effort', agentId: 'lead', effort: 'high' },
    ])
  // Picking Haiku didn't change the lead by itself, as the effort could still be picked after it.
  // The control goes only when this event says which model the lead has.
  send({ type: 'agent', agent: { ...lead, model: 'haiku', permissionMode: 'bypassPermissions' } })
  await page.waitForSelector('[data-tip="Reasoning effort"]', { hidden: true })
  // On another program, no model of Claude's is shown or decides the efforts.
  send({ type: 'agent', agent: { ...lead, model: 'haiku', runtime: 'codex' } })
  await page.waitForSelector('[data-tip="Reasoning effort"]')
  // This looks once, without waiting. The effort control's return just before shows that the event
  // has been drawn.
  expect(await page.$('[data-tip="Model"]')).toBeNull()

  tell('account:changed', usedUpTo(80))
  await page.waitForSelector('.usage-warn')
  tell('account:changed', usedUpTo(95))
  await page.locator('.usage-crit').click()
  await sees('Plan usage · Claude Max')
  await sees('resets soon')
  expect(await problemsOf(page)).toEqual([])
})
