/** Adds projects to the list: folders that the person has, new ones, and the sample. */
import { existsSync, mkdirSync, statSync } from 'node:fs'
import { basename, join, resolve, sep } from 'node:path'
import { PRODUCT_NAME } from '../../../shared/app/brand'
import type { Project } from '../../../shared/app/projects'
import { newId } from '../../../shared/basics/newId'
import { sameName } from '../../../shared/basics/words'
import type { NewProject } from '../../../shared/channels/projects'
import { folderNameOf } from '../../../shell/folderName'
import { documentsFolder } from '../../../shell/folders'
import { folderMark, isInPlace } from '../../files/projectPlace'
import { setTrusted } from '../../files/project/folderTrust'
import { seedNewProject } from '../../files/project/projectSettings'
import { errorCode } from '../../files/replaceFile'
import { reasonOf } from '../../files/store'
import { startProjectSync } from '../../server/teamSync'
import { getSettings } from '../settings'
import { app } from '../state'
import { goOnIn, openOffice } from './openOffice'
import { keepTrust, projectAt, projectOfFolder, saveProjects } from './projects'
import { writeSample } from './sampleProject'

/** The app's own folder among the person's documents. */
export const documentsRoot = (): string => join(documentsFolder(), PRODUCT_NAME)

/** Has the person choose a folder; null when they choose none. */
export const pickFolder = async (title = 'Choose a project folder'): Promise<string | null> =>
  (await app.win?.pickFolder(title)) ?? null

/** Opens a project in a new folder, the given one or one that the person chooses now; null when they don't. */
export const createProject = async (wanted: NewProject): Promise<Project | null> => {
  const name = wanted.name?.trim()
  if (wanted.createIn) {
    const folder = makeFolder(wanted.createIn, name)
    return add(folder, name || basename(folder))
  }
  const chosen = wanted.folder || (await pickFolder())
  if (!chosen) return null
  const folder = resolve(chosen)
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) {
    throw new Error(`There is no folder at ${folder}.`)
  }
  const listed = projectAt(folder)
  if (listed && isInPlace(listed.folder)) return listed
  const found = projectOfFolder(folder)
  const known = found?.isOwn || wanted.goesOn ? found?.project : undefined
  if (listed && listed.id !== known?.id) {
    throw new Error(
      `“${listed.name}” was in this folder, and another one is there now. Remove “${listed.name}” from the list first. With its own folder it comes back as it was.`,
    )
  }
  // A yes to what the project's own folder brings is none to another one's.
  if (known && found?.isOwn) keepTrust(known, folder)
  if (known && app.projects.some(({ id }) => id === known.id))
    return goOnIn({ ...known, name: name || known.name }, folder)
  // The dialog proposes the folder's name.
  const isNamed = name && name !== basename(folder)
  return add(folder, isNamed ? name : known?.name || nameOf(folder), known)
}

/** The name of the project that was in a folder's place, where the person decides whether it goes on there. */
export const formerName = (folder: string): string | null => {
  const listed = projectAt(folder)
  const found = listed && isInPlace(listed.folder) ? undefined : projectOfFolder(resolve(folder))
  return found && !found.isOwn ? found.project.name : null
}

/**
 * What a project is called unless the person says otherwise: as its folder. Where another one has that name, those of the
 * folders above tell them apart, as for clients whose folders are all called the same: "florist/website".
 */
const nameOf = (folder: string): string => {
  const parts = folder.split(sep).filter(Boolean)
  const names = parts.map((_, at) => parts.slice(-1 - at).join('/'))
  return names.find(name => !app.projects.some(other => sameName(other.name, name))) ?? basename(folder)
}

/** Opens a new copy of the sample project. */
export const createSampleProject = (): Project => {
  const folder = makeFolder(documentsRoot(), 'Sample project')
  writeSample(folder)
  return add(folder, 'Rediv (sample)')
}

/** Makes a folder of this name, or of the name and the first number from 2 that is free. */
const makeFolder = (parent: string, name: string | undefined): string => {
  const plainName = folderNameOf(name)
  let folder = resolve(parent, plainName)
  // A project whose folder is gone may get it back.
  const isTaken = (): boolean => existsSync(folder) || projectAt(folder) !== undefined
  for (let number = 2; isTaken(); number++) folder = resolve(parent, `${plainName} ${number}`)
  try {
    mkdirSync(folder, { recursive: true })
  } catch (error) {
    throw new Error(`Couldn't make the folder ${folder} (${String(errorCode(error) ?? error)}).`, {
      cause: error,
    })
  }
  setTrusted(folder, true)
  return folder
}

const add = (folder: string, name: string, known?: Project): Project => {
  try {
    seedNewProject(folder, getSettings().projectsAre)
  } catch (error) {
    const problem = `${PRODUCT_NAME} keeps a project's team and board in its folder, and can't write in ${folder} (${reasonOf(error)}).`
    throw new Error(problem, { cause: error })
  }
  const place = { folder, mark: folderMark(folder), isAway: undefined }
  const project: Project = { id: newId(), ...known, name, ...place, pinned: true }
  const before = app.projects
  app.projects = [...before, project]
  try {
    openOffice(project)
  } catch (error) {
    app.projects = before
    throw error
  }
  saveProjects()
  // One that comes back may be a team's.
  if (known) void startProjectSync(project)
  return project
}
