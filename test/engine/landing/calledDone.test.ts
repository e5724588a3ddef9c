/** What a move to Done means for work on a branch, by how far its agent got and by who has the card. */
import { expect, test, vi } from 'vitest'
import { openShop, type Shop } from '../../kit/branches'
import { hold, scriptedModel, tool } from '../../kit/model'

const SOUP = { 'menu.md': 'Soup\n' }
const MERGED = 'Done · merged into dev'

/**
 * Hands the card over as a person would, and waits until nothing is due any more, so that the next
 * step doesn't run into what the change set off.
 */
const give = async ({ office, cardOf }: Shop, assignee: string): Promise<void> => {
  office.act({ type: 'card_save', card: { id: 'menu', assignee } })
  await vi.waitFor(() => expect(office.due.size).toBe(0))
  expect(cardOf('menu').assignee).toBe(assignee)
}

// A card that comes from review is merged whoever has it, and so is finished work that is still
// its agent's. Otherwise a person's card is simply "Done", and an agent's half-done work is closed
// without a merge.
test.each([
  ['begun', 'ada', 'doing', 'Closed · not merged'],
  ['begun', 'ada', 'todo', 'Closed · not merged'],
  ['begun', 'ada', 'review', MERGED],
  ['begun', 'me', 'doing', 'Done'],
  ['begun', 'me', 'todo', 'Done'],
  ['begun', 'me', 'review', MERGED],
  ['finished', 'ada', 'doing', MERGED],
  ['finished', 'ada', 'todo', MERGED],
  ['finished', 'ada', 'review', MERGED],
  ['finished', 'me', 'doing', 'Done'],
  ['finished', 'me', 'todo', 'Done'],
  ['finished', 'nobody', 'todo', 'Done'],
  ['finished', 'me', 'review', MERGED],
] as const)('work that was %s, with %s on it, ends from %s as “%s”', async (far, who, from, doneNote) => {
  const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
  const { office } = shop
  await shop.begin('menu', SOUP)
  office.updateTask(shop.taskOf('menu'), { turnsUsed: 1 })
  // Finished work runs to its end; the rest goes back to the queue after one turn, with its files
  // in the checkout.
  if (far === 'finished') await shop.end('menu')
  else office.updateTask(shop.taskOf('menu'), { status: 'queued' })
  if (who !== 'ada') await give(shop, 'me')
  // Another owner takes the place of the person who had it.
  if (who === 'nobody') office.saveCard({ id: 'menu', assignee: undefined, owner: 'person:Ben' })
  // The steps above may have moved the card already, so it is moved only if it isn't where the row
  // wants it.
  if (from !== shop.cardOf('menu').column) office.act({ type: 'card_move', id: 'menu', column: from })
  expect(shop.cardOf('menu').column).toBe(from)

  office.act({ type: 'card_move', id: 'menu', column: 'done' })
  await shop.columnIs('menu', 'done')
  expect(shop.cardOf('menu').doneNote).toBe(doneNote)
  const lands = doneNote === MERGED
  expect((await shop.git('ls-tree', '--name-only', 'dev')).includes('menu.md')).toBe(lands)
  // Merged work leaves nothing behind. Everything below is for work that wasn't merged, whose
  // branch and files must still exist and be named to the lead.
  if (lands) return expect(await shop.leftovers()).toEqual([])
  const { branch } = shop.checkoutOf('menu')
  expect(shop.notesOf('lead').at(-1)).toBe(`“menu” wasn't merged. Its work is on the branch ${branch}.`)
  expect(await shop.inCheckout('menu', 'cat menu.md')).toBe('Soup')
})

test('a job that a person takes and calls done in one go ends with its agent, and its half-done work stays', async () => {
  const model = await scriptedModel()
  const shop = await openShop({ held: false })
  // Keeps the model's last answer back, so that the card is taken while its agent is in the middle
  // of the job and the file is already written.
  const works = hold()
  model.on(() => true, 'I see.')
  model.on(/Do menu\./, tool('Bash', { command: 'echo Half > menu.md' }), 'So.', works)
  shop.set({ defaults: { permissionMode: 'bypassPermissions' } })
  shop.start('menu')
  await works.reached
  // Comparing with this count shows whether the agent was asked anything after the card was taken.
  const asked = model.requests.length
  shop.office.act({ type: 'card_save', card: { id: 'menu', assignee: 'me', column: 'done' } })
  await shop.idle()
  expect(shop.cardOf('menu')).toMatchObject({ column: 'done', doneNote: 'Done', taskId: undefined })
  expect(model.requests.length).toBe(asked)
  expect(await shop.subjects()).toEqual(['First commit'])
  expect(shop.notesOf('lead').at(-1)).toContain(shop.checkoutOf('menu').branch)

  // Given back, it waits for its Start, and then hears how far it got.
  shop.office.act({ type: 'card_move', id: 'menu', column: 'doing' })
  await give(shop, 'ada')
  // Giving the card back moves it from Doing to To do and asks the model nothing; only the
  // delegation below starts a run.
  expect([shop.cardOf('menu').column, model.requests.length]).toEqual(['todo', asked])
  model.on(/From the earlier run/, 'Done now.')
  shop.office.delegateCard('menu', 'ada')
  await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(asked))
  // The requests count from zero, so the one at index `asked` is the first of the new run.
  expect(model.requests[asked]?.text).toContain('An earlier run of this card stopped.')
  works.release()
  await shop.idle()
})

test.each<[string, (shop: Shop) => unknown]>([
  ['lands by itself', ({ office }) => office.carryOnLanding('menu')],
  ['is approved', ({ office }) => office.act({ type: 'card_move', id: 'menu', column: 'done' })],
])('finished work that %s and conflicts waits for the person who has its card by then', async (_, land) => {
  const shop = await openShop({ settings: { reviewMode: 'agent+human' } })
  await shop.finish('menu', SOUP)
  await give(shop, 'me')
  // Commits a `menu.md` with other content on dev, so that both sides add the same file and
  // landing has to conflict.
  await shop.git('switch', '-q', 'dev')
  await shop.write({ 'menu.md': 'Fish\n' })
  await shop.git('add', '.')
  await shop.git('commit', '-qm', 'Fish')
  await land(shop)
  await vi.waitFor(() => expect(shop.cardOf('menu').needsInput?.reason).toBe('conflict'))
  expect(shop.cardOf('menu').column).toBe('review')
  expect(shop.cardOf('menu').needsInput?.question).toContain('no agent has this card any more')
  // The agent lost the card before the conflict, so the lead must not hear that the work went back
  // to it.
  expect(shop.notesOf('lead').join('\n')).not.toContain('back with its agent')
})
