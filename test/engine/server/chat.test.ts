/*
 * Runs the app's chat modules against a team server, with Ana on the app's side and Ben writing
 * straight to the database. Before each test, two people, their team and a wire are made anew;
 * Ana's app reaches the server through that wire, Ben doesn't, so her line can be cut while he
 * goes on writing. Tests load the app with `chatOfAna`, let Ben add rows with `write`, and then
 * check what the app lists, hears or notifies of. Delivery isn't immediate, so the tests of the
 * inbox poll for a result before the next step.
 */
import { beforeAll, beforeEach, expect, it, vi } from 'vitest'
import type { InboxMessage, TeamMessage } from '../../../src/shared/server/teamServer'
import { setEnvironment } from '../../kit/cleanup'
import { hasKeyring, startKeyring } from '../../kit/keyring'
import { takeOwnComputer } from '../../kit/ownComputer'
import { done, newPerson, newTeam, type Person, teamServer } from '../../kit/teamServer'
import { unopenedWindow } from '../../kit/unopenedWindow'
import { type Wire, wireTo } from '../../kit/wire'

vi.mock('../../../src/main/app/window', () => ({ hiddenWindow: false, showWindow: () => undefined }))

let keyring: Record<string, string>
let wire: Wire
let ana: Person
let ben: Person
let team: string

beforeAll(async () => {
  // Without a keyring nothing is started and `keyring` stays unset; each test has the same
  // condition and is skipped then.
  if (hasKeyring) keyring = await startKeyring()
})

beforeEach(async () => {
  // A wire of its own for each test keeps a cut line from reaching into the next one.
  wire = await wireTo((await teamServer()).url)
  ;[ana, ben] = [await newPerson('Ana'), await newPerson('Ben')]
  team = await newTeam(ana, ben)
})

/** The app's side of the chat, signed in as Ana. */
const chatOfAna = async (known?: string) => {
  // The wire's address has to come after the server's own settings, since the later key wins. All
  // of this is set before the imports below, so that modules reading the environment as they load
  // find these values.
  setEnvironment({ ...(await teamServer()).env, TEAM_SERVER_URL: wire.url, ...keyring })
  // Handing in the folder of an earlier start lets a test start the app again on the same
  // computer; that's why the folder is returned too.
  const folder = await takeOwnComputer(ana, known)
  return {
    folder,
    ...(await import('../../../src/main/server/chat')),
    ...(await import('../../../src/main/server/chatWatch')),
    ...(await import('../../../src/main/server/chatInbox')),
    ...(await import('../../../src/main/server/chatSeen')),
    ...(await import('../../../src/main/files/store')),
    ...(await import('../../../src/main/app/state')),
    ...(await import('../../../src/main/app/settings')),
  }
}

/**
 * Inserts a message as Ben, past the app and its checks, and gives the new row's id. `more` adds
 * or overrides columns, also with values that the app wouldn't send.
 */
const write = async (channelId: string, body: string, more: object = {}): Promise<string> =>
  done(
    await ben.db
      .from('messages')
      .insert({ channel_id: channelId, body, ...more })
      .select('id')
      .single(),
  ).id

it.runIf(hasKeyring)('lists the channels of a team, and makes the one for everyone', async () => {
  const project = done(
    await ben.db.from('projects').insert({ team_id: team, name: 'Shop' }).select('id').single(),
  )
  const shop = { team_id: team, kind: 'project', project_id: project.id, name: 'Shop' }
  // Only the project's channel is made by hand. The one for everyone is left out, so it can be
  // listed only if `channels` makes it.
  done(await ben.db.from('channels').insert(shop).select('id').single())
  const chat = await chatOfAna()
  const dm = await chat.openDm(team, ben.id)
  expect(await chat.openDm(team, ben.id)).toBe(dm)
  const listed = [
    expect.objectContaining({ kind: 'project', name: 'Shop', projectId: project.id }),
    expect.objectContaining({ kind: 'team', name: 'Everyone' }),
    { id: dm, kind: 'dm', name: 'Ben', otherId: ben.id },
  ]
  expect(await chat.channels(team)).toEqual(listed)
  // The second call finds the channel that the first one made; making another would give four
  // entries instead of three.
  expect(await chat.channels(team)).toEqual(listed)
  await expect(chat.openDm(team, ana.id)).rejects.toThrow('You can only write directly to someone')
})

