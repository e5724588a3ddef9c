/*
 * Edits the texts of a merged card without keeping any state. Each change hands a whole new draft
 * to onChange, and the fields show the draft that comes back as a prop, so the parent has to store
 * it.
 */
import type { MergeDraft } from '../../../shared/planning/consolidation'
import { TextArea, TextField } from '../../ui/fields/TextField'

type DraftEditorProps = { readonly draft: MergeDraft; readonly onChange: (draft: MergeDraft) => void }

/** What a merged card will say. */
export const DraftEditor = ({ draft, onChange }: DraftEditorProps) => {
  const box = (key: keyof MergeDraft) => ({
    value: draft[key],
    // The copy leaves the suggestion's own draft untouched, which the panel needs to tell whether
    // anything was edited.
    onChange: (text: string) => onChange({ ...draft, [key]: text }),
  })
  return (
    <fieldset className="optimize-draft" aria-label="Merged card">
      <TextField label="Merged title" {...box('title')} />
      <TextArea label="Problem" {...box('problem')} />
      <TextArea label="Solution" {...box('solution')} />
      <TextArea label="Done when" rows={4} {...box('doneWhen')} />
    </fieldset>
  )
}
