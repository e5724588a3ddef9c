import { existsSync } from 'node:fs'
import { lstat, opendir, readdir, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'
import type { Timestamp } from '../../../shared/basics/timestamp'

/** Whether a folder holds programs, or what has tools start some. Documents and data are none. */
export const holdsPrograms = async (folder: string): Promise<boolean> => {
  const entries = await opendir(folder).catch(() => undefined)
  const folders: string[] = []
  // Most projects show what they are before all their names are read.
  for await (const entry of entries ?? []) {
    if (PROGRAM.test(entry.name)) return true
    const path = join(folder, entry.name)
    if (entry.isDirectory()) {
      if (!SKIPPED.has(entry.name)) folders.push(path)
    } else if (await isProgram(path)) return true
  }
  for (const each of folders) if (await holdsPrograms(each)) return true
  return false
}

/** Whether a file is one. */
export const isProgram = async (path: string): Promise<boolean> =>
  PROGRAM.test(basename(path)) || (!basename(path).includes('.') && (await isExecutable(path)))

/**
 * Where programs have come into a folder since a moment: each folder that is all new, and each repository of its own. When
 * some have come among a project's older files, all of the `project` counts: they may run with anything there. Elsewhere
 * they count alone, and only the folder's own entries are looked at: it may be the home folder. `isMade` tells what builds
 * make.
 */
export const broughtSince = async (
  folder: string,
  since: Timestamp,
  { project, isMade }: { readonly project?: string; readonly isMade: (path: string) => boolean },
): Promise<readonly string[]> => {
  const found = new Set<string>()
  const topOf = (place: string, top: string): string => {
    if (place === folder) return top
    return existsSync(join(place, '.git')) ? place : topOf(dirname(place), top)
  }
  const look = async (place: string): Promise<void> => {
    for (const entry of await readdir(place, { withFileTypes: true }).catch(() => [])) {
      const path = join(place, entry.name)
      if (!entry.isDirectory()) {
        if ((await changedSince(path, since)) && (await isProgram(path)))
          found.add(project === undefined ? path : topOf(place, project))
      } else if (SKIPPED.has(entry.name) || isMade(path)) continue
      else if (await isNewFolder(path, since)) {
        if (await holdsPrograms(path)) found.add(path)
      } else if (project !== undefined) await look(path)
    }
  }
  if (await isNewFolder(folder, since)) return (await holdsPrograms(folder)) ? [folder] : []
  await look(folder)
  return [...found]
}

/** No archive can set this time. */
export const changedSince = async (path: string, since: Timestamp): Promise<boolean> =>
  ((await lstat(path).catch(() => undefined))?.ctimeMs ?? 0) >= since

/** Whether all that a folder has is new. */
const isNewFolder = async (folder: string, since: Timestamp): Promise<boolean> => {
  const names = await readdir(folder).catch(() => [])
  for (const name of names) if (!(await changedSince(join(folder, name), since))) return false
  return names.length > 0
}

/** What git and the app keep there. The person is asked apart about settings that start something. */
const SKIPPED = new Set(['.git', DATA_FOLDER])

const isExecutable = async (path: string): Promise<boolean> => {
  const found = await stat(path).catch(() => undefined)
  return found?.isFile() === true && (found.mode & 0o111) !== 0
}

const either = (words: string): string => `(?:${words.replaceAll(' ', '|')})`

const ENDINGS = either(
  [
    '[cm]?[jt]sx? vue svelte astro coffee py pyw pyx ipynb rb php pl pm lua r jl tcl',
    '(?:ba|z|fi|k|c)?sh command bat cmd ps1 psm1 applescript scpt',
    'go rs c cc cpp cxx h hpp m mm swift kts? java scala groovy gradle cs csproj fs vb sln dart',
    'exs? erl cljs? hs ml nim zig cmake mk toml jar war exe msi app dll so dylib wasm',
  ].join(' '),
)

/** Files by which tools know what to start. */
const NAMES = either(
  '(?:package|composer|deno|nx|turbo)\\.json (?:gnu)?makefile cmakelists\\.txt justfile dockerfile gemfile rakefile vagrantfile procfile podfile node_modules',
)

const PROGRAM = new RegExp(`^${NAMES}$|\\.${ENDINGS}$`, 'i')
