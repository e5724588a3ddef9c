/** The editor on one file of a project. It is loaded when the first file is shown. */
import type { editor } from 'monaco-editor'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { PRODUCT_ID } from '../../../shared/app/brand'
import type { ProjectShare } from '../../../shared/app/projects'
import { showsTeamChat } from '../../../shared/board/people'
import { raise } from '../../app/appEvents'
import { useKnownTeam } from '../../server/useTeam'
import { hearWhoTabsIn } from './heardByKeys'
import { registerSearchDefinitions } from './languages'
import { getModel, setOpenHandler, viewStates } from './models'
import { monaco } from './monaco'
import { commonOptions, wrapOption } from './options'
import { loadProjectSources } from './projectSources'
import { sharedCode } from './sharedCode'
import { openInEditor } from './tabs'
import { onOwnEdit, takeText } from './takeText'
import './CodeArea.css'

registerSearchDefinitions()
setOpenHandler((projectId, path, line = 1) => openInEditor(projectId, path, line))

const SCRIPT = /\.[cm]?[jt]sx?$/

/** The editor's own name for whether the project has a team chat. */
const CAN_SHARE = 'dorvuCanShare'

type CodeAreaProps = {
  readonly projectId: string
  /** From the project's folder. */
  readonly path: string
  readonly text: string
  readonly wrap: boolean
  /** Where to go when it is asked for. */
  readonly line?: number | undefined
  /** Another one asks for the file: it gets the keyboard. */
  readonly nonce?: number | undefined
  readonly share: ProjectShare | undefined
  /** Gets the whole text after every edit of the person's own. */
  readonly onChange: (text: string) => void
  readonly onSave: () => void
}

/** Each file gets one of its own. */
export const CodeArea = (props: CodeAreaProps) => {
  const { projectId, path, text, wrap, line, nonce, share, onChange, onSave } = props
  const host = useRef<HTMLDivElement>(null)
  const [area, setArea] = useState<editor.IStandaloneCodeEditor>()

  const modelNow = useEffectEvent(() => getModel(projectId, path, text))
  const labelNow = useEffectEvent(() => path)
  const changed = useEffectEvent((now: string) => onChange(now))
  const save = useEffectEvent(() => onSave())
  const shareCode = useEffectEvent((editor: editor.ICodeEditor) => {
    const [model, selection] = [editor.getModel(), editor.getSelection()]
    if (model && selection) raise('app:share-code', sharedCode(path, model, selection))
  })
  useEffect(() => {
    if (!host.current) return
    const model = modelNow()
    const made = monaco.editor.create(host.current, {
      ...OPTIONS,
      ...commonOptions(),
      model,
      ariaLabel: labelNow(),
    })
    hearWhoTabsIn(host.current, heard => made.updateOptions(heard))
    made.restoreViewState(viewStates.get(String(model.uri)) ?? null)
    const listening = onOwnEdit(model, changed)
    made.addAction({
      id: `${PRODUCT_ID}.save`,
      label: 'Save',
      keybindings: [monaco.KeyMod.CtrlCmd | monaco.KeyCode.KeyS],
      run: () => save(),
    })
    made.addAction({
      id: `${PRODUCT_ID}.shareToChat`,
      label: 'Share to chat',
      precondition: CAN_SHARE,
      contextMenuGroupId: 'share',
      run: shareCode,
    })
    setArea(made)
    return () => {
      listening.dispose()
      const view = made.saveViewState()
      // The model is gone when the tab was closed.
      if (view && !model.isDisposed()) viewStates.set(String(model.uri), view)
      made.dispose()
    }
  }, [])
  useEffect(() => {
    if (SCRIPT.test(path)) loadProjectSources(projectId).catch(() => undefined) // The next file tries again.
  }, [projectId, path])

  const team = useKnownTeam()
  const canShare = Boolean(team && showsTeamChat(team, { ...(share && { share }) }))
  useEffect(() => {
    area?.createContextKey(CAN_SHARE, canShare)
  }, [area, canShare])
  useEffect(() => area?.updateOptions({ wordWrap: wrapOption(wrap) }), [area, wrap])
  useEffect(() => takeText(area, text), [area, text])
  useEffect(() => (area && nonce ? jump(area, line, nonce) : undefined), [area, line, nonce])
  // The component's menus stand beside the editor, and get their colours by the second name.
  return <div ref={host} className="code-area monaco-component" />
}

const OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  tabSize: 2,
  padding: { top: 8 },
  scrollBeyondLastLine: true,
  renderLineHighlight: 'all',
  overviewRulerBorder: false,
  smoothScrolling: true,
}

/** Requests that the editor has answered. A tab that shows again stays where the person left it. */
const jumped = new Set<number>()
const LIT_MS = 1600

const jump = (
  area: editor.ICodeEditor,
  line: number | undefined,
  nonce: number,
): (() => void) | undefined => {
  const model = area.getModel()
  if (!model || jumped.has(nonce)) return undefined
  jumped.add(nonce)
  area.focus()
  if (!line) return undefined
  const lineNumber = Math.min(line, model.getLineCount())
  area.setPosition({ lineNumber, column: 1 })
  area.revealLineNearTop(lineNumber)
  const lit = area.createDecorationsCollection([
    {
      range: new monaco.Range(lineNumber, 1, lineNumber, 1),
      options: { isWholeLine: true, className: 'code-lit' },
    },
  ])
  const timer = setTimeout(() => lit.clear(), LIT_MS)
  return () => {
    clearTimeout(timer)
    lit.clear()
  }
}
