/*
 * Sets up the app's global state around one folder, so that a test can send requests as the window
 * does. The view and the list of projects are shared by the whole process, and a further call
 * replaces them. A test has to register the handlers of the channels it asks for, since `ask` goes
 * through them.
 */
import { setUserDataFolder } from '../../../src/shell/folders'
import { openOffice } from '../../../src/main/app/projects/openOffice'
import { app, officeOf } from '../../../src/main/app/state'
import { setAppView } from '../../../src/main/basics/appView'
import { handlers } from '../../../src/main/ipc/channels'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import type { Requests } from '../../../src/shared/channels'
import { atEnd } from '../../kit/cleanup'
import { temporaryFolder } from '../../kit/project'

/** Opens a folder as the app's one project, in the Advanced view. `ask` is a request of the window about it. */
export async function listedProject(folder: string, settings: Partial<ProjectSettings> = {}) {
  // Comes before the office opens, so that nothing is written to the real user's data.
  setUserDataFolder(await temporaryFolder())
  setAppView('developer')
  const project = { id: 'shop', name: 'Shop', folder }
  app.projects = [project]
  openOffice(project)
  const office = officeOf(project.id)
  atEnd(() => office.dispose())
  // Lays the change over the current settings, one level deep: a new `dev` or `checks` replaces
  // the old one whole.
  const set = (changed: Partial<ProjectSettings>): void =>
    office.setSettings({ ...office.settings, ...changed })
  set(settings)
  // Puts the project's id before the arguments. These are `unknown`, so the compiler doesn't check
  // them against the channel.
  const ask = async <Name extends keyof Requests>(channel: Name, ...args: readonly unknown[]) =>
    (await handlers.request(channel, [project.id, ...args])) as ReturnType<Requests[Name]>
  return { office, set, ask }
}
