import { useCallback } from 'react'
import { Button } from '../../ui/buttons/Button'
import { Icon } from '../../ui/signs/Icon'
import type { ComposerFile } from './attachments'
import { shownName } from './attachments'

type ComposerFilesProps = {
  readonly files: readonly ComposerFile[]
  readonly error: string | undefined
  readonly onRemove: (file: ComposerFile) => void
}

/** The files waiting to be sent, and what is wrong with one of them. */
export const ComposerFiles = ({ files, error, onRemove }: ComposerFilesProps) => {
  if (!files.length && !error) return null
  return (
    <div className="composer-files">
      {files.map(waiting => (
        <span key={waiting.id} className="composer-file">
          {waiting.file.type.startsWith('image/') ? <Thumbnail file={waiting.file} /> : <Icon name="file" />}
          <span className="clip">{shownName(waiting.file)}</span>
          <Button
            icon="close"
            size="small"
            label={`Remove ${waiting.file.name || 'the pasted image'}`}
            tip="Remove"
            onClick={() => onRemove(waiting)}
          />
        </span>
      ))}
      {error && (
        <p className="composer-error" role="alert">
          {error}
        </p>
      )}
    </div>
  )
}

/** The picture's address takes memory until it is revoked, so it lasts only as long as the element. */
const Thumbnail = ({ file }: { readonly file: File }) => {
  const show = useCallback(
    (image: HTMLImageElement | null) => {
      if (!image) return undefined
      const address = URL.createObjectURL(file)
      image.src = address
      return () => URL.revokeObjectURL(address)
    },
    [file],
  )
  return <img ref={show} alt="" />
}
