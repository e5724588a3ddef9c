/** The files in a project's Documents, and what the person does with them. */
import { useEffect, useRef, useState } from 'react'
import { SYSTEM } from '../../../shared/app/systemWords'
import { quoted } from '../../../shared/basics/words'
import type { FileDoc, StorageUse } from '../../../shared/documents/files'
import { fileTooBig, MAX_FILE_BYTES } from '../../../shared/documents/files'
import { raise } from '../../app/appEvents'
import { api } from '../../app/state/api'
import { useStable } from '../../app/state/stable'
import { windowMap } from '../../app/state/windowMap'
import { errorText, savedIn } from '../../ui/format'
import { useOnReturn } from '../useOnReturn'

export type Upload = {
  /** The file's path on this computer, by which its progress is told; one made up when it has none. */
  readonly key: string
  readonly name: string
  /** In bytes. */
  readonly sent: number
  readonly total: number
  /** Why it failed. */
  readonly error?: string
}

type Notice = { readonly text: string; readonly failed: boolean }

type FileAction = (file: FileDoc) => Promise<void>

export type FilesModel = {
  readonly files: readonly FileDoc[]
  /** Nobody knows yet whether there are any. */
  readonly loading: boolean
  /** Why they couldn't be listed again. */
  readonly error: string | undefined
  /** Only a team's files have a limit together. */
  readonly storage: StorageUse | undefined
  /** Those that run or failed. */
  readonly uploads: readonly Upload[]
  /** What came of the last action. */
  readonly notice: Notice | undefined
  readonly upload: (picked: readonly File[]) => void
  /** Takes a failed upload away. */
  readonly dismiss: (key: string) => void
  readonly clearNotice: () => void
  readonly open: FileAction
  readonly download: FileAction
  readonly remove: FileAction
}

/** Those that run or failed, by project. They go on while another screen shows. */
const uploadsIn = windowMap<readonly Upload[]>([])

/** How many have ended well in each project. */
const uploadedTo = windowMap(0)

/** How soon a list that failed is asked for again while it shows, in milliseconds. */
const RETRY = 10_000

export const useFiles = (projectId: string): FilesModel => {
  const [files, setFiles] = useState<readonly FileDoc[]>([])
  const [loading, setLoading] = useState(true)
  const [error, setError] = useState<string>()
  const [storage, setStorage] = useState<StorageUse>()
  const uploads = uploadsIn.useValue(projectId)
  const [notice, setNotice] = useState<Notice>()

  /** Counts the lists asked for. One that was asked before a later one, or before a change, is out of date. */
  const asked = useRef(0)
  const list = useStable(async (): Promise<void> => {
    const turn = ++asked.current
    const isLatest = (): boolean => turn === asked.current
    const storage = api.documentsStorage(projectId).catch(() => null)
    try {
      const { files, problem } = await api.documentsList(projectId)
      if (isLatest()) {
        // The team's as they were known stay.
        setFiles(before => [...(problem ? before.filter(({ where }) => where === 'team') : []), ...files])
        setError(problem)
      }
    } catch (error) {
      if (isLatest()) setError(errorText(error))
    }
    if (isLatest()) setLoading(false)
    const use = await storage
    if (isLatest()) setStorage(use ?? undefined)
  })
  useOnReturn(list)
  const hasFailed = error !== undefined
  useEffect(() => {
    if (!hasFailed) return undefined
    const timer = setInterval(() => void list(), RETRY)
    return () => clearInterval(timer)
  }, [hasFailed, list])
  const uploaded = uploadedTo.useValue(projectId)
  const listed = useRef(uploaded)
  useEffect(() => {
    if (listed.current !== uploaded) void list()
    listed.current = uploaded
  }, [list, uploaded])

  const putUpload = (upload: Upload): void =>
    uploadsIn.change(projectId, before => [...before.filter(({ key }) => key !== upload.key), upload])
  const dismiss = useStable((key: string) =>
    uploadsIn.change(projectId, before => before.filter(upload => upload.key !== key)),
  )
  useEffect(
    () =>
      api.onDocumentsProgress(({ projectId: of, path, sent, total }) => {
        uploadsIn.change(of, before =>
          before.map(upload =>
            upload.key === path && upload.error === undefined ? { ...upload, sent, total } : upload,
          ),
        )
      }),
    [],
  )

  const uploadOne = async (file: File): Promise<void> => {
    const { name, size: total } = file
    const key = await api.documentsPathFor(file).catch(() => '')
    const fail = (error: string): void => putUpload({ key, name, sent: 0, total, error })
    if (!key) {
      const error = `Couldn't read "${name}". Upload it from ${SYSTEM.fileManager}.`
      return putUpload({ key: `none:${name}:${crypto.randomUUID()}`, name, sent: 0, total, error })
    }
    if (total > MAX_FILE_BYTES) return fail(fileTooBig(name, total))
    putUpload({ key, name, sent: 0, total })
    try {
      const added = await api.documentsUpload(projectId, key)
      dismiss(key)
      setFiles(before => [added, ...before.filter(({ id }) => id !== added.id)])
      uploadedTo.change(projectId, count => count + 1)
    } catch (error) {
      const reason = errorText(error)
      fail(`Couldn't upload: ${reason}`)
      sayUnseen(`Couldn't upload ${quoted(name)}: ${reason}`)
    }
  }

  /** Says a failure in the corner of the window when the person has gone to another screen. */
  const sayUnseen = (text: string): void => {
    if (!uploadsIn.isShown(projectId)) raise('app:refused', text)
  }

  /** Does something with a file and tells what came of it, if that is worth telling. */
  const tell = async (verb: string, { name }: FileDoc, deed: () => Promise<string | undefined>) => {
    setNotice(undefined)
    try {
      const text = await deed()
      if (text) setNotice({ text, failed: false })
    } catch (error) {
      const text = `Couldn't ${verb} ${quoted(name)}: ${errorText(error)}`
      setNotice({ text, failed: true })
      sayUnseen(text)
      void list() // It may be gone.
    }
  }

  return {
    files,
    loading,
    error,
    storage,
    uploads,
    notice,
    dismiss,
    clearNotice: useStable(() => setNotice(undefined)),
    upload: useStable((picked: readonly File[]) => {
      setNotice(undefined)
      for (const file of picked) void uploadOne(file)
    }),
    open: useStable((file: FileDoc) =>
      tell('open', file, async () => {
        if ((await api.documentsOpen(projectId, file.id)) === 'opened') return undefined
        return `Shown ${quoted(file.name)} in ${SYSTEM.fileManager}. This kind of file isn't opened from Documents.`
      }),
    ),
    download: useStable((file: FileDoc) =>
      tell('download', file, async () => {
        const path = await api.documentsDownload(projectId, file.id)
        return path ? savedIn(path) : undefined
      }),
    ),
    remove: useStable((file: FileDoc) =>
      tell('delete', file, async () => {
        await api.documentsDelete(projectId, file.id)
        setFiles(before => before.filter(({ id }) => id !== file.id))
        void list()
        return undefined
      }),
    ),
  }
}
