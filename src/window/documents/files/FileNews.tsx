/*
 * Shows the uploads that the files model holds, and below them the notice about the last action,
 * each only when there is something to show. An upload's error decides its row: without one it has
 * a progress bar, with one the message and a button that dismisses it. Nothing is kept here, so
 * rows and notice go only when the model drops them.
 */
import { visibleText } from '../../markdown/visibleText'
import { Button } from '../../ui/buttons/Button'
import { FileIcon } from './FileRow'
import { uploadPercent } from './fileWords'
import type { FilesModel, Upload } from './useFiles'
import './files.css'

/** Uploads under way and those that failed, and what came of the last action. */
export const FileNews = ({
  uploads,
  notice,
  dismiss,
  clearNotice,
}: Pick<FilesModel, 'uploads' | 'notice' | 'dismiss' | 'clearNotice'>) => (
  <>
    {uploads.length > 0 && <UploadList {...{ uploads, dismiss }} />}
    {notice && (
      <div className="file-notice">
        <output className={notice.failed ? 'file-failed' : undefined}>{notice.text}</output>
        <Button icon="close" size="small" label="Dismiss" onClick={clearNotice} />
      </div>
    )}
  </>
)

const UploadList = ({ uploads, dismiss }: Pick<FilesModel, 'uploads' | 'dismiss'>) => (
  <ul className="uploads" aria-label="Uploads">
    {uploads.map(upload => (
      <UploadRow key={upload.key} {...{ upload, dismiss }} />
    ))}
  </ul>
)

type UploadRowProps = Pick<FilesModel, 'dismiss'> & { readonly upload: Upload }

const UploadRow = ({ upload, dismiss }: UploadRowProps) => {
  // Only undefined means that the upload still runs; an empty message would count as failed too.
  // The key, not the name, tells dismiss which upload is meant.
  const { key, error } = upload
  // For display and labels alone. The icon below gets the name as it is.
  const name = visibleText(upload.name)
  const percent = uploadPercent(upload)
  return (
    <li>
      <FileIcon name={upload.name} />
      <span className="upload-name clip">{name}</span>
      {error === undefined ? (
        <>
          <progress max={100} value={percent} aria-label={`Uploading ${name}`} />
          <span className="num small">{`${percent}%`}</span>
        </>
      ) : (
        <>
          <span className="file-failed" role="alert">
            {error}
          </span>
          <Button
            icon="close"
            size="small"
            label={`Dismiss ${name}`}
            tip="Dismiss"
            onClick={() => dismiss(key)}
          />
        </>
      )}
    </li>
  )
}
