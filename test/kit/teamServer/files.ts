/** Where the server's storage keeps the bytes of uploaded files: each in a file of this folder, by its path there. */
import type { App } from '@supabase/lite'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/**
 * Keeps each upload as a plain file and works out what is told about it from the file's size and
 * time whenever it is asked. Nothing else is stored, so the type given at an upload appears only
 * in that upload's answer, and later reads report the default one.
 */
type Storage = NonNullable<App['_storageAdapter']>

export const filesIn = (folder: string): Storage => {
  const pathOf = (bucket: string, key: string): string => join(folder, bucket, key)
  const about = async (path: string, mimetype = 'application/octet-stream') => {
    const { size, mtime } = await stat(path)
    return {
      cacheControl: 'no-cache',
      contentLength: size,
      size,
      mimetype,
      lastModified: mtime,
      eTag: `"${size}"`,
    }
  }
  const never = (): never => {
    throw new Error('The app never asks for this.')
  }
  return {
    driver: undefined,
    async getObject(bucket, key) {
      const path = pathOf(bucket, key)
      // Comes before the stream is opened, so a missing file rejects here.
      return {
        metadata: await about(path),
        httpStatusCode: 200,
        body: Readable.toWeb(createReadStream(path)),
      }
    },
    async uploadObject(bucket, key, _version, body, type) {
      const path = pathOf(bucket, key)
      // A key with slashes lies in folders that writing the file wouldn't make.
      await mkdir(dirname(path), { recursive: true })
      // Bytes given whole go through as one chunk; other bodies are read piece by piece.
      const bytes = body instanceof Uint8Array ? Readable.from([body]) : Readable.from(body)
      await pipeline(bytes, createWriteStream(path))
      return about(path, type)
    },
    // With `force`, deleting what isn't there succeeds.
    deleteObject: (bucket, key) => rm(pathOf(bucket, key), { force: true }),
    async deleteObjects(bucket, keys) {
      for (const key of keys) await rm(pathOf(bucket, key), { force: true })
    },
    headObject: (bucket, key) => about(pathOf(bucket, key)),
    copyObject: never,
    privateAssetUrl: never,
  }
}
