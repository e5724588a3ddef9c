import { expect, it, vi } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { setUserDataFolder } from '../../shell/folders'
import type { BoardCard } from '../../shared/board/board'
import type { SyncTarget } from '../office/board/sharing'
import { LiveSync } from './liveSync'
import type { Listener, ServerCopy } from './serverCopy'
import { type CardRow, toCardRow } from './syncRows'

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

it('takes over what a teammate changed while a change waited here that was sent already', async () => {
  setUserDataFolder(await temporaryFolder())
  let board = [MENU]
  let server: Listener | undefined
  const answers: (() => void)[] = []
  const copy: Partial<ServerCopy> = {
    remoteId: 'project',
    times: async table => new Map(table === 'cards' ? [['menu', 1000]] : []),
    write: async () => undefined,
    add: async () => new Set(),
    writeCards: rows => new Promise(resolve => (rows.length ? answers.push(() => resolve([])) : resolve([]))),
    listen: async listener => void (server = listener),
    leave: () => undefined,
  }
  const target: Partial<SyncTarget> = {
    board: () => board,
    deletedCards: () => [],
    notes: () => [],
    sprints: () => [],
    runs: () => [],
    applyRemote: ({ cards = [] }) => void (board = [...cards]),
  }
  const sync = new LiveSync(copy as ServerCopy, target as SyncTarget, 'me')
  await sync.start()

  board = [{ ...MENU, title: 'Lunch', updatedAt: 2000 }]
  const pushes = [sync.push({ cards: board }), sync.push({ cards: board })]
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  server?.onEcho('menu')
  const theirs: CardRow = {
    ...toCardRow('project', { ...MENU, title: 'Dinner', updatedAt: 3000 }, 'ana'),
    client_id: 'hers',
  }
  server?.onRow.cards(theirs)
  answers[0]?.()
  await Promise.all(pushes)
  await vi.waitFor(() => expect(board).toMatchObject([{ title: 'Dinner' }]))
  sync.stop()
})
