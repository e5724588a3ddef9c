/** What the app needs on this computer and whether it is there. Every start looks, so it has to be quick. */
import { readFileSync } from 'node:fs'
import { findChromium } from '../src/shell/findChromium.js'
import { stop } from './stop.js'

/**
 * Npm notes what it installed as its last step, so an interrupted installation doesn't count. Packages for other
 * systems are in the lock file but never installed.
 */
export const hasPackages = () => {
  const installed = readJson('node_modules/.package-lock.json')?.packages ?? {}
  const { '': project, ...packages } = readJson('package-lock.json')?.packages ?? {}
  const { dependencies, devDependencies } = readJson('package.json')
  return (
    isPartOf(dependencies, project?.dependencies) &&
    isPartOf(devDependencies, project?.devDependencies) &&
    Object.entries(packages).every(([path, { version, optional, devOptional }]) =>
      path in installed ? installed[path].version === version : optional || devOptional,
    )
  )
}

/** Whether there are packages at all, for this code or an earlier one. */
export const hasSomePackages = () => readJson('node_modules/.package-lock.json') !== undefined

/** @type {(wanted?: Record<string, string>, locked?: Record<string, string>) => boolean} */
const isPartOf = (wanted = {}, locked = {}) =>
  Object.entries(wanted).every(([name, range]) => locked[name] === range)

export const hasChromium = () => {
  try {
    return findChromium() !== undefined
  } catch (error) {
    return stop(error instanceof Error ? error.message : String(error))
  }
}

/** @param {string} file */
const readJson = file => {
  try {
    return JSON.parse(readFileSync(new URL(`../${file}`, import.meta.url), 'utf8'))
  } catch {
    return undefined // Not there yet, or cut off; npm writes it anew.
  }
}
