/*
 * Shows one document in a side panel with buttons to close it or open it on the larger screen. The
 * note is looked up by id in the office state at each render, so the panel can open before the
 * document exists and fills in when it arrives. Editing and the document's actions are handed to
 * NoteEditor and DocActions, which share the same act.
 */
import type { OfficeAction } from '../../shared/channels/actions'
import type { OfficeState } from '../app/state/officeState'
import { useView } from '../app/view'
import { Button } from '../ui/buttons/Button'
import { Empty } from '../ui/Empty'
import { DocActions } from './DocActions'
import { NoteEditor } from './notes/NoteEditor'
import './DocBeside.css'

type DocBesideProps = {
  readonly office: OfficeState
  readonly act: (action: OfficeAction) => void
  readonly projectId: string
  readonly docId: string
  readonly onClose: () => void
  /** Opens it on the screen of all documents. */
  readonly onPopOut: () => void
  readonly onOpenCard: (cardId: string) => void
}

/** The document that an agent writes, beside its chat. */
export const DocBeside = ({
  office,
  act,
  projectId,
  docId,
  onClose,
  onPopOut,
  onOpenCard,
}: DocBesideProps) => {
  // Names the target as the current view calls it, for both the button and its tip.
  const place = useView() === 'simple' ? 'Finished work' : 'Documents'
  // Undefined as long as no note has this id, which shows the placeholder. The editor is keyed by
  // the id, so another document gets a fresh editor instead of the state of the one before.
  const note = office.notes.find(({ id }) => id === docId)
  return (
    <aside className="doc-beside" aria-label="Document">
      <header className="doc-beside-head">
        <h2>Document</h2>
        <Button kind="quiet" size="small" tip={`Open it in ${place}`} onClick={onPopOut}>
          Open in {place}
        </Button>
        <Button icon="close" size="small" label="Close document" tip="Close" onClick={onClose} />
      </header>
      {note ? (
        <NoteEditor
          key={docId}
          readFirst
          {...{ note, office, act, onOpenCard }}
          actions={<DocActions {...{ projectId, docId, note, act }} />}
        />
      ) : (
        <Empty title="Starting the document…" />
      )}
    </aside>
  )
}
