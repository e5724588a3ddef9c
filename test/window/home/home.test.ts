/** The home of all projects, in both views. */
import { expect, test } from 'vitest'
import { card } from '../../kit/card'
import { problemsOf } from '../../kit/accessibility'
import { screenOf } from '../../kit/screen'
import { emptySnapshot } from '../../kit/snapshot'
import { agent, lead, openWindow } from '../../kit/window'
import { STUDIO } from '../focused/needsOffice'
import { TEAMS } from '../focused/teamsOffice'

/**
 * An office with nothing in it but its lead, so it has no need of its own to show.
 */
const QUIET = { agents: [lead] }

test('a business says what it needs, is opened right there, and stuck jobs are answered without opening it', async () => {
  const { page, actions, tell } = await openWindow(
    {},
    { projects: { Studio: STUDIO, Bakery: QUIET }, view: 'simple' },
  )
  const { sees, textsOf, press } = screenOf(page)
  await sees('7 things need you')
  // The texts of nested elements are joined without a space: 'Studio' is the name and 'Juno and 1
  // hire' the line below it.
  expect(await textsOf('.business-card:first-child .business-name')).toEqual(['StudioJuno and 1 hire'])
  expect(await problemsOf(page)).toEqual([])

  // `as const` keeps the column as the literal 'doing' and not any string, which the card's type
  // asks for once this is spread into it.
  const stuck = { id: 'retreat', title: 'A page for the retreat', column: 'doing' } as const
  const parked = card('retreat', {
    ...stuck,
    taskId: 'retreat',
    assignee: 'ada',
    needsInput: { reason: 'turns', question: 'Used 40 turns.', since: 1 },
  })
  // The events are sent as the app would send them, with the project's name to say whose office
  // changes. The card now waits because its turns ran out, and the request 'pandoc' is settled.
  tell('office:event', 'Studio', { type: 'board', cards: [parked] })
  tell('office:event', 'Studio', { type: 'permission_resolved', id: 'pandoc' })
  await sees('Stopped because:')
  await page.locator('.business-card .story button').click()
  // One click must send exactly one action. The click on the story's text that follows must not
  // open the business either, and the heading checked after it proves that the list is still
  // there.
  await expect.poll(() => actions.length).toBe(1)
  await page.locator('.business-card .story p').click()
  expect(await textsOf('.businesses-head h2')).toEqual(['Your businesses'])

  // Whoever works somewhere moves no card from under the pointer.
  tell('office:event', 'Bakery', {
    type: 'agent',
    agent: { ...lead, status: 'working', lastActiveAt: Date.now() },
  })
  await sees('1 person working')
  const names = () => textsOf('.business-card .opening-name')
  // Bakery was active just now and would come first by that, yet the order holds for as long as
  // the page stays open.
  expect(await names()).toEqual(['Studio', 'Bakery'])

  // The line about needs leads into the business, to the very row that is meant: `data-meant` has
  // to sit on the need of the card 'retreat'.
  await page.locator('.business-line-needs').click()
  await page.waitForSelector('main[aria-label=Home] [data-need="card:retreat"][data-meant]')
  await press('Your businesses')
  // Coming back to the page sorts the cards anew, and only now does Bakery's fresh activity put it
  // first.
  await expect.poll(names).toEqual(['Bakery', 'Studio'])
  await page.locator('.business-card ::-p-text(Bakery)').click()
  await sees('Bakery')
  await page.waitForSelector('.tab-bar .tab')

  // A plan is on the home, wherever the owner was last.
  await page.locator('.sidebar ::-p-text(Juno)').click()
  await page.waitForSelector('.composer')
  await press('Your businesses')
  // The plan arrives while Juno's chat is the page last seen in Bakery. A click on the plan must
  // still land on Home, not in that chat.
  const week = { id: 'w', rows: [], choices: [], createdAt: 1, status: 'open' } as const
  tell('office:event', 'Bakery', { type: 'snapshot', snapshot: { ...emptySnapshot, ...QUIET, week } })
  await page.locator("::-p-text(Juno's plan is ready)").click()
  await page.waitForSelector('main[aria-label=Home]')
})

