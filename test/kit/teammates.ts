/**
 * Two whole apps, as two people of one team use them: each with data, a keyring, a folder and a network of its own.
 * Ana owns the team, and Ben joined it.
 *
 *     const { ana, ben, team } = await teammates({ shared: true })
 *     await ana.act({ type: 'card_save', card: { title: 'Menu' } })
 *     await expect.poll(() => ben.cardOf('Menu')).toBeDefined()
 *     ben.wire.set('cut')                            // his network is gone
 */
import { beforeAll } from 'vitest'
import type { ProjectShare } from '../../src/shared/app/projects'
import type { View } from '../../src/shared/app/view'
import { showAtStart, startApp } from './app'
import { startKeyring } from './keyring'
import { type ScriptedModel, scriptedModel } from './model'
import { temporaryProject } from './project'
import { officeIn } from './teamApp'
import { done, newPerson, newTeam, type Person, teamServer } from './teamServer'
import { wireTo } from './wire'

type Options = {
  /** Their projects, each with the id "project", are one that the team shares. */
  readonly shared?: boolean
  readonly view?: View
  /** What lies in the folder of each. */
  readonly files?: Readonly<Record<string, string>>
  readonly env?: Readonly<Record<string, string | undefined>>
}

export type Teammate = Awaited<ReturnType<typeof startFor>>

export const teammates = async ({ shared = false, ...options }: Options = {}) => {
  const [first, second] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(first, second)
  const share = shared ? await newShare(first, team) : undefined
  const [ana, ben] = await Promise.all([startFor(first, share, options), startFor(second, share, options)])
  return { ana, ben, team, share }
}

/**
 * The two for all tests of a file, with one shared project, because their start costs more than most tests do. Each test
 * finds both of them in their lead's chat, in pages that have just loaded, and a model that knows no script. Its cards,
 * notes and messages stay for those after it.
 */
export const sharedTeammates = (files?: Options['files']) => {
  let both: Awaited<ReturnType<typeof teammates>>
  let model: ScriptedModel
  beforeAll(async () => {
    model = await scriptedModel()
    both = await teammates({ shared: true, ...(files && { files }) })
  })
  return async () => {
    model.forget()
    await Promise.all([both.ana, both.ben].map(({ app }) => showAtStart(app.page, 'project', 'chat')))
    return { ...both, model }
  }
}

/** Starts the app of someone who is signed in there. */
export const startFor = async (
  person: Person,
  share?: ProjectShare,
  { view = 'developer', files, env }: Omit<Options, 'shared'> = {},
) => {
  const server = await teamServer()
  const wire = await wireTo(server.url)
  const project = await temporaryProject({ ...(files && { files }) })
  const app = await startApp({
    project: { ...project, share },
    env: {
      APP_VIEW_DEFAULT: view,
      ...server.env,
      TEAM_SERVER_URL: wire.url,
      ...(await startKeyring()),
      ...env,
    },
  })
  await app.page.setViewport({ width: 1400, height: 900 })
  await app.page.evaluate((...words) => globalThis.app.teamSignIn(...words), person.email, person.password)
  return { ...officeIn(app), person, project, app, wire }
}

const newShare = async ({ db }: Person, teamId: string): Promise<ProjectShare> => {
  const row = { team_id: teamId, name: 'Project' }
  const { id: remoteId } = done(await db.from('projects').insert(row).select().single())
  done(
    await db
      .from('channels')
      .insert({ team_id: teamId, kind: 'project', project_id: remoteId, name: 'Project' })
      .select(),
  )
  return { teamId, remoteId, teamName: 'Harbour Bakery' }
}
