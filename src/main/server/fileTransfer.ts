/** Files on their way to a server and back. None is ever held whole in memory. */
import { createHash } from 'node:crypto'
import { createWriteStream } from 'node:fs'
import { open } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import type { OnProgress } from '../documents/documentFiles'
import { outOfReach } from './client'

type Headers = Readonly<Record<string, string>>

type Local = {
  readonly path: string
  readonly name: string
  readonly mime: string
  readonly onProgress: OnProgress
}

type Answer = {
  readonly ok: boolean
  readonly status: number
  readonly statusText: string
  readonly text: string
}

/** What a server said to a file, and what it got, in bytes. */
export type Sent = Answer & { readonly size: number; readonly sha256: string }

/** When nothing has moved for so long, the server counts as out of reach. */
const QUIET_MS = 60_000

export const sendFile = async (
  method: 'POST' | 'PUT',
  url: string,
  headers: Headers,
  { path, name, mime, onProgress }: Local,
): Promise<Sent> => {
  const file = await open(path)
  try {
    const { size, mtimeMs } = await file.stat()
    const hash = createHash('sha256')
    let sent = 0
    let changed: Error | undefined
    const answer = await transfer(url, async (signal, moves) => {
      async function* counted(): AsyncGenerator<Buffer> {
        const isSame = async (): Promise<boolean> => {
          const now = await file.stat()
          return now.size === size && now.mtimeMs === mtimeMs
        }
        const changedMeanwhile = (): Error =>
          (changed = new Error(`"${name}" was changed while it was uploading. Try again.`))
        for await (const chunk of file.createReadStream({ autoClose: false, start: 0 })) {
          sent += chunk.length
          // Half of it may be old and half new. The server takes the file as soon as it has the last of it.
          if (sent > size || (sent === size && !(await isSame()))) throw changedMeanwhile()
          hash.update(chunk)
          yield chunk
          moves()
          onProgress(sent, size)
        }
        if (sent < size) throw changedMeanwhile()
      }
      const request = {
        method,
        headers: { ...headers, 'content-type': mime, 'content-length': String(size) },
        body: streamOf(counted()),
        duplex: 'half' as const,
        signal,
      }
      return answerOf(await fetch(url, request))
    }).catch((error: unknown) => {
      throw changed ?? error
    })
    return { ...answer, size, sha256: hash.digest('hex') }
  } finally {
    await file.close()
  }
}

/** Writes what the server gives to a new file, unless it refuses. */
export const fetchFile = (
  url: string,
  headers: Headers,
  path: string,
): Promise<{ readonly status: number; readonly sha256?: string }> =>
  transfer(url, async (signal, moves) => {
    const { ok, status, body } = await fetch(url, { headers, signal })
    if (!ok || !body) return { status }
    const hash = createHash('sha256')
    async function* hashed(chunks: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
      for await (const chunk of chunks) {
        hash.update(chunk)
        moves()
        yield chunk
      }
    }
    await pipeline(body, hashed, createWriteStream(path))
    return { status, sha256: hash.digest('hex') }
  })

const streamOf = (chunks: AsyncGenerator<Uint8Array>): ReadableStream =>
  new ReadableStream({
    pull: async stream => {
      const { done, value } = await chunks.next()
      if (done) stream.close()
      else stream.enqueue(value)
    },
    cancel: async () => {
      await chunks.return(undefined)
    },
  })

export const removeFile = (url: string, headers: Headers): Promise<Answer> =>
  transfer(url, async signal => answerOf(await fetch(url, { method: 'DELETE', headers, signal })))

const answerOf = async (response: Response): Promise<Answer> => {
  const { ok, status, statusText } = response
  return { ok, status, statusText, text: await response.text() }
}

/** However long it takes, as long as something moves. */
const transfer = async <T>(
  url: string,
  work: (signal: AbortSignal, moves: () => void) => Promise<T>,
): Promise<T> => {
  const over = new AbortController()
  const timer = setTimeout(() => over.abort(), QUIET_MS)
  try {
    return await work(over.signal, () => timer.refresh())
  } catch (error) {
    // What the disk says has a code of its own.
    throw isFromDisk(error) ? error : outOfReach({ url: new URL(url).origin }, error)
  } finally {
    clearTimeout(timer)
    over.abort()
  }
}

const isFromDisk = (error: unknown): boolean =>
  error instanceof Error && 'syscall' in error && 'path' in error
