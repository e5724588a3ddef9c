/** Who looks at finished work, and what their word does to its card. */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import type { OfficeEvent } from '../../../src/shared/channels/officeEvents'
import { openShop, REVIEWER_FILES, shopOf } from '../../kit/branches'
import { hold, scriptedModel, tool } from '../../kit/model'

const MENU = { 'menu.md': 'Soup\n' }
/**
 * The literal types that `as const` keeps let 'agent' pass as a review mode. A test that spreads
 * this and sets `files` again replaces the reviewer files as a whole, so it has to spread them
 * back in.
 */
const REVIEWED = { files: REVIEWER_FILES, settings: { reviewMode: 'agent' } } as const

test('a review sees the branch, fails, passes, and the card lands', async () => {
  const shop = await openShop(REVIEWED)
  // A second card in To do makes the order visible: the card that failed has to come back ahead of
  // this one, not behind it.
  shop.put('other')
  // The umlaut matters, as git by default prints such a path quoted and escaped, while the
  // reviewer's prompt has to list it as it is written.
  await shop.finish('menu', { 'Menü.md': 'Soup\n' }, { doneWhen: 'Soup and fish are listed' })
  expect(shop.taskOf('menu').outcome?.note).toBe('Under review by Rita')
  const turn = await shop.review('menu', '- The price is missing\nVERDICT: FAIL')
  expect(turn).toMatchObject({
    fresh: true,
    prompt: expect.stringContaining('## Files changed\n\n- Menü.md'),
  })
  expect(shop.office.board.idsIn('todo')).toEqual(['menu', 'other'])
  // The lead reads the failing notes as one phrase, so the list dash and the verdict line are gone
  // from it.
  expect(shop.notesOf('lead')).toEqual(['Rita sent “menu” back to To do: The price is missing'])

  shop.office.delegateCard('menu', 'ada')
  expect(shop.taskOf('menu').brief).toContain('## Review notes (round 1)\n\n- The price is missing')
  await shop.run('menu', { 'Menü.md': 'Soup, 4\n' })
  await shop.end('menu')
  // One reply carries three things: plain text that becomes the notes, a line that replaces the
  // card's `doneWhen`, and the verdict. The two marked lines must not end up in the notes, which
  // is why just "Good." is expected below.
  await shop.review('menu', 'Good.\nSTALE DONE WHEN: Soup is listed\nVERDICT: PASS')
  // The pass sets `reviewCycles` back to 0, while the totals of passes and fails stay. A card that
  // fails again later thus starts a new count of rounds.
  expect(shop.cardOf('menu')).toMatchObject({
    doneNote: 'Done · merged into dev',
    doneWhen: 'Soup is listed',
    review: { verdict: 'pass', notes: 'Good.', by: 'rita' },
    reviewPasses: 1,
    reviewFails: 1,
    reviewCycles: 0,
  })
  // Two rounds of work on the branch arrive as a single commit that bears the card's title.
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])
})

