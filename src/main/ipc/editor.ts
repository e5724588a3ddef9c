/** The channels of the code editor's language servers, and of notes that several people write at once. */
import { resolve } from 'node:path'
import type { LspClient } from '../code/servers/lspClient'
import { LspPool } from '../code/servers/lspPool'
import { ANY_TEXT, textInFolderSoon } from '../files/inFolder'
import { pathWithin } from '../files/isWithin'
import { folderOf } from '../app/projects/projects'
import { officeOf, offices } from '../app/state'
import { enterNoteRoom, leaveNoteRoom, sayInNoteRoom } from '../server/noteRooms'
import { handle } from './channels'

/** Apart from those that agents ask: what the person has typed and not saved is nobody else's business. */
const servers = new LspPool(folderOf, projectId => !offices.get(projectId)?.folderTrust)

/** For a project that is removed. */
export const stopEditorServers = (projectId: string): Promise<void> => servers.stop(projectId)

export const registerEditor = (): void => {
  handle('lsp:status', language => servers.status(language))
  handle('lsp:open', (id, path, language, text) =>
    tell(id, path, language, (client, file) => client.open(file, language, text)),
  )
  handle('lsp:change', (id, path, language, text) =>
    tell(id, path, language, (client, file) => client.change(file, language, text)),
  )
  handle('lsp:close', (id, path, language) => tell(id, path, language, (client, file) => client.close(file)))
  handle('lsp:query', async (id, path, language, query, line, column) => {
    if (!['definition', 'references', 'hover'].includes(query)) return null
    const client = await servers.get(id, language)
    if (!client) return null
    const file = inProject(id, path)
    try {
      if (!client.isOpen(file)) {
        const text = await textInFolderSoon(folderOf(id), file, ANY_TEXT)
        if (text === undefined) return null
        await client.open(file, language, text)
      }
      return (await client[query](file, line, column)) ?? null
    } catch {
      return null // The editor looks for the answer in its own way.
    }
  })

  handle('notes:read', (projectId, noteId) => {
    const note = officeOf(projectId).notes.find(({ id }) => id === noteId)
    return note ? { title: note.title, body: note.body } : null
  })
  handle('notes:collab-join', async (id, noteId) => (await enterNoteRoom(id, noteId)) ?? null)
  handle('notes:collab-send', sayInNoteRoom)
  handle('notes:collab-leave', leaveNoteRoom)
}

/** Tells a server of a document, if there is a server. What goes wrong there is no concern of who types. */
const tell = async (
  projectId: string,
  path: string,
  language: string,
  what: (client: LspClient, file: string) => Promise<void>,
): Promise<void> => {
  const client = await servers.get(projectId, language)
  if (client) await what(client, inProject(projectId, path)).catch(() => undefined)
}

/** The path from the project's folder, however it was written. */
const inProject = (projectId: string, path: string): string => {
  const folder = folderOf(projectId)
  const file = pathWithin(folder, resolve(folder, path))
  if (file === undefined) throw new Error("That file isn't in the project.")
  return file
}
