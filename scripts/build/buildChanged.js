import { existsSync, readdirSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'vite'
import { oneAtATime } from '../oneAtATime.js'
import { bridgeBundle, engineBundle, windowBundle } from './bundles.js'
import { writeLicenses } from './licenses.js'
import { changedParts, noteBuild, PROJECT } from './parts.js'

/**
 * Builds the parts that changed since they were last built, and gives their names. A part that can't be built
 * doesn't keep the others from it.
 *
 * @param {readonly import('./parts.js').Part[]} [among]
 */
export const buildChanged = among =>
  oneAtATime(async () => {
    const parts = changedParts(among)
    const results = await Promise.allSettled(parts.map(part => noteBuild(part, BUILD[part])))
    const failures = results.flatMap(result => (result.status === 'rejected' ? [result.reason.message] : []))
    if (failures.length) throw new Error(failures.join('\n\n'))
    if (parts.length) await writeLicenses()
    return parts
  })

/** @type {Record<import('./parts.js').Part, () => Promise<unknown>>} */
const BUILD = {
  engine: () => build(engineBundle).then(() => removeOldChunks('out/main/chunks')),
  window: () => build(windowBundle).then(() => removeOldChunks('out/window/assets')),
  bridge: () => build(bridgeBundle),
}

const KEPT_MS = 7 * 24 * 60 * 60 * 1000

/**
 * The names of chunks change with their content, and an app that has been running since an earlier build may
 * still ask for that one's, so they stay for some days. The new build's own have just been written.
 *
 * @param {string} folder
 */
const removeOldChunks = folder => {
  const path = join(PROJECT, folder)
  for (const name of existsSync(path) ? readdirSync(path) : []) {
    const file = join(path, name)
    if (Date.now() - statSync(file).mtimeMs > KEPT_MS) rmSync(file)
  }
}
