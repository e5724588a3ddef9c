import { existsSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { oneAtATime } from '../oneAtATime.js'
import { bridgeBundle, engineBundle, windowBundle } from './bundles.js'
import { writeLicenses } from './licenses.js'
import { changedParts, noteBuild, OUT, PROJECT } from './parts.js'

/**
 * Builds the parts that changed since they were last built, and gives their names. A part that can't be built
 * doesn't keep the others from it.
 *
 * @param {readonly import('./parts.js').Part[]} [among]
 * @param {string} [folder] where they go, if not to the build that the app runs on
 */
export const buildChanged = (among, folder = OUT) =>
  oneAtATime(async () => {
    const parts = changedParts(among)
    const results = await Promise.allSettled(
      parts.map(part => noteBuild(part, () => buildPart(part, folder), folder)),
    )
    const failures = results.flatMap(result => (result.status === 'rejected' ? [result.reason.message] : []))
    if (failures.length) throw new Error(failures.join('\n\n'))
    if (parts.length) await writeLicenses(folder)
    return parts
  })

/** How each part is bundled, and the folders that it and its chunks lie in. */
const PARTS = {
  engine: { bundle: engineBundle, place: 'main', chunks: 'main/chunks' },
  window: { bundle: windowBundle, place: 'window', chunks: 'window/assets' },
  bridge: { bundle: bridgeBundle, place: 'window', chunks: undefined },
}

/** @type {(part: import('./parts.js').Part, folder: string) => Promise<void>} */
const buildPart = async (part, folder) => {
  const { bundle, place, chunks } = PARTS[part]
  const outDir = join(PROJECT, folder, place)
  const built = await build({ ...bundle, build: { ...bundle.build, outDir } })
  if (!chunks) return
  const files = [built].flat().flatMap(result => ('output' in result ? result.output : []))
  writeFileSync(join(outDir, 'files.json'), JSON.stringify(files.map(({ fileName }) => fileName)))
  removeOldChunks(join(PROJECT, folder, chunks))
}

const KEPT_MS = 7 * 24 * 60 * 60 * 1000

/**
 * The names of chunks change with their content, and an app that has been running since an earlier build may
 * still ask for that one's, so they stay for some days. The new build's own have just been written. An app that
 * runs for longer marks its own, by the list that its build left.
 *
 * @param {string} folder
 */
const removeOldChunks = folder => {
  for (const name of existsSync(folder) ? readdirSync(folder) : []) {
    const file = join(folder, name)
    if (Date.now() - statSync(file).mtimeMs > KEPT_MS) rmSync(file)
  }
}
