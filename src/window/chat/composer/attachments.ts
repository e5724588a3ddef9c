/** The files that go along with the next message. */
import { useState } from 'react'
import type { Upload } from '../../../shared/chat/chat'

/** The largest file that is taken, in bytes. */
const MAX_UPLOAD = 25 * 1024 ** 2

/** A file waiting to be sent. */
export type ComposerFile = {
  readonly id: string
  readonly file: File
}

/** What a file is called where it is only shown; a pasted picture may have no name. */
export const shownName = ({ name }: File): string => name || 'Pasted image'

type Attachments = {
  readonly files: readonly ComposerFile[]
  /** What went wrong with the last ones, as a sentence. */
  readonly error: string | undefined
  readonly setError: (error: string | undefined) => void
  readonly addFiles: (added: readonly File[]) => void
  readonly removeFiles: (removed: readonly ComposerFile[]) => void
}

export const useAttachments = (): Attachments => {
  const [files, setFiles] = useState<readonly ComposerFile[]>([])
  const [error, setError] = useState<string>()
  return {
    files,
    error,
    setError,
    addFiles: added => {
      const tooLarge = added.findLast(({ size }) => size > MAX_UPLOAD)
      if (tooLarge) setError(`${shownName(tooLarge)} is over 25 MB.`)
      const accepted = added
        .filter(({ size }) => size <= MAX_UPLOAD)
        .map(file => ({ id: crypto.randomUUID(), file }))
      setFiles(files => [...files, ...accepted])
    },
    removeFiles: removed => setFiles(files => files.filter(file => !removed.includes(file))),
  }
}

/** A file as it goes to the engine. Fails when it can't be read. */
export const readUpload = async ({ file }: ComposerFile): Promise<Upload> => ({
  name: file.name || 'pasted-image.png',
  mime: file.type,
  // A file reader would give the same text, but hold up the window for a second or more.
  data: new Uint8Array(await file.arrayBuffer()).toBase64(),
})
