/*
 * Draws the file list from a model that is handed in: the files are narrowed by the search text,
 * rows get the model's actions to run, and the model's state decides which messages stand below
 * them. An error can show together with rows, so files already known stay in view when a listing
 * fails. The loading line needs an empty file list, so listing again doesn't bring it back over
 * known files.
 */
import type { Timestamp } from '../../../shared/basics/timestamp'
import type { FileDoc } from '../../../shared/documents/files'
import { storageUsed } from '../../../shared/documents/files'
import { LoadingLine } from '../../ui/signs/Loading'
import { FileRow } from './FileRow'
import { matchFiles } from './fileWords'
import type { FilesModel } from './useFiles'

type FilesSectionProps = {
  readonly model: FilesModel
  readonly search: string
  readonly now: Timestamp
  readonly openId: string | undefined
  readonly onClick: (file: FileDoc) => void
}

/** The files among the documents. */
export const FilesSection = ({ model, search, now, openId, onClick }: FilesSectionProps) => {
  const { files, loading, error, storage, open, download, remove } = model
  // Empty `found` with files present means the search hid them; empty `files` means there was
  // nothing to search.
  const found = matchFiles(files, search)
  return (
    <section aria-label="Files">
      <h2 className="docs-label">
        Files
        {storage && (
          <span className="num" data-tip="Your team's shared files, across every project. Up to 50 MB each.">
            {storageUsed(storage)}
          </span>
        )}
      </h2>
      {found.map(file => (
        <FileRow
          key={file.id}
          {...{ file, now, onClick, open, download, remove }}
          isOpen={file.id === openId}
        />
      ))}
      {error !== undefined && <p className="docs-none file-failed">{`Couldn't load files: ${error}`}</p>}
      {loading && !files.length && <LoadingLine />}
      {!found.length && !loading && error === undefined && (
        <p className="docs-none">
          {files.length
            ? 'No files match.'
            : 'Share files with your team: upload one, or drop it here. Up to 50 MB each.'}
        </p>
      )}
    </section>
  )
}