it.runIf(hasKeyring)('reads the latest messages, and finds those that link something', async () => {
  const chat = await chatOfAna()
  const [everyone] = await chat.channels(team)
  const channelId = everyone?.id ?? expect.unreachable()
  // With the message posted below that makes 204, four more than the 200 that `channelMessages`
  // gives back.
  const rows = Array.from({ length: 203 }, (_, at) => ({ channel_id: channelId, body: `${at}` }))
  done(await ben.db.from('messages').insert(rows).select('id'))
  // Half a surrogate pair followed by a null character: the two come back as a single replacement
  // character, with the rest of the text intact.
  await chat.postMessage(channelId, 'Half an emoji: \uD83D\0', [], { agent: 'Avery', project: 'Shop' })
  const messages = await chat.channelMessages(channelId)
  expect(messages).toHaveLength(200)
  expect(messages.at(-1)).toMatchObject({
    authorId: ana.id,
    authorName: 'Ana',
    body: 'Half an emoji: \uFFFD',
    attachments: [{ kind: 'agent', id: 'Avery', label: 'Shop' }],
  })

  // Attachments that aren't objects must not break the reading: they are dropped, and the message
  // comes with an empty list.
  await write(channelId, `[#A](ref:card:a_c) for [@Ana](mention:user:${ana.id})`, { attachments: [null, 5] })
  // Two near misses: the reference as bare text rather than a link, and a card `abc`, which `a_c`
  // would match if its underscore were taken as an SQL wildcard.
  await write(channelId, 'ref:card:a_c in words, and [#B](ref:card:abc)')
  expect(await chat.messagesMentioning('ref:card:a_c')).toEqual([
    expect.objectContaining({
      body: expect.stringContaining('[#A]'),
      attachments: [],
      teamId: team,
      channelKind: 'team',
      channelName: 'everyone',
      mentionsMe: true,
    }),
  ])
})

it.runIf(hasKeyring)('posts a message once, though the first answer was lost', async () => {
  const chat = await chatOfAna()
  const [everyone] = await chat.channels(team)
  const channelId = everyone?.id ?? expect.unreachable()
  const { fetch } = globalThis
  // The request does reach the server and is carried out; only its answer is lost. The app can't
  // tell this from a request that never arrived.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    await fetch(...request)
    throw new TypeError('fetch failed')
  })
  await expect(chat.postMessage(channelId, 'Hello')).rejects.toThrow("Can't reach the team server")
  vi.stubGlobal('fetch', fetch)
  // The same text after a failure counts as a retry, so the stored message isn't doubled.
  await chat.postMessage(channelId, 'Hello')
  expect(await chat.channelMessages(channelId)).toHaveLength(1)
  // The last post succeeded, so the same words are now a new message.
  await chat.postMessage(channelId, 'Hello')
  expect(await chat.channelMessages(channelId)).toHaveLength(2)
})

it.runIf(hasKeyring)(
  'hears of each message once, also of those written while the line was down',
  async () => {
    const chat = await chatOfAna()
    const dm = await chat.openDm(team, ben.id)
    const heard: InboxMessage[] = []
    const onChannel = vi.fn<(message: TeamMessage) => void>()
    const onLive = vi.fn<() => void>()
    const stop = chat.watchInbox(messages => heard.push(...messages))
    chat.watchChannel(dm, { onMessage: onChannel, onLive })
    // Watching a channel twice must not double anything: `onLive` and `onChannel` are each
    // expected once below.
    chat.watchChannel(dm, { onMessage: onChannel, onLive })
    await expect.poll(() => onLive.mock.calls.length).toBe(1)
    await write(dm, `For [@Ana](mention:user:${ana.id})`)
    await expect
      .poll(() => heard)
      .toMatchObject([
        { authorName: 'Ben', teamId: team, channelKind: 'dm', channelName: 'Ben', mentionsMe: true },
      ])
    await expect.poll(() => onChannel.mock.calls.length).toBe(1)

    wire.set('cut')
    // Ben's insert doesn't pass through the wire, so it's stored while Ana's app is cut off.
    await write(dm, 'Are you there?')
    wire.set('up')
    // The exact list shows both sides: the missed message is caught up on, and the first isn't
    // told again.
    await expect.poll(() => heard.map(({ body }) => body)).toEqual([expect.any(String), 'Are you there?'])
    await expect.poll(() => onLive.mock.calls.length).toBe(2)
    chat.unwatchChannel(dm)
    stop()
  },
)

