import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { ownMoment } from '../runtimes/pacing'
import { git } from './git'

/** A turn waits for the answer. */
const LONGEST_MS = 3000

/** The commit that a folder is on; nothing outside a repository, or before its first commit. */
export const headOf = async (folder: string): Promise<string | undefined> =>
  (await plainHead(folder).catch(() => undefined)) ?? (await askGit(folder).catch(() => undefined))

/** Every turn of a task asks twice, and starting git holds up the engine. Mostly two small files tell the same. */
const plainHead = async (folder: string): Promise<string | undefined> => {
  const read = async (name: string): Promise<string> =>
    (await readFile(join(folder, '.git', name), 'utf8')).trim()
  const head = await read('HEAD')
  const branch = /^ref: (refs\/heads\/[\w/-]+)$/.exec(head)?.[1]
  return /^[\da-f]{40,64}$/.exec(branch ? await read(branch) : head)?.[0]
}

const askGit = async (folder: string): Promise<string> => {
  await ownMoment()
  return (await git(folder, ['rev-parse', 'HEAD'], { timeoutMs: LONGEST_MS })).trim()
}
