/** What the app needs on this computer and whether it is there. Every start looks, so it has to be quick. */
import { readFileSync } from 'node:fs'
import { findChromium } from '../src/shell/findChromium.js'
import { stop } from './stop.js'

/**
 * Npm notes what it installed as its last step, so an interrupted installation doesn't count. Packages for other
 * systems are in the lock file but never installed.
 */
export const hasPackages = () => {
  const installed = readPackages('node_modules/.package-lock.json')
  const locked = readPackages('package-lock.json')
  return Object.entries(locked).every(([path, { version, optional, devOptional }]) =>
    path in installed ? installed[path]?.version === version : path === '' || optional || devOptional,
  )
}

export const hasChromium = () => {
  try {
    return findChromium() !== undefined
  } catch (error) {
    return stop(error instanceof Error ? error.message : String(error))
  }
}

/** @typedef {{ version: string, optional?: boolean, devOptional?: boolean }} LockedPackage */

/** @type {(file: string) => Record<string, LockedPackage>} */
const readPackages = file => {
  try {
    return JSON.parse(readFileSync(new URL(`../${file}`, import.meta.url), 'utf8')).packages
  } catch {
    return {} // Nothing installed yet.
  }
}
