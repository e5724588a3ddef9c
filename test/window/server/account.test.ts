/*
 * Walks the running app through account and sharing work on a team server, first as one person and
 * then as two teammates. Nearly each step waits for words on the screen before the next one acts,
 * so the order of the steps is part of the test. The first test puts a wire between app and server
 * and switches it to show what survives a lost connection. The second compares what both apps hold
 * after sharing, leaving and coming back. Both need a keyring on the machine and are skipped
 * without one.
 */
import { once } from 'node:events'
import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import type { TeamState } from '../../../src/shared/server/teamServer'
import { problemsOf } from '../../kit/accessibility'
import { startApp } from '../../kit/app'
import { startEngine } from '../../kit/engine'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryProject } from '../../kit/project'
import { screenOf } from '../../kit/screen'
import { teammates } from '../../kit/teammates'
import { teamServer } from '../../kit/teamServer'
import { wireTo } from '../../kit/wire'

const stateIn = (page: Page): Promise<TeamState> => page.evaluate(() => globalThis.app.teamState())

/**
 * Expects that no dialog covers the profile button. The helpers it returns belong to the page it
 * was given, so it has to be called again after a restart.
 */
const openAccount = async (page: Page) => {
  await page.locator('.profile-button').click()
  await page.locator('.profile-menu ::-p-text(Settings)').click()
  const screen = screenOf(page)
  await screen.press('Account')
  return screen
}

it.runIf(hasKeyring)(
  'makes an account and a team, and keeps the person signed in until they sign out',
  async () => {
    const server = await teamServer()
    const wire = await wireTo(server.url)
    // The order of the spread matters: TEAM_SERVER_URL comes after the server's own values, so the
    // app talks through the wire and feels it when the test cuts it.
    const env = {
      ...server.env,
      TEAM_SERVER_URL: wire.url,
      APP_VIEW_DEFAULT: 'developer',
      ...(await startKeyring()),
    }
    const halvo = await startApp({ project: await temporaryProject(), env })
    // A fresh address for each run, so no earlier account can stand in the way and linkFor finds
    // the mail of this one.
    const email = `${crypto.randomUUID()}@confirm.test`
    let { press, type, sees } = await openAccount(halvo.page)
    await type('Email', email)
    await type('Password', 'password')
    await press('Create an account instead')
    // Nobody can name themselves later.
    const mayCreate = () => halvo.page.$eval('.account-ways button', ({ disabled }) => !disabled)
    expect(await mayCreate()).toBe(false)
    await type('Your name', 'Ana')
    await press('Create account')
    await sees(`We sent a link to ${email}.`)

    // The redirect is kept, not followed, because its target is the link that the app itself has
    // to open. It is fetched once, so both calls of follow use the very same link.
    const mailed = await fetch(await server.linkFor(email), { redirect: 'manual' })
    const follow = async (): Promise<void> => {
      const link = mailed.headers.get('location') ?? ''
      // Opens the link as the system would: a second engine on the same user data gets it as an
      // argument and exits, and the result shows in the window that was already open.
      await once(startEngine([`--user-data-dir=${halvo.userData}`, link], env), 'exit')
    }
    await follow()
    await sees('Sign out')
    await follow()
    await sees("Couldn't finish signing in: That link was used already")
    await press('OK')

    await type('New team name', ' Harbour Bakery ')
    await halvo.page.keyboard.press('Enter')
    await sees('Team created.')
    await press('Invite')
    await sees('Invite code created.')
    expect(await problemsOf(halvo.page)).toEqual([])
    const code = await halvo.page.$eval('.account-code', ({ textContent }) => textContent)
    // One letter too many makes a code that belongs to no invite.
    await type('Invite code from a teammate', `${code}x`)
    await press('Join team')
    await sees('There is no invite with that code.')

    // Set before the restart, so the app has to start without an answer from the server. The
    // team's name then has to appear once the wire is up, with nothing pressed.
    wire.set('silent')
    await halvo.restart()
    ;({ press, type, sees } = await openAccount(halvo.page))
    await sees(`Can't reach the team server at ${wire.url}. You stay signed in`)
    wire.set('up')
    await sees('Harbour Bakery')
    // Signing out has to work without the server too: the form for signing in is back while the
    // wire is still cut.
    wire.set('cut')
    await press('Sign out')
    await type('Email', email)
    await type('Password', 'password')
    await press('Sign in')
    await sees(`Can't reach the team server at ${wire.url}.`)
    wire.set('up')
    // Asked only after the wire is up again, so a returning connection must not bring the old
    // session back.
    expect((await stateIn(halvo.page)).signedIn).toBe(false)
    // Only the password is typed again, since the form keeps the address after a failed attempt.
    await type('Password', 'wrong password')
    await press('Sign in')
    await sees('Invalid login credentials')
    await type('Password', 'password')
    await press('Sign in')
    await sees('Harbour Bakery')
  },
)

