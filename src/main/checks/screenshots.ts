/** Shows an agent the screenshots that a project's tests saved: several at once, newest first. */
import { lstat, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { asSought, plural, soughtWords } from '../../shared/basics/words'
import { contentType } from '../../shell/contentType'
import { walkFiles } from '../files/walkFiles'

export type ScreenshotChoice = {
  /** Words that the path must hold. Without any, the latest run is meant. */
  readonly match?: string | undefined
  readonly limit?: number | undefined
}

type TextItem = { type: 'text'; text: string }
type ImageItem = { type: 'image'; data: string; mimeType: string }

/** A tool's answer: a text that names the pictures, then the pictures. `label` is what it calls the folder. */
export const screenshotContent = async (
  dir: string,
  options: ScreenshotChoice,
  label: string,
): Promise<(TextItem | ImageItem)[]> => {
  const picked = await pickScreenshots(dir, options)
  const pictures = (await Promise.all(picked.shown.map(path => readPicture(dir, path)))).flat()
  const text = describe({ ...picked, shown: pictures.map(({ path }) => path) }, options, label)
  return [{ type: 'text', text }, ...pictures.map(({ image }) => image)]
}

type Picked = {
  readonly shown: readonly string[]
  /** Too big to show. */
  readonly skipped: readonly string[]
  /** How many others fit the choice. */
  readonly more: number
}

const MOST_SHOWN = 8
const MIB = 1024 * 1024
const MOST_BYTES_EACH = 3 * MIB
const MOST_BYTES_IN_ALL = 12 * MIB

const pickScreenshots = async (dir: string, { match = '', limit = 4 }: ScreenshotChoice): Promise<Picked> => {
  const pool = matching(await listScreenshots(dir), match)
  const most = Math.min(Math.max(limit, 1), MOST_SHOWN)
  const shown: string[] = []
  const skipped: string[] = []
  let total = 0
  for (const { path, bytes } of pool) {
    if (shown.length >= most) break
    if (bytes > MOST_BYTES_EACH || total + bytes > MOST_BYTES_IN_ALL) {
      skipped.push(path)
    } else {
      shown.push(path)
      total += bytes
    }
  }
  return { shown, skipped, more: pool.length - shown.length - skipped.length }
}

type Screenshot = { readonly path: string; readonly savedAt: number; readonly bytes: number }

/** The pictures in a folder and below, newest first. No link is followed, nor the folder if it is one. */
const listScreenshots = async (dir: string): Promise<readonly Screenshot[]> => {
  if (!(await lookAt(dir))?.isDirectory()) return []
  const paths = (await walkFiles(dir)).filter(path => /[^/]\.(?:png|jpe?g|webp|gif)$/i.test(path)).toSorted()
  const found = await Promise.all(
    paths.map(async path => {
      const file = await lookAt(join(dir, path))
      return file ? [{ path, savedAt: file.mtimeMs, bytes: file.size }] : []
    }),
  )
  return found.flat().toSorted((one, other) => other.savedAt - one.savedAt)
}

/** What was saved within this time before the newest picture belongs to the same run. */
const RUN_MS = 60_000

const matching = (screenshots: readonly Screenshot[], match: string): readonly Screenshot[] => {
  const words = soughtWords(match)
  if (words.length)
    return screenshots.filter(({ path }) => words.every(word => asSought(path).includes(word)))
  const newest = screenshots[0]?.savedAt ?? 0
  return screenshots.filter(({ savedAt }) => newest - savedAt <= RUN_MS)
}

const describe = ({ shown, skipped, more }: Picked, { match }: ScreenshotChoice, label: string): string => {
  const tooBig = skipped.join(', ')
  if (!shown.length) {
    if (tooBig) return `The matching screenshots are too big to show (${tooBig}); Read one directly.`
    return match?.trim() ? `No screenshots matching “${match}” in ${label}.` : `No screenshots in ${label}.`
  }
  const sentences = [
    `${plural(shown.length, 'screenshot')} from ${label}, newest first: ${shown.join(', ')}.`,
    more > 0 && `${more} more match; narrow \`match\` or raise \`limit\`.`,
    tooBig && `Too big to show: ${tooBig}.`,
  ]
  return sentences.filter(Boolean).join(' ')
}

// Tests that start anew may clear the folder at any moment; what is gone by then is left out.

const lookAt = (path: string) => lstat(path).catch(() => undefined)

const readPicture = async (
  dir: string,
  path: string,
): Promise<readonly { path: string; image: ImageItem }[]> => {
  const data = await readFile(join(dir, path), 'base64').catch(() => undefined)
  return data ? [{ path, image: { type: 'image', data, mimeType: contentType(path) } }] : []
}
