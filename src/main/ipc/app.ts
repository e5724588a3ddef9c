/** The app's own channels: what the window starts from, and its one way to change an office. */
import { join } from 'node:path'
import { appVersionLabel, PACKAGED, VERSION } from '../../shared/app/build'
import type { About, AppSnapshot, SnapshotPart } from '../../shared/channels/app'
import { WrittenJson, writeRecord } from '../../shared/channels/wire'
import { appFolder, homeFolder, resourcesFolder } from '../../shell/folders'
import { devMetering } from '../accounts/metering'
import { forgetServiceCheck } from '../accounts/services/serviceRows'
import { goOnSignedIn } from '../app/announceConnection'
import { readServices } from '../app/readServices'
import { app, officeOf, offices, unopened } from '../app/state'
import { readBuildInfo } from '../app/updates/buildInfo'
import { readProfile, writeProfile } from '../files/profile'
import { readJson } from '../files/store'
import { logFailedAction } from '../office/actions/act'
import { handle, listen } from './channels'

export const registerApp = (): void => {
  handle('app:snapshot', snapshot)
  handle('app:about', about)
  handle('subscription:status', async runtime => (await subscriptions()).signInStatus(runtime, standIn()))
  handle('subscription:sign-in', async runtime => {
    const status = await (await subscriptions()).signIn(runtime, standIn())
    forgetServiceCheck(runtime === 'codex' ? 'chatgpt' : 'google')
    // To ask every service takes a while, and the person has seen that they are signed in.
    void readServices(false).catch((error: unknown) => console.error('After a sign-in', error))
    goOnSignedIn()
    return status
  })

  handle('profile:get', readProfile)
  handle('profile:set', writeProfile)

  handle('turn:files', (projectId, turnId) => officeOf(projectId).turnFiles(turnId))
  listen('office:act', (projectId, action) => {
    try {
      offices.get(projectId)?.act(action)
    } catch (error) {
      logFailedAction(action, error)
    }
  })
}

/** Writes now what the page will ask for. The office keeps it, so that the answer is quick. */
export const prepareSnapshot = (projectId: string): void => {
  try {
    offices.get(projectId)?.snapshotJson()
  } catch {
    // The snapshot itself says so.
  }
}

/**
 * Taken, written and answered in one step: events that come later then reach the window later. Every renamed or
 * pinned project asks for all of it again, so each office keeps what it wrote before.
 */
const snapshot = (part?: SnapshotPart): WrittenJson<AppSnapshot> => {
  const asked = part ? [part.only] : app.projects.map(({ id }) => id)
  const opened = asked.flatMap(id => {
    const office = offices.get(id)
    return office ? [{ id, office }] : []
  })
  const failed = new Map(unopened)
  const shown = opened.flatMap(({ id, office }) => {
    try {
      return [[id, new WrittenJson(office.snapshotJson())] as const]
    } catch (error) {
      console.error(`Couldn't show ${office.projectName}`, error)
      failed.set(id, error)
      return []
    }
  })
  const unshown = app.projects.flatMap(({ id, name }) => {
    const error = failed.get(id)
    return error
      ? `“${name}” couldn't be opened. Start the app again once this is put right: ${error instanceof Error ? error.message : 'an unknown error'}`
      : []
  })
  const problems = [...app.problems, ...unshown]
  const answer: { readonly [Field in keyof AppSnapshot]: unknown } = {
    projects: app.projects,
    offices: new WrittenJson(writeRecord(Object.fromEntries(shown))),
    ...(problems.length && { problems }),
    version: appVersionLabel(),
    ...(devMetering() && { dev: true }),
    ...(readBuildInfo() && { selfUpdate: true }),
    browserHome: process.env.HOME_URL,
    homeFolder: homeFolder(),
  }
  return new WrittenJson(writeRecord(answer))
}

/** The app's version and the licences of what it is built on, when the build gathered them. */
const about = (): About => {
  const folder = PACKAGED ? resourcesFolder() : join(appFolder(), 'out', 'licenses')
  return { version: VERSION, licenses: readJson(join(folder, 'THIRD_PARTY_LICENSES.json'), null) }
}

const subscriptions = () => import('../accounts/services/subscriptionSignIn')

/** In a run from source, a command line that stands in for every plan's own sign-in program. */
const standIn = (): string | undefined => (PACKAGED ? undefined : process.env.TEST_SUBSCRIPTION_AGENT)
