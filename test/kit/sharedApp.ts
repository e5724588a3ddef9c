/**
 * One app for all tests of a file, because a start costs more than most of them do. Each test has a project of its own
 * there, and finds the page, the settings and the model as new: what one leaves behind, the next can't see.
 *
 *     const openTeam = sharedTeamApp()
 *     test('a menu is written', async () => {
 *       const { app, id, model, act, cardOf } = await openTeam([card('menu', { assignee: 'ada' })])
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll } from 'vitest'
import type { Settings } from '../../src/shared/app/settings'
import type { View } from '../../src/shared/app/view'
import type { BoardCard } from '../../src/shared/board/board'
import { type App, showAtStart, startApp } from './app'
import { atEnd } from './cleanup'
import { tellAtFailure } from './failure'
import { type ScriptedModel, scriptedModel } from './model'
import { type TemporaryProject, temporaryProject } from './project'
import { TEAM_FILES } from './team'
import { officeIn } from './teamApp'

type Files = Readonly<Record<string, string | Uint8Array>>
type Options = {
  readonly view?: View
  /** It shows the Focused view's home, in place of its lead's chat. */
  readonly home?: boolean
  readonly files?: Files
  /** Unless this is false, the folder is a repository. */
  readonly git?: boolean
  /** The project is this folder of the repository, such as "shop/". Files are named from the top all the same. */
  readonly below?: string
  /** Does more there before the app opens it. */
  readonly prepare?: (project: TemporaryProject) => Promise<unknown>
}

/** What counts in a folder that says nothing. Without it the app gives a project that is added settings to start with. */
const PLAIN = { isolation: 'shared', docSharing: 'private', workBranch: '', budget: { dailyUsd: null } }

/** Gives what opens a project in the app. `script` tells the model what to say from the start. */
export const sharedApp = (env: Readonly<Record<string, string | undefined>> = {}) => {
  let started: App
  let model: ScriptedModel
  let settings: Settings

  beforeAll(async () => {
    model = await scriptedModel()
    // Then the page has a project's scripts ready to run for every test.
    started = await startApp({ project: await temporaryProject(), env })
    settings = await started.page.evaluate(() => app.getSettings())
    await started.page.evaluate(removeProjects)
  })

  return async ({
    view = 'developer',
    home = false,
    files = {},
    git = true,
    below = '',
    prepare,
    script,
  }: Options & { readonly script?: (model: ScriptedModel) => void } = {}) => {
    model.forget()
    script?.(model)
    // The cards of many tests have the same ids, by which the app knows a removed project again.
    await rm(join(started.userData, 'removed-projects.json'), { force: true })
    const file = `${below}.halvo/settings.json`
    const own = JSON.parse(String(files[file] ?? '{}')) as object
    const project = await temporaryProject({
      files: { ...files, [file]: `${JSON.stringify({ ...PLAIN, ...own }, null, 2)}\n` },
      git,
    })
    await prepare?.(project)
    atEnd(() => started.page.evaluate(removeProjects))
    tellAtFailure(() => started.page)
    const id = await started.page.evaluate(
      async (folder, settings) => {
        localStorage.clear()
        await app.setSettings(settings)
        return (await app.createProject({ name: 'Project', folder }))?.id ?? ''
      },
      join(project.folder, below),
      { ...settings, view: { ...settings.view, mode: view } },
    )
    await showAtStart(started.page, id, home ? 'home' : 'chat')
    await started.page.setViewport({ width: 1400, height: 900 })
    return { app: started, model, project, id, ...officeIn(started, id) }
  }
}

/** The same for projects with the team and the cards that `startTeamApp` gives. */
export const sharedTeamApp = (...given: Parameters<typeof sharedApp>) => {
  const open = sharedApp(...given)
  return (cards: readonly BoardCard[] = [], { files, ...options }: Options = {}) =>
    open({
      ...options,
      files: { ...TEAM_FILES, '.halvo/board.json': JSON.stringify({ cards }), ...files },
      script: model => model.on(() => true, 'Noted.'),
    })
}

/** Their agents stop before the folders go. */
const removeProjects = async (): Promise<void> => {
  const { projects } = await app.getSnapshot()
  for (const { id } of projects) await app.removeProject(id)
}
