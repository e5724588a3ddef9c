/** The documents that the open projects share with one another. */
import { isAgentDoc, type Note, type SharedDoc } from '../../shared/documents/notes'

/** A project's name and notes, as they are at any moment. */
export type Library = {
  readonly projectId: string
  readonly name: () => string
  readonly notes: () => readonly Note[]
  /** Whether its team's server keeps the notes alike on all computers. */
  readonly areTeams?: () => boolean
}

/** By the project's folder. */
const libraries = new Map<string, Library>()

export const openLibrary = (folder: string, library: Library): void => void libraries.set(folder, library)

/** One that was opened for the same folder since keeps its place. */
export const closeLibrary = (folder: string, library: Library): void => {
  if (libraries.get(folder) === library) libraries.delete(folder)
}

export const areTeamNotes = (folder: string): boolean => libraries.get(folder)?.areTeams?.() ?? false

/** What the other projects share with the one in a folder, newest first. */
export const workspaceDocs = (folder: string): readonly SharedDoc[] =>
  [...libraries]
    .filter(([other]) => other !== folder)
    .flatMap(([folder, { projectId, name, notes }]) =>
      notes()
        .filter(note => note.visibility === 'workspace' && isAgentDoc(note) && !note.individual)
        .map((note): SharedDoc => ({ ...note, projectId, projectName: name(), folder, readOnly: true })),
    )
    .toSorted((a, b) => b.updatedAt - a.updatedAt)
