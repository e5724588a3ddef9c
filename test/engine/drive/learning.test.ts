/*
 * Checks what a business picks up from its agents and its owner, and where that turns up again.
 * Lessons, corrections and approvals are put in through agents' tools, owner actions or the
 * office's own methods, then looked for in the prompts, queues and trust counts that follow. The
 * businesses are opened held, and replies are given by hand where a test needs them.
 */
import { expect, test, vi } from 'vitest'
import { addReviewer } from '../../../src/main/agents/newAgents'
import { HOUR } from '../../../src/shared/basics/durations'
import { openBusiness } from '../../kit/business'
import { atEnd } from '../../kit/cleanup'

test('agents remember for those they may, and a check reads what binds its worker', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // The turn is begun first, so the tool is called from within one, and the tool's text comes back
  // for the refusals to be checked.
  const remember = async (agentId: string, input: Record<string, string>): Promise<string> => {
    await shop.beginTurn(agentId)
    return (await shop.toolsOf(agentId)).call('remember', input)
  }
  await remember('maya', { text: '“Mine.”', level: 'me' })
  // Theo names Finance, yet his lesson is expected below in what Maya's check reads. The lead's
  // choice of Finance, in contrast, is followed.
  await remember('theo', { text: 'Ours.', level: 'team', team: 'Finance' })
  await remember('lead', { text: 'For all.', level: 'business' })
  await remember('lead', { text: 'x'.repeat(250), level: 'team', team: 'Finance' })
  expect(await remember('lead', { text: 'No.', level: 'team', team: 'Bar' })).toMatch(/^✗ No such team/)
  expect(await remember('maya', { text: 'No.', level: 'business' })).toMatch(/^✗/)
  // Quotes around a lesson are dropped, as “Mine.” shows below. Here nothing is left after that,
  // so it is refused.
  expect(await remember('maya', { text: '""', level: 'me' })).toBe("✗ Couldn't record it.")
  // A lesson holds at most 200 characters: of the 250, 199 stay and the ellipsis is the last.
  expect(office.areaById('finance')?.lessons?.[0]?.text).toBe(`${'x'.repeat(199)}…`)

  office.act({ type: 'area_knows', areaId: 'sales', knows: ' We sell soup. ' })
  expect(office.checkContext('maya')).toMatch(
    /^## What the Sales team knows\n\nWe sell soup\.\n\n[^]*:\n- For all\.\n- Ours\.\n- Mine\.$/,
  )
  const { id: lessonId = '' } = office.state.lessons[0] ?? {}
  office.act({ type: 'lesson_edit', lessonId, text: 'For everybody.' })
  expect(office.businessLessons()).toMatch(/corrections\):\n- For everybody\.$/)
  // After the empty edit and the undo, the lesson is gone from the business, marked as undone in
  // the lead's chat, and not quoted in the lead's inbox.
  office.act({ type: 'lesson_edit', lessonId, text: '' })
  office.act({ type: 'lesson_undo', lessonId })
  expect(office.chatOf('lead').list[0]).toMatchObject({ lesson: { undone: true } })
  expect([office.businessLessons(), office.state.inbox.get('lead')?.join()]).toEqual([
    '',
    expect.not.stringContaining('For all.'),
  ])
})

test('what the owner said in the middle of a job holds for its check, and for whoever does it over', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  await shop.work('menu', { assignee: 'maya' })
  office.updateTask(shop.taskOf('menu'), { status: 'done', added: ['Sorry, I meant fish.'] })
  const check = office.reviewTurn(shop.cardOf('menu'), shop.taskOf('menu'), office.mustGet('lead'), [])
  expect(check.prompt).toContain('> Sorry, I meant fish.')
  office.act({ type: 'card_review', id: 'menu', decision: 'send_back', note: 'Warmer.' })
  // The later word stands last.
  await vi.waitFor(() => expect(shop.queueOf('maya').join()).toMatch(/Sorry, I meant fish\.\s+Warmer\./))
})

test('six corrections an hour go to the manager, and the next one waits its turn', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // Just the date is faked. Real timers go on, so whatever waits on them doesn't hang.
  vi.useFakeTimers({ toFake: ['Date'] })
  atEnd(() => vi.useRealTimers())
  // The blank one is dropped, which leaves seven: six are sent and “7” stays behind.
  for (const said of [' ', '1', '2', '3', '4', '5', '6', '7'])
    office.noteCorrection({ said, what: 'Sent back' })
  office.flushCorrections()
  expect(shop.queueOf('lead')).toHaveLength(6)
  await shop.reply('lead', 'LEVEL: team\nLESSON: There is no team.')
  await shop.reply('lead', 'LEVEL: business\nLESSON: Be brief.')
  // The reply that names a team leaves no note, because there is no team to file it for. The
  // second one does.
  expect(office.state.inbox.get('lead')).toEqual(['[Lesson] Filed for the business: Be brief.'])
  // An hour on, there is room again, and the prompt for “7” already lists the lesson learned in
  // between.
  vi.setSystemTime(Date.now() + HOUR)
  office.flushCorrections()
  expect(shop.queueOf('lead').at(-1)).toMatch(/said: “7”[^]*business already knows:\n- \[\w{8}\] Be brief\./)
})

test('jobs from before approvals were counted count as approved, and the owner’s own choice counts above all', async () => {
  const shop = await openBusiness({ held: true })
  const { office } = shop
  // The first two ended long ago; the third ends an hour after the drive starts and so isn't
  // counted as approved. That makes 2 for Maya, and the approval below brings her to 3.
  for (const [id, finishedAt] of [
    ['a', 1],
    ['b', 2],
    ['c', Date.now() + HOUR],
  ] as const) {
    shop.start(id, { assignee: 'maya' })
    office.updateTask(shop.taskOf(id), { status: 'done', finishedAt })
  }
  office.startDrive()
  expect(office.settlingIn('maya')).toBe(true)
  office.countTrust('maya', 1)
  // With nothing to take away from, the count ends at 0 and not below. The lead gets no count at
  // all.
  office.countTrust('theo', -1)
  office.countTrust('lead', 1)
  expect(['maya', 'theo', 'lead'].map(id => office.mustGet(id).info.trust)).toEqual([
    { clean: 3 },
    { clean: 0 },
    undefined,
  ])
  office.act({ type: 'trust_set', agentId: 'maya', mode: 'always' })
  office.act({ type: 'trust_set', agentId: 'theo', mode: 'trust' })
  // Under “always” Maya is still settling in despite 3 approvals, and under “trust” Theo no longer
  // is, with none.
  expect([office.settlingIn('maya'), office.settlingIn('theo')]).toEqual([true, false])
})

test('the checker is named once, and not after somebody on the team', async () => {
  const { office } = await openBusiness({ held: true })
  // Priya is on the team before the checker gets a name, so that name is taken. The second
  // nameChecker call must leave the first choice as it is.
  office.writeHire({ name: 'Priya', role: '', instructions: '' })
  addReviewer(office.folder)
  office.takeInTeam()
  office.nameChecker()
  office.nameChecker()
  expect(office.mustGet('reviewer').info).toMatchObject({ name: 'Jonah', role: 'Quality check' })
})
