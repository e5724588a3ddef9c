import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../../test/kit/project'
import { findInDirs } from './findProgram'

let folder: string

/** Two folders of a PATH: files by their modes, and one folder named like a program. */
beforeEach(async () => {
  folder = await temporaryFolder()
  const files: readonly (readonly [path: string, mode?: number])[] = [
    ['a/notes', 0o644],
    ['a/tool', 0o644],
    ['a/tool.BAT', 0o644],
    ['b/claude', 0o755],
    ['b/notes', 0o755],
    ['b/tool.CMD', 0o644],
  ]
  mkdirSync(join(folder, 'a', 'claude'), { recursive: true })
  mkdirSync(join(folder, 'b'))
  for (const [path, mode] of files) writeFileSync(join(folder, path), '', { mode })
})

test.each<[string, NodeJS.Platform, string | undefined, string | undefined]>([
  ['claude', 'linux', undefined, 'b/claude'], // not the folder
  ['notes', 'darwin', undefined, 'b/notes'], // not the one without the right to run
  ['tool', 'linux', undefined, undefined],
  ['tool', 'win32', undefined, 'a/tool.BAT'], // not the script for other systems beside it
  ['tool', 'win32', '.CMD', 'b/tool.CMD'],
  ['tool.CMD', 'win32', undefined, 'b/tool.CMD'],
])('%s on %s (%s) is %s', (name, platform, PATHEXT, found) => {
  const folders = ['', join(folder, 'a'), join(folder, 'b')]
  expect(findInDirs(name, folders, platform, { PATHEXT })).toBe(found && join(folder, found))
})
