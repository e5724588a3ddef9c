/** What the editor knows of a project's scripts, so that a definition is found in whatever file it lies. */
import { api } from '../../app/state/api'
import { onDocClosed } from './documents'
import { modelUri } from './models'
import { monaco } from './monaco'

type Source = { readonly content: string; readonly filePath: string }

/** By address, for all projects that were edited in this window. */
const sources = new Map<string, Source>()
const loads = new Map<string, Promise<void>>()

/** Loads the sources of a project once. After a failure the next call tries again. */
export const loadProjectSources = (projectId: string): Promise<void> => {
  const load = loads.get(projectId) ?? read(projectId)
  loads.set(projectId, load)
  load.catch(() => loads.delete(projectId))
  return load
}

const read = async (projectId: string): Promise<void> => {
  for (const { path, text } of await api.codeFiles(projectId)) add(projectId, path, text)
  hand()
}

// Its own model is gone with the tab, and what was saved since the sources were read would be with it.
onDocClosed((projectId, path, doc) => {
  const known = sources.get(addressOf(projectId, path))
  if (!known || !doc || known.content === doc.saved) return
  add(projectId, path, doc.saved)
  hand()
})

/** The service looks files up by their plain names. */
const addressOf = (projectId: string, path: string): string => modelUri(projectId, path).toString(true)

const add = (projectId: string, path: string, content: string): void => {
  const filePath = addressOf(projectId, path)
  sources.set(filePath, { content, filePath })
}

/**
 * As files of their own, since a model for each would keep the service busy for minutes. Where a file has a model,
 * the service goes by that.
 */
const hand = (): void => {
  const { typescriptDefaults, javascriptDefaults } = monaco.typescript
  for (const defaults of [typescriptDefaults, javascriptDefaults])
    defaults.setExtraLibs([...sources.values()])
}
