/** The files that a pattern such as `src/*.test.js` names, as the shell would find them. */
import { readdirSync } from 'node:fs'
import { staysInside } from '../places/places'
import type { Ground } from '../scene'

const CALLS_TO_LIST = 3

/** What the whole paths look like that a pattern names. */
export const patternFor = (pattern: string): RegExp =>
  new RegExp(
    `^${pattern.replaceAll(/\[[!^]?[^\]/]+\]|[^]/g, part => {
      if (part === '*') return '[^/]*'
      // More than a group of signs may name does no harm.
      if (part === '?' || part.length > 1) return '[^/]'
      return part.replace(/[\\^$.*+?()[\]{}|/]/, '\\$&')
    })}$`,
  )

/** Nothing when only the shell can tell: its settings decide what `**` means, and other places aren't looked into. */
export const filesNamedBy = (pattern: string, ground: Ground): readonly string[] | undefined => {
  const { allowance, disk } = ground
  if (pattern.includes('**') || /[({|]/.test(pattern)) return undefined
  let paths: readonly string[] = ['']
  for (const step of pattern.split('/').slice(1)) {
    if (!/[*?[]/.test(step)) {
      paths = paths.map(path => `${path}/${step}`)
      continue
    }
    if (!paths.every(path => staysInside(path || '/', ground))) return undefined
    const isNamed = patternFor(disk.ignoresCase ? step.toLowerCase() : step)
    paths = paths.flatMap(path => {
      allowance.spend('question', CALLS_TO_LIST)
      const names = namesIn(path)
      allowance.spend('word', names.length)
      return names
        .filter(name => isNamed.test(disk.ignoresCase ? name.toLowerCase() : name))
        .map(name => `${path}/${name}`)
    })
  }
  return paths.filter(path => disk.exists(path))
}

const namesIn = (folder: string): readonly string[] => {
  try {
    return readdirSync(folder)
  } catch {
    return [] // What can't be listed has no files for the shell either.
  }
}
