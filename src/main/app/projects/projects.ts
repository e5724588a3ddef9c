/** The project list: the folders that the person added, as they are held in memory and in "projects.json". */
import { existsSync } from 'node:fs'
import { basename, dirname, resolve } from 'node:path'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { Project } from '../../../shared/app/projects'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { grouped } from '../../../shared/basics/lists'
import { sameValue } from '../../../shared/basics/sameValue'
import { isText } from '../../../shared/basics/shapes'
import { projectsFile, removedProjectsFile, stateFile, worktreesFolder } from '../../files/dataDir'
import { isWithin, realPath } from '../../files/isWithin'
import { folderMark, foldersIn, renamedAbove } from '../../files/projectPlace'
import { takeTrustAlong } from '../../files/project/folderTrust'
import { readSettings } from '../../files/project/projectSettings'
import { cardsKept, holdsWorkOf } from '../../files/project/whoseWork'
import { readJson, saveSoon, writeJson } from '../../files/store'
import { send } from '../send'
import { app, offices } from '../state'

/**
 * Projects whose folder wasn't there when the app started, such as one on a drive that isn't attached. They
 * aren't shown until it is, but stay in the file.
 */
let missingProjects: readonly Project[] = []

/** Reads the saved list when the app starts. A project whose folder was renamed meanwhile goes on in it. */
export const loadProjects = (): void => {
  const saved = readJson<readonly unknown[]>(projectsFile(), []).filter(isProject).map(named)
  const renamed = renamedFolders(saved)
  const found = saved.map((project): Project => {
    const folder = renamed.get(project) ?? project.folder
    const isThere = renamed.has(project) ? existsSync(folder) : isAtPlace(project)
    if (!isThere) return { ...project, isAway: true }
    return { ...project, folder, mark: folderMark(folder), isAway: undefined }
  })
  app.projects = found.filter(({ isAway }) => !isAway)
  missingProjects = found.filter(({ isAway }) => isAway)
  // Once, for the person may have deleted it, unless they would see an empty list.
  const isNews = ({ id }: Project): boolean => !saved.find(project => project.id === id)?.isAway
  const told = app.projects.length ? missingProjects.filter(isNews) : missingProjects
  app.problems = [...app.problems, ...told.map(missingText)]
  if (sameValue(found, saved)) return
  try {
    for (const project of saved) {
      const now = app.projects.find(({ id }) => id === project.id)
      if (now) keepTrust(project, now.folder)
    }
    writeJson(projectsFile(), found)
  } catch (error) {
    console.error("Couldn't note where the projects' folders are", error) // The next start tries again.
  }
}

const missingText = ({ name, folder }: Project): string => {
  const why = existsSync(folder) ? 'another folder is in the place of its own' : "its folder isn't there"
  return `“${name}” isn't in the list, because ${why}: ${folder}. It comes back when ${PRODUCT_NAME} starts with the folder there, or once you add the folder, wherever it lies now.`
}

/**
 * Whether a folder is a project's own: by its mark, or by one of the project's cards on its board, since some drives number
 * their folders anew each time. Where no mark is known, whatever is in its place counts.
 */
const isOwnFolder = (project: Project, folder: string): boolean =>
  (project.mark === undefined ? isAt(folder)(project) : project.mark === folderMark(folder)) ||
  holdsWorkOf(folder, () => cardsKept(stateFile(project.id)))

/** What the person said of a project's own folder still counts once that has another name or mark. */
export const keepTrust = ({ folder, mark }: Project, now: string): void => {
  if (folder !== now || mark !== folderMark(now)) takeTrustAlong(folder, now)
}

const isAtPlace = (project: Project): boolean =>
  existsSync(project.folder) && isOwnFolder(project, project.folder)

/**
 * The folders that are projects' own by their marks, after they or one above them were renamed. In their former places there
 * may be other folders by now. Each place is looked through once, however many have left it.
 */
