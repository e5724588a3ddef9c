/** The component's part of a diff: two texts side by side or in one, or a single one that was added or removed. */
import type { editor } from 'monaco-editor'
import { PRODUCT_ID } from '../../../shared/app/brand'
import { ON_MAC } from '../../../shared/app/systemWords'
import { hearWhoTabsIn } from './heardByKeys'
import { ONE_COLUMN_WIDTH } from './LayoutSwitch'
import { monaco } from './monaco'
import { commonOptions, wrapOption } from './options'
import { onOwnEdit, takeText } from './takeText'

export type Sides = {
  readonly path: string
  readonly original: string
  readonly modified: string
  readonly isEditable: boolean
}

type OneSided = { readonly kind: 'added' | 'removed'; readonly lines: number }

/** Whether a file exists on one side only, and how long it is there. An empty text counts as none. */
export const oneSidedOf = ({
  original,
  modified,
}: Pick<Sides, 'original' | 'modified'>): OneSided | undefined => {
  const text = original || modified
  if (!text || (original && modified)) return undefined
  const breaks = text.split('\n').length
  return { kind: original ? 'removed' : 'added', lines: text.endsWith('\n') ? breaks - 1 : breaks }
}

type Look = { readonly split: boolean; readonly wrap: boolean }

type Asked = Look & {
  /** Takes a press on a line's number, or the keys for it. */
  readonly onLine: ((line: number, code: string) => void) | undefined
  readonly onEdit: (text: string) => void
}

export type DiffView = {
  /** Takes the new side's text from wherever else it was edited. */
  readonly take: (text: string) => void
  readonly setLook: (look: Look) => void
  /** Marks the lines that have a comment. */
  readonly mark: (lines: readonly number[]) => void
  readonly dispose: () => void
}

let loads = 0

export const makeDiffView = (host: HTMLElement, sides: Sides, asked: Asked): DiffView => {
  loads += 1
  const { path } = sides
  const language = languageOf(path)
  // Names outside the projects' own keep these texts from the language servers.
  const model = (scheme: string, text: string): editor.ITextModel =>
    monaco.editor.createModel(
      text,
      language,
      monaco.Uri.from({ scheme, authority: String(loads), path: `/${path}` }),
    )
  const original = model('diff-orig', sides.original)
  const modified = model('diff-mod', sides.modified)
  onOwnEdit(modified, asked.onEdit)

  const oneSided = oneSidedOf(sides)
  const look = { ...asked, spoken: asked.onLine ? `${path}. ${COMMENT_KEYS} comments on a line` : path }
  const made = oneSided
    ? makePlain(host, oneSided.kind === 'added' ? modified : original, oneSided, sides.isEditable, look)
    : makeDiff(host, { original, modified }, sides.isEditable, look)
  const { onLine } = asked
  for (const area of onLine ? made.areas : []) {
    const comment = (line: number): void => onLine?.(line, area.getModel()?.getLineContent(line) ?? '')
    area.addAction({
      id: `${PRODUCT_ID}.comment`,
      label: 'Comment on this line',
      keybindings: [monaco.KeyMod.CtrlCmd | monaco.KeyMod.Alt | monaco.KeyCode.KeyM],
      contextMenuGroupId: 'comment',
      run: () => comment(area.getPosition()?.lineNumber ?? 1),
    })
    area.onMouseDown(({ target }) => {
      const line = target.position?.lineNumber
      if (target.type !== monaco.editor.MouseTargetType.GUTTER_LINE_NUMBERS || !line) return
      comment(line)
    })
    const all = area.getModel()?.getFullModelRange()
    if (all) area.createDecorationsCollection([{ range: all, options: COMMENT_HINT }])
  }
  const marked = oneSided?.kind === 'removed' ? undefined : made.areas.at(-1)
  const marks = marked?.createDecorationsCollection()
  return {
    take: text => takeText(made.areas.at(-1), text),
    setLook: made.setLook,
    mark: lines => void marks?.set(lines.map(commentMark)),
    dispose: () => {
      made.dispose()
      original.dispose()
      modified.dispose()
    },
  }
}

const languageOf = (path: string): string | undefined =>
  monaco.languages.getLanguages().find(({ extensions }) => extensions?.some(ending => path.endsWith(ending)))
    ?.id

