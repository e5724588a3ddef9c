import { expect, it, onTestFinished, vi } from 'vitest'
import { card } from '../../../test/kit/card'
import { temporaryFolder } from '../../../test/kit/project'
import { standInCopy } from '../../../test/kit/standInCopy'
import { setUserDataFolder } from '../../shell/folders'
import type { BoardCard } from '../../shared/board/board'
import type { Sprint } from '../../shared/planning/sprints'
import type { SyncTarget } from '../office/board/sharing'
import { LiveSync } from './liveSync'
import { toCardRow, toSprintRow } from './syncRows'

/**
 * Its time is the lowest in use, so an edit at 1500 or later counts as newer. Being on both sides
 * when the sync starts, it is also the agreed version that later merges are compared with.
 */
const MENU = card('menu', { title: 'Menu', createdBy: 'ada', createdAt: 1000, updatedAt: 1000 })

/** What the office has. */
type Here = {
  board: readonly BoardCard[]
  sprints: readonly Sprint[]
  deleted: readonly string[]
  readonly take: SyncTarget['applyRemote']
}

/** A sync with a server and an office of the test's own, which both have one card. */
const startHere = async () => {
  // Has to come before the first sync is made, so that each test keeps its data in a folder of its
  // own.
  setUserDataFolder(await temporaryFolder())
  const here: Here = {
    board: [MENU],
    sprints: [],
    deleted: [],
    take: ({ cards = [], sprints = here.sprints, deleteCard }) => {
      // A card that is taken over replaces the old one at the end of the board, not in its place.
      // From Lunch and Tea, a new version of the first makes Tea and Dinner.
      const stays = ({ id }: BoardCard): boolean => id !== deleteCard && cards.every(other => other.id !== id)
      here.board = [...here.board.filter(stays), ...cards]
      here.sprints = sprints
    },
  }
  const server = standInCopy()
  const theirs = {
    card: (written: BoardCard): void => {
      server.put('cards', toCardRow('project', written, 'ana'))
      server.tell('cards', written.id, written.updatedAt)
    },
    sprint: (written: Sprint): void => {
      server.put('sprints', toSprintRow('project', written, 'ana'))
      server.tell('sprints', written.id, written.updatedAt)
    },
  }
  server.put('cards', toCardRow('project', MENU, 'ana'))
  // Holds just what these tests reach. The cast below hides the rest from the type check, so a
  // sync that calls more of the target fails here at run time.
  const target: Partial<SyncTarget> = {
    board: () => here.board,
    cards: ids => here.board.filter(({ id }) => [...ids].includes(id)),
    deletedCards: () => here.deleted,
    notes: () => [],
    sprints: () => here.sprints,
    runs: () => [],
    // Looks up take at each call, so a spy that a test puts on it after the start is still the one
    // called.
    applyRemote: change => here.take(change),
  }
  const start = async (): Promise<LiveSync> => {
    const sync = new LiveSync(server.copy, target as SyncTarget, 'me')
    // Registered before the start, so the timers and the listening end even if a test fails
    // halfway.
    onTestFinished(() => sync.stop())
    // A merge that fails is caught within start itself, so what is ignored here is a failure to
    // listen.
    await sync.start().catch(() => undefined)
    return sync
  }
  // The second start shares the copy, the office and the data folder with the first, but nothing
  // that the first sync held in memory.
  return { sync: await start(), startAgain: start, here, server, theirs }
}

it('takes over what a teammate changed last, however late and in whatever order the server tells of it', async () => {
  const { sync, here, server, theirs } = await startHere()
  const now = { ...MENU, title: 'Lunch', updatedAt: 5000 }
  here.board = [now]
  await sync.push({ card: now })
  // 3000 is older than the 5000 just sent, and the next call gives no time at all. Neither may
  // undo Lunch.
  server.tell('cards', 'menu', 3000)
  server.tell('cards', 'menu')
  theirs.card({ ...MENU, id: 'tea', title: 'Tea' })
  await vi.waitFor(() => expect(here.board).toMatchObject([{ title: 'Lunch' }, { title: 'Tea' }]))

  server.put('cards', toCardRow('project', { ...now, title: 'Dinner', updatedAt: 6000 }, 'ana'))
  // The time told lies between the 5000 known here and the 6000 of the row. The row as it is now
  // counts, so Dinner arrives whole.
  server.tell('cards', 'menu', 5500)
  await vi.waitFor(() => expect(here.board).toMatchObject([{ title: 'Tea' }, { title: 'Dinner' }]))
})

