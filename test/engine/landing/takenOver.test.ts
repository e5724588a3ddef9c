/** "It's done" on a card that a person has taken over from an agent halfway. */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { flushSaves } from '../../../src/main/files/store'
import { landingOps } from '../../../src/main/office/landing/landingOps'
import { needOfCard } from '../../../src/shared/standing/cardNeeds'
import { officeFrom } from '../../../src/window/app/state/officeState'
import { standingsOf } from '../../../src/window/app/state/standings'
import { afterQuit, openShop, type Shop, writeFiles } from '../../kit/branches'
import { hold, scriptedModel, tool } from '../../kit/model'

const HALF = { 'menu.md': 'Soup\nTODO ADA: half of it\n' }

/** Ada is halfway through the menu. */
const begin = async (shop: Shop, files: Readonly<Record<string, string>> = HALF): Promise<void> => {
  await shop.begin('menu')
  const task = shop.taskOf('menu')
  shop.office.updateTask(task, { turnsUsed: 1 })
  await writeFiles(shop.checkoutOf('menu').path, files)
  await shop.inCheckout('menu', 'git add . && git commit -qm Half --allow-empty')
}

const give = async ({ office, cardOf }: Shop, assignee: string): Promise<void> => {
  office.act({ type: 'card_save', card: { id: 'menu', assignee } })
  await vi.waitFor(() => expect(office.due.size).toBe(0))
  expect(cardOf('menu').assignee).toBe(assignee)
}

const done = async (shop: Shop): Promise<void> => {
  shop.office.act({ type: 'card_move', id: 'menu', column: 'done' })
  await shop.columnIs('menu', 'done')
}

const onDev = ({ git }: Shop): Promise<string> => git('ls-tree', '--name-only', 'dev')

test.each<[string, (shop: Shop) => Promise<unknown>]>([
  ['have taken it over', shop => give(shop, 'me')],
  [
    'have put it back in To do',
    async ({ office, columnIs }) => {
      office.act({ type: 'card_move', id: 'menu', column: 'todo' })
      await columnIs('menu', 'todo')
    },
  ],
  [
    'take it over after another card has landed',
    async shop => {
      shop.office.updateTask(shop.taskOf('menu'), { status: 'waiting' })
      await wait(1100)
      await shop.finish('list', { 'list.md': 'Flour\n' })
      await shop.columnIs('list', 'done')
      await vi.waitFor(async () => expect(await shop.inCheckout('menu', 'ls')).toContain('list.md'))
      await give(shop, 'me')
    },
  ],
])(
  "what an agent had only begun doesn't land when they %s and done the job, and is kept",
  async (_, take) => {
    const shop = await openShop({ settings: { reviewMode: 'off' } })
    await begin(shop)
    await take(shop)
    // The person's own menu, in the same lines.
    await shop.git('switch', '-q', 'dev')
    await shop.write({ 'menu.md': 'Fish\n' })
    await shop.git('add', '.')
    await shop.git('commit', '-qm', 'Fish')
    await done(shop)
    expect(await shop.git('show', 'dev:menu.md')).toBe('Fish')
    const [branch = '', ...others] = await shop.leftovers()
    expect([branch, others]).toEqual([expect.stringContaining('-undone-'), []])
    expect(await shop.git('show', `${branch}:menu.md`)).toBe(HALF['menu.md'].trim())
    expect(shop.notesOf('lead').at(-1)).toContain(branch)
  },
)

test('an agent that is stopped in the middle of its turn leaves nothing that lands', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ held: false })
  const works = hold()
  const write = 'echo Half > menu.md && git add menu.md && git commit -qm Half && echo More > more.md'
  model.on(() => true, 'I see.')
  model.on(/Do menu\./, tool('Bash', { command: write }), 'So.', works)
  shop.set({ defaults: { permissionMode: 'bypassPermissions' } })
  shop.start('menu')
  await works.reached
  expect(await shop.inCheckout('menu', 'ls')).toContain('more.md')
  await give(shop, 'me')
  await done(shop)
  await shop.idle()
  expect(await onDev(shop)).not.toContain('.md')
  expect(shop.notesOf('lead').at(-1)).toContain('What Ada had begun')
})

