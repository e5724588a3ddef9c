/**
 * A team whose cards get branches of their own and land on dev. No turn runs: the test does the agents' work.
 *
 *     const shop = await openShop()
 *     await shop.finish('menu', { 'menu.md': 'Soup\n' })       // started, written in its checkout, and ended
 *     await shop.columnIs('menu', 'done')
 *     expect(await shop.git('show', 'dev:menu.md')).toBe('Soup')
 */
import { execFile } from 'node:child_process'
import { chmod, mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { expect, vi } from 'vitest'
import { setAppView } from '../../src/main/basics/appView'
import type { ProjectSettings } from '../../src/shared/app/projectSettings'
import { newId } from '../../src/shared/basics/newId'
import type { BoardCard, BoardColumn } from '../../src/shared/board/board'
import type { WorktreeRecord } from '../../src/shared/chat/work'
import { type OpenedOffice, openOffice, plansOf } from './office'
import { type TemporaryProject, temporaryProject } from './project'
import { TEAM_FILES, teamOf } from './team'

type Files = Readonly<Record<string, string>>

export const ON_BRANCHES = { isolation: 'worktree', workBranch: 'dev' } as const

export const REVIEWER_FILES = { '.halvo/agents/rita.md': '---\nname: Rita\nrole: Code review\n---\n' }

export type Shop = ReturnType<typeof shopOf>

/** With `focused`, jobs are checked the Focused view's way, though never by chance. */
export async function openShop({
  files = {},
  settings = {},
  focused = false,
  held = true,
}: {
  readonly files?: Files
  readonly settings?: Partial<ProjectSettings>
  readonly focused?: boolean
  readonly held?: boolean
} = {}): Promise<Shop> {
  setAppView(focused ? 'simple' : 'developer')
  const project = await temporaryProject({ files: { ...TEAM_FILES, ...files } })
  const projectName = `Shop ${newId()}`
  const shop = shopOf(
    await openOffice(project, { projectName, ...(focused && { plans: plansOf(() => []) }) }),
    project,
    held,
  )
  shop.set({ ...ON_BRANCHES, ...settings })
  return shop
}

export function shopOf(opened: OpenedOffice, project: TemporaryProject, held = true) {
  const team = teamOf(opened)
  const { office } = team
  office.held = held
  office.spotCheck = () => 0.5
  // Jobs from before that would count as approved.
  office.state.learning = { ...office.state.learning, since: 1 }
  const checkoutOf = (id: string): WorktreeRecord =>
    office.state.worktrees.get(office.checkoutCardOf(team.cardOf(id)) ?? '') ??
    expect.unreachable(`${id} has no checkout`)
  const quiet = (): Promise<void> =>
    vi.waitFor(() => expect(office.landing.size + office.reviewStarts.size + office.preparing.size).toBe(0))

  /** Has the task of a card that was started run, and write files where it works. */
  const run = async (id: string, files: Files = {}): Promise<void> => {
    await vi.waitFor(() => expect(office.preparing.has(team.taskOf(id).id)).toBe(false))
    const task = team.taskOf(id)
    office.dropTurns(task)
    office.updateTask(task, { status: 'running' })
    await writeFiles(office.taskFolder(task), files)
  }
  const begin = (id: string, files?: Files, fields?: Partial<BoardCard>): Promise<void> => {
    team.start(id, fields)
    return run(id, files)
  }
  /** Ends a card's task well, and waits for the landing or the start of the review that follows. */
  const end = async (id: string): Promise<void> => {
    office.updateTask(team.taskOf(id), { endedDone: true })
    await office.finishTask(team.taskOf(id).id, { ok: true, text: `${id} is written.` })
    await quiet()
  }

  return {
    ...project,
    ...team,
    checkoutOf,
    quiet,
    run,
    begin,
    end,
    finish: async (id: string, files?: Files, fields?: Partial<BoardCard>): Promise<void> => {
      await begin(id, files, fields)
      await end(id)
    },
    /** The reviewer's reply to the turn that waits for a card; gives that turn. */
    review: async (id: string, text: string) => {
      const reviewer = office.mustGet(team.cardOf(id).review?.by ?? '')
      const item = reviewer.queue.find(({ reviewCardId }) => reviewCardId === id)
      reviewer.queue = reviewer.queue.filter(other => other !== item)
      office.finishReview(id, reviewer, { ok: true, text })
      await quiet()
      return item
    },
    columnIs: async (id: string, column: BoardColumn): Promise<void> => {
      await vi.waitFor(() => expect(team.cardOf(id).column).toBe(column))
      await quiet()
    },
    /** Runs a shell line in a card's checkout. */
    inCheckout: (id: string, line: string): Promise<string> => shell(checkoutOf(id).path, line),
    /** Those of the work branch's commits. */
    subjects: async (): Promise<string[]> =>
      (await project.git('log', '--format=%s', 'refs/heads/dev')).split('\n'),
    leftovers: (): Promise<readonly string[]> => leftoversOf(project),
  }
}

/** The checkouts and card branches that a repository has besides its own. */
export const leftoversOf = async ({ git }: TemporaryProject): Promise<readonly string[]> => {
  const checkouts = (await git('worktree', 'list')).split('\n').slice(1)
  const branches = await git('for-each-ref', '--format=%(refname:short)', 'refs/heads/halvo')
  return [...checkouts, ...branches.split('\n').filter(Boolean)]
}

export const shell = async (cwd: string, line: string): Promise<string> =>
  (await promisify(execFile)('sh', ['-c', line], { cwd })).stdout.trim()

export const writeHook = async (
  { folder }: { readonly folder: string },
  name: string,
  line: string,
): Promise<void> => {
  const hook = join(folder, '.git', 'hooks', name)
  await writeFiles(dirname(hook), { [name]: `#!/bin/sh\n${line}\n` })
  await chmod(hook, 0o755)
}

export const writeFiles = async (folder: string, files: Files): Promise<void> => {
  for (const [file, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, file)), { recursive: true })
    await writeFile(join(folder, file), text)
  }
}

/** What the next start makes of it, once no checkout is left. */
export const afterQuit = async (before: Shop): Promise<Shop> => {
  const shop = shopOf(await before.reopen(), before)
  await vi.waitFor(() => expect(shop.office.state.worktrees.size).toBe(0))
  await shop.quiet()
  return shop
}