const COMMENT_KEYS = ON_MAC ? 'Command+Option+M' : 'Ctrl+Alt+M'

const COMMENT_HINT: editor.IModelDecorationOptions = {
  lineNumberHoverMessage: { value: 'Click to comment on this line' },
  lineNumberClassName: 'diff-line-number',
}

const commentMark = (line: number): editor.IModelDeltaDecoration => ({
  range: new monaco.Range(line, 1, line, 1),
  options: {
    linesDecorationsClassName: 'diff-comment',
    linesDecorationsTooltip: 'Review comment',
    stickiness: monaco.editor.TrackedRangeStickiness.NeverGrowsWhenTypingAtEdges,
  },
})

type Spoken = {
  /** What a screen reader says of the text: which file it is, and what can be done there. */
  readonly spoken: string
}

type Made = Pick<DiffView, 'setLook' | 'dispose'> & {
  readonly areas: readonly editor.IStandaloneCodeEditor[]
}

/** The room beside the line numbers for a plus or a minus, in pixels. */
const SIGN_WIDTH = 20

const sharedOptions = (...models: readonly editor.ITextModel[]) => ({
  ...commonOptions(),
  scrollBeyondLastLine: false,
  glyphMargin: false,
  folding: false,
  // In one column the old and the new numbers stand side by side, so each needs a gap before it.
  lineNumbersMinChars: String(Math.max(10, ...models.map(model => model.getLineCount()))).length + 1,
  padding: { top: 6 },
  renderLineHighlight: 'none' as const,
  hideCursorInOverviewRuler: true,
})

const makeDiff = (
  host: HTMLElement,
  models: editor.IDiffEditorModel,
  isEditable: boolean,
  { spoken, ...look }: Look & Spoken,
): Made => {
  // Other options that are given without these take them away.
  const names = { originalAriaLabel: `Before: ${spoken}`, modifiedAriaLabel: `After: ${spoken}` }
  const optionsFor = (look: Look) => ({
    ...names,
    renderSideBySide: look.split,
    diffWordWrap: wrapOption(look.wrap),
    // Where the arrows stand that take a change back.
    glyphMargin: isEditable && look.split,
  })
  const area = monaco.editor.createDiffEditor(host, {
    ...sharedOptions(models.original, models.modified),
    ...optionsFor(look),
    useInlineViewWhenSpaceIsLimited: true,
    renderSideBySideInlineBreakpoint: ONE_COLUMN_WIDTH,
    originalEditable: false,
    readOnly: !isEditable,
    renderMarginRevertIcon: isEditable,
    renderGutterMenu: false,
    hideUnchangedRegions: { enabled: true, contextLineCount: 3, minimumLineCount: 6, revealLineCount: 20 },
    renderOverviewRuler: true,
    overviewRulerBorder: false,
    lineDecorationsWidth: SIGN_WIDTH,
    // A changed indent changes what Python does.
    ignoreTrimWhitespace: false,
  })
  area.setModel(models)
  hearWhoTabsIn(host, heard => area.updateOptions({ ...names, ...heard }))
  return {
    areas: [area.getOriginalEditor(), area.getModifiedEditor()],
    setLook: next => area.updateOptions(optionsFor(next)),
    dispose: () => area.dispose(),
  }
}

const makePlain = (
  host: HTMLElement,
  model: editor.ITextModel,
  { kind, lines }: OneSided,
  isEditable: boolean,
  { wrap, spoken }: Look & Spoken,
): Made => {
  const area = monaco.editor.create(host, {
    ...sharedOptions(model),
    model,
    ariaLabel: spoken,
    readOnly: !isEditable || kind === 'removed',
    wordWrap: wrapOption(wrap),
    lineDecorationsWidth: SIGN_WIDTH,
    overviewRulerLanes: 0,
  })
  hearWhoTabsIn(host, heard => area.updateOptions(heard))
  area.createDecorationsCollection([
    {
      range: new monaco.Range(1, 1, Math.max(lines, 1), 1),
      options: {
        isWholeLine: true,
        className: `diff-${kind}`,
        linesDecorationsClassName: `diff-sign-${kind}`,
      },
    },
  ])
  return {
    areas: [area],
    setLook: look => area.updateOptions({ wordWrap: wrapOption(look.wrap) }),
    dispose: () => area.dispose(),
  }
}
