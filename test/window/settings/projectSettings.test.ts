/** The dialog with a project's settings: what a save changes, and how a section is found. */
import { expect, test } from 'vitest'
import { settingsFrom } from '../../../src/main/files/project/projectSettings'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import { answerQuestion } from '../../kit/question'
import { screenOf } from '../../kit/screen'
import { lead, openWindow } from '../../kit/window'
import { typeOver } from '../../kit/typeOver'

/** The dialog of a project whose settings live as long as the test. */
const openSettings = async (saved: object = {}) => {
  // The test and the answers below share this one object. A test can replace `kept.settings` while
  // the dialog is open, and the next read or write sees it. `settingsFrom` completes what is
  // given: a budget of only `dailyUsd: 20` comes out with `perTaskUsd: 5` beside it.
  const kept = { settings: settingsFrom({ ...saved }) }
  const branches: string[] = []
  const window = await openWindow(
    { agents: [lead] },
    {
      answers: {
        'project:settings:get': () => kept.settings,
        'project:settings:set': (_: string, settings: ProjectSettings) => {
          kept.settings = settingsFrom({ ...settings })
        },
        'git:ensureWorkBranch': (_, name) => {
          // The name is noted before the failure, so the failed attempt counts too. Only the first
          // call throws: a second one would succeed and show up as a second entry.
          branches.push(name)
          if (branches.length === 1) throw new Error('The branch could not be made.')
        },
        'git:repoState': () => ({ git: false, branches: [] }),
        'claude:config': () => undefined,
        'team:files': () => [{ ...lead, instructions: '', path: '/lead.md' }],
        'ssh:hosts': () => ['vm'],
        'browser:trusted': () => [],
      },
    },
  )
  const { page } = window
  // The dialog is opened by an event on the window, so no test depends on where its button is.
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:project-settings')))
  const screen = screenOf(page)
  await screen.sees('Stillpoint settings')
  // Waits until no dialog is left at all, so it times out if Esc is met with a question and the
  // dialog stays.
  const isGone = () => page.waitForFunction(() => !document.querySelector('dialog'))
  return { ...window, ...screen, kept, branches, isGone }
}

test('a save changes only what the person changed, and says when a later step of it failed', async () => {
  const { page, kept, branches, press, sees, named, isGone } = await openSettings({
    parallel: 'manual',
    maxParallel: 8,
    workBranch: 'dev',
  })
  // A value that the list doesn't offer is shown all the same.
  expect(
    await page.$eval('[aria-label="Cards running at once"]', list => (list as { value?: string }).value),
  ).toBe('8')
  await named('Auto-start future tasks', 'checkbox').click()
  // The store changes while the dialog is open, as if something else had written to it. A save
  // that sent the dialog's whole older copy would wipe out both values, and the check below would
  // fail.
  kept.settings = { ...kept.settings, instructions: 'Be brief.', denyRules: ['Bash(rm *)'] }
  await press('Save')
  await sees('The branch could not be made.')
  // The settings are stored although the branch failed. One box was ticked, so `autoApproveTasks`
  // is new, and the rest is what the store held at that moment.
  expect(kept.settings).toMatchObject({
    autoApproveTasks: true,
    instructions: 'Be brief.',
    denyRules: ['Bash(rm *)'],
    maxParallel: 8,
  })
  // What was stored doesn't count as unsaved any more.
  await page.keyboard.press('Escape')
  await isGone()
  // A single entry shows that closing the dialog didn't try the branch again.
  expect(branches).toEqual(['dev'])
})

test('an amount with a slip in it is never saved as another one', async () => {
  const { page, kept, type, press, sees, isGone } = await openSettings({ budget: { dailyUsd: 20 } })
  // The middle character is the letter O. A parser that stops at the first character it can't read
  // would take this for 1 dollar.
  await type('Daily cap (USD)', '1O0')
  await sees('Type an amount in dollars, such as 7.50.')
  // Enter tries to save and Esc tries to leave. Neither may store the amount or drop it unasked.
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  // Choosing Save in the question can't get round the check either: the dialog stays, with the
  // focus on the wrong field.
  expect(await answerQuestion(page, 'Save')).toContain('unsaved')
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-invalid'))).toBe('true')
  expect(kept.settings.budget).toEqual({ perTaskUsd: 5, dailyUsd: 20 })
  await type('Daily cap (USD)', '100')
  await press('Save')
  await isGone()
  expect(kept.settings.budget.dailyUsd).toBe(100)
})

test('a search finds sections by what they say, and Esc ends it first', async () => {
  const { page, named, sees, press, isGone } = await openSettings()
  // Gives the sections a person can see, in page order. One that is still in the document but
  // hidden doesn't count.
  const shown = () =>
    page.$$eval('[data-section]', all =>
      all.filter(each => each.checkVisibility()).map(each => each.getAttribute('data-section')),
    )
  const all = await shown()
  const search = named('Search settings', 'searchbox')
  // Neither case nor word order matters: "CAP daily" finds the section with "Daily cap (USD)". One
  // query can also find several sections, and one that fits nothing leaves an empty list.
  for (const [query, found] of [
    ['how work', ['tasks', 'goals', 'parallel', 'checks', 'struggling']],
    ['CAP daily', ['budget']],
    ['npm run dev', ['devServer']],
    ['escap', []],
  ] as const) {
    await typeOver(page, search, query)
    await expect.poll(shown).toEqual(found)
  }
  await sees('No settings match “escap”.')
  await press('Clear search')
  await expect.poll(shown).toEqual(all)
  await typeOver(page, search, 'cap')
  // The first Esc only clears the search and brings all sections back. It takes a second one to
  // close the dialog.
  await page.keyboard.press('Escape')
  await expect.poll(shown).toEqual(all)
  await page.keyboard.press('Escape')
  await isGone()
})
