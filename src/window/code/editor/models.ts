/** The texts that the editors work on: one model for each file of a project, which keeps its undo history. */
import type { editor } from 'monaco-editor'
import { api } from '../../app/state/api'
import { onDocClosed } from './documents'
import { monaco, PROJECTS_ROOT } from './monaco'
import { opened } from './textForm'

export const modelUri = (projectId: string, path: string): monaco.Uri =>
  monaco.Uri.from({ scheme: 'file', path: `${PROJECTS_ROOT}${projectId}/${path}` })

type ProjectFile = { readonly projectId: string; readonly path: string }

/** Which project's file a model is; nothing for any other, such as a side of a diff. */
export const fromUri = ({ scheme, path }: monaco.Uri): ProjectFile | undefined => {
  if (scheme !== 'file' || !path.startsWith(PROJECTS_ROOT)) return undefined
  const rest = path.slice(PROJECTS_ROOT.length)
  const end = rest.indexOf('/')
  return end < 0 ? undefined : { projectId: rest.slice(0, end), path: rest.slice(end + 1) }
}

type OpenFile = (projectId: string, path: string, line?: number) => void

let openFile: OpenFile | undefined

/** Says what opens another file of a project, when somebody follows a name to where it comes from. */
export const setOpenHandler = (open: OpenFile): void => {
  openFile = open
}

monaco.editor.registerEditorOpener({
  openCodeEditor: (_source, resource, place) => {
    const file = fromUri(resource)
    if (!file) return false
    openFile?.(
      file.projectId,
      file.path,
      place && ('lineNumber' in place ? place.lineNumber : place.startLineNumber),
    )
    return true
  },
})

/** Where the cursor was in each model, and what was in sight. */
export const viewStates = new Map<string, editor.ICodeEditorViewState>()

/** The file's model. A new one gets the text. */
export const getModel = (projectId: string, path: string, text: string): editor.ITextModel => {
  const uri = modelUri(projectId, path)
  return monaco.editor.getModel(uri) ?? monaco.editor.createModel(text, undefined, uri)
}

/** The model of a file that an answer leads to, read from the disk if need be; nothing when that fails. */
export const modelOf = async (projectId: string, path: string): Promise<editor.ITextModel | undefined> => {
  const open = monaco.editor.getModel(modelUri(projectId, path))
  if (open) return open
  const file = await api.readFile(projectId, path).catch(() => undefined)
  return file && getModel(projectId, path, opened(file.content))
}

/** Forgets a file's text, with its undo history and where the person was in it. */
const disposeModel = (projectId: string, path: string): void => {
  const uri = modelUri(projectId, path)
  viewStates.delete(String(uri))
  monaco.editor.getModel(uri)?.dispose()
}

onDocClosed(disposeModel)
