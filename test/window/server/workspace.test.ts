/*
 * Tests the workspace section of the settings in a window whose server is a plain object in the
 * test. `openWorkspace` opens that section and returns the object next to the screen helpers, so a
 * test can act as the page's user and, by writing to `server`, as another admin or a failing
 * connection. The admin test saves rules over such a change and tries the ways of leaving with
 * unsaved edits. The member test reads rules that can't be edited, and the usage figures.
 */
import { expect, test } from 'vitest'
import type { RuleChange, TeamState, UsageEvent, WorkspaceRules } from '../../../src/shared/server/teamServer'
import { problemsOf } from '../../kit/accessibility'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

/**
 * The starting point with nothing restricted and no monthly caps; each test passes only what
 * should differ.
 */
const OPEN: WorkspaceRules = {
  teamId: 'bakery',
  denyRules: [],
  maxPermissionMode: 'bypassPermissions',
  allowedModels: [],
  requireChecks: false,
  allowCodrive: true,
}

/**
 * The role applies to the bakery alone; in the choir the person is a plain member whatever is
 * passed.
 */
const stateAs = (role: string): TeamState => ({
  server: 'https://team.example',
  signedIn: true,
  teams: [
    { id: 'bakery', name: 'Harbour Bakery', plan: 'free', role },
    { id: 'choir', name: 'Choir', plan: 'free', role: 'member' },
  ],
})

/** The workspace section of the settings, on a server that keeps one team's rules. */
const openWorkspace = async (role: string, start: Partial<WorkspaceRules> = {}) => {
  const server = { rules: { ...OPEN, ...start }, problem: '', changes: [] as RuleChange[] }
  // While `problem` is set, whatever goes through here fails with that text, so a test can switch
  // the failure on and off between two clicks.
  const answer = <Value>(value: Value): Value => {
    if (server.problem) throw new Error(server.problem)
    return value
  }
  const { page } = await openWindow(
    {},
    {
      answers: {
        'team:state': () => stateAs(role),
        'library:list': () => [],
        'rules:get': () => answer(server.rules),
        'rules:history': () => server.changes,
        'rules:set': rules => {
          // `answer` comes first: if it throws, neither the rules nor the history have been
          // touched, as with a save that never arrived.
          server.rules = answer(rules)
          server.changes = [
            { id: '1', at: Date.now(), byName: 'Lena', before: {}, after: { deny_rules: rules.denyRules } },
          ]
        },
        'rules:project': () => server.rules,
        'usage:get': (_team, days) => answer(days === 7 ? [] : TURNS),
      },
    },
  )
  await page.keyboard.down('Control')
  await page.keyboard.press('Comma')
  await page.keyboard.up('Control')
  const screen = screenOf(page)
  await screen.press('Workspace')
  const pick = (name: string): Promise<void> =>
    page.locator(`:is(.segment, .choice) ::-p-text(${name})`).click()
  return { page, server, pick, ...screen }
}

const turn = (userName: string, projectName: string, costUsd: number): UsageEvent => ({
  userId: userName,
  userName,
  agent: 'Ada',
  tokens: 1500,
  at: 1,
  projectName,
  costUsd,
})
/**
 * The sum is 0 + 12.4 + 9.99 = 22.39, which the page shows as $22. The bars show $12, $9.99 and
 * $0.00, highest first.
 */
const TURNS = [turn('Ben', 'Shop', 0), turn('Lena', 'Shop', 12.4), turn('Teammate', 'Removed project', 9.99)]

test('an admin changes the rules, and keeps what another admin changed meanwhile', async () => {
  const { page, server, pick, press, sees, type } = await openWorkspace('admin', { personMonthlyUsd: 25 })
  await pick('Rules')
  // Three lines, one blank and one with spaces around it, must come out as two trimmed rules.
  await type('Never allow (permission rules, one per line)', 'Bash(rm *)\n\n Edit(.env*) ')
  await type('Each person ($ a month)', 'x')
  await sees('Type an amount in dollars')
  // Typing replaced the 25 with "x", so this leaves the field empty. An empty amount means no cap
  // and is saved as null.
  await page.keyboard.press('Backspace')
  await pick('Up to Auto')
  // Another admin saves while this form is open. Neither change may be lost, although the form was
  // filled from the older rules.
  server.rules = { ...server.rules, denyRules: ['WebFetch'], requireChecks: true }
  server.problem = 'Not now.'
  await press('Save rules')
  await sees('Not now.')
  server.problem = ''
  await press('Save rules')
  await sees('Saved. Agents pick it up from their next turn.')
  await sees('Added never-allowed rules')
  // The list joins both admins' entries. `requireChecks` comes from the other admin, while the
  // mode and the removed cap come from this one.
  expect(server.rules).toMatchObject({
    denyRules: ['Bash(rm *)', 'Edit(.env*)', 'WebFetch'],
    maxPermissionMode: 'auto',
    requireChecks: true,
    personMonthlyUsd: null,
  })
  expect(await problemsOf(page)).toEqual([])

  // What isn't saved is asked about, whichever way the person leaves.
  await pick('Plan only')
  await pick('Usage')
  await press('Keep editing')
  await page.keyboard.press('Escape')
  await sees('You have unsaved changes')
  await press('Keep editing')
  await type('Each project ($ a month)', 'x')
  await page.keyboard.press('Escape')
  // With an invalid amount in the form, Save closes the question but stores nothing, not even the
  // valid change to the mode. The settings stay open for a correction.
  await press('Save')
  await expect.poll(() => page.$('[role=alertdialog]')).toBeNull()
  expect(server.rules.maxPermissionMode).toBe('auto')
  await type('Each project ($ a month)', '5')
  await page.keyboard.press('Escape')
  await press('Save')
  await expect.poll(() => page.$('.settings')).toBeNull()
  expect(server.rules).toMatchObject({ maxPermissionMode: 'plan', projectMonthlyUsd: 5 })
})

test('a member reads the rules, and what the team used', async () => {
  const { page, server, pick, press, sees } = await openWorkspace('member', { denyRules: ['Bash(rm *)'] })
  // Set before the section is opened, so that the very first load fails and Retry has something to
  // do.
  server.problem = "Can't reach the team server."
  await pick('Rules')
  await sees("Can't reach the team server.")
  server.problem = ''
  await press('Retry')
  await sees("Set by your team's admins.")
  expect(
    await page.$$eval('.workspace-rules :is(input, textarea)', all => all.map(it => it.matches(':disabled'))),
  ).not.toContain(false)
  await pick('Usage')
  await sees('$22 across 3 turns')
  const rows = await page.$$eval('.workspace-bars li', all => all.map(row => row.textContent))
  expect(rows).toEqual(['Lena$12', 'Teammate$9.99', 'Ben$0.00', 'Shop$12', 'Removed project$9.99'])
  // The scripted server has no turns for seven days, which brings up the empty state.
  await page.select('[aria-label=Period]', '7')
  await sees('No agent turns in shared projects yet.')
})