test("comments on a card's changes reach its agent on that card's branch, wherever the card stands", async () => {
  const shop = await openShop()
  const { office } = shop
  const ada = office.mustGet('ada')
  const comment = (text: string): void => office.act({ type: 'card_comment', id: 'menu', text })
  await shop.begin('menu', MENU)
  const task = shop.taskOf('menu')
  // With a turn running for this very task, the comment joins that turn's unread input instead of
  // waiting in the queue.
  await shop.beginTurn('ada', { source: 'task', taskId: task.id })
  comment('Add fish.')
  expect(ada.turn?.input?.unread).toMatchObject([{ prompt: 'Add fish.', addedTo: task.id }])

  // Its work is being checked by now, and isn't finished without this.
  ada.turn = undefined
  // No turn is there to take the comment now, so it is queued for the task. Ending the work must
  // then leave the card in Doing, or it would land without the bread.
  comment('Add bread.')
  await shop.end('menu')
  expect(shop.cardOf('menu').column).toBe('doing')
  expect(ada.queue).toMatchObject([{ prompt: 'Add bread.', taskId: task.id }])

  await shop.run('menu')
  office.updateTask(task, { turnsUsed: 1 })
  // A parked task waits for an answer, so a comment made now is neither queued nor taken as that
  // answer. It is kept in `unheard`, under its own heading.
  office.parkInput(task.id, { reason: 'asked', question: 'Which soup?' })
  comment('Add wine.')
  expect(shop.taskOf('menu').unheard).toEqual(['## Review comments\n\nAdd wine.'])
  office.answerCard('menu', 'Leek.')
  await shop.run('menu')
  await shop.end('menu')
  expect(shop.cardOf('menu').doneNote).toBe('Done · merged into dev')

  // The card has landed by now. The comment becomes the end of a brief for further work, and that
  // work lands on dev a second time.
  comment('Add cheese.')
  expect(shop.taskOf('menu').brief).toMatch(/Add cheese\.$/)
  await shop.run('menu', { 'menu.md': 'Soup, cheese\n' })
  await shop.end('menu')
  expect(await shop.git('show', 'dev:menu.md')).toBe('Soup, cheese')
  // The last comment travelled in the brief alone. A copy in the queue would make the agent do it
  // twice.
  expect(ada.queue).toEqual([])
})

test('after two fails the card waits for the person, whose approval lands nothing', async () => {
  const shop = await openShop(REVIEWED)
  await shop.finish('menu', MENU)
  // A verdict without notes still has to tell the worker something, hence the sentence "It failed
  // review." in the description below.
  await shop.review('menu', 'VERDICT: FAIL')
  shop.office.delegateCard('menu', 'ada')
  await shop.run('menu')
  await shop.end('menu')
  // A reply without a verdict line counts as a fail, and its whole text becomes the notes. This is
  // the second fail in a row, so the card stays in Doing with a question for the person.
  await shop.review('menu', 'Still no price.')
  expect(shop.cardOf('menu')).toMatchObject({
    column: 'doing',
    description: expect.stringMatching(/round 1\)\n\nIt failed review\.[^]*round 2\)\n\nStill no price\./),
    needsInput: { reason: 'review', question: 'Failed review 2 times. Latest notes: Still no price.' },
  })
  // Approval closes the card but doesn't turn a failed review into a merge: the work stays on its
  // branch, and the lead is told which one.
  shop.office.decideReview('menu', 'approve')
  await shop.quiet()
  expect(shop.cardOf('menu')).toMatchObject({ column: 'done', doneNote: 'Done · not checked' })
  expect(shop.notesOf('lead').at(-1)).toBe("“menu” wasn't merged. Its work is on the branch halvo/menu-menu.")
  expect(await shop.subjects()).toEqual(['First commit'])
})

