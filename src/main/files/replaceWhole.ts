import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { newId } from '../../shared/basics/newId'

/** Writes a file beside the target and then puts it in its place. After a failure the target is as it was. */
export const replaceWhole = async (
  target: string,
  write: (part: string) => Promise<unknown>,
): Promise<void> => {
  const part = `${target}.${newId()}.part`
  await mkdir(dirname(target), { recursive: true })
  try {
    await write(part)
    await rename(part, target)
  } finally {
    await rm(part, { force: true })
  }
}
