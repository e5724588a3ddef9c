/*
 * Draws the formatting tools and keeps them in step with the editor. formatsAt reads the state at
 * the selection into a plain object, from which the tools take their pressed, chosen and disabled
 * looks. A click runs a chain of editor commands, whose change comes back through the same
 * reading. Inline formats start from text(), which keeps the selection, while most block formats
 * start from blocks(), which first replaces it with what selectedText returns. The link tool
 * changes nothing itself but opens LinkForm.
 */
import type { Editor } from '@tiptap/react'
import { useEditorState } from '@tiptap/react'
import { useEffect, useState } from 'react'
import type { Combo } from '../../../shared/app/keyActions'
import { comboText } from '../../../shared/app/keyActions'
import { comboOf, withCombo } from '../../settings/keys'
import type { ButtonProps } from '../../ui/buttons/Button'
import { Button } from '../../ui/buttons/Button'
import type { RowTool } from '../../ui/buttons/ToolRow'
import { ToolRow } from '../../ui/buttons/ToolRow'
import { MenuItem } from '../../ui/overlays/Menu'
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
  // Renders again when the object from formatsAt differs, not at every change in the editor.
  const now = useEditorState({ editor, selector: ({ editor }) => formatsAt(editor) })
  // Set by the Link tool and by Mod+K alike. LinkForm is mounted only while this is true, so each
  // opening reads the link at the selection afresh.
  const [asksForLink, setAsksForLink] = useState(false)
  useEffect(() => {
    // Listening on the text's own element leaves Mod+K alone elsewhere in the window. Preventing
    // the default keeps the browser from using the key itself.
    const { dom } = editor.view
    const press = (event: KeyboardEvent): void => {
      if (comboOf(event) !== 'Mod+K') return
      event.preventDefault()
      setAsksForLink(true)
    }
    dom.addEventListener('keydown', press)
    return () => dom.removeEventListener('keydown', press)
  }, [editor])

  // Makes a tool in two shapes with one action, a button and a menu entry, so the two can't drift
  // apart. The icon is also the key, so a list may use each icon once. An undefined isOn leaves
  // aria-pressed off the button, as for the divider, which is no toggle. The combo is only shown
  // here; passing one binds no key.
  const tool = (
    icon: IconName,
    name: string,
    isOn: boolean | undefined,
    use: () => unknown,
    combo?: Combo,
  ): RowTool => ({
    key: icon,
    button: (
      <Tool icon={icon} label={withCombo(name, combo)} aria-pressed={isOn} onClick={() => void use()} />
    ),
    entry: (
      <MenuItem
        key={icon}
        icon={icon}
        checked={isOn ?? false}
        aside={combo && comboText(combo)}
        onClick={() => void use()}
      >
        {name}
      </MenuItem>
    ),
  })
  // A function, because a chain gathers its steps for one run() and each use needs a new one. The
  // focus comes first, since a menu or the style list may have taken it.
  const text = () => editor.chain().focus()
  // The selection is set on the chain's own transaction, so the step that follows works on it
  // already. setSelection returns that transaction, and Boolean makes it the true by which a
  // command reports success.
  const blocks = () => text().command(({ tr }) => Boolean(tr.setSelection(selectedText(tr))))
  const heading = (value: string): void => {
    // The value '2' finds level 2 and toggles that heading; '' finds none and makes a plain
    // paragraph. Looking it up in LEVELS also gives the number the narrow type that toggleHeading
    // takes.
    const level = LEVELS.find(level => String(level) === value)
    if (level) blocks().toggleHeading({ level }).run()
    else blocks().setParagraph().run()
  }
  const style = (
    <Select
      quiet
      aria-label="Text style"
      value={now.level}
      options={simple ? FEW_STYLES : STYLES}
      onChange={heading}
    />
  )
  // The order here is the order of the row. The style list and the rules have a button but no menu
  // entry.
  const tools: readonly RowTool[] = [
    { key: 'style', button: style },
    { key: 'behind the style', button: <hr /> },
    tool('bold', 'Bold', now.bold, () => text().toggleBold().run(), 'Mod+B'),
    tool('italic', 'Italic', now.italic, () => text().toggleItalic().run(), 'Mod+I'),
    ...(simple
      ? []
      : [
          tool('strike', 'Strikethrough', now.strike, () => text().toggleStrike().run(), 'Mod+Shift+S'),
          tool('code', 'Inline code', now.code, () => text().toggleCode().run(), 'Mod+E'),
        ]),
    tool('link', 'Link', now.link, () => setAsksForLink(true), 'Mod+K'),
    { key: 'before the lists', button: <hr /> },
    tool('bullets', 'Bulleted list', now.list === 'bullets', () => blocks().toggleListKind('bullets').run()),
    tool('numbers', 'Numbered list', now.list === 'numbers', () => blocks().toggleListKind('numbers').run()),
    ...(simple
      ? []
      : [
          tool('tasks', 'Checklist', now.list === 'checks', () => blocks().toggleListKind('checks').run()),
          // The whole document can be put into a quote, but not be taken out of one.
          tool('quote', 'Quote', now.quote, () => (now.quote ? blocks() : text()).toggleBlockquote().run()),
          tool('code-block', 'Code block', now.codeBlock, () => blocks().toggleCodeBlock().run()),
          // Behind what is selected, not in its place.
          tool('minus', 'Divider', undefined, () =>
            text().setTextSelection(editor.state.selection.to).setHorizontalRule().run(),
          ),
        ]),
  ]
  return (
    <>
      <div className="text-tools" role="toolbar" aria-label="Formatting">
        <ToolRow tools={tools} more="More formats" />
        <span className="text-tools-end">
          <Tool
            icon="undo"
            data-repeats
            label={withCombo('Undo', 'Mod+Z')}
            disabled={!now.canUndo}
            onClick={() => text().undo().run()}
          />
          <Tool
            icon="redo"
            data-repeats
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

/**
 * Browsers move the focus on mousedown, so cancelling that is enough, and the click still arrives.
 * The handler stands after the spread so that the props can't replace it.
 */
const Tool = (props: ButtonProps & { readonly icon: IconName; readonly label: string }) => (
  <Button {...props} onMouseDown={press => press.preventDefault()} />
)

/**
 * Shared by the style list and formatsAt. A heading of another level would match none of these and
 * be shown as plain text.
 */
const LEVELS = [1, 2, 3] as const

const STYLES: readonly Option<string>[] = [
  { value: '', label: 'Text' },
  { value: '1', label: 'Heading 1' },
  { value: '2', label: 'Heading 2' },
  { value: '3', label: 'Heading 3' },
]

/**
 * The values are the same heading levels as in STYLES, under other names: "Subheading" is level 3.
 */
const FEW_STYLES: readonly Option<string>[] = [
  { value: '', label: 'Normal' },
  { value: '2', label: 'Heading' },
  { value: '3', label: 'Subheading' },
  // A text from elsewhere may have one.
  { value: '1', label: 'Heading', hidden: true },
]

/**
 * In a level 2 heading, level is '2'; where none is active, find gives undefined and level becomes
 * '', the value of the first style. The can() calls only try a command out, without changing the
 * text.
 */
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
