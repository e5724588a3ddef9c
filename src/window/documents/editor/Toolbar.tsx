import type { Editor } from '@tiptap/react'
import { useEditorState } from '@tiptap/react'
import { useEffect, useState } from 'react'
import { comboOf, withCombo } from '../../settings/keys'
import type { ButtonProps } from '../../ui/buttons/Button'
import { Button } from '../../ui/buttons/Button'
import type { IconName } from '../../ui/signs/Icon'
import type { Option } from '../../ui/fields/option'
import { Select } from '../../ui/fields/Select'
import { listKind } from './checkItems'
import { LinkForm } from './LinkForm'
import { selectedText } from './selectedText'

type ToolbarProps = {
  readonly editor: Editor
  /** Without the tools that only people who write Markdown miss. */
  readonly simple: boolean
}

/** What a text can be made into. The buttons leave the focus, and with it the selection, in the text. */
export const Toolbar = ({ editor, simple }: ToolbarProps) => {
  const now = useEditorState({ editor, selector: ({ editor }) => formatsAt(editor) })
  const [asksForLink, setAsksForLink] = useState(false)
  useEffect(() => {
    const { dom } = editor.view
    const press = (event: KeyboardEvent): void => {
      if (comboOf(event) !== 'Mod+K') return
      event.preventDefault()
      setAsksForLink(true)
    }
    dom.addEventListener('keydown', press)
    return () => dom.removeEventListener('keydown', press)
  }, [editor])

  const tool = (icon: IconName, tip: string, isOn: boolean | undefined, use: () => unknown) => (
    <Tool icon={icon} label={tip} aria-pressed={isOn} onClick={() => void use()} />
  )
  const text = () => editor.chain().focus()
  const blocks = () => text().command(({ tr }) => Boolean(tr.setSelection(selectedText(tr))))
  const heading = (value: string): void => {
    const level = LEVELS.find(level => String(level) === value)
    if (level) blocks().toggleHeading({ level }).run()
    else blocks().setParagraph().run()
  }
  return (
    <>
      <div className="text-tools" role="toolbar" aria-label="Formatting">
        <Select
          quiet
          aria-label="Text style"
          value={now.level}
          options={simple ? FEW_STYLES : STYLES}
          onChange={heading}
        />
        <hr />
        {tool('bold', withCombo('Bold', 'Mod+B'), now.bold, () => text().toggleBold().run())}
        {tool('italic', withCombo('Italic', 'Mod+I'), now.italic, () => text().toggleItalic().run())}
        {!simple && (
          <>
            {tool('strike', withCombo('Strikethrough', 'Mod+Shift+S'), now.strike, () =>
              text().toggleStrike().run(),
            )}
            {tool('code', withCombo('Inline code', 'Mod+E'), now.code, () => text().toggleCode().run())}
          </>
        )}
        {tool('link', withCombo('Link', 'Mod+K'), now.link, () => setAsksForLink(true))}
        <hr />
        {tool('bullets', 'Bulleted list', now.list === 'bullets', () =>
          blocks().toggleListKind('bullets').run(),
        )}
        {tool('numbers', 'Numbered list', now.list === 'numbers', () =>
          blocks().toggleListKind('numbers').run(),
        )}
        {!simple && (
          <>
            {tool('tasks', 'Checklist', now.list === 'checks', () => blocks().toggleListKind('checks').run())}
            {tool('quote', 'Quote', now.quote, () => blocks().toggleBlockquote().run())}
            {tool('code-block', 'Code block', now.codeBlock, () => blocks().toggleCodeBlock().run())}
            {/* Behind what is selected, not in its place. */}
            {tool('minus', 'Divider', undefined, () =>
              text().setTextSelection(editor.state.selection.to).setHorizontalRule().run(),
            )}
          </>
        )}
        <span className="text-tools-end">
          <Tool
            icon="undo"
            label={withCombo('Undo', 'Mod+Z')}
            disabled={!now.canUndo}
            onClick={() => text().undo().run()}
          />
          <Tool
            icon="redo"
            label={withCombo('Redo', 'Mod+Shift+Z')}
            disabled={!now.canRedo}
            onClick={() => text().redo().run()}
          />
        </span>
      </div>
      {asksForLink && <LinkForm editor={editor} onClose={() => setAsksForLink(false)} />}
    </>
  )
}

const Tool = (props: ButtonProps & { readonly icon: IconName; readonly label: string }) => (
  <Button {...props} onMouseDown={press => press.preventDefault()} />
)

const LEVELS = [1, 2, 3] as const

const STYLES: readonly Option<string>[] = [
  { value: '', label: 'Text' },
  { value: '1', label: 'Heading 1' },
  { value: '2', label: 'Heading 2' },
  { value: '3', label: 'Heading 3' },
]

const FEW_STYLES: readonly Option<string>[] = [
  { value: '', label: 'Normal' },
  { value: '2', label: 'Heading' },
  { value: '3', label: 'Subheading' },
  // A text from elsewhere may have one.
  { value: '1', label: 'Heading', hidden: true },
]

const formatsAt = (editor: Editor) => ({
  level: String(LEVELS.find(level => editor.isActive('heading', { level })) ?? ''),
  bold: editor.isActive('bold'),
  italic: editor.isActive('italic'),
  strike: editor.isActive('strike'),
  code: editor.isActive('code'),
  link: editor.isActive('link'),
  list: listKind(editor.state),
  quote: editor.isActive('blockquote'),
  codeBlock: editor.isActive('codeBlock'),
  canUndo: editor.can().undo(),
  canRedo: editor.can().redo(),
})
