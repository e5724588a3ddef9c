/** The project list: the folders that the person added, as they are held in memory and in "projects.json". */
import { existsSync, realpathSync } from 'node:fs'
import { resolve } from 'node:path'
import type { Project } from '../../../shared/app/projects'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { projectsFile, removedProjectsFile, worktreesFolder } from '../../files/dataDir'
import { isWithin } from '../../files/isWithin'
import { readSettings } from '../../files/project/projectSettings'
import { readJson, writeJson } from '../../files/store'
import { send } from '../send'
import { app, offices } from '../state'

/**
 * Projects whose folder wasn't there when the app started, such as one on a drive that isn't attached. They
 * aren't shown, but stay in the file for a later start.
 */
let missingProjects: readonly Project[] = []

/** Reads the saved list when the app starts. */
export const loadProjects = (): void => {
  const saved = readJson<readonly unknown[]>(projectsFile(), []).filter(isProject)
  app.projects = saved.filter(({ folder }) => existsSync(folder))
  missingProjects = saved.filter(project => !app.projects.includes(project))
}

/** Writes the list after every change, and has the window read it again. */
export const saveProjects = (): void => {
  // One that has come back is missing no more, also once it is removed.
  missingProjects = missingProjects.filter(
    ({ id, folder }) => !app.projects.some(project => project.id === id) && !projectAt(folder),
  )
  try {
    writeJson(projectsFile(), [...app.projects, ...missingProjects])
  } finally {
    // A list that couldn't be written is in force all the same.
    send('projects:changed')
  }
}

export const getProject = (id: string): Project => {
  const project = app.projects.find(project => project.id === id)
  if (!project) throw new Error(`Unknown project: ${id}`)
  return project
}

export const folderOf = (projectId: string): string => getProject(projectId).folder

/** The settings in force, or those in the project's folder when its office didn't open. */
export const settingsOf = (projectId: string): ProjectSettings =>
  offices.get(projectId)?.getSettings() ?? readSettings(folderOf(projectId))

/** Puts a changed project in the place of the listed one, and saves the list. */
export const replaceProject = (changed: Project): void => {
  app.projects = app.projects.map(project => (project.id === changed.id ? changed : project))
  saveProjects()
}

/** The listed project in a folder, whichever way the folder's path is written. */
export const projectAt = (folder: string): Project | undefined => findAt(app.projects, folder)

/** The project that was in a folder before it was removed, or before its drive was taken away. */
export const formerProjectAt = (folder: string): Project | undefined => {
  const former = findAt([...missingProjects, ...removedProjects()], folder)
  const isLinked = app.projects.some(({ share }) => share && share.remoteId === former?.share?.remoteId)
  // Of two projects with one shared copy, each would take the other's changes for its own.
  return former && isLinked ? { ...former, share: undefined } : former
}

/** Keeps what a project was. Should its folder be added again, it is the same one, with its chats and tasks. */
export const rememberRemoved = (project: Project): void => {
  const others = removedProjects().filter(({ folder }) => folder !== project.folder)
  writeJson(removedProjectsFile(), [...others, project])
}

const removedProjects = (): readonly Project[] =>
  readJson<readonly unknown[]>(removedProjectsFile(), []).filter(isProject)

const findAt = (projects: readonly Project[], folder: string): Project | undefined => {
  const place = realPath(folder) ?? resolve(folder)
  return projects.find(project => (realPath(project.folder) ?? resolve(project.folder)) === place)
}

/** Whether a path names a listed project's folder or something in it. The text decides: links are not followed. */
export const isInsideProject = (path: string): boolean =>
  app.projects.some(({ folder }) => isWithin(folder, path))

/**
 * The file to read when the page asks for one by its path: none unless it really lies in a listed project or
 * in a card's checkout, wherever the links on its way lead.
 */
export const servedFile = (path: string): string | undefined => {
  const file = realPath(path)
  const open = [worktreesFolder(), ...app.projects.map(({ folder }) => folder)]
  return file && open.some(folder => isWithin(realPath(folder) ?? folder, file)) ? file : undefined
}

const isProject = (entry: unknown): entry is Project =>
  typeof entry === 'object' &&
  entry !== null &&
  'id' in entry &&
  typeof entry.id === 'string' &&
  'folder' in entry &&
  typeof entry.folder === 'string'

/** A path without links, in the spelling that is on the disk, or nothing when it leads nowhere. */
const realPath = (path: string): string | undefined => {
  try {
    return realpathSync.native(path)
  } catch {
    return undefined
  }
}
