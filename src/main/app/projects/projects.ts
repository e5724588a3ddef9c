/** The project list: the folders that the person added, as they are held in memory and in "projects.json". */
import { existsSync, readdirSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { basename, dirname, join, relative, resolve, sep } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { Project } from '../../../shared/app/projects'
import type { ProjectSettings } from '../../../shared/app/projectSettings'
import { grouped } from '../../../shared/basics/lists'
import { sameValue } from '../../../shared/basics/sameValue'
import { isText } from '../../../shared/basics/shapes'
import { homeFolder } from '../../../shell/folders'
import { projectsFile, removedProjectsFile, stateFile, worktreesFolder } from '../../files/dataDir'
import { isWithin, realPath } from '../../files/isWithin'
import { folderMark, foldersIn, isInPlace, renamedAbove } from '../../files/projectPlace'
import { takeTrustAlong } from '../../files/project/folderTrust'
import { readSettings } from '../../files/project/projectSettings'
import { holdsOthersWork, holdsWorkOf, isCloneOf, workKept } from '../../files/project/whoseWork'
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
    const isThere = renamed.has(project) ? existsSync(folder) : isAtPlace(project, saved)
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
    for (const [project, folder] of renamed) takeTrustAlong(project.folder, folder)
    writeJson(projectsFile(), found)
  } catch (error) {
    console.error("Couldn't note where the projects' folders are", error) // The next start tries again.
  }
}

const missingText = (project: Project): string => {
  const { name, folder } = project
  const why = !existsSync(folder)
    ? "its folder isn't there"
    : isBarePlace(project)
      ? "its folder is empty, as when its drive isn't connected"
      : 'another project is in the place of its folder'
  return `“${name}” isn't in the list, because ${why}: ${folder}. It comes back by itself once the folder does. If it lies elsewhere now, add it from there.`
}

/** Whether a listed project can go on in its place. */
const isAtPlace = (project: Project, projects: readonly Project[]): boolean =>
  existsSync(project.folder) && !isBarePlace(project) && !isOthersPlace(project, projects)

/** Whether there is only an empty folder in a project's place, which a drive covers while it is connected. */
const isBarePlace = (project: Project): boolean => {
  if (project.mark === undefined || isBack(project)) return false
  try {
    return !readdirSync(project.folder).length
  } catch {
    return false
  }
}

/** The projects that were missing at the start, and whose folders are there by now. */
export const returnedProjects = async (): Promise<readonly Project[]> => {
  const there: Project[] = []
  // One after another: each look at a drive that doesn't answer would hold a thread for as long.
  for (const project of missingProjects) {
    const isThere = access(project.folder).then(
      () => true,
      () => false,
    )
    if (await isThere) there.push(project)
  }
  const all = [...app.projects, ...missingProjects]
  return there.filter(project => !projectAt(project.folder) && isAtPlace(project, all))
}

/** Whether the folder in a project's place is the very one that it had there. */
const isBack = ({ folder, mark }: Project): boolean => mark !== undefined && mark === folderMark(folder)

/** Whether another project's folder has come in a project's place, as another client's drive may. */
const isAnothersNow = (project: Project): boolean =>
  project.mark !== undefined &&
  !isBack(project) &&
  holdsOthersWork(project.folder, workKept(stateFile(project.id)))

/** The same by the list, which may have several projects for one place. */
const isOthersPlace = (project: Project, projects: readonly Project[]): boolean =>
  isAnothersNow(project) ||
  (!isBack(project) && projects.some(other => other.folder === project.folder && isBack(other)))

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
  missingProjects = missingProjects.filter(
    project =>
      !app.projects.some(({ id }) => id === project.id) &&
      (!projectAt(project.folder) || isAnothersNow(project)),
  )
  const list = (): readonly Project[] => [...app.projects, ...missingProjects]
  try {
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
export const projectAt = (folder: string): Project | undefined => findAt(app.projects, folder)

/**
 * The listed project that the person shows in this folder: its own was moved there, or it is gone and this one has its
 * name.
 */
export const projectMovedTo = (folder: string): Project | undefined => {
  const listed = projectAt(folder)
  if (!listed || isInPlace(listed.folder)) return findMoved(app.projects, folder)
  if (!isAnothersNow(listed)) return listed
  throw new Error(
    `“${listed.name}” was in this folder, which holds another project's work now. Remove “${listed.name}” from the list first. With its own folder it comes back as it was.`,
  )
}

/**
 * The project that was in a folder before it was removed, its drive was taken away, or the folder was moved, alone or with
 * all that the person has.
 */
export const formerProjectAt = (folder: string): Project | undefined => {
  const ids = new Set(app.projects.map(({ id }) => id))
  const unlisted = [...missingProjects, ...removedProjects().toReversed()].filter(({ id }) => !ids.has(id))
  const there = unlisted.filter(isAt(folder)).filter(project => !isAnothersNow(project) && !isAnew(project))
  const former =
    there.find(isBack) ??
    there.find(({ id }) => holdsWorkOf(folder, workKept(stateFile(id)))) ??
    there[0] ??
    findMoved(unlisted, folder) ??
    findCarried(unlisted, folder)
  const isLinked = app.projects.some(({ share }) => share && share.remoteId === former?.share?.remoteId)
  // Of two projects with one shared copy, each would take the other's changes for its own.
  return former && isLinked ? { ...former, share: undefined } : former
}

/**
 * Whether a removed project's folder was deleted, and there is a new one in its place: of a client who has left, nobody who
 * begins anew there may hear. What a backup or a clone has brought back is the project's.
 */
const isAnew = (project: Project): boolean =>
  !missingProjects.includes(project) &&
  !isBack(project) &&
  !existsSync(join(project.folder, DATA_FOLDER)) &&
  !isCloneOf(project.folder, workKept(stateFile(project.id)))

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

const findAt = (projects: readonly Project[], folder: string): Project | undefined =>
  projects.find(isAt(folder))

const isAt = (folder: string): ((project: Project) => boolean) => {
  const place = realPath(folder) ?? resolve(folder)
  return project => (realPath(project.folder) ?? resolve(project.folder)) === place
}

const findMoved = (projects: readonly Project[], folder: string): Project | undefined => {
  const mark = folderMark(folder)
  return projects.find(project => mark && project.mark === mark && folderMark(project.folder) !== mark)
}

/**
 * The project that was in the same place of another home, which isn't here: the person has copied theirs to a new computer,
 * where it has another name. All folders there are new ones, so only the cards tell that it is the same project.
 */
const findCarried = (projects: readonly Project[], folder: string): Project | undefined => {
  const [home, place] = [homeFolder(), resolve(folder)]
  if (place === home || !isWithin(home, place)) return undefined
  const way = sep + relative(home, place)
  return projects.find(
    project =>
      project.folder.endsWith(way) &&
      !existsSync(project.folder) &&
      holdsWorkOf(folder, workKept(stateFile(project.id))),
  )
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