test.each<[string, (shop: Shop) => Promise<unknown>]>([
  ['edited', shop => writeFiles(shop.checkoutOf('menu').path, { 'mine.md': 'Fish\n' })],
  ['committed', shop => shop.inCheckout('menu', 'echo Fish > mine.md; git add .; git commit -qm Mine')],
])('what the person has %s in the checkout themselves lands', async (_, work) => {
  const shop = await openShop()
  await begin(shop)
  await give(shop, 'me')
  await wait(1100)
  await work(shop)
  await done(shop)
  expect(await onDev(shop)).toContain('mine.md')
})

test('work that an agent has finished lands, whoever has its card by then', async () => {
  const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
  await begin(shop)
  await give(shop, 'me')
  await give(shop, 'ada')
  shop.office.delegateCard('menu', 'ada')
  await shop.run('menu', { 'menu.md': 'Soup\n' })
  shop.office.updateTask(shop.taskOf('menu'), { turnsUsed: 1 })
  await shop.end('menu')
  await give(shop, 'me')
  await done(shop)
  expect(await shop.git('show', 'dev:menu.md')).toBe('Soup')
})

test('work that the person has sent back, and then done themselves, is kept aside', async () => {
  const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
  await shop.begin('menu', { 'menu.md': 'Soup\n' })
  shop.office.updateTask(shop.taskOf('menu'), { turnsUsed: 1 })
  await shop.end('menu')
  shop.office.decideReview('menu', 'send_back', 'No soup')
  await shop.columnIs('menu', 'doing')
  await give(shop, 'me')
  await done(shop)
  expect(await onDev(shop)).not.toContain('menu.md')
})

test.each([
  ['then done themselves', 'me', "Done · without Ada's work"],
  ['then called done', 'ada', 'Done · merged into dev'],
])(
  'finished work that the person has taken out of Review and %s lands only with its agent on it',
  async (_, assignee, doneNote) => {
    const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
    await shop.begin('menu', { 'menu.md': 'Soup\n' })
    shop.office.updateTask(shop.taskOf('menu'), { turnsUsed: 1 })
    await shop.end('menu')
    shop.office.act({ type: 'card_move', id: 'menu', column: 'todo' })
    await give(shop, assignee)
    await done(shop)
    expect(shop.cardOf('menu').doneNote).toBe(doneNote)
    const [branch] = await shop.leftovers()
    expect((await onDev(shop)).includes('menu.md')).toBe(!branch)
    if (assignee === 'ada') return expect(branch).toBeUndefined()
    expect(shop.cardOf('menu').taskId).toBeUndefined()
    expect(await shop.git('show', `${branch}:menu.md`)).toBe('Soup')
    expect(shop.notesOf('lead').at(-1)).toContain(branch)
  },
)

test.each([{}, { column: 'review' }, { column: 'done' }])(
  'finished work leaves Review with the job that the lead gives to the person, with %o',
  async more => {
    const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
    await shop.begin('menu', { 'menu.md': 'Soup\n' })
    shop.office.updateTask(shop.taskOf('menu'), { turnsUsed: 1 })
    await shop.end('menu')
    const lead = await shop.toolsOf('lead')
    await shop.beginTurn('lead')
    expect(await lead.call('board_update_card', { id: 'menu', assignee: 'me', ...more })).toMatch(/^Updated/)
    await shop.columnIs('menu', 'todo')
    expect(needOfCard(shop.cardOf('menu'), standingsOf(officeFrom(shop.office.snapshot())))).toMatchObject({
      kind: 'plan',
    })
    // Given back, it is neither lost nor done and paid once more.
    expect(await lead.call('board_update_card', { id: 'menu', assignee: 'ada' })).toContain(
      'Ada has “menu” back',
    )
    await shop.columnIs('menu', 'review')
    expect(shop.cardOf('menu').taskId).toBe(shop.taskOf('menu').id)
    await lead.call('board_update_card', { id: 'menu', assignee: 'me' })
    await shop.columnIs('menu', 'todo')
    await done(shop)
    expect(shop.cardOf('menu').doneNote).toBe("Done · without Ada's work")
    expect(await onDev(shop)).not.toContain('menu.md')
  },
)

