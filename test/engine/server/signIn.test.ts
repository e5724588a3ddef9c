/*
 * Checks where the app takes its team server from, how people sign up, in and out, and what is
 * left of a sign-in after a restart. A restart is played by `start`, which loads the modules anew,
 * so that only the data folder, the keyring and the server carry anything over. Tests set the
 * environment before they start the app, and replace `fetch` or write the server file to change
 * what it meets. The mocked `openAddress` lets a test act as the browser.
 */
import { once } from 'node:events'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeAll, expect, it, onTestFinished, vi } from 'vitest'
import { dataDir } from '../../../src/main/files/dataDir'
import { serverConfig } from '../../../src/main/server/serverConfig'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { temporaryFolder } from '../../kit/project'
import { newPerson, newTeam, type TeamServer, teamServer } from '../../kit/teamServer'

const opened = vi.hoisted(() => vi.fn<(url: string) => void>())
vi.mock(import('../../../src/shell/open'), async original => ({ ...(await original()), openAddress: opened }))

let server: TeamServer
let keyring: Record<string, string>

beforeAll(async () => {
  server = await teamServer()
  if (hasKeyring) keyring = await startKeyring()
})

/** The app's side of the server as after a start, on a computer whose data lie in the folder. */
const start = async (folder: string) => {
  // After the reset an import gives new copies of the modules. The folder must therefore be set
  // through the newly imported function: the one imported at the top would set it in the old copy.
  // It is also set before the other modules load.
  vi.resetModules()
  const { setUserDataFolder: setFolder } = await import('../../../src/shell/folders')
  setFolder(folder)
  return {
    ...(await import('../../../src/main/server/client')),
    ...(await import('../../../src/main/server/teamState')),
    ...(await import('../../../src/main/server/signIn')),
  }
}

it.each([
  ['nothing', {}, undefined, ['', '']],
  ['only an address', { url: 'http://env' }, undefined, ['', '']],
  ['both in the environment', { url: 'http://env', key: 'k' }, undefined, ['http://env', 'k']],
  ['another address in the file', { url: 'http://env', key: 'k' }, { url: 'https://f' }, ['https://f', 'k']],
  ['both in the file', { url: 'http://env', key: 'k' }, { url: 'https://f', key: 'f' }, ['https://f', 'f']],
  ['no web address', {}, { url: 'file:///etc', key: 'f' }, ['', '']],
  ['a broken file', { url: 'http://env', key: 'k' }, '{', ['http://env', 'k']],
])('takes the server from %s', async (_what, env: { url?: string; key?: string }, file, [url, key]) => {
  setUserDataFolder(await temporaryFolder())
  setEnvironment({ TEAM_SERVER_URL: env.url, TEAM_SERVER_KEY: env.key })
  // A string is written as it stands, which allows for broken JSON. For undefined, JSON.stringify
  // gives undefined, and no file is written.
  const text = typeof file === 'string' ? file : JSON.stringify(file)
  if (text) writeFileSync(join(dataDir(), 'team-server.json'), text)
  expect(serverConfig()).toEqual({ url, key })
})

