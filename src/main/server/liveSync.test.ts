import { expect, it, onTestFinished, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { setUserDataFolder } from '../../shell/folders'
import type { BoardCard } from '../../shared/board/board'
import type { Sprint } from '../../shared/planning/sprints'
import type { SyncTarget } from '../office/board/sharing'
import { LiveSync } from './liveSync'
import type { Listener, ServerCopy } from './serverCopy'
import { toCardRow, toSprintRow } from './syncRows'

const MENU: BoardCard = {
  id: 'menu',
  title: 'Menu',
  description: '',
  column: 'todo',
  order: 0,
  noteIds: [],
  createdBy: 'ada',
  createdAt: 1000,
  updatedAt: 1000,
}

/** What the office has. */
type Here = {
  board: readonly BoardCard[]
  sprints: readonly Sprint[]
  deleted: readonly string[]
  readonly take: SyncTarget['applyRemote']
}

/** A sync with a server and an office of the test's own, which both have one card. */
const startHere = async () => {
  setUserDataFolder(await temporaryFolder())
  const here: Here = {
    board: [MENU],
    sprints: [],
    deleted: [],
    take: ({ cards = [], sprints = here.sprints, deleteCard }) => {
      const stays = ({ id }: BoardCard): boolean => id !== deleteCard && cards.every(card => card.id !== id)
      here.board = [...here.board.filter(stays), ...cards]
      here.sprints = sprints
    },
  }
  let server: Listener | undefined
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async table => new Map(table === 'cards' ? [['menu', 1000]] : []),
    write: async () => undefined,
    add: async (_table, rows) => new Set(rows.map(({ id }) => id)),
    writeCards: async () => [],
    listen: async listener => void (server = listener),
    leave: () => undefined,
  }
  const target: Partial<SyncTarget> = {
    board: () => here.board,
    cards: ids => here.board.filter(({ id }) => [...ids].includes(id)),
    deletedCards: () => here.deleted,
    notes: () => [],
    sprints: () => here.sprints,
    runs: () => [],
    applyRemote: change => here.take(change),
  }
  const start = async (): Promise<LiveSync> => {
    const sync = new LiveSync(copy as ServerCopy, target as SyncTarget, 'me')
    onTestFinished(() => sync.stop())
    await sync.start().catch(() => undefined)
    return sync
  }
  return { sync: await start(), startAgain: start, here, copy, server: server ?? expect.unreachable() }
}

it('takes over what a teammate changed while a change waited here that was sent already', async () => {
  const { sync, here, copy, server } = await startHere()
  const answers: (() => void)[] = []
  copy.writeCards = rows =>
    new Promise(resolve => (rows.length ? answers.push(() => resolve([])) : resolve([])))
  here.board = [{ ...MENU, title: 'Lunch', updatedAt: 2000 }]
  const pushes = [sync.push({ cards: here.board }), sync.push({ cards: here.board })]
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  server.onEcho('menu', 'cards', 0)
  const theirs = { ...MENU, title: 'Dinner', updatedAt: 3000 }
  server.onRow.cards({ ...toCardRow('project', theirs, 'ana'), client_id: 'hers' })
  answers[0]?.()
  await Promise.all(pushes)
  await vi.waitFor(() => expect(here.board).toMatchObject([{ title: 'Dinner' }]))
})

it('keeps what was written over a teammate’s change that is still being gathered', async () => {
  const { sync, here, server } = await startHere()
  const say = (id: string, goal: string): void =>
    server.onRow.sprints({ ...toSprintRow('project', sprint(id, goal), 'ana'), client_id: 'hers' })
  say('first', 'Open')
  await vi.waitFor(() => expect(here.sprints).toMatchObject([{ goal: 'Open' }]))
  say('second', 'Theirs')
  say('third', 'Sell')
  here.sprints = [sprint('second', 'Mine')]
  await sync.push({ sprint: sprint('second', 'Mine') })
  server.onEcho('second', 'sprints', 0)
  await vi.waitFor(() => expect(here.sprints).toMatchObject([{ goal: 'Sell' }]))
})