test.each<[string, (shop: Shop) => unknown]>([
  ['lands by itself', ({ office }) => office.carryOnLanding('menu')],
  ['is approved', ({ office }) => office.act({ type: 'card_move', id: 'menu', column: 'done' })],
])('finished work that %s and conflicts waits for the person who has its card by then', async (_, land) => {
  const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
  await shop.finish('menu', { 'menu.md': 'Soup\n' })
  await give(shop, 'me')
  await shop.git('switch', '-q', 'dev')
  await shop.write({ 'menu.md': 'Fish\n' })
  await shop.git('add', '.')
  await shop.git('commit', '-qm', 'Fish')
  await land(shop)
  await vi.waitFor(() => expect(shop.cardOf('menu').needsInput?.reason).toBe('conflict'))
  expect(shop.cardOf('menu').column).toBe('review')
  expect(shop.cardOf('menu').needsInput?.question).toContain('no agent has this card any more')
  expect(shop.notesOf('lead').join('\n')).not.toContain('back with its agent')
})

test.each(['before', 'after'])(
  'a quit %s the work is set aside leaves that to the next start',
  async when => {
    const before = await openShop({ settings: { reviewMode: 'off' } })
    await begin(before)
    await writeFiles(before.checkoutOf('menu').path, { 'more.md': 'More\n' })
    await give(before, 'me')
    const { setAsideWorktree } = landingOps
    const quit = vi.spyOn(landingOps, 'setAsideWorktree').mockImplementationOnce(async (...what) => {
      flushSaves()
      before.office.quit()
      if (when === 'before') throw new Error('Killed')
      return setAsideWorktree(...what)
    })
    await done(before)
    await vi.waitFor(() => expect(quit).toHaveBeenCalled())
    await before.quiet()
    const shop = await afterQuit(before)
    expect(shop.cardOf('menu')).toMatchObject({ column: 'done', doneNote: "Done · without Ada's work" })
    const [branch = '', ...others] = await shop.leftovers()
    expect([branch, others]).toEqual([expect.stringContaining('-undone-'), []])
    expect(await shop.git('show', `${branch}:more.md`)).toBe('More')
    expect(shop.notesOf('lead').filter(text => text.includes(branch))).toHaveLength(1)
    expect(await onDev(shop)).not.toContain('.md')
  },
)

test("what an agent wrote in a turn that the quit cut off isn't the person's", async () => {
  const before = await openShop({ settings: { reviewMode: 'off' } })
  await begin(before, {})
  before.office.markLeft('menu')
  await wait(1100)
  await writeFiles(before.checkoutOf('menu').path, HALF)
  before.office.markInFlight('ada', { prompt: '', source: 'task', taskId: before.taskOf('menu').id })
  await give(before, 'me')
  before.office.act({ type: 'card_move', id: 'menu', column: 'done' })
  flushSaves()
  before.office.quit()
  const shop = await afterQuit(before)
  expect(await onDev(shop)).not.toContain('menu.md')
  expect(shop.notesOf('lead').at(-1)).toContain('What Ada had begun')
})

test('where git fails, nobody has worked there since', async () => {
  const shop = await openShop({ settings: { reviewMode: 'off' } })
  await begin(shop)
  await give(shop, 'me')
  const index = await shop.inCheckout('menu', 'git rev-parse --absolute-git-dir')
  await shop.inCheckout('menu', `cp '${index}/index' '${index}/kept' && echo Torn > '${index}/index'`)
  shop.office.act({ type: 'card_move', id: 'menu', column: 'done' })
  await vi.waitFor(() => expect(shop.cardOf('menu').landError).toBeDefined())
  await shop.quiet()
  await shop.inCheckout('menu', `mv '${index}/kept' '${index}/index'`)
  shop.office.landAnew('menu')
  await shop.columnIs('menu', 'done')
  expect(await onDev(shop)).not.toContain('menu.md')
})
