import { useEffect } from 'react'
import type { BoardCard } from '../../shared/board/board'
import type { BriefSections } from '../../shared/board/jobs'
import type { OfficeAction } from '../../shared/channels/actions'
import { useStable } from '../app/state/stable'
import { Select } from '../ui/fields/Select'
import { TextArea } from '../ui/fields/TextField'
import { useBriefDraft } from './brief/drafts'
import { SCOPE_LABEL } from './touches'
import './TouchesEdit.css'

type TouchesEditProps = {
  readonly card: BoardCard
  readonly act: (action: OfficeAction) => void
  /** The card stands for a draft that has none yet, and has its task's id. */
  readonly draft: boolean
}

const SCOPES = [
  { value: '', label: 'None' },
  ...Object.entries(SCOPE_LABEL).map(([value, label]) => ({ value, label })),
]

/** The files a draft will touch, and where its change ends up. */
export const TouchesEdit = ({ card, act, draft }: TouchesEditProps) => {
  const saved = (card.files ?? []).join('\n')
  const [typed, setTyped] = useBriefDraft(`${draft ? 'task' : 'card'}:${card.id}:files`)
  const text = typed ?? saved
  const save = (change: Pick<BriefSections, 'files' | 'scope'>): void =>
    act(
      draft
        ? { type: 'task_draft', taskId: card.id, draft: change }
        : { type: 'card_save', card: { id: card.id, ...change } },
    )
  const sendFiles = useStable((): void => {
    const files = typed?.split('\n').flatMap(line => line.trim() || [])
    if (files && files.join('\n') !== saved) save({ files })
  })
  const saveFiles = useStable((): void => {
    sendFiles()
    if (typed !== undefined) setTyped(undefined)
  })
  // The box isn't left when its chat goes, nor when the page does, whose last words may not arrive.
  useEffect(() => {
    saveFiles()
    window.addEventListener('pagehide', sendFiles)
    return () => {
      window.removeEventListener('pagehide', sendFiles)
      saveFiles()
    }
  }, [saveFiles, sendFiles])
  return (
    <div className="touches-edit">
      <TextArea
        label="Touches"
        placeholder="Files or areas, one per line"
        rows={Math.max(2, text.split('\n').length)}
        value={text}
        onChange={setTyped}
        onBlur={saveFiles}
        onKeyDown={({ key, nativeEvent }) => key === 'Escape' && !nativeEvent.isComposing && saveFiles()}
      />
      <Select
        label="Scope"
        value={card.scope ?? ''}
        options={SCOPES}
        onChange={scope => save({ scope: scope || undefined })}
      />
    </div>
  )
}