it('does without a server, and then asks neither the network nor the keyring', async () => {
  const folder = await temporaryFolder()
  const asked = vi.fn<() => void>()
  // A socket in place of the keyring's bus. The same mock counts connections to it and calls of
  // `fetch`, so one check at the end covers both.
  const keyrings = createServer().on('connection', asked).listen(join(folder, 'bus'))
  atEnd(() => keyrings.close())
  setEnvironment({ DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(folder, 'bus')}` })
  vi.stubGlobal('fetch', asked)
  onTestFinished(() => void vi.unstubAllGlobals())
  const app = await start(folder)
  expect(await app.teamState()).toEqual({ server: '', signedIn: false, teams: [] })
  await expect(app.signIn('a@b.test', 'password')).rejects.toThrow('No team server is set up.')
  await expect(app.signOut()).rejects.toThrow('No team server is set up.')
  expect(await app.isSignInKept()).toBe(false)
  expect(asked).not.toHaveBeenCalled()
})

it('keeps nobody signed in without a keyring', async () => {
  const folder = await temporaryFolder()
  // Nothing listens at this address, so the keyring can't be reached.
  setEnvironment({ ...server.env, DBUS_SESSION_BUS_ADDRESS: `unix:path=${join(folder, 'no-bus')}` })
  const { email, password } = await newPerson('Ana')
  const app = await start(folder)
  // The password is right. The sign-in fails only because it can't be kept, and then it must leave
  // neither a file nor a signed-in state behind.
  await expect(app.signIn(email, password)).rejects.toThrow("so the sign-in wasn't saved")
  expect(existsSync(join(folder, 'team-session.bin'))).toBe(false)
  expect((await app.teamState()).signedIn).toBe(false)
})

it.runIf(hasKeyring)('stays signed in over a restart, and signed out when the server was away', async () => {
  setEnvironment({ ...server.env, ...keyring })
  const [ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(ana, ben)
  // Credits are kept in millionths of a dollar, so 2500000 is the 2.5 expected below. The plan of
  // this account is 'team', while the team's own plan stays 'free'.
  await server.sql(
    "insert into accounts (user_id, plan, credits_micros, team_id) values ($1, 'team', 2500000, $2)",
    ana.id,
    team,
  )
  const folder = await temporaryFolder()
  let app = await start(folder)
  await expect(app.signIn(ana.email, 'wrong')).rejects.toThrow('Invalid login credentials')
  const state = await app.signIn(ana.email, ana.password)
  // Ana herself isn't counted among the teammates, so with Ben there is one.
  expect(state).toEqual({
    server: server.url,
    signedIn: true,
    userId: ana.id,
    email: ana.email,
    name: 'Ana',
    teams: [{ id: team, name: 'Harbour Bakery', plan: 'free', role: 'owner' }],
    account: { plan: 'team', creditsUsd: 2.5, teamName: 'Harbour Bakery' },
    teammates: 1,
    members: expect.stringContaining(ben.id),
  })
  // Latin-1 turns each byte into one character, so a binary file can be searched too. The field
  // name of the token must not be readable in it.
  expect(readFileSync(join(folder, 'team-session.bin'), 'latin1')).not.toContain('access_token')

  app = await start(folder)
  await app.setMyView('developer')
  expect(await app.teamState()).toEqual({ ...state, view: 'developer' })

  // Kept before the stub takes its place, as the stub has to call the real one and not itself.
  const { fetch } = globalThis
  // One that is chosen while the old one is on its way here.
  vi.stubGlobal('fetch', async (address: string, request?: RequestInit) => {
    const answer = await fetch(address, request)
    // The server has answered with the old view by now, but the app hasn't got the answer yet. The
    // newer choice, 'simple', must not be overwritten by it.
    if (address.includes('app_view')) await app.setMyView('simple')
    return answer
  })
  expect(await app.teamState()).toEqual({ ...state, view: 'simple' })

  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('fetch failed')))
  await expect(app.me()).rejects.toThrow(new Error(`Can't reach the team server at ${server.url}.`))
  // With no network the last known state is given, marked as away, and nobody is signed out.
  expect(await app.teamState()).toEqual({ ...state, view: 'simple', isAway: true })
  // Restarted by its host, it answers nothing but that.
  vi.stubGlobal('fetch', async () => new Response('Service Unavailable', { status: 503 }))
  expect(await app.teamState()).toEqual({ ...state, view: 'simple', isAway: true })
  expect(await app.isSignInKept()).toBe(true)
  // The server still answers 503, so signing out can't count on it. The sign-in must be gone from
  // this computer all the same, and must not come back with the network or after a restart.
  await app.signOut()
  expect(await app.isSignInKept()).toBe(false)
  vi.stubGlobal('fetch', fetch)
  expect((await app.teamState()).signedIn).toBe(false)
  app = await start(folder)
  expect((await app.teamState()).signedIn).toBe(false)
})

it.runIf(hasKeyring)('signs up with a confirmation link that works once, here', async () => {
  setEnvironment({ ...server.env, ...keyring })
  const app = await start(await temporaryFolder())
  const email = `${crypto.randomUUID()}@confirm.test`
  expect((await app.signUp(email, 'password', 'Ana')).signedIn).toBe(false)
  // The redirect leads to the app's own scheme, which fetch can't follow, so the link is read from
  // the header.
  const page = await fetch(await server.linkFor(email), { redirect: 'manual' })
  const link = page.headers.get('location') ?? ''
  expect(link).toMatch(/^halvo:\/\/auth\/callback\?code=/)
  // Another folder has nothing of the sign-up that began in the first one, so the code is no use
  // there. The failed try must not use it up either: the first app signs in with it next, and only
  // then is it spent.
  const elsewhere = await start(await temporaryFolder())
  await expect(elsewhere.handleAuthLink(link)).rejects.toThrow()
  expect(await app.handleAuthLink(link)).toMatchObject({ signedIn: true, name: 'Ana', email })
  await expect(app.handleAuthLink(link)).rejects.toThrow()
  // Here the server reports an error in the fragment of the address, where a plus sign stands for
  // a space.
  await expect(
    app.handleAuthLink('halvo://auth/callback#error=x&error_description=Too+late'),
  ).rejects.toThrow('Too late')
  await expect(app.handleAuthLink('halvo://auth/callback')).rejects.toThrow(
    "That link didn't include a sign-in code.",
  )
})

it.runIf(hasKeyring)('signs in with Google in the browser', async () => {
  setEnvironment({ ...server.env, ...keyring })
  const app = await start(await temporaryFolder())
  expect(await app.signInProviders()).toEqual({ google: true })
  const pages: Promise<string>[] = []
  // Plays the browser by fetching the address and the redirects that follow. The promise is only
  // stored, since the sign-in has to go on while the page loads.
  opened.mockImplementation(url => void pages.push(fetch(url).then(page => page.text())))
  expect(await app.signInWithGoogle()).toMatchObject({ signedIn: true, name: 'Google' })
  expect(await pages[0]).toContain("You're signed in")
})

it.runIf(hasKeyring)('tells one listener of each sign-in, and of the account', async () => {
  setEnvironment({ ...server.env, ...keyring })
  const ana = await newPerson('Ana')
  const app = await start(await temporaryFolder())
  const heard = vi.fn<(signedIn: boolean, credits?: number) => void>()
  app.onTeamChange(({ signedIn, account }) => heard(signedIn, account?.creditsUsd))
  await app.signIn(ana.email, ana.password)
  // Signed in, but without a row in accounts there are no credits to tell of.
  await expect.poll(() => heard.mock.lastCall).toEqual([true, undefined])
  await server.sql('insert into accounts (user_id) values ($1)', ana.id)
  // The watch may not be live yet, and only tells of changes.
  await expect
    .poll(async () => {
      // Written again at each try, until one falls after the watch has begun. A million millionths
      // are the 1 expected.
      await server.sql('update accounts set credits_micros = 1000000 where user_id = $1', ana.id)
      return heard.mock.lastCall
    })
    .toEqual([true, 1])
  await app.signOut()
  await expect.poll(() => heard.mock.lastCall).toEqual([false, undefined])
  // Signing out must end the app's session on the server as well, not just forget it here.
  const sessions = () => server.sql('select id from auth.sessions where user_id = $1', ana.id)
  await expect.poll(sessions).toHaveLength(1) // The one of the test's own client.
})

it.runIf(hasKeyring)('takes a sign-in to no other server', async () => {
  setEnvironment({ ...server.env, ...keyring })
  const { email, password } = await newPerson('Ana')
  const folder = await temporaryFolder()
  await (await start(folder)).signIn(email, password)
  const heard: (string | undefined)[] = []
  // This server notes the authorization of each request and answers with an empty object, which is
  // no valid sign-in.
  const other = createServer(({ headers }, response) => {
    heard.push(headers.authorization)
    response.end('{}')
  }).listen(0, '127.0.0.1')
  atEnd(() => other.close())
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(other, 'listening')
  // Only the port tells the two apart.
  const url = `http://127.0.0.1:${(other.address() as AddressInfo).port}`
  writeFileSync(join(folder, 'team-server.json'), JSON.stringify({ url, key: 'public' }))
  const app = await start(folder)
  expect(await app.teamState()).toEqual({ server: url, signedIn: false, teams: [] })
  // Whether this fails doesn't matter. It makes the app send requests, and these may carry the
  // public key but never the token kept for the first server.
  await app.signIn(email, password).catch(() => undefined)
  expect(new Set(heard)).toEqual(new Set(['Bearer public']))
  // Without the file the environment's server counts again, and the sign-in kept for it is still
  // there.
  rmSync(join(folder, 'team-server.json'))
  expect(await (await start(folder)).teamState()).toMatchObject({ signedIn: true, email })
})