it('keeps the budget that a sprint was given here, though a teammate’s computer wrote the sprint since', async () => {
  const { here, copy, server } = await startHere()
  const hear = (theirs: Sprint): void =>
    server.onRow.sprints({ ...toSprintRow('project', theirs, 'ana'), client_id: 'hers' })
  const open = { ...sprint('s', 'Open'), updatedAt: 1000 }
  hear(open)
  await vi.waitFor(() => expect(here.sprints).toHaveLength(1))
  const sent: unknown[] = []
  copy.replace = async (_table, _before, row) => sent.push(row) > 0
  here.sprints = [{ ...open, budgetUsd: 5, updatedAt: 2000 }]
  const burndown = [{ at: 3000, cards: 1 }]
  hear({ ...open, burndown, updatedAt: 3000 })
  await vi.waitFor(() => expect(sent).toMatchObject([{ data: { budgetUsd: 5, burndown } }]))
  expect(here.sprints).toMatchObject([{ budgetUsd: 5, burndown }])
})

it('keeps what was written since a change that the server tells of very late', async () => {
  const { sync, here, server } = await startHere()
  const now = { ...MENU, title: 'Lunch', updatedAt: 5000 }
  here.board = [now]
  await sync.push({ card: now })
  server.onEcho('menu', 'cards', 0)
  const late = { ...MENU, title: 'Dinner', updatedAt: 3000 }
  server.onRow.cards({ ...toCardRow('project', late, 'ana'), client_id: 'hers' })
  server.onDeletion('cards', 'menu', true)
  const tea = { ...MENU, id: 'tea', title: 'Tea' }
  server.onRow.cards({ ...toCardRow('project', tea, 'ana'), client_id: 'hers' })
  await vi.waitFor(() => expect(here.board).toMatchObject([{ title: 'Lunch' }, { title: 'Tea' }]))
})

it('has a deletion hold over a new order, but not over what somebody wrote meanwhile', async () => {
  const { sync, here, copy } = await startHere()
  const theirs = { ...MENU, order: 5, updatedAt: 3000 }
  const gone: number[] = []
  copy.times = async table => new Map(table === 'cards' ? [['menu', theirs.updatedAt]] : [])
  copy.rowsSince = async () => []
  copy.rowsOf = async () => [toCardRow('project', theirs, 'ana')] as never
  copy.remove = async (_table, _id, at = 0) => {
    if (at === theirs.updatedAt) gone.push(at)
    return at === theirs.updatedAt
  }
  here.board = []
  here.deleted = ['menu']
  await sync.catchUp({ mayHaveMissed: true })
  expect(gone).toEqual([3000])
  // Its version came, and brought the card back, while the deletion still waited for its turn.
  here.board = [theirs]
  await sync.push({ deleteCard: 'menu' })
  expect(gone).toEqual([3000])
})

it('keeps what was added to a new card before anybody said that the server had it', async () => {
  const { sync, here, copy, server } = await startHere()
  copy.writeCards = () => Promise.reject(new Error('The answer got lost'))
  const tea = { ...MENU, id: 'tea', title: 'Tea', updatedAt: 2000 }
  here.board = [MENU, tea]
  await expect(sync.push({ card: tea })).rejects.toThrow('lost')
  here.board = [MENU, { ...tea, doneWhen: 'It is hot', updatedAt: 3000 }]
  const taken = vi.spyOn(here, 'take')
  server.onEcho('tea', 'cards', 0)
  const theirs = { ...tea, description: 'Green', updatedAt: 4000 }
  server.onRow.cards({ ...toCardRow('project', theirs, 'ana'), client_id: 'hers' })
  await vi.waitFor(() => expect(taken).toHaveBeenCalled())
  expect(taken.mock.lastCall?.[0].agreedCards?.get('tea')).toEqual(tea)
})

