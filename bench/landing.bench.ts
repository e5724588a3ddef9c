/**
 * What landing costs: one card in a large repository against the git commands that it can't do without, and the pump
 * after a card's move on a large board against a small one.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as nextStep } from 'node:timers/promises'
import { setAppView } from '../src/main/basics/appView'
import type { Office } from '../src/main/office/office'
import type { BoardColumn } from '../src/shared/board/board'
import { setUserDataFolder } from '../src/shell/folders'
import { card } from '../test/kit/card'
import { openOffice } from './office'
import { detail, print, ratio } from './ratio'

const FILES = 20_000
const LANDINGS = 5
const MOVES = 2000

/**
 * Both parts put their repositories, state and worktrees under this one folder, so the single
 * removal at the end takes everything away.
 */
const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
// Git started from here inherits this environment and so looks for its personal settings in the
// empty folder, not in the home of whoever runs the benchmark. It has to be set before the first
// git command.
process.env['HOME'] = root
setUserDataFolder(join(root, 'data'))
setAppView('developer')

const git = (cwd: string, ...args: string[]): unknown => execFileSync('git', args, { cwd, stdio: 'pipe' })

/**
 * Awaiting the result lets the same clock serve a promise, as from `land`, and a plain synchronous
 * function such as `byHand`.
 */
const timeOf = async (work: () => unknown): Promise<number> => {
  const since = performance.now()
  await work()
  return performance.now() - since
}

/**
 * The recursive `mkdir` accepts a folder that is already there, which `landings` needs: it fills
 * and commits `large` before opening it.
 */
const open = (name: string): Office => {
  mkdirSync(join(root, name), { recursive: true })
  const office = openOffice(join(root, name), join(root, 'data', name))
  office.held = true
  return office
}

const landings = async (): Promise<void> => {
  const folder = join(root, 'large')
  for (let at = 0; at < FILES; at++) {
    // The first 200 passes make the folders, and `at % 200` then spreads the files over them, 100
    // in each. File 200 goes into `part-0`, which exists by then.
    if (at < 200) mkdirSync(join(folder, `part-${at}`), { recursive: true })
    writeFileSync(join(folder, `part-${at % 200}`, `${at}.txt`), `File ${at}\n`)
  }
  git(folder, 'init', '-q', '-b', 'main')
  // Each entry splits into the name and value that `git config` takes. With `gc.auto=0`, git
  // doesn't begin its automatic clean-up in the middle of a timed landing.
  for (const setting of ['user.name=Bench', 'user.email=bench@example.com', 'gc.auto=0']) {
    git(folder, 'config', ...setting.split('='))
  }
  git(folder, 'add', '-A')
  git(folder, 'commit', '-qm', 'First')
  const office = open('large')
  office.setSettings({ ...office.settings, isolation: 'worktree', workBranch: 'dev' })

  // Makes a card in Review with its own worktree and leaves one new, uncommitted file there, so
  // that there is something to land. It stays outside the timed part for both ways.
  const workOn = async (id: string) => {
    await office.makeCheckout(office.saveCard({ id, title: id, column: 'review' }))
    const { path = '', branch = '' } = office.state.worktrees.get(id) ?? {}
    writeFileSync(join(path, `${id}.txt`), id)
    return { path, branch }
  }
  const [app, bare]: [number[], number[]] = [[], []]
  // Both ways take turns on the same repository, so the history that earlier landings add to `dev`
  // weighs on both alike.
  for (let at = 0; at < LANDINGS; at++) {
    await workOn(`app${at}`)
    app.push(await timeOf(() => office.land(`app${at}`)))
    // A landing that stopped early would otherwise count as a quick one.
    if (office.board.get(`app${at}`)?.column !== 'done') throw new Error("The card didn't land.")

    const { path, branch } = await workOn(`bare${at}`)
    const base = join(root, 'base')
    // The order matters. The work is committed, rebased and squashed into a temporary checkout of
    // `dev`. Both worktrees go before the branch does, since git won't delete a branch that is
    // still checked out. It takes `-D` because a squash leaves the branch unmerged in git's eyes.
    // Removing `base` also frees its path for the next pass.
    const byHand = (): void => {
      git(path, 'add', '-A')
      git(path, 'commit', '-qm', 'Work')
      git(path, 'rebase', 'dev')
      git(folder, 'worktree', 'add', base, 'dev')
      git(base, 'merge', '--squash', branch)
      git(base, 'commit', '-qm', 'Work')
      for (const checkout of [base, path]) git(folder, 'worktree', 'remove', '--force', checkout)
      git(folder, 'branch', '-D', branch)
    }
    bare.push(await timeOf(byHand))
    // Git has already removed the worktree and the branch by hand; this tells the office, after
    // the clock has stopped.
    office.dropCheckout(`bare${at}`)
  }
  office.dispose()
  print(`A landing among ${FILES} files, against git alone`, ratio(app, bare), '1.3')
}

/** A project whose signed-in person reviews, with cards in Review and Done that have nothing to do with the move. */
const boardOf = (size: number): Office => {
  const office = open(`board-${size}`)
  for (let at = 0; at < size; at++) {
    // The first 20 cards are in To do at either size, and from there each fifth is in Review. So
    // 50 cards give 20, 6 in Review and 24 in Done, while 5000 give 20, 996 and 3984: only the
    // columns beside the move grow.
    const column: BoardColumn = at < 20 ? 'todo' : at % 5 ? 'done' : 'review'
    office.board.put(card(`c${at}`, { column, order: at, reviewer: 'person:Robin' }))
  }
  office.saveBoard()
  // The sync does nothing, but its `userId` matches the team member set next, whose name is the
  // one in the cards' `reviewer`.
  office.setSync({ userId: 'robin', stop: () => undefined, push: async () => undefined })
  office.setTeamMembers([{ name: 'Robin', userId: 'robin' }])
  // Both numbers divide by five, so these cards are in Review on the small board as well as the
  // large one, and the two boards keep equally many checkouts.
  for (const id of ['c20', 'c25']) {
    office.keepCheckout(id, { path: join(root, id), branch: id, base: 'dev', sessions: {}, setup: '' })
  }
  return office
}

const moves = async (): Promise<void> => {
  const boards = [50, 5000].map(size => ({ office: boardOf(size), times: [] as number[] }))
  // The card starts in To do, goes to the backlog on even passes and returns on odd ones, so each
  // call changes its column.
  for (let at = 0; at < MOVES; at++) {
    for (const { office, times } of boards) {
      times.push(await timeOf(() => office.userMoveCard('c0', at % 2 ? 'todo' : 'backlog')))
    }
    // Lets callbacks that wait for the event loop run between moves, outside the measured time.
    await nextStep()
  }
  const [small = [], large = []] = boards.map(({ times }) => times)
  detail("A card's move with its pump, on 5000 cards against 50", ratio(large, small), '1.5')
  for (const { office } of boards) office.dispose()
}

try {
  await moves()
  await landings()
} finally {
  rmSync(root, { recursive: true, force: true, maxRetries: 10 })
}