test("the person's decision ends a review that runs, and a quit or a halt doesn't leave one hanging", async () => {
  const model = await scriptedModel()
  const before = await openShop(REVIEWED)
  for (const id of ['closed', 'approved', 'halted']) await before.finish(id, { [`${id}.md`]: id })
  // Each hold stops a scripted reply halfway, and its `reached` tells when the reply has got
  // there, so a decision can be made in the middle of a review.
  const [first, second] = [hold(), hold()]
  model.on(/./, 'Good.')
  // The verdicts are the opposite of what the person decides. If a cancelled review were still
  // heard, `closed` would land on its PASS and `approved` would go back on its FAIL.
  model.on(/## closed/, 'So.', first, 'VERDICT: PASS')
  model.on(/## approved/, 'So.', second, '- No\nVERDICT: FAIL')
  const shop = shopOf(await before.reopen(), before)
  const { office } = shop
  // The three reviews hadn't run before the reopening, so they have to be queued again by
  // themselves.
  await vi.waitFor(() => expect(shop.queueOf('rita')).toHaveLength(3))
  const rita = office.mustGet('rita')
  // The steps below need `closed` first, then `approved`, then `halted`. Sorting the queue by hand
  // keeps the test independent of the order in which the restart restored it.
  rita.queue = ['closed', 'approved', 'halted'].flatMap(id =>
    rita.queue.filter(item => item.reviewCardId === id),
  )
  office.held = false
  office.wakeQueues()

  await first.reached
  // Ending the first review must free the reviewer for the next one. Otherwise `second.reached`
  // would never settle.
  office.decideReview('closed', 'close')
  await second.reached
  office.decideReview('approved', 'approve')
  office.halt('rita')
  await shop.columnIs('approved', 'done')
  await shop.idle()
  // No card may keep a running review. The halted one stays in Review without a verdict, where the
  // person can still decide on it.
  expect(office.board.list.map(({ column, review }) => [column, review])).toEqual([
    ['done', undefined],
    ['done', undefined],
    ['review', undefined],
  ])
  expect(shop.notesOf('lead')).toContain("Rita's review of “halted” didn't finish. It's waiting in Review.")
  expect(await shop.subjects()).toEqual(['approved', 'First commit'])
})

test.each([true, false])(
  'a checker and a lead whom nobody answers all night hold up nothing else, focused: %s',
  async focused => {
    const model = await scriptedModel()
    const shop = await openShop({ ...REVIEWED, focused })
    const { office } = shop
    // The wait for an unanswered permission is cut to 300 ms, so that a whole night passes within
    // the test.
    office.permissionParkMs = 300
    const commands = ['npm test', 'npx tsc'].map(command => tool('Bash', { command }))
    model.on(/./, 'Noted.')
    // A review prompt is recognised by the word VERDICT that it contains. The checker asks for two
    // commands before it judges, so each review has to get past two unanswered requests.
    model.on(/VERDICT/, ...commands, 'It reads well.\nVERDICT: PASS')
    model.on(/\[Task update\]/, tool('Bash', { command: 'sudo reboot' }), 'Noted.')
    // The person's own request waits for them, until something else is to be done.
    model.on(/Clean up/, tool('Bash', { command: 'sudo halt' }), 'Not done.')
    office.held = false
    office.act({ type: 'send', agentId: 'lead', text: 'Clean up' })
    await vi.waitFor(() => expect(office.permissions.size).toBe(1))
    // 700 ms is more than twice the limit of 300. The request that is still open afterwards shows
    // that time alone doesn't end what the person asked for, as long as nothing else waits.
    await new Promise(resolve => setTimeout(resolve, 700))
    expect(office.permissions.size).toBe(1)

    // Holding the office while both cards are finished lets their reviews and the lead's updates
    // pile up, so that they compete with the request that is still open.
    office.held = true
    for (const id of ['menu', 'prices']) await shop.finish(id, { [`${id}.md`]: id })
    office.held = false
    office.wakeQueues()
    const verdicts = () => office.board.list.map(({ review }) => review?.verdict)
    await vi.waitFor(() => expect(verdicts()).toEqual(['pass', 'pass']))
    await shop.idle()
    expect(shop.notesOf('lead')).toContainEqual(expect.stringMatching(/^Wanted to .+, and nobody answered/))
    // The model has to be told that nobody answered, so that it can go on without the step instead
    // of trying to guess what happened.
    const heard = model.requests.some(({ text }) => text.includes('Nobody was there to allow this step'))
    expect(heard).toBe(true)
  },
)

test('work that conflicted before its review is reviewed before it lands', async () => {
  const shop = await openShop({ ...REVIEWED, files: { ...REVIEWER_FILES, 'menu.md': 'Bread\n' } })
  const landOther = async (id: string, text: string): Promise<void> => {
    await shop.finish(id, { 'menu.md': text }, { assignee: 'ben' })
    await shop.review(id, 'VERDICT: PASS')
  }
  // Having `landTries` at 1 already makes the conflict below go to the person at once, as the
  // card's `needsInput` shows.
  await shop.begin('fish', { 'menu.md': 'Fish\n' }, { landTries: 1 })
  await landOther('soup', 'Soup\n')
  await shop.end('fish')
  expect(shop.cardOf('fish')).toMatchObject({ needsInput: { reason: 'conflict' }, review: undefined })
  // This puts `menu.md` back to the text that `fish` started from. Example: base Bread, dev Soup,
  // fish Fish conflicts; with dev at Bread again, only fish differs and the merge is clean. The
  // card could land now, but must first get the review it never had.
  await landOther('bread', 'Bread\n')
  await vi.waitFor(() => expect(shop.cardOf('fish').review?.verdict).toBe('running'))
  expect(await shop.subjects()).toEqual(['bread', 'soup', 'First commit'])
})

// The card belongs to ada unless a row says otherwise. Naming the worker or the lead as reviewer
// falls back to rita, and a card that rita worked on herself gets no agent, since nobody reviews
// their own work.
test.for([
  [{}, 'rita'],
  [{ reviewer: 'agent:ben' }, 'ben'],
  [{ reviewer: 'agent:ada' }, 'rita'],
  [{ reviewer: 'agent:lead' }, 'rita'],
  [{ assignee: 'rita' }, undefined],
] as const)('a card with %j is reviewed by %s', async ([fields, reviewer]) => {
  const shop = await openShop(REVIEWED)
  shop.put('menu', { assignee: 'ada', ...fields })
  expect(shop.office.reviewerFor(shop.cardOf('menu'))?.config.id).toBe(reviewer)
})

test('with review off, only finished work that nobody is to look at lands by itself', async () => {
  const shop = await openShop()
  await shop.begin('stopped', MENU)
  // A task that ended with `ok: false` must not land, even when its card is moved to Review by
  // hand and no review is required.
  await shop.office.finishTask(shop.taskOf('stopped').id, { ok: false, text: 'Stopped.' })
  shop.office.act({ type: 'card_move', id: 'stopped', column: 'review' })
  await shop.finish('left', { 'left.md': '' }, { reviewer: 'person:Robin' })
  // Clearing the reviewer removes the one thing that `left` was waiting for, and saving the card
  // is enough to start its landing.
  shop.office.act({ type: 'card_save', card: { id: 'left', reviewer: undefined } })
  await shop.columnIs('left', 'done')
  expect(await shop.subjects()).toEqual(['left', 'First commit'])
})

test("in the Focused view a new hire's job and a sensitive one wait for the owner, also after a restart", async () => {
  const before = await openShop({ focused: true })
  await before.finish('small', { 'small.md': '' }, { size: 'small' })
  await before.finish('invoice', { 'invoice.md': '' }, { sensitive: true })
  // No reviewer file was given to this shop, so the checker was hired by the office itself when a
  // job needed one.
  expect(before.office.mustGet('reviewer').info.name).toBe('Priya')
  // What is about to be checked says so before it is finished: in between, the owner could approve it unchecked.
  const isFinished = (event: OfficeEvent): boolean =>
    event.type === 'task' && event.task.title === 'invoice' && event.task.status === 'done'
  // Cutting the events off before the task is reported as done proves the order: the last snapshot
  // must already hold the checker, and the last card event a running review.
  const earlier = before.events.slice(0, before.events.findIndex(isFinished))
  const team = earlier.findLast(event => event.type === 'snapshot')?.snapshot.agents
  expect(team?.map(({ id }) => id)).toContain('reviewer')
  const shown = earlier.flatMap(event => (event.type === 'cards' ? event.cards : []))
  expect(shown.findLast(({ id }) => id === 'invoice')).toMatchObject({
    column: 'review',
    review: { verdict: 'running', by: 'reviewer' },
  })
  await before.review('invoice', 'VERDICT: FAIL')
  expect(before.notices()).toEqual(["New hire's job: small", 'Ready to send: invoice'])

  const shop = shopOf(await before.reopen(), before)
  // Cleaning up and retrying landings could each merge a card that merely sits in Review after a
  // restart. Neither may do so before the owner approves.
  await shop.office.cleanupMergedCards()
  shop.office.retryLandings(true)
  expect(shop.office.landing.size).toBe(0)
  // The second approval of `invoice` stands for a double click. It must add neither a commit nor a
  // clean job, so the trust count below is 2 and not 3.
  for (const id of ['small', 'invoice', 'invoice']) shop.office.decideReview(id, 'approve')
  await shop.columnIs('invoice', 'done')
  expect(await shop.subjects()).toEqual(['invoice', 'small', 'First commit'])
  expect(shop.office.mustGet('ada').info.trust).toEqual({ clean: 2 })
})

test("a checker's pass doesn't land what the owner always wants to see, nor does a stopped check in the other view", async () => {
  const shop = await openShop({ focused: true })
  const { office } = shop
  office.setTrustMode('ada', 'always')
  // A job is done also when its checker's file can't be written at once.
  vi.spyOn(office, 'hireChecker').mockImplementationOnce(() => {
    throw new Error('No space left')
  })
  await shop.finish('menu', MENU)
  await shop.review('menu', 'VERDICT: PASS')
  // The pass is recorded, but the `always` mode keeps the card in Review until the owner approves
  // it.
  expect(shop.cardOf('menu')).toMatchObject({ column: 'review', firstJobs: true })
  expect(shop.notices()).toEqual(['Passed review: menu'])

  await shop.finish('invoice', { 'invoice.md': '' }, { sensitive: true })
  // Halting the checker clears the running review without a verdict. The switch of view then takes
  // away the Focused rules, and the retry below must still not take a missing review for a
  // finished one.
  office.halt('reviewer')
  setAppView('developer')
  await vi.waitFor(() => expect(shop.cardOf('invoice').review).toBeUndefined())
  office.retryLandings(true)
  office.decideReview('menu', 'approve')
  await shop.columnIs('menu', 'done')
  expect(await shop.subjects()).toEqual(['menu', 'First commit'])
})

test('in the Focused view a failed job goes to its hire, then to the manager, then to the owner', async () => {
  const shop = await openShop({ focused: true, settings: { isolation: 'shared', workBranch: undefined } })
  await shop.finish('menu', MENU, { stakes: 'high' })
  // The first fail gives the job back to ada and the second to the lead. Each then has to run and
  // end it, which brings on the next review; the third fail finds nobody left but the owner.
  for (const agentId of ['ada', 'lead']) {
    await shop.review('menu', 'VERDICT: FAIL\n- The price is made up')
    expect(shop.taskOf('menu')).toMatchObject({
      agentId,
      brief: expect.stringContaining('The price is made up'),
    })
    await shop.run('menu')
    await shop.end('menu')
  }
  await shop.review('menu', '- Still wrong\nVERDICT: FAIL')
  expect(shop.cardOf('menu').needsInput?.question).toBe("Your checker and manager couldn't get this ready.")
})

test("a trusted hire's job is done unchecked, until the owner has it checked", async () => {
  const shop = await openShop({ focused: true })
  shop.office.setTrustMode('ada', 'trust')
  await shop.finish('menu', MENU)
  expect(shop.cardOf('menu').doneNote).toBe('Done · merged into dev')
  // Both calls start before either has finished, and they must share one review. The queued prompt
  // speaks of the branch dev because the work has already landed.
  await Promise.all([shop.office.haveItChecked('menu'), shop.office.haveItChecked('menu')])
  expect(shop.queueOf('reviewer')).toEqual([expect.stringContaining('merged into the branch dev')])
  await shop.review('menu', 'VERDICT: PASS')
  expect(shop.cardOf('menu')).toMatchObject({ column: 'done', review: { verdict: 'pass' } })
})

test('a check that a kill cut off begins again, also when its checker has left meanwhile', async () => {
  const before = await openShop({ focused: true })
  before.office.setTrustMode('ada', 'trust')
  await before.finish('menu', MENU)
  await before.office.haveItChecked('menu')
  // Without its file the checker is gone after the reopening. The cut-off check can only be queued
  // again if the office hires a new one.
  rmSync(join(before.folder, '.halvo/agents/reviewer.md'))
  const shop = shopOf(await before.reopen(), before)
  await vi.waitFor(() => expect(shop.queueOf('reviewer')).toHaveLength(1))
  await shop.review('menu', 'VERDICT: PASS')
  expect(shop.cardOf('menu')).toMatchObject({ column: 'done', review: { verdict: 'pass' } })
})

test('a person is asked once for each time that a card comes to them, and after the agent where both review', async () => {
  const people = [{ name: 'Kim' }]
  const shop = await openShop({ files: REVIEWER_FILES, settings: { people, reviewMode: 'agent+human' } })
  const { office } = shop
  vi.spyOn(office, 'isShared').mockReturnValue(true)
  office.setSync({ userId: 'me', stop: () => undefined, push: async () => undefined })
  // Names match whatever their case: `person:KIM`, the setting Kim and the member kim are one
  // person. Robin has the same `userId` as the sync above, so he is whoever uses this office and
  // gets a notice, while Kim gets a request.
  office.setTeamMembers([
    { name: 'kim', userId: 'k' },
    { name: 'Robin', userId: 'me' },
  ])
  const requests = () => shop.events.filter(({ type }) => type === 'review_request')
  await shop.finish('menu', MENU, { reviewer: 'person:KIM' })
  await shop.finish('sign', { 'sign.md': '' }, { reviewer: 'person:robin' })
  // As long as the agent's review is open, neither person is called.
  expect([requests(), shop.notices()]).toEqual([[], []])

  for (const id of ['menu', 'sign']) await shop.review(id, 'VERDICT: PASS')
  // Kim was already asked when the agent passed the card, so this call must not add a second
  // request.
  office.messageReviewer('menu')
  expect(requests()).toMatchObject([{ name: 'Kim', userId: 'k', cardId: 'menu', title: 'menu' }])
  expect(shop.notesOf('lead')).toContain('“menu” is in Review for Kim. Sending them a message.')
  expect(shop.notices()).toEqual(['Review: sign'])
  // Moving a card out of Review and back counts as coming to its person anew. The one request and
  // one notice so far thus become two of each.
  for (const column of ['todo', 'review'] as const)
    for (const id of ['menu', 'sign']) office.userMoveCard(id, column)
  expect([requests().length, shop.notices().length]).toEqual([2, 2])
  expect(await shop.subjects()).toEqual(['First commit'])
})

test('whoever works alone is called to each review that a person is to do', async () => {
  const shop = await openShop({ settings: { people: [{ name: 'Anna' }] } })
  // With nobody to share with, a card for Anna can't be sent to her, so it calls the local user
  // just as one for `me` does.
  await shop.finish('menu', MENU, { reviewer: 'person:Anna' })
  await shop.finish('sign', { 'sign.md': '' }, { reviewer: 'me' })
  expect(shop.notices()).toEqual(['Review: menu', 'Review: sign'])
  // Cards that wait for a person count as blocked in the standup, not as being worked on.
  const { doing, blocked } = shop.office.standupData('p', 'P', 0)
  expect([doing, blocked.map(({ title, why }) => `${title}: ${why}`)]).toEqual([
    [],
    ['menu: Waits for your review', 'sign: Waits for your review'],
  ])
  shop.office.decideReview('sign', 'approve')
  await shop.columnIs('sign', 'done')
})

test('a card that is dropped on Done while it works lands once that has ended, or waits in Review', async () => {
  const shop = await openShop()
  const { office } = shop
  const drop = async (id: string, settings: Parameters<typeof shop.set>[0]): Promise<void> => {
    shop.set(settings)
    await shop.begin(id, { [`${id}.md`]: '' })
    // The drop comes while the task still runs, so it can't land anything yet. What it leads to is
    // decided when the work ends.
    office.act({ type: 'card_move', id, column: 'done' })
    await shop.end(id)
  }
  await drop('off', { reviewMode: 'off' })
  expect(shop.cardOf('off')).toMatchObject({ column: 'done', doneNote: 'Done · merged into dev' })
  // Agent review is on, but this shop was opened without reviewer files. A missing reviewer must
  // hold the card in Review, not let it through.
  await drop('nobody', { reviewMode: 'agent' })
  // The mode goes back to off, so it is the default reviewer alone that keeps this card from
  // landing.
  await drop('person', { reviewMode: 'off', reviewDefault: 'person:Kim', people: [{ name: 'Kim' }] })
  expect(office.board.idsIn('review')).toEqual(['nobody', 'person'])
  expect(shop.notesOf('lead')).toContain('“person” is in Review for Kim.')
})