it('brings together what was changed here and by a teammate who was first', async () => {
  const { sync, here, server } = await startHere()
  const taken = vi.spyOn(here, 'take')
  // Nobody tells of this row, so the push has to find it by itself. Although 2000 is later than
  // 1500, the push may not simply write over it.
  server.put('cards', toCardRow('project', { ...MENU, title: 'Dinner', updatedAt: 1500 }, 'ana'))
  here.board = [{ ...MENU, doneWhen: 'It hangs', updatedAt: 2000 }]
  await sync.push({ cards: here.board })
  expect(taken.mock.lastCall?.[0]).toMatchObject({ cards: [{ title: 'Dinner' }] })
  // With the agreed version the office can see that the title changed there and doneWhen here, and
  // keep both.
  expect(taken.mock.lastCall?.[0].agreedCards?.get('menu')).toEqual(MENU)
})

it('has a deletion hold over a new order, but not over what somebody wrote meanwhile', async () => {
  const { sync, here, server, theirs } = await startHere()
  server.put('cards', toCardRow('project', { ...MENU, order: 5, updatedAt: 3000 }, 'ana'))
  here.board = []
  here.deleted = ['menu']
  await sync.push({ deleteCard: 'menu' })
  expect(server.row('cards', 'menu')).toBeUndefined()

  const tea = { ...MENU, id: 'tea' }
  theirs.card(tea)
  // The sync must have taken over the tea first, so that there is an agreed version to hold the
  // later edit against.
  await vi.waitFor(() => expect(here.board).toHaveLength(1))
  server.put('cards', toCardRow('project', { ...tea, doneWhen: 'It is hot', updatedAt: 3000 }, 'ana'))
  here.board = []
  here.deleted = ['tea']
  await sync.push({ deleteCard: 'tea' })
  expect(here.board).toMatchObject([{ doneWhen: 'It is hot' }])
  // A merge may have brought it back before.
  await sync.push({ deleteCard: 'tea' })
  expect(server.row('cards', 'tea')).toBeDefined()
})

it('leaves a card alone that was deleted here and that somebody has written again since', async () => {
  const { sync, here, server, theirs } = await startHere()
  here.board = []
  here.deleted = ['menu']
  // After a start that went well no merge is waiting, so without this option nothing would be
  // merged and the deletion wouldn't be sent.
  await sync.catchUp({ mayHaveMissed: true })
  expect(server.row('cards', 'menu')).toBeUndefined()
  theirs.card({ ...MENU, description: 'Soup', updatedAt: 4000 })
  await sync.push({ deleteCard: 'menu' })
  await vi.waitFor(() => expect(here.board).toMatchObject([{ description: 'Soup' }]))
})

it.each(['at once', 'after a restart'])(
  'finds out before it sends more whether the server has what got no answer, %s',
  async when => {
    const { sync, startAgain, here, server } = await startHere()
    const tea = { ...MENU, id: 'tea', title: 'Tea', updatedAt: 2000 }
    server.loseAnswer('writeCards')
    here.board = [MENU, tea]
    await expect(sync.push({ card: tea })).rejects.toThrow('lost')

    const theirs = { ...tea, description: 'Green', updatedAt: 4000 }
    server.put('cards', toCardRow('project', theirs, 'ana'))
    const taken = vi.spyOn(here, 'take')
    const mine = { ...tea, doneWhen: 'It is hot', updatedAt: 3000 }
    here.board = [MENU, mine]
    // The failed push left a merge due only after 5 seconds, so here the next push itself has to
    // ask. The restarted sync does so in its first merge.
    if (when === 'at once') await sync.push({ card: mine })
    else await startAgain()
    expect(taken.mock.calls[0]?.[0]).toMatchObject({ cards: [{ description: 'Green' }] })
    // No answer ever confirmed this version, yet it has to count as agreed: the description then
    // is the teammate's change and doneWhen the one made here.
    expect(taken.mock.calls[0]?.[0].agreedCards?.get('tea')).toEqual(tea)
  },
)

