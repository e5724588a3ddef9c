/** Go to definition, references and hover for the languages that the component doesn't know by itself. */
import type { editor, languages } from 'monaco-editor'
import type { CodeLocation, LanguageQuery } from '../../../shared/channels/editor'
import { api } from '../../app/state/api'
import { fromUri, modelOf } from './models'
import { monaco } from './monaco'

/** Those that the engine has language servers for. */
const LSP_LANGUAGES: ReadonlySet<string> = new Set(['python', 'go', 'rust', 'c', 'cpp', 'ruby'])

const OWN_SERVICE: ReadonlySet<string> = new Set(['typescript', 'javascript'])

export const registerSearchDefinitions = (): void => {
  syncWithLanguageServers()
  const served = [...LSP_LANGUAGES]
  monaco.languages.registerReferenceProvider(served, {
    provideReferences: async (model, position) =>
      locationsIn(model, await ask(model, 'references', position)),
  })
  monaco.languages.registerHoverProvider(served, {
    provideHover: async (model, position) => {
      const text = await ask(model, 'hover', position)
      return typeof text === 'string' ? { contents: [{ value: text }] } : null
    },
  })
  const others = monaco.languages.getLanguages().map(({ id }) => id)
  monaco.languages.registerDefinitionProvider(
    [...new Set(others)].filter(id => !OWN_SERVICE.has(id)),
    {
      provideDefinition: async (model, position) => {
        const found = await locationsIn(model, await ask(model, 'definition', position))
        return found.length ? found : searchDefinitions(model, position)
      },
    },
  )
}

// The copies of open files that the servers work on

const CHANGE_MS = 300

/** What sends a model's latest text at once, while it waits for the typing to pause. */
const waiting = new WeakMap<editor.ITextModel, () => void>()

const syncWithLanguageServers = (): void => {
  const follow = (model: editor.ITextModel): void => {
    const file = fromUri(model.uri)
    const language = model.getLanguageId()
    if (!file || !LSP_LANGUAGES.has(language)) return
    const { projectId, path } = file
    // Without a server there is nobody to tell, and one that fails says so when it is asked.
    const ignore = (): void => undefined
    api.lspOpen(projectId, path, language, model.getValue()).catch(ignore)
    let timer: ReturnType<typeof setTimeout> | undefined
    const stop = (): void => {
      clearTimeout(timer)
      waiting.delete(model)
    }
    const send = (): void => {
      stop()
      api.lspChange(projectId, path, language, model.getValue()).catch(ignore)
    }
    model.onDidChangeContent(() => {
      clearTimeout(timer)
      timer = setTimeout(send, CHANGE_MS)
      waiting.set(model, send)
    })
    model.onWillDispose(() => {
      stop()
      api.lspClose(projectId, path, language).catch(ignore)
    })
  }
  monaco.editor.getModels().forEach(follow)
  monaco.editor.onDidCreateModel(follow)
}

const ask = async (
  model: editor.ITextModel,
  query: LanguageQuery,
  { lineNumber, column }: monaco.IPosition,
): Promise<string | readonly CodeLocation[] | null> => {
  const file = fromUri(model.uri)
  const language = model.getLanguageId()
  if (!file || !LSP_LANGUAGES.has(language)) return null
  waiting.get(model)?.()
  return api.lspQuery(file.projectId, file.path, language, query, lineNumber, column).catch(() => null)
}

/** Where an answer leads, each file with a model to show it. One that can't be read is left out. */
const locationsIn = async (
  asked: editor.ITextModel,
  answer: string | readonly CodeLocation[] | null,
): Promise<languages.Location[]> => {
  const projectId = fromUri(asked.uri)?.projectId
  if (projectId === undefined || !answer || typeof answer === 'string') return []
  const found: languages.Location[] = []
  for (const { path, line, col, endLine, endCol } of answer) {
    const model = await modelOf(projectId, path)
    if (model) found.push({ uri: model.uri, range: new monaco.Range(line, col, endLine, endCol) })
  }
  return found
}

// Without a server

const MOST_DEFINITIONS = 8

const KEYWORDS =
  'def|class|function|func|fn|struct|enum|interface|type|trait|module|const|let|var|val|object|protocol|record'

/** A pattern for the usual ways to declare a name. */
const declarationOf = (name: string, language: string): string => {
  // The group in the middle is the receiver of a method in Go.
  const byKeyword = `(${KEYWORDS})[[:space:]]+(\\(.*\\)[[:space:]]+)?${name}([^A-Za-z0-9_]|$)`
  if (language !== 'c' && language !== 'cpp') return byKeyword
  // A function there begins with its type, at the start of a line; with a semicolon it is only announced.
  const asFunction = `^([A-Za-z_][^;=(]*[^A-Za-z0-9_;=(])?${name}[[:space:]]*\\([^;]*$`
  return `${byKeyword}|${asFunction}|^[[:space:]]*#[[:space:]]*define[[:space:]]+${name}([^A-Za-z0-9_]|$)`
}

/** The places that declare the word under the cursor in one of the usual ways. */
const searchDefinitions = async (
  model: editor.ITextModel,
  position: monaco.IPosition,
): Promise<languages.Location[]> => {
  const file = fromUri(model.uri)
  const word = model.getWordAtPosition(position)?.word
  if (!file || !word || !/^[a-z_]\w+$/i.test(word)) return []
  const declaration = declarationOf(word, model.getLanguageId())
  const hits = await api
    .searchInFiles(file.projectId, declaration, { regex: true, caseSensitive: true })
    .catch(() => [])
  const places = hits.slice(0, MOST_DEFINITIONS).map(({ path, line, text }) => {
    const col = Math.max(text.indexOf(word), 0) + 1
    return { path, line, col, endLine: line, endCol: col + word.length }
  })
  return locationsIn(model, places)
}
