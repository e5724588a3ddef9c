import type { editor } from 'monaco-editor'
import { monaco } from './monaco'

/** The models whose text the app is replacing just now. */
const taking = new Set<editor.ITextModel>()

const plainText = (model: editor.ITextModel): string => model.getValue(monaco.editor.EndOfLinePreference.LF)

/** Puts in a text that came from elsewhere, as one step that can be undone. What is in sight stays. */
export const takeText = (area: editor.ICodeEditor | undefined, text: string): void => {
  const model = area?.getModel()
  if (!area || !model || plainText(model) === text) return
  const view = area.saveViewState()
  taking.add(model)
  model.pushStackElement()
  model.pushEditOperations([], [{ range: model.getFullModelRange(), text }], () => null)
  model.pushStackElement()
  taking.delete(model)
  if (view) area.restoreViewState(view)
}

/** Calls back with the whole text after every edit of the person's own. */
export const onOwnEdit = (model: editor.ITextModel, edited: (text: string) => void): monaco.IDisposable =>
  model.onDidChangeContent(() => taking.has(model) || edited(plainText(model)))