it('replaces and deletes a new card only as it was sent, also after a restart, while no answer has come', async () => {
  const { sync, here, copy, startAgain } = await startHere()
  const asked = vi.fn((_rows: unknown, _before: unknown) => Promise.reject(new Error('The answer got lost')))
  copy.writeCards = asked
  const tea = { ...MENU, id: 'tea', title: 'Tea', updatedAt: 2000 }
  here.board = [MENU, tea]
  await expect(sync.push({ card: tea })).rejects.toThrow('lost')
  expect(asked.mock.lastCall?.[1]).toEqual({})

  copy.times = async () => new Map([['menu', 1000]])
  const again = await startAgain()
  const green = { ...tea, title: 'Green tea', updatedAt: 3000 }
  here.board = [MENU, green]
  await expect(again.push({ card: green })).rejects.toThrow('lost')
  expect(asked.mock.lastCall?.[1]).toEqual({ tea: new Date(2000).toISOString() })

  const gone = vi.fn(async () => true)
  copy.remove = gone
  copy.writeCards = async () => []
  here.board = [MENU]
  await again.push({ deleteCard: 'tea' })
  expect(gone).toHaveBeenCalledWith('cards', 'tea', 2000)
})

it('keeps what was written in a card that one teammate deleted and another one brought back', async () => {
  const { here, copy, server } = await startHere()
  const theirs = { ...MENU, description: 'Soup', updatedAt: 4000 }
  copy.writeCards = async rows => rows.map(({ id }) => id)
  copy.rowsOf = async () => [toCardRow('project', theirs, 'ana')] as never
  here.board = [{ ...MENU, doneWhen: 'It hangs', updatedAt: 3000 }]
  const taken = vi.spyOn(here, 'take')
  server.onDeletion('cards', 'menu', false)
  await vi.waitFor(() => expect(taken).toHaveBeenCalled())
  expect(taken.mock.lastCall?.[0].agreedCards?.get('menu')).toEqual(MENU)
})

it('sends what failed as soon as the server takes something again, however much failed', async () => {
  const { sync, here, copy } = await startHere()
  copy.writeCards = () => Promise.reject(new Error('Out of reach'))
  for (let at = 2000; at < 2010; at += 1) {
    here.board = [{ ...MENU, updatedAt: at }]
    await expect(sync.push({ cards: here.board })).rejects.toThrow('Out of reach')
  }
  const sent = new Map<string, number>()
  copy.times = async table => new Map(table === 'cards' ? [['menu', 1000], ...sent] : [])
  copy.writeCards = async rows => {
    for (const { id, updated_at: at } of rows) sent.set(id, Date.parse(at))
    return []
  }
  const tea = { ...MENU, id: 'tea', updatedAt: 3000 }
  here.board = [...here.board, tea]
  await sync.push({ card: tea })
  await vi.waitFor(() => expect(sent.get('menu')).toBe(2009))
})

it('has a merge that fails time and again wait longer each time, whatever else is sent', async () => {
  const { sync, here, copy } = await startHere()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const merges = vi.fn(() => Promise.reject(new Error('Something is wrong')))
  copy.rowsSince = merges
  copy.times = async table => new Map(table === 'cards' ? [['theirs', 9000]] : [])
  await sync.catchUp({ mayHaveMissed: true })
  for (let at = 2000; at < 2010; at += 1) {
    here.board = [{ ...MENU, updatedAt: at }]
    await sync.push({ cards: here.board })
    await vi.advanceTimersByTimeAsync(2500)
  }
  expect(merges).toHaveBeenCalledTimes(4) // Now, hurried after 2 s, and then after 5 and 10 more.
})

const sprint = (id: string, goal: string): Sprint => ({
  id,
  goal,
  status: 'planning',
  createdAt: 1000,
  cardIds: [],
  burndown: [],
})
