/*
 * Follows a new hire's list of things needed before work can start, from the questions sent to the
 * owner until the hire is released. Rows are answered by the owner, by the manager or, for tools,
 * by IT, and the state of each row together with the hold on the hire shows how far it has come.
 * The tests play the models' turns through scripted replies and read the rows afresh from the
 * office after every step. After a restart they must use the business that it returns.
 */
import { readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { agentFileById } from '../../../src/main/agents/agentFiles'
import { setAppView } from '../../../src/main/basics/appView'
import type { StartItem } from '../../../src/shared/agents/agents'
import { MINUTE } from '../../../src/shared/basics/durations'
import { type Business, openBusiness, restart } from '../../kit/business'
import { atEnd } from '../../kit/cleanup'

const rowsOf = ({ office }: Business): readonly StartItem[] => office.mustGet('maya').info.start?.items ?? []
const statesOf = (shop: Business): string =>
  rowsOf(shop)
    .map(({ state }) => state)
    .join(' ')
const isHeld = ({ office }: Business): boolean => office.startHolds(office.mustGet('maya'))

/**
 * Rows are addressed by position and turned into the id that the action needs. With skip set, the
 * owner passes the question on instead of answering it.
 */
const answer = (shop: Business, row: number, said: string, skip = false): void =>
  shop.office.act({
    type: 'start_answer',
    agentId: 'maya',
    itemId: rowsOf(shop)[row]?.id ?? '',
    answer: said,
    skip,
  })

const edit = (shop: Business, row: number, said: string): void =>
  shop.office.act({ type: 'start_edit', agentId: 'maya', itemId: rowsOf(shop)[row]?.id ?? '', answer: said })

/** A business to which Maya has sent these questions. */
async function asked(...questions: readonly string[]): Promise<Business> {
  // The hire starts out held back, so a test can see what releases it.
  const shop = await openBusiness({ held: true })
  shop.office.takeStartList(
    shop.office.mustGet('maya'),
    questions.map(text => ({ kind: 'question', text })),
  )
  return shop
}

test('a list is sent once, and never asks for a secret', async () => {
  const shop = await openBusiness({ held: true })
  const send = async (agentId: string, ...texts: readonly string[]): Promise<string> => {
    await shop.beginTurn(agentId)
    return (await shop.toolsOf(agentId)).call('start_checklist', {
      items: texts.map(text => ({ kind: 'question', text })),
    })
  }
  // Both questions ask for a secret and are left out. Nothing remains, so the reply says that
  // nothing is needed.
  expect(await send('theo', 'Your bank password?', 'The 2FA code?')).toMatch(
    /^Noted: you need nothing to start \(2 left out/,
  )
  // The blank item is the one left out, and the line break in the other is folded into a single
  // space.
  expect(await send('maya', ' ', 'What is the\n budget?')).toMatch(
    /^The owner sees your list now \(1 left out/,
  )
  expect(await send('maya', 'More?')).toMatch(/^✗ You already sent/)
  expect(rowsOf(shop)).toMatchObject([{ text: 'What is the budget?', state: 'waiting' }])
  expect([shop.queueOf('lead'), shop.notices()]).toEqual([[], ['Maya needs 1 thing to get started.']])
  // Starting anyway lifts the hold and closes the notice, but the question itself stays open.
  shop.office.act({ type: 'start_anyway', agentId: 'maya' })
  expect([isHeld(shop), statesOf(shop), shop.openNotices()]).toEqual([false, 'waiting', []])
})

test('no wait lasts for ever: not for a pack, a list or the manager', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // Only timeouts are faked, so file access and promises go on as usual while the test moves the
  // clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  atEnd(() => vi.useRealTimers())
  office.startHire('theo')
  // The manager gives no pack. The hire is told so in its first turn and is not held.
  await shop.reply('lead', undefined)
  expect(await shop.reply('theo', 'Hello!')).toContain("There's no getting-started pack yet")
  expect(office.startHolds(office.mustGet('theo'))).toBe(false)

  office.startHire('maya')
  // Time under a usage limit does not count. After 30 minutes of it the wait still takes its full
  // 30 minutes: held at 29, released one minute later.
  office.limitUntil.set('claude', Infinity)
  await vi.advanceTimersByTimeAsync(30 * MINUTE)
  office.limitUntil.clear()
  await vi.advanceTimersByTimeAsync(29 * MINUTE)
  expect(isHeld(shop)).toBe(true)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(isHeld(shop)).toBe(false)

  office.setStart(office.mustGet('maya'), { items: [], createdAt: 0, preparing: true })
  office.takeStartList(office.mustGet('maya'), [{ kind: 'read', text: 'The menu' }])
  const manager = office.mustGet('lead')
  // The manager's second queue entry is replaced by a changed one, and expect.unreachable fails
  // the test if there is none. After 90 seconds the row is back with the owner and one entry is
  // left in the queue.
  office.changeItem(manager, manager.queue[1] ?? expect.unreachable(), { fresh: true })
  await vi.advanceTimersByTimeAsync(90_000)
  expect([statesOf(shop), manager.queue.length]).toEqual(['waiting', 1])
})

test('what the manager was answering is the owner’s again after a restart, and nothing is made up for it', async () => {
  let shop = await asked('Who buys?', 'Which price?')
  answer(shop, 1, '', true)
  expect(statesOf(shop)).toBe('manager guess')
  shop.office.dispose()
  shop = await restart(shop)
  // The manager's pending answers did not survive, so both rows wait for the owner again and
  // nothing counts as told.
  expect([statesOf(shop), shop.office.ownerToldOf('maya')]).toEqual(['waiting waiting', ''])
  answer(shop, 0, '', true)
  answer(shop, 1, '', true)
  await shop.reply('lead', undefined)
  // No reply from the manager is stored as exactly that, never as an invented answer. The other
  // row is still open, which keeps the hold.
  expect(rowsOf(shop)[0]?.answer).toMatch(/^Your manager couldn't answer/)
  expect(isHeld(shop)).toBe(true)
  edit(shop, 1, 'Five.')
  expect(isHeld(shop)).toBe(false)
  // The owner's own answer came first, so the manager's late one must not replace it.
  await shop.reply('lead', 'Too late.')
  expect(rowsOf(shop)[1]?.answer).toBe('Five.')
})

test('answers stay in their section, and an edit replaces only its own', async () => {
  // The second question is the beginning of the first, so finding a row by its opening words alone
  // would change the wrong one.
  const shop = await asked('Brand guide for clients', 'Brand guide', 'Which price?')
  const { office } = shop
  const { file } = office.mustGet('maya').config
  await shop.reply('lead', '1: In the drawer\n2: In the drawer')
  const text = await readFile(file, 'utf8')
  // The file is changed by hand between answers: a prompt line that looks like an answer, a
  // permission mode and, below, a section after the answers. Writing an answer must leave the text
  // around its section alone.
  const changed = text
    .replace('Write well.', '- Brand guide first.')
    .replace('area:', 'permissionMode: bypassPermissions\narea:')
  await writeFile(file, `${changed}\n## Lessons\n\n- Be brief.\n`)
  answer(shop, 2, '', true)
  await shop.reply('lead', 'Four,\n## I guess.')
  // In a replacement string "$&" stands for the matched text, so it has to come out here just as
  // it was typed.
  edit(shop, 1, 'On the shelf, $& all')
  edit(shop, 2, 'Five.')
  edit(shop, 2, 'Six.')
  const told =
    '- Brand guide for clients Sam answered: In the drawer\n- Brand guide On the shelf, $& all\n- Which price? Six.'
  expect(agentFileById(office.folder, 'maya')?.instructions).toBe(
    `- Brand guide first.\n\n## What the owner told you\n\n${told}\n\n## Lessons\n\n- Be brief.`,
  )
  expect(office.ownerToldOf('maya')).toBe(told)
  // The agent in memory takes up the new answers, but not the permission mode that was slipped
  // into its file.
  expect(office.mustGet('maya').config).toMatchObject({
    permissionMode: undefined,
    prompt: expect.stringContaining(told),
  })
  // The manager hears of a correction to its own answer. Changing "Five." to "Six." corrects the
  // owner's answer and adds no third message.
  expect(shop.queueOf('lead')).toEqual([
    expect.stringContaining('For “Brand guide”, not “In the drawer” but: On the shelf'),
    expect.stringContaining('but: Five.'),
  ])
})

test('the Advanced view says where a list waits, and one who is let go needs nothing any more', async () => {
  const shop = await asked('Which price?')
  const { office } = shop
  const job = office.startJob({ agentId: 'maya', title: 'Menu', brief: '', startedBy: 'plan' })
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  office.noteStartWait(office.mustGet('maya'), job.id)
  expect(shop.notesOf('maya').at(-1)).toContain('answer the list above, or press Start work anyway')
  // Removing the agent's file is how somebody is let go; the notice about their list has to close
  // with it.
  await rm(office.mustGet('maya').config.file)
  office.takeInChoice()
  expect(shop.openNotices()).not.toContain('start:maya')
})

test.each<[string, (shop: Business) => void]>([
  ['Getting started is done', shop => answer(shop, 0, 'Four.')],
  ['Started anyway', ({ office }) => office.act({ type: 'start_anyway', agentId: 'maya' })],
])('what a job waited for is settled in the chat: %s', async (outcome, act) => {
  const shop = await asked('Which price?')
  const { office } = shop
  const job = office.startJob({ agentId: 'maya', title: 'Menu', brief: '', startedBy: 'plan' })
  office.noteStartWait(office.mustGet('maya'), job.id)
  // Read again on each call, so that the same note can be compared before and after the list is
  // settled.
  const waits = () => office.messages.get('maya')?.list.filter(({ kind }) => kind === 'note')
  expect(waits()).toEqual([expect.not.objectContaining({ needs: expect.anything() })])
  act(shop)
  expect(waits()).toMatchObject([{ needs: { taskId: job.id, outcome } }])
})

test('IT goes on with a tool that it was asked for just before the app ended', async () => {
  const shop = await openBusiness({ held: true })
  shop.office.takeStartList(shop.office.mustGet('maya'), [{ kind: 'tool', text: 'Files' }])
  answer(shop, 0, 'Google Drive')
  const { queueOf } = await restart(shop)
  // The request is in IT's queue exactly once after the restart, with the owner's answer in it.
  expect(queueOf('it')).toEqual([expect.stringContaining('The owner says the tool is: Google Drive.')])
})

test('a tool is done once IT has connected it, and one who was let go gets no pack', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  office.takeStartList(office.mustGet('maya'), [
    { kind: 'tool', text: 'Files' },
    { kind: 'tool', text: 'Mail' },
  ])
  answer(shop, 0, 'Google Drive')
  answer(shop, 1, 'Gmail')
  await writeFile(join(office.folder, '.mcp.json'), '{"mcpServers":{"gdrive":{},"":{}}}')
  office.syncStartTools()
  // "Google Drive" is matched to the server gdrive and done, while Gmail stays with IT. A tool
  // that IT is still working on does not hold the hire.
  expect([statesOf(shop), isHeld(shop)]).toEqual(['done it', false])

  office.startHire('theo')
  // The hire leaves while the manager is still writing the pack. The reply that comes afterwards
  // must leave neither a note nor a pending start behind.
  await rm(office.mustGet('theo').config.file)
  office.takeInTeam()
  await shop.reply('lead', '## The business')
  expect([office.notes, office.startPending.size]).toEqual([[], 0])
})
