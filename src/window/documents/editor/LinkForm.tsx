/*
 * Sets, changes or removes the link at the editor's selection. The field starts with the present
 * address; on submit, linkTarget turns what was typed into a target, with isFile to ask whether a
 * path exists in the project. A target is written as a link mark, and none takes the link off.
 * Each way out calls onClose and puts the focus back into the text.
 */
import type { Editor } from '@tiptap/react'
import type { FormEvent } from 'react'
import { useContext, useState } from 'react'
import { isText } from '../../../shared/basics/shapes'
import { api } from '../../app/state/api'
import { OfficeContext } from '../../app/officeContext'
import { Button } from '../../ui/buttons/Button'
import { focusOn } from '../../ui/focusOn'
import { TextField } from '../../ui/fields/TextField'
import { linkTarget } from './linkTarget'

type LinkFormProps = { readonly editor: Editor; readonly onClose: () => void }

/** Asks where the selected words lead. */
export const LinkForm = ({ editor, onClose }: LinkFormProps) => {
  const { projectId } = useContext(OfficeContext)
  const { href } = editor.getAttributes('link')
  // Read once, when the form mounts: moving the selection later doesn't change what was typed.
  const [typed, setTyped] = useState(isText(href) ? href : '')
  const close = (): void => {
    onClose()
    editor.commands.focus()
  }
  const remove = (): void => {
    // Widens the selection to the whole link first, so a caret anywhere inside it is enough.
    editor.chain().focus().extendMarkRange('link').unsetMark('link').run()
    onClose()
  }
  const apply = async (submit: FormEvent): Promise<void> => {
    // Has to come before the await, or the browser would submit the form itself and load the page
    // anew.
    submit.preventDefault()
    // Without a project nothing counts as a file and no request is made.
    const isFile = async (path: string): Promise<boolean> =>
      projectId !== undefined && (await api.filesExist(projectId, [path]))[0] === true
    const target = await linkTarget(typed, isFile)
    if (!target) return remove()
    const words = editor.chain().focus().extendMarkRange('link')
    // A bare caret outside a link has no words to mark, so the typed text goes in as the linked
    // words: " src/App.tsx " is inserted without its outer spaces. Otherwise the present words
    // keep their text, and the null title replaces one that the link had.
    if (editor.state.selection.empty && !editor.isActive('link'))
      words.insertContent({
        type: 'text',
        text: typed.trim(),
        marks: [{ type: 'link', attrs: { href: target } }],
      })
    else words.setMark('link', { href: target, title: null })
    words.run()
    onClose()
  }
  return (
    <form className="text-link" onSubmit={submit => void apply(submit)}>
      <TextField
        ref={focusOn}
        aria-label="Link"
        placeholder="Paste a link, or a file path like src/App.tsx"
        value={typed}
        onChange={setTyped}
        onKeyDown={press => {
          // While an input method is composing, Escape belongs to it and must not close the form.
          if (press.key !== 'Escape' || press.nativeEvent.isComposing) return
          press.preventDefault()
          close()
        }}
      />
      <Button kind="primary" type="submit">
        Apply
      </Button>
      {editor.isActive('link') && <Button onClick={remove}>Remove</Button>}
    </form>
  )
}
