/*
 * Lists one file as a button that selects it, with a menu beside it for opening, downloading and
 * deleting. The row passes the model's actions through to the menu, which keeps the only state
 * here: whether deletion has been asked for. The icon and the line of facts are exported, since
 * the view of a single file shows them too, and the icon also stands beside uploads.
 */
import { memo, useState } from 'react'
import type { Timestamp } from '../../../shared/basics/timestamp'
import { quoted } from '../../../shared/basics/words'
import type { FileDoc } from '../../../shared/documents/files'
import { visibleText } from '../../markdown/visibleText'
import { MenuItem, MenuLabel, MenuLine } from '../../ui/overlays/Menu'
import { MenuButton } from '../../ui/buttons/MenuButton'
import { Ago } from '../Ago'
import { fileKind, fileLetters, fileSize, uploaderLabel } from './fileWords'
import type { FilesModel } from './useFiles'
import './files.css'

type FileRowProps = Pick<FilesModel, 'open' | 'download' | 'remove'> & {
  readonly file: FileDoc
  readonly now: Timestamp
  readonly isOpen: boolean
  readonly onClick: (file: FileDoc) => void
}

/**
 * Through memo a row renders again only when a prop is another value by identity, so callers
 * should pass the same onClick and actions each time. A new "now" renders it anyway, which keeps
 * the age current. What is left in actions is open, download and remove.
 */
export const FileRow = memo(({ file, now, isOpen, onClick, ...actions }: FileRowProps) => {
  const name = visibleText(file.name)
  return (
    <div className="doc-file">
      <button
        type="button"
        className="doc-row"
        aria-current={isOpen || undefined}
        data-tip={`Open ${name}`}
        onClick={() => onClick(file)}
      >
        <FileIcon name={file.name} />
        <span className="doc-file-name clip">{name}</span>
        <FileMeta {...{ file, now }} />
      </button>
      <FileMenu {...{ file, name }} {...actions} />
    </div>
  )
})

/** A file's kind, in letters on the colour of its like. */
export const FileIcon = ({ name }: { readonly name: string }) => (
  <span className={`doc-file-tile doc-file-${fileKind(name)}`} aria-hidden>
    {fileLetters(name)}
  </span>
)

/**
 * Size, uploader and age in one phrase. The uploader's label goes through visibleText as file
 * names do, since it is shown as text as well.
 */
export const FileMeta = ({ file, now }: Pick<FileRowProps, 'file' | 'now'>) => (
  <span className="doc-row-facts">
    <span className="phrase">
      <span className="num">{fileSize(file.size)}</span>
      <span className="phrase doc-file-by">
        {' · '}
        <span className="clip">{visibleText(uploaderLabel(file))}</span>
      </span>
      {' · '}
      <Ago at={file.createdAt} now={now} />
    </span>
  </span>
)

type FileMenuProps = Pick<FileRowProps, 'file' | 'open' | 'download' | 'remove'> & { readonly name: string }

/**
 * Deleting takes two steps in the same menu: the first Delete only swaps the items for the
 * question, and the second calls remove. The first is offered only if the file's canDelete is set.
 */
const FileMenu = ({ file, name, open, download, remove }: FileMenuProps) => {
  // Set back whenever the menu opens or closes, so that it starts with the plain items and not
  // with a question left from before.
  const [isAsked, setAsked] = useState(false)
  return (
    <MenuButton
      icon="more"
      size="small"
      label={`File menu: ${name}`}
      tip="More"
      align="end"
      onOpenChange={() => setAsked(false)}
      menu={
        isAsked ? (
          <>
            <MenuLabel>{`Delete ${quoted(name)} for everyone?`}</MenuLabel>
            <MenuItem danger onClick={() => void remove(file)}>
              Delete
            </MenuItem>
            <MenuItem stay onClick={() => setAsked(false)}>
              Cancel
            </MenuItem>
          </>
        ) : (
          <>
            <MenuItem onClick={() => void open(file)}>Open</MenuItem>
            <MenuItem onClick={() => void download(file)}>Download…</MenuItem>
            {file.canDelete && (
              <>
                <MenuLine />
                <MenuItem danger stay onClick={() => setAsked(true)}>
                  Delete
                </MenuItem>
              </>
            )}
          </>
        )
      }
    />
  )
}
