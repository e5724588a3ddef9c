import { useEffect, useState } from 'react'
import type { EditorFile } from '../../shared/channels/files'
import { api } from '../app/state/api'
import { Markdown } from '../markdown/Markdown'
import { Button } from '../ui/buttons/Button'
import { Modal } from '../ui/overlays/Dialog'
import { errorText } from '../ui/format'
import { OtherVersion, useOtherVersion } from './files/OtherVersion'
import './FilePreview.css'

type FilePreviewProps = {
  readonly projectId: string
  /** As the link gave it, mostly from the project's folder. */
  readonly path: string
  readonly onClose: () => void
}

/** A file of the project to read, where no editor opens it. */
export const FilePreview = ({ projectId, path, onClose }: FilePreviewProps) => {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const other = useOtherVersion(projectId, path)
  return (
    <Modal label={name} width={860} className="file-preview" onClose={onClose}>
      <header className="file-preview-head">
        <strong>{name}</strong>
        <span className="file-preview-path" data-tip={path}>
          {path}
        </span>
        <Button icon="close" label="Close" tip="Close (Esc)" onClick={onClose} />
      </header>
      {/* oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- the keyboard scrolls it */}
      <section className="file-preview-body" aria-label="Content" data-autofocus tabIndex={0}>
        {other && <OtherVersion other={other} />}
        {!other?.isNew && <Content key={`${projectId} ${path}`} {...{ projectId, path }} />}
      </section>
    </Modal>
  )
}

const Content = ({ projectId, path }: Pick<FilePreviewProps, 'projectId' | 'path'>) => {
  const [file, setFile] = useState<EditorFile>()
  const [error, setError] = useState<string>()
  useEffect(() => {
    // One that answers after the preview has closed changes nothing.
    api.readFile(projectId, path).then(setFile, (failure: unknown) => setError(errorText(failure)))
  }, [projectId, path])

  if (error !== undefined) {
    return (
      <p className="file-preview-error" role="alert">
        {error}
      </p>
    )
  }
  if (!file) return <p className="muted">Loading…</p>
  if (file.binary) return <p className="muted">This file isn't text, so there's nothing to show here.</p>
  if (file.tooLarge) return <p className="muted">This file is too large to show here.</p>
  if (!/\.(?:md|markdown)$/i.test(path)) return <pre>{file.content}</pre>
  const [block = '', fields] = FRONTMATTER.exec(file.content) ?? []
  return (
    <>
      {fields && <pre className="printed">{fields}</pre>}
      <Markdown text={file.content.slice(block.length)} />
    </>
  )
}

/** What a Markdown file says of itself before its text. As Markdown, it would be a heading. */
const FRONTMATTER = /^\uFEFF?---[ \t]*\r?\n([\w-]+:[^]*?)\r?\n---[ \t]*(?:\r?\n|$)/