it.runIf(hasKeyring)('shares a project with a team, whose members link theirs to it', async () => {
  const { ana, ben, team } = await teammates()
  const openSharing = async ({ app: { page } }: typeof ana) => {
    await page.click('.sidebar-project')
    const screen = screenOf(page)
    await screen.named('Project settings…', 'menuitem').click()
    return screen
  }
  // Gives undefined for a project that isn't shared, which is what the test expects after Stop
  // sharing.
  const shareOf = async ({ app: { page } }: typeof ana) =>
    (await page.evaluate(() => globalThis.app.getSnapshot())).projects[0]?.share
  const first = await openSharing(ana)
  await first.press('Share')
  await first.sees('Shared with Harbour Bakery.')
  const second = await openSharing(ben)
  await second.sees('Link to “Project” (a teammate shared it)')
  // The last option is the project that Ana shared. Its value is an id made during the run, so it
  // is read from the list instead of written here.
  const ids = await ben.app.page.$$eval('[data-section=team] option', all => all.map(({ value }) => value))
  await second.choose('Shared project', ids.at(-1) ?? '')
  await second.press('Share')
  await second.sees('Shared. Board and notes now sync with the team.')
  expect(await shareOf(ben)).toEqual(await shareOf(ana))
  await ana.act({ type: 'card_save', card: { title: 'Menu' } })
  await expect.poll(() => ben.cardOf('Menu')).toBeDefined()

  // Someone who is out of the team for a while.
  const { sql } = await teamServer()
  // Takes Ben out in the database, behind the back of his app. The card he then writes has to wait
  // on his side and reach Ana once an invite lets him in again.
  await sql('delete from team_members where user_id = $1', ben.person.id)
  await ben.act({ type: 'card_save', card: { title: 'Written outside' } })
  await ben.app.page.keyboard.press('Escape')
  await (await openSharing(ben)).sees("You aren't in Harbour Bakery,")
  const code = await ana.app.page.evaluate(id => globalThis.app.createInvite(id), team)
  await ben.app.page.evaluate(code => globalThis.app.acceptInvite(code), code)
  await expect.poll(() => ana.cardOf('Written outside')).toBeDefined()

  await ben.app.page.keyboard.press('Escape')
  await openSharing(ben)
  // The earlier helpers still work here, because Ben's page was neither reloaded nor restarted.
  await second.press('Stop sharing')
  await second.sees('New shared project “Project”')
  expect(await shareOf(ben)).toBeUndefined()
  // The team's copy is what he comes back to, unless he says otherwise.
  await second.press('Share')
  await second.sees('Shared with Harbour Bakery.')
  expect(await shareOf(ben)).toEqual(await shareOf(ana))
  await second.press('Stop sharing')
  await second.sees('New shared project “Project”')

  await ben.app.page.keyboard.press('Escape')
  const account = await openAccount(ben.app.page)
  await account.sees('member · free')
  // The exact list matters: a plain member gets no other button in these rows.
  expect(await account.textsOf('.account-rows button')).toEqual(['Sign out'])
})
