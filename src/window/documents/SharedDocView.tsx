import type { SharedDoc } from '../../shared/documents/notes'
import { Markdown } from '../markdown/Markdown'
import { Chip } from '../ui/signs/Chip'
import { timeAgo } from '../ui/format'
import { useNow } from '../ui/useNow'
import { DocActions } from './DocActions'
import './editor/MarkdownText.css'
import './notes/NoteEditor.css'

type SharedDocViewProps = { readonly doc: SharedDoc; readonly projectId: string }

/** Another project's document, to read and to export. */
export const SharedDocView = ({ doc, projectId }: SharedDocViewProps) => {
  const { id, title, body, projectName, updatedAt } = doc
  const now = useNow()
  return (
    <article className="note-editor">
      <header className="note-top">
        <h2 className="note-title clip" data-tip={title}>
          {title || 'Untitled'}
        </h2>
        <DocActions projectId={projectId} docId={id} sharedBy={projectName} />
      </header>
      <div className="note-facts">
        <Chip small>Read only</Chip>
        <p>{`From ${projectName} · updated ${timeAgo(updatedAt, now)}`}</p>
      </div>
      <div className="text-scroll">
        <div className="note-reading">
          <Markdown text={body} />
        </div>
      </div>
    </article>
  )
}