const renamedFolders = (projects: readonly Project[]): ReadonlyMap<Project, string> => {
  const gone = projects.filter(({ folder, mark }) => mark && folderMark(folder) !== mark)
  const taken = new Set(projects.map(({ folder }) => folder))
  const found = new Map<Project, string>()
  for (const [place, from] of grouped(gone, ({ folder }) => dirname(folder))) {
    const beside = foldersIn(place)
    for (const project of from) {
      const { mark = '' } = project
      const folder = beside.get(mark) ?? renamedAbove(project.folder, mark)
      if (folder !== undefined && !taken.has(folder)) found.set(project, folder)
    }
  }
  return found
}

/** Writes the list after every change, and has the window read it again. */
export const saveProjects = (): void => {
  // One that has come back is missing no more, also once it is removed.
  missingProjects = missingProjects.filter(({ id }) => !app.projects.some(project => project.id === id))
  const list = (): readonly Project[] => [...app.projects, ...missingProjects]
  try {
    // Another project has its place now. With its own folder it is the same one again.
    const replaced = missingProjects.filter(({ folder }) => projectAt(folder))
    for (const project of replaced) rememberRemoved(project)
    missingProjects = missingProjects.filter(project => !replaced.includes(project))
    writeJson(projectsFile(), list())
  } catch (error) {
    // A project that the list lacks at the next start would be without its chats, also once it is added again.
    saveSoon(projectsFile(), list)
    throw error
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
export const projectAt = (folder: string): Project | undefined => app.projects.find(isAt(folder))

type FolderProject = {
  readonly project: Project
  /** Otherwise it was in this place, and the person decides whether it goes on there. */
  readonly isOwn: boolean
}

/** The project whose folder this is, or else the one that was in its place: listed, missing or removed. */
export const projectOfFolder = (folder: string): FolderProject | undefined => {
  const ids = new Set(app.projects.map(({ id }) => id))
  const unlisted = [...missingProjects, ...removedProjects().toReversed()].filter(({ id }) => !ids.has(id))
  const all = [...app.projects, ...unlisted]
  const isHere = isAt(folder)
  const mark = folderMark(folder)
  // A copy of a folder that is still in its place is another project.
  const own = all.filter(project => isOwnFolder(project, folder) && (isHere(project) || !isAtPlace(project)))
  const project = own.find(each => mark && each.mark === mark) ?? own[0] ?? all.find(isHere)
  if (!project) return undefined
  const isLinked = app.projects.some(
    ({ id, share }) => id !== project.id && share && share.remoteId === project.share?.remoteId,
  )
  // Of two projects with one shared copy, each would take the other's changes for its own.
  return { project: isLinked ? { ...project, share: undefined } : project, isOwn: own.length > 0 }
}

/** Keeps what a project was. Should its folder be added again, it is the same one, with its chats and tasks. */
export const rememberRemoved = (project: Project): void => {
  const others = removedProjects().filter(
    ({ id, folder, mark }) => id !== project.id && (folder !== project.folder || mark !== project.mark),
  )
  writeJson(removedProjectsFile(), [...others, project])
}

/** The folders of all projects but one that were ever on this computer, as far as that is known. */
export const otherFolders = (projectId: string): readonly string[] =>
  [...app.projects, ...missingProjects, ...removedProjects()].flatMap(({ id, folder }) =>
    id === projectId ? [] : folder,
  )

const removedProjects = (): readonly Project[] =>
  readJson<readonly unknown[]>(removedProjectsFile(), []).filter(isProject)

const isAt = (folder: string): ((project: Project) => boolean) => {
  const place = realPath(folder) ?? resolve(folder)
  return project => (realPath(project.folder) ?? resolve(project.folder)) === place
}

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

/** A list that somebody wrote by hand may lack the names, and the window can't show a project without one. */
const named = (project: Project): Project =>
  isText(project.name) ? project : { ...project, name: basename(project.folder) }