it.each([
  ['a card', ''],
  ['a new card without an answer', 'lost'],
])(
  'keeps what was written in %s that one teammate deleted and another one brought back',
  async (_, isLost) => {
    const { sync, here, server } = await startHere()
    if (isLost) {
      here.board = []
      await sync.push({ deleteCard: 'menu' })
      here.board = [MENU]
      server.loseAnswer('writeCards')
      await expect(sync.push({ card: MENU })).rejects.toThrow('lost')
    }
    here.board = [{ ...MENU, doneWhen: 'It hangs', updatedAt: 3000 }]
    server.drop('cards', 'menu')
    // Stores nothing of what is sent. The other teammate's card appears at that very moment
    // instead, as if it had come just before the write.
    const written = vi.spyOn(server.copy, 'writeCards').mockImplementationOnce(async rows => {
      server.put('cards', toCardRow('project', { ...MENU, description: 'Soup', updatedAt: 4000 }, 'ana'))
      return rows.map(({ id }) => id)
    })
    const taken = vi.spyOn(here, 'take')
    if (isLost) await sync.catchUp({ mayHaveMissed: true })
    else server.tell('cards', 'menu')
    await vi.waitFor(() => expect(taken).toHaveBeenCalled())
    expect(written).toHaveBeenCalled()
    // The deletion in between may not make the sync forget the agreed version, or one of the two
    // edits would be lost in the merge.
    expect(taken.mock.lastCall?.[0].agreedCards?.get('menu')).toEqual(MENU)
  },
)

it('has a new card on both sides again that was deleted before its writer heard that the server had it', async () => {
  const { sync, here, server } = await startHere()
  const tea = { ...MENU, id: 'tea' }
  server.loseAnswer('writeCards')
  here.board = [MENU, tea]
  await expect(sync.push({ card: tea })).rejects.toThrow('lost')
  server.drop('cards', 'tea')
  server.tell('cards', 'tea')
  // As the writer never heard that the tea had arrived, its absence counts as not sent yet rather
  // than as deleted, and it is written again.
  await vi.waitFor(() => expect(server.row('cards', 'tea')).toBeDefined())
})

it('knows what both had of a card still when somebody is taken back into the team', async () => {
  const { sync, here, server } = await startHere()
  const taken = vi.spyOn(here, 'take')
  const tea = { ...MENU, id: 'tea' }
  server.loseAnswer('writeCards')
  here.board = [MENU, tea]
  await expect(sync.push({ card: tea })).rejects.toThrow('lost')
  server.setInSight(false)
  here.board = [MENU, { ...tea, doneWhen: 'It is hot', updatedAt: 2000 }]
  await expect(sync.push({ cards: here.board })).rejects.toThrow('sight')
  // Fails inside the sync without rejecting here. Not seeing the rows may not be taken for their
  // deletion.
  await sync.catchUp({ mayHaveMissed: true })
  server.put('cards', toCardRow('project', { ...tea, title: 'Mint tea', updatedAt: 3000 }, 'ana'))
  server.setInSight(true)
  await sync.catchUp({ mayHaveMissed: true })
  expect(taken.mock.lastCall?.[0].agreedCards?.get('tea')).toEqual(tea)
})

it('sends what failed as soon as the server takes something again, however much failed', async () => {
  const { sync, here, server } = await startHere()
  const writing = vi.spyOn(server.copy, 'writeCards').mockRejectedValue(new Error('Out of reach'))
  // The first failure sets a merge 5 seconds ahead and the other nine leave it there, since each
  // would otherwise put it off.
  for (let at = 2000; at < 2010; at += 1) {
    here.board = [{ ...MENU, updatedAt: at }]
    await expect(sync.push({ cards: here.board })).rejects.toThrow('Out of reach')
  }
  writing.mockRestore()
  const tea = { ...MENU, id: 'tea', updatedAt: 3000 }
  here.board = [...here.board, tea]
  await sync.push({ card: tea })
  // The tea's success brings the merge forward to 2 seconds later, and that sends the last of the
  // ten versions, from 2009.
  await expect.poll(() => server.row('cards', 'menu')?.updated_at).toBe(new Date(2009).toISOString())
})

it('has a merge that fails time and again wait longer each time, whatever else is sent', async () => {
  const { sync, here, server } = await startHere()
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const merges = vi.fn(() => Promise.reject(new Error('Something is wrong')))
  server.copy.times = merges
  await sync.catchUp({ mayHaveMissed: true })
  // One merge may ask several times, so the calls are counted in whole merges at the end.
  const asked = merges.mock.calls.length
  for (let at = 2000; at < 2010; at += 1) {
    here.board = [{ ...MENU, updatedAt: at }]
    await sync.push({ cards: here.board })
    // Ten rounds make 25 seconds, and the merge after the fourth would be due at 37. If every push
    // hurried the merge again, each round would have one, eleven in all.
    await vi.advanceTimersByTimeAsync(2500)
  }
  expect(merges).toHaveBeenCalledTimes(4 * asked) // Now, hurried after 2 s, and then after 5 and 10 more.
})