it.runIf(hasKeyring)('notifies of what the person cares for', async () => {
  const chat = await chatOfAna()
  const { app, viewingChannels } = chat
  const win = unopenedWindow()
  const notices: string[] = []
  vi.spyOn(win, 'notify').mockImplementation(({ title, body }) => void notices.push(`${title}: ${body}`))
  vi.spyOn(win, 'send').mockImplementation(() => undefined)
  app.win = win
  const [everyone] = await chat.channels(team)
  const all = everyone?.id ?? expect.unreachable()
  const dm = await chat.openDm(team, ben.id)
  chat.startInbox(ana.id)
  // A watch that isn't live yet misses what is written before it is.
  await expect
    .poll(async () => {
      // Each round of the poll writes another "Hi", so how many notices come of it is open. `told`
      // leaves them all out.
      await write(dm, 'Hi')
      return notices.length
    })
    .toBeGreaterThan(0)
  const told = (): readonly string[] => notices.filter(notice => notice !== 'Ben: Hi')
  await write(all, 'To nobody')
  // The notice shows the mention as a plain name and the code block as "[code]". The message
  // before it mentions nobody and must leave no notice.
  await write(all, `[@Ana](mention:user:${ana.id}), run\n\`\`\`sh\nls\n\`\`\``)
  await expect.poll(told).toEqual(['Ben in #everyone: @Ana, run\n[code]'])
  viewingChannels.add(dm)
  // Ana now has the direct channel open in a focused window, so a message there needs no notice.
  vi.spyOn(win, 'focused', 'get').mockReturnValue(true)
  await write(dm, 'Seen already')
  // Written last as a marker: once its notice is there without one for "Seen already", the silence
  // wasn't just a delay.
  await write(all, `[@Ana](mention:user:${ana.id})`)
  await expect.poll(() => told().slice(1)).toEqual(['Ben in #everyone: @Ana'])
  app.stopInbox?.()
})

it.runIf(hasKeyring)('tells at a start what was written while the app was closed', async () => {
  const dm = String(done(await ben.db.rpc('open_dm', { team, other: ana.id })))
  await write(dm, 'Before she had the app')
  /** Starts the app, and gives what it told of by the time that all is read. */
  const start = async (folder: string | undefined, count: number) => {
    const chat = await chatOfAna(folder)
    const told = { messages: [] as string[], notices: [] as string[] }
    const win = unopenedWindow()
    vi.spyOn(win, 'notify').mockImplementation(({ body }) => void told.notices.push(body))
    vi.spyOn(win, 'send').mockImplementation((_, message) => {
      told.messages.push((message as TeamMessage).body)
    })
    chat.app.win = win
    chat.startInbox(ana.id)
    // With a count of 0 the next poll would pass at once, so the first start has to wait here
    // until the inbox has noted where Ana stands.
    await expect.poll(() => chat.seenBy(ana.id)).toBeDefined()
    await expect.poll(() => told.messages.length).toBe(count)
    expect(chat.unseenMessages().map(({ body }) => body)).toEqual(told.messages)
    const quit = (): void => {
      chat.app.stopInbox?.()
      // Writes out what is still waiting to be saved, so that the next start on this folder finds
      // it.
      chat.flushSaves()
    }
    return { ...chat, told, quit }
  }
  // On the very first start, older messages count as seen: the one above isn't told.
  const first = await start(undefined, 0)
  first.quit()
  const mention = `[@Ana](mention:user:${ana.id})`
  for (const wish of ['can you review?', 'and this?']) await write(dm, `${mention}, ${wish}`)

  const morning = await start(first.folder, 2)
  // Both messages reach the window, but only the latest gives a notice.
  expect(morning.told.notices).toEqual(['@Ana, and this?'])
  morning.quit()
  // She hasn't looked yet, and is told of it no second time.
  const again = await start(first.folder, 2)
  expect(again.told.notices).toEqual([])
  // Opening the channel marks its messages as seen, so the last start doesn't bring those two
  // again.
  again.viewChannel(dm)
  again.quit()
  await write(dm, 'Thanks')
  // However much the others talk, she hears of what was written to her.
  const everyone = { team_id: team, kind: 'team', name: 'everyone' }
  const { id: all } = done(await ben.db.from('channels').insert(everyone).select('id').single())
  await write(all, `${mention}, lunch?`)
  // Now 202 messages wait in this team: "Thanks", the mention and 200 of talk. The last start
  // brings 201, with the two meant for Ana still at the front.
  const talk = Array.from({ length: 200 }, () => ({ channel_id: all, body: 'Talk' }))
  done(await ben.db.from('messages').insert(talk).select('id'))
  // A team that she joins only now has talked before.
  const other = await newTeam(ben)
  const choir = { team_id: other, kind: 'team', name: 'everyone' }
  // Stored before Ana accepts the invite, so it's older than her membership.
  await write(done(await ben.db.from('channels').insert(choir).select('id').single()).id, 'To nobody')
  const invite = done(await ben.db.from('team_invites').insert({ team_id: other }).select().single())
  done(await ana.db.rpc('accept_invite', { invite_token: invite.token }))
  const last = await start(first.folder, 201)
  expect(last.told.messages.slice(0, 3)).toEqual(['Thanks', `${mention}, lunch?`, 'Talk'])
})
