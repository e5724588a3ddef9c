/** The code editor's component, set up once for the whole window. Whatever imports this is loaded at first use. */
import * as monaco from 'monaco-editor'
/* oxlint-disable import/default -- the bundler makes each of these a class that starts the worker */
import EditorWorker from 'monaco-editor/editor/editor.worker?worker'
import CssWorker from 'monaco-editor/languages/features/css/css.worker?worker'
import HtmlWorker from 'monaco-editor/languages/features/html/html.worker?worker'
import JsonWorker from 'monaco-editor/languages/features/json/json.worker?worker'
import ScriptWorker from 'monaco-editor/languages/features/typescript/ts.worker?worker'
/* oxlint-enable import/default */
import { PRODUCT_ID } from '../../../shared/app/brand'
import { onAppearance } from '../../ui/colors'
import { defineTheme } from './theme'
import './monaco.css'

export { monaco }

const WORKERS: ReadonlyMap<string, new () => Worker> = new Map([
  ['json', JsonWorker],
  ...['css', 'scss', 'less'].map(label => [label, CssWorker] as const),
  ...['html', 'handlebars', 'razor'].map(label => [label, HtmlWorker] as const),
  ...['typescript', 'javascript'].map(label => [label, ScriptWorker] as const),
])

Object.assign(globalThis, {
  MonacoEnvironment: {
    getWorker: (_id: string, label: string) => new (WORKERS.get(label) ?? EditorWorker)(),
  },
})

/** Where the projects' files lie for the component. Nothing on a disk lies there, so no other text is taken for one. */
export const PROJECTS_ROOT = `/__${PRODUCT_ID}/`

/** How its lists name a file or a folder: by the way from the project. */
const labelService = {
  getUriLabel: ({ path }: monaco.Uri): string =>
    path.startsWith(PROJECTS_ROOT) ? path.slice(PROJECTS_ROOT.length).replace(/^[^/]*\/?/, '') : path,
  getUriBasenameLabel: ({ path }: monaco.Uri): string => path.slice(path.lastIndexOf('/') + 1),
}
// The component takes its parts along with its first editor, whichever that is.
monaco.editor.create(document.createElement('div'), {}, { labelService }).dispose()

const { javascriptDefaults, JsxEmit, ModuleKind, ModuleResolutionKind, ScriptTarget, typescriptDefaults } =
  monaco.typescript
for (const defaults of [typescriptDefaults, javascriptDefaults]) {
  // Without the project's packages, all else would be marked as a mistake.
  defaults.setDiagnosticsOptions({ noSemanticValidation: true, noSuggestionDiagnostics: true })
  defaults.setCompilerOptions({
    ...defaults.getCompilerOptions(),
    jsx: JsxEmit.Preserve,
    allowJs: true,
    allowNonTsExtensions: true,
    allowImportingTsExtensions: true,
    target: ScriptTarget.ESNext,
    module: ModuleKind.ESNext,
    moduleResolution: ModuleResolutionKind.NodeJs,
    esModuleInterop: true,
  })
  defaults.setEagerModelSync(true)
}

monaco.languages.register({ id: 'python', extensions: ['.pyi'] })

defineTheme(monaco.editor)
onAppearance(() => defineTheme(monaco.editor))
