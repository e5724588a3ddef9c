import { opendir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { DATA_FOLDER } from '../../../shared/app/brand'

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

const isProgram = async (path: string): Promise<boolean> =>
  PROGRAM.test(basename(path)) || (!basename(path).includes('.') && (await isExecutable(path)))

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
