/** The channels of the project list. */
import { existsSync } from 'node:fs'
import type { Runner } from '../../shared/app/projects'
import type { ProjectSettings } from '../../shared/app/projectSettings'
import { SYSTEM } from '../../shared/app/systemWords'
import { isRecord } from '../../shared/basics/shapes'
import { attentionGate } from '../app/attention/attention'
import {
  createProject,
  createSampleProject,
  documentsRoot,
  formerName,
  pickFolder,
} from '../app/projects/newProject'
import {
  getProject,
  rememberRemoved,
  replaceProject,
  saveProjects,
  settingsOf,
} from '../app/projects/projects'
import { sshHosts } from '../app/projects/sshHosts'
import { send } from '../app/send'
import { app, officeOf, offices } from '../app/state'
import { devStop } from '../checks/devServers'
import { killTerminal } from '../code/terminals/terminals'
import { connectedTools } from '../files/connectedTools'
import { settingsFrom } from '../files/project/projectSettings'
import { hostGrants } from '../server/codrive'
import { unfollowRules } from '../server/projectRules'
import { handle } from './channels'
import { stopEditorServers } from './editor'

/**
 * Keeps the project list and carries each change through to what hangs on it. Handlers find the
 * project in app.projects, put a changed copy in its place, and then tell the open office if it
 * has to act. Removal goes furthest: it also ends the project's office, terminal and servers.
 */
export const registerProjects = (): void => {
  handle('project:pickFolder', pickFolder)
  // An empty WORKSPACE_ROOT counts as unset.
  handle('project:defaultRoot', () => process.env.WORKSPACE_ROOT || documentsRoot())
  handle('project:former', formerName)
  handle('project:create', createProject)
  handle('project:sample', createSampleProject)
  handle('project:remove', removeProject)
  handle('project:rename', renameProject)
  handle('project:pin', pinProject)
  handle('project:runner', setRunner)
  handle('project:settings:get', async id => {
    // Awaited before the settings are read, so that whatever it changes in them is in the answer.
    await offices.get(id)?.foreseeLanding()
    return settingsOf(id)
  })
  handle('project:settings:set', saveSettings)
  handle('project:tools', id => {
    // An id that isn't listed gives no tools rather than an error.
    const project = app.projects.find(listed => listed.id === id)
    return project ? connectedTools(project.folder) : []
  })
  handle('ssh:hosts', sshHosts)
}

/**
 * The settings go through settingsFrom before the office gets them, so the window's object isn't
 * stored as it came.
 */
const saveSettings = (id: string, settings: ProjectSettings): void => {
  const office = officeOf(id)
  if (!isRecord(settings)) throw new Error("These settings can't be saved.")
  office.setSettings(settingsFrom(settings))
}

/** Everything on disk stays: the folder, and what the project's office remembers. */
const removeProject = (id: string): void => {
  const project = app.projects.find(listed => listed.id === id)
  if (project) rememberRemoved(project)
  // Disposed of while it can still be found; once it is deleted from the map, lookups by this id
  // find no office.
  offices.get(id)?.dispose()
  offices.delete(id)
  unfollowRules(id)
  killTerminal(id)
  send('terminal:exit', id, null)
  // Neither stop is awaited, so a slow server doesn't hold up the removal.
  void devStop(id)
  void stopEditorServers(id)
  send('dev:changed', id)
  app.projects = app.projects.filter(project => project.id !== id)
  // From here on, nobody hears what its agents still say.
  attentionGate.forget(id)
  // These come after the list is shortened, so the saved list no longer has the project.
  hostGrants()
  saveProjects()
}

const renameProject = (id: string, name: string): void => {
  const project = getProject(id)
  // Checked before anything changes. A name is stored trimmed, so " Shop " becomes "Shop".
  if (!name.trim()) throw new Error('A project needs a name.')
  replaceProject({ ...project, name: name.trim() })
  // The lead's instructions name the project. On a drive that was taken away there are none to read.
  if (existsSync(project.folder)) offices.get(id)?.takeInChoice()
}

/** A project that is pinned goes to the end of the list. */
const pinProject = (id: string, pinned: boolean): void => {
  const project = getProject(id)
  if (!pinned) return replaceProject({ ...project, pinned: undefined })
  // The filter compares objects, not ids, so it relies on getProject giving the very object that
  // is in the list. Pinning A in A, B, C gives B, C, A.
  app.projects = [...app.projects.filter(other => other !== project), { ...project, pinned: true }]
  saveProjects()
}

const setRunner = (id: string, runner: Runner | null): void => {
  const project = getProject(id)
  // No runner is kept as undefined, while the window sends null for it.
  replaceProject({ ...project, runner: runner ?? undefined })
  // The project read above still holds the old runner, so this compares old with new, with a
  // missing one turned into null to match. Saving the same runner again therefore leaves the
  // sessions alone. The comparison is of text, so the same fields in another order count as a
  // change.
  if (JSON.stringify(runner) === JSON.stringify(project.runner ?? null)) return
  // A conversation is kept on the computer that it ran on.
  offices
    .get(id)
    ?.resetSessions(
      runner
        ? `Agents now run on ${runner.host}. Starting a fresh conversation there.`
        : `Agents now run on this ${SYSTEM.computer}. Starting a fresh conversation.`,
    )
}
