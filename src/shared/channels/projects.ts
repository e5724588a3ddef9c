/** The channels of the project list: adding, naming, pinning and removing projects, and where they run. */
import type { Project, Runner } from '../app/projects'

export type NewProject = {
  /** The folder to add; without it and `createIn` the person is asked for one. */
  readonly folder?: string
  /** Make a new folder in this one, named after the project. */
  readonly createIn?: string
  /** The folder's own name when absent. */
  readonly name?: string
  /** The project that was in this folder goes on there, though it is another folder now. */
  readonly goesOn?: boolean
}

export type ProjectsRequests = {
  /** Null when the person chose nothing. */
  'project:pickFolder': (title?: string) => string | null
  /** Where new projects are made. */
  'project:defaultRoot': () => string
  /** The name of the project that was in a folder's place, if the person has to say whether it goes on there. */
  'project:former': (folder: string) => string | null
  /** Null when the person was asked for a folder and chose none. */
  'project:create': (project: NewProject) => Project | null
  'project:sample': () => Project
  'project:remove': (projectId: string) => void
  'project:rename': (projectId: string, name: string) => void
  'project:pin': (projectId: string, pinned: boolean) => void
  /** Null brings the agents back to this computer. */
  'project:runner': (projectId: string, runner: Runner | null) => void
  /** The host aliases of the person's ssh configuration. */
  'ssh:hosts': () => readonly string[]
}

export type ProjectsEvents = {
  /** The list changed; the whole snapshot is to be read again. */
  'projects:changed': () => void
}