// Each row gives a view, the selector of its project cards and the words that a project shows once
// its office is known.
test.each([
  ['simple', '.business-card', 'Nothing needs you'],
  ['developer', '.project-card', 'Idle'],
] as const)(
  'the home shows projects that are still to come by their names (%s), and the one that is opened comes next',
  async (view, card, known) => {
    const asked: unknown[] = []
    const arrive: (() => void)[] = []
    const names = ['Studio', 'Bakery', 'Florist']
    const { page } = await openWindow(
      {},
      {
        view,
        answers: {
          'app:snapshot': async part => {
            // Every request is noted by the project it asks for. The one for 'p' is answered at
            // once, while the others hang until the test calls their function in `arrive`, so it
            // decides when each office comes.
            asked.push(part?.only)
            if (part?.only !== 'p') await new Promise<void>(resolve => arrive.push(resolve))
            const office = { ...emptySnapshot, agents: [lead] }
            // The first project has the id 'p' because index 0 is falsy. The others use their name
            // as id, which is why `asked` later lists 'Bakery' and 'Florist'.
            const projects = names.map((name, at) => ({ id: at ? name : 'p', name, folder: `/home/${name}` }))
            return { projects, offices: { [part?.only ?? '']: office }, version: '1' }
          },
        },
      },
    )
    const { textsOf } = screenOf(page)
    await page.locator(view === 'simple' ? '.tab-bar-back' : '.tab-bar-home').click()
    await expect.poll(() => textsOf(`${card} .opening-name`)).toEqual(names)
    // All three names are there from the start, but the two projects whose offices are still out
    // show a placeholder for the rest.
    expect(await textsOf(`${card}:has(.skeleton) .opening-name`)).toEqual(['Bakery', 'Florist'])
    // The simple view may not say that nothing needs the owner while two offices could still bring
    // something.
    if (view === 'simple') expect(await page.$(`::-p-text(${known})`)).toBeNull()

    await page.locator(`${card} ::-p-text(Florist)`).click()
    await page.waitForSelector('.page-to-come')
    // The oldest waiting request is let through first, and that is Bakery's. Florist was opened
    // meanwhile and shows its waiting page until the second call below brings its office.
    arrive.shift()?.()
    await expect.poll(() => asked).toEqual(['p', 'Bakery', 'Florist'])
    arrive.shift()?.()
    await page.waitForSelector('.composer, main[aria-label=Home]')
    await page.locator(view === 'simple' ? '.tab-bar-back' : '.tab-bar-home').click()
    await expect.poll(() => textsOf(`${card}:has(.skeleton)`)).toEqual([])
    await page.waitForSelector(`::-p-text(${known})`)
  },
)

test('the only business shows its teams', async () => {
  const { page } = await openWindow({}, { projects: { Studio: TEAMS }, view: 'simple' })
  const { textsOf } = screenOf(page)
  // Each text is the team's name, the initials of its hires and its state, run together:
  // 'Website', then M, N, R and T for Mika, Noor, Rowan and Theo, then 'Quiet'. Events has no
  // hire, so it names the lead who covers it.
  await expect
    .poll(() => textsOf('.business-team'))
    .toEqual(['WebsiteMNRTQuiet', 'MembersAINeeds you', 'EventsJuno is coveringQuiet'])
})

test('a project is opened, pinned and taken out of the app from its card, by keyboard too', async () => {
  // Both handlers write to one list, so the check below covers the order of the calls as well as
  // their arguments.
  const asked: unknown[] = []
  const { page } = await openWindow(
    {},
    {
      projects: {
        Studio: { agents: [lead, agent({ id: 'a', name: 'Ada', role: 'Writer' })] },
        Bakery: QUIET,
      },
      answers: {
        'project:pin': (...args) => void asked.push(['pin', ...args]),
        'project:remove': (...args) => void asked.push(['remove', ...args]),
        'project:sample': () => {
          // The message of the error has to reach the screen as it is, and so does that of the
          // standup below.
          throw new Error('There is no room for it.')
        },
        'standup:get': () => {
          throw new Error('The board is away.')
        },
      },
    },
  )
  const { press, sees, named } = screenOf(page)
  await page.hover('.project-card')
  await press('Pin to the tab bar')
  await press('More for Studio')
  // The menu entry only opens a dialog. The removal is sent after the second click, which is
  // limited to the dialog so that it can't hit the entry again.
  await page.locator('::-p-aria(Remove from app)').click()
  await page.locator('dialog ::-p-aria(Remove)').click()
  await expect
    .poll(() => asked)
    .toEqual([
      ['pin', 'Studio', true],
      ['remove', 'Studio'],
    ])
  await press('Try a sample')
  await sees('There is no room for it.')

  await page.locator('.segment[data-tip^=Standup]').click()
  await sees('The board is away.')
  // The list is chosen just before the page is loaded again, so finding it afterwards shows that
  // the choice was kept.
  await page.locator('.segment[data-tip=List]').click()
  await page.reload()
  await page.waitForSelector('.projects-list')
  // The button gets focus without a click, so that Enter alone opens the project. The locator does
  // nothing until `wait` is called.
  await named('Bakery', 'button')
    .map(button => (button as HTMLElement).focus())
    .wait()
  await page.keyboard.press('Enter')
  await page.waitForSelector('.composer')
})
