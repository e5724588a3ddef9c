/*
 * Shows one file with its actions and, where its name gives a type that can be previewed, its
 * content. The bytes are fetched through the app's api and wrapped in an object URL, which an
 * image or a frame then loads. That URL belongs to the effect that made it and is revoked when the
 * file changes or the view goes.
 */
import { useEffect, useState } from 'react'
import type { FileDoc } from '../../../shared/documents/files'
import { api } from '../../app/state/api'
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { errorText } from '../../ui/format'
import { useNow } from '../../ui/useNow'
import { FileIcon, FileMeta } from './FileRow'
import { previewMime } from './fileWords'
import type { FilesModel } from './useFiles'
import './files.css'

type FileViewProps = Pick<FilesModel, 'open' | 'download' | 'remove'> & {
  readonly projectId: string
  readonly file: FileDoc
}

/** One file, with a look at it if it is a picture or a PDF. Give it the file's id as its key. */
export const FileView = ({ projectId, file, open, download, remove }: FileViewProps) => {
  // Neither this answer nor the loaded preview is cleared when another file comes in. A key per
  // file starts both afresh; without it, a question asked about one file would stand over the
  // next.
  const [isAsked, setAsked] = useState(false)
  const now = useNow()
  const name = visibleText(file.name)
  return (
    <article className="file-view" aria-label={name}>
      <header>
        <FileIcon name={file.name} />
        <h2 className="clip">{name}</h2>
        {isAsked ? (
          <>
            <span>Delete for everyone?</span>
            <Button kind="danger" onClick={() => void remove(file)}>
              Delete
            </Button>
            <Button kind="quiet" onClick={() => setAsked(false)}>
              Cancel
            </Button>
          </>
        ) : (
          <>
            <Button kind="quiet" onClick={() => void open(file)}>
              Open
            </Button>
            <Button kind="quiet" onClick={() => void download(file)}>
              Download…
            </Button>
            {file.canDelete && (
              <Button kind="danger" onClick={() => setAsked(true)}>
                Delete
              </Button>
            )}
          </>
        )}
      </header>
      <FileMeta {...{ file, now }} />
      <div className="file-preview">
        <Preview {...{ projectId, file, name }} />
      </div>
    </article>
  )
}

type PreviewProps = Pick<FileViewProps, 'projectId' | 'file'> & { readonly name: string }

const Preview = ({ projectId, file, name }: PreviewProps) => {
  const mime = previewMime(file.name)
  // Called before the returns below, since hooks must run in the same order at each render.
  // Without a type it fetches nothing.
  const { url, error } = usePreview(projectId, file.id, mime)
  // Has to come first: with no type neither url nor error is ever set, and the loading line would
  // stay for good.
  if (!mime) return <p className="muted">No preview for this kind of file. Open it to see it.</p>
  if (error !== undefined)
    return <p className="file-failed" role="alert">{`Couldn't load the preview: ${error}`}</p>
  if (!url) return <p className="muted">Loading preview…</p>
  if (mime !== 'application/pdf') return <img src={url} alt={name} />
  // Without the browser's own bar, whose buttons would save and print past the app.
  // oxlint-disable-next-line react/iframe-missing-sandbox -- the browser shows no PDF in one
  return <iframe src={`${url}#toolbar=0`} title={`Preview of ${name}`} />
}

/**
 * At most one of the two is set, as each result replaces the whole object. With neither, the bytes
 * are still awaited or weren't asked for.
 */
type Loaded = { readonly url?: string; readonly error?: string }

/** The address of a file's bytes here in the window, for as long as the file shows. */
const usePreview = (projectId: string, fileId: string, mime: string | undefined): Loaded => {
  const [loaded, setLoaded] = useState<Loaded>({})
  useEffect(() => {
    if (!mime) return
    // Belongs to this run of the effect, so a late answer for an earlier file can't replace the
    // present one.
    let isShown = true
    let url: string | undefined
    api.documentsPreview(projectId, fileId).then(
      bytes => {
        // Cleanup has already run by then and would not revoke a URL made now.
        if (!isShown) return
        url = URL.createObjectURL(new Blob([new Uint8Array(bytes)], { type: mime }))
        setLoaded({ url })
      },
      (error: unknown) => isShown && setLoaded({ error: errorText(error) }),
    )
    // An object URL holds its bytes in memory until it is revoked. If none was made yet, the flag
    // alone is enough.
    return () => {
      isShown = false
      if (url) URL.revokeObjectURL(url)
    }
  }, [projectId, fileId, mime])
  return loaded
}
