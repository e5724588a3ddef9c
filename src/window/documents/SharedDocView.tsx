/*
 * Shows a document that belongs to another project: its actions, a line of facts and the rendered
 * Markdown body. Two contexts wrap the body so that what it names is looked up in the project it
 * comes from, while the actions stand outside them and get the projectId of the props. A link
 * opened in the body comes back through the file context, which opens a picture or sets the state
 * that mounts the file preview.
 */
import { useContext, useMemo, useState } from 'react'
import type { SharedDoc } from '../../shared/documents/notes'
import { OfficeContext } from '../app/officeContext'
import { atFirstUse } from '../app/atFirstUse'
import { pictureAt } from '../app/useFileLinks'
import type { FileLinks } from '../code/files/fileLinks'
import { FileLinkContext } from '../code/files/fileLinks'
import { Markdown } from '../markdown/Markdown'
import { Chip } from '../ui/signs/Chip'
import { timeAgo } from '../ui/format'
import { IMAGE_FILE, openImages } from '../ui/images'
import { useNow } from '../ui/useNow'
import '../ui/fields/TitleField.css'
import { DocActions } from './DocActions'
import './editor/MarkdownText.css'
import './notes/NoteEditor.css'

type SharedDocViewProps = { readonly doc: SharedDoc; readonly projectId: string }

/**
 * The import sits inside the function, so the preview's module isn't asked for here until that
 * function runs.
 */
const FilePreview = atFirstUse(async () => (await import('../code/FilePreview')).FilePreview)

/** Another project's document, to read and to export. */
export const SharedDocView = ({ doc, projectId }: SharedDocViewProps) => {
  const { id, title, body, projectName, updatedAt } = doc
  const now = useNow()
  const here = useContext(OfficeContext)
  const [file, setFile] = useState<string>()

  // What the text names is the other project's: its pictures, its files and its cards.
  const { projectId: theirs, folder } = doc
  // The spread keeps the rest of the surrounding context. It is memoized because a new object
  // would render all readers of the context again.
  const there = useMemo(() => ({ ...here, folder, office: undefined }), [here, folder])
  const files = useMemo<FileLinks>(
    () => ({
      projectId: theirs,
      // A picture leaves the state alone; another path stays in it until onClose sets it back to
      // undefined.
      open: path => (IMAGE_FILE.test(path) ? openImages([pictureAt(path, folder)]) : setFile(path)),
    }),
    [theirs, folder],
  )
  return (
    <article className="note-editor">
      <header className="note-top">
        <h2 className="title-field note-title">{title || 'Untitled'}</h2>
        <div className="note-tools">
          <DocActions projectId={projectId} docId={id} sharedBy={projectName} />
        </div>
      </header>
      <div className="note-facts">
        <Chip small>Read only</Chip>
        <p>{`From ${projectName} · updated ${timeAgo(updatedAt, now)}`}</p>
      </div>
      <OfficeContext value={there}>
        <FileLinkContext value={files}>
          <div className="text-scroll">
            <div className="note-reading">
              <Markdown text={body} />
            </div>
          </div>
          {file !== undefined && (
            <FilePreview projectId={theirs} path={file} onClose={() => setFile(undefined)} />
          )}
        </FileLinkContext>
      </OfficeContext>
    </article>
  )
}
