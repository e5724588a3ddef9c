/*
 * Opens a window at a chosen step of the first run, with canned answers to what it asks, and
 * checks what single screens show, allow and send. `open` sets up the step, the office and the
 * connection, and returns the page's helpers along with records of what left the window. Tests
 * read those records to prove that something was sent once, or not yet. Each test opens a window
 * of its own, so nothing carries over from one to the next.
 */
import { expect, test } from 'vitest'
import type { ConnectionStatus } from '../../../src/shared/accounts/connection'
import type { FirstRunState } from '../../../src/shared/app/settings'
import type { Snapshot } from '../../../src/shared/channels/officeEvents'
import { problemsOf } from '../../kit/accessibility'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

const connection: ConnectionStatus = {
  method: 'claude',
  billedPerToken: false,
  keyRequired: false,
  connected: false,
  label: 'Not signed in',
}

const open = async (firstRun: FirstRunState, office: Partial<Snapshot> = {}, status = connection) => {
  const created: unknown[] = []
  const project = { id: 'new', name: 'Rye', folder: '/home/lena/rye' }
  const window = await openWindow(office, {
    view: 'simple',
    firstRun,
    answers: {
      'ai:services': () => [{ id: 'claude', state: 'signedOut' }],
      'connection:get': () => ({ config: {}, status }),
      'project:defaultRoot': () => '/home/lena',
      'project:create': wanted => {
        // Kept in order, so a test can tell a project made too early or twice from one made at the
        // right moment.
        created.push(wanted)
        return project
      },
      'team:update': () => {
        // Whatever asks for this in these tests has to get on without it.
        throw new Error('The file is gone.')
      },
    },
  })
  return { ...window, ...screenOf(window.page), created }
}

test('another business is described on one screen and made with the brief', async () => {
  // The stored kind matches none of the choices, and the screen still has to offer them.
  const { page, press, type, sees, told, created } = await open({
    step: 'name',
    another: true,
    kind: 'No kind at all',
  })
  await press("A new idea I'm testing")
  await sees('A new idea')
  await type('Business name', 'Rye')
  await page.keyboard.press('Enter')
  // The first time, an empty description gets the focus.
  await expect.poll(() => page.$eval('textarea', box => box === document.activeElement)).toBe(true)
  expect(await problemsOf(page)).toEqual([])
  // The description is still empty here. The name isn't typed again after Back, yet the project is
  // made as "Rye", so going back must keep it.
  await press('Continue')
  await press('Back')
  await type('What the business does', 'Bread by bike.')
  await press('Continue')
  await type('What you want help with first', 'Would anyone pay?')
  // Describing the business makes nothing yet. The project is created by the button that follows.
  expect(created).toEqual([])
  await press('Meet your manager')
  await sees('Your manager is reading that…')
  expect(created).toEqual([{ name: 'Rye', createIn: '/home/lena' }])
  const [, projectId, action] = told.findLast(([channel]) => channel === 'office:act') ?? []
  expect([projectId, action]).toEqual([
    'new',
    { type: 'send', agentId: 'lead', text: expect.stringContaining('my other one is Stillpoint') },
  ])
  await press('Your businesses')
  await page.waitForSelector('main.home')
})

test('a key that is held down leads no further than one screen', async () => {
  // With a key that already works, Continue is enabled on the connect screen, so a repeated Enter
  // would have something to press.
  const keyed = { ...connection, method: 'apiKey', connected: true, billedPerToken: true } as const
  const { page, press, sees } = await open({ step: 'welcome' }, {}, keyed)
  await page.keyboard.down('Enter')
  await page.waitForSelector('.first-actions button:focus::-p-text(Continue)')
  // Pressing a key that is already down counts as a repeat. Continue has the focus by now, and had
  // a repeat pressed it, Back would lead to the connect screen and not to "Get started".
  for (let repeats = 0; repeats < 3; repeats++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  await press('Back')
  await sees('Get started')
})

test('who has no plan finds the other ways to connect, and a mere sign-out doesn’t count', async () => {
  const { page, press, sees, named } = await open({ step: 'connect' })
  await sees('Signed out')
  expect(await page.$eval('.first-actions button', button => button.matches(':disabled'))).toBe(true)
  await press('Other ways to connect')
  await sees('Connect to Claude')
  await page.keyboard.press('Escape')
  await named('Back', 'button').click()
  await sees('Get started')
})

const hire = (name: string) => ({ hire: { name, role: 'Helper', instructions: '' } })
const one = [
  { name: 'Bookings', covers: '', ...hire('Iris') },
  { name: 'Books', covers: '' },
]
/**
 * The later spread wins, so Theo replaces Iris too and both areas have a hire. That makes this the
 * full team, while `one` has a single hire.
 */
const all = one.map(area => ({ ...area, ...hire('Theo') }))

test('a setup is picked once, and the business opens on its home', async () => {
  const { page, actions, textsOf, told } = await open(
    { step: 'brief', projectId: 'p', briefAt: 1000 },
    {
      proposals: [
        {
          id: 'setup',
          kind: 'setup',
          status: 'proposed',
          createdAt: 2000,
          fromId: 'lead',
          agent: { name: 'Setup', role: '', instructions: '' },
          members: [],
          areas: one,
          options: [
            { label: 'Suggested', areas: one },
            { label: 'All', areas: all },
          ],
        },
      ],
    },
  )
  expect(await textsOf('.first-setup h2')).toEqual(['Just a manager', 'Manager and one hire', 'A full team'])
  expect(await problemsOf(page)).toEqual([])
  // The manager's notices don't sound while the owner follows the talk.
  expect(told.findLast(([channel]) => channel === 'view:on-screen')).toEqual(['view:on-screen', 'p', 'lead'])
  // The two clicks may send only one decision. `option` counts within the proposal's own options,
  // where "All" has index 1, although its card is the third: "Just a manager" comes before them
  // and isn't one of them.
  await page.locator('.first-setup:last-child .button').click({ count: 2 })
  await page.waitForSelector('main[aria-label=Home]')
  expect(actions).toEqual([{ type: 'proposal_decision', proposalId: 'setup', approve: true, option: 1 }])
})

test('whoever waits long is offered the manager’s chat', async () => {
  // The brief is dated 181 seconds back, so the long wait is already over when the window opens.
  const { page, press, sees } = await open({ step: 'brief', projectId: 'p', briefAt: Date.now() - 181_000 })
  await sees('This is taking longer than usual.')
  await press('Continue in the manager chat')
  await page.waitForSelector('.composer textarea')
})
