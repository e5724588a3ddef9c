/*
 * Checks the ways of asking for a path: fake dialog programs run from a temporary folder, argument
 * lists are built for three platforms without starting anything, and the page's dialog lists real
 * folders. Every test gets a new folder.
 */
import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../test/kit/cleanup'
import { temporaryFolder } from '../../test/kit/project'
import type { PathQuestion } from '../shared/channels/desktop'
import { dialogPrograms, pickInSystemDialog } from './dialogs'
import { listFolder, makeFolder } from './pageDialog'

let folder: string

beforeEach(async () => {
  folder = await temporaryFolder()
})

/**
 * Quotes, a semicolon and a command substitution would act if this were pasted into a script.
 */
const TITLE = `-e "; touch /tmp/x; $(touch /tmp/x) 'Où ?'`

const pick = (title: string) => pickInSystemDialog({ kind: 'folder', title })

test.runIf(process.platform === 'linux')('the first dialog program that works asks the person', async () => {
  setEnvironment({ PATH: folder, HOME: folder })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const install = (program: string, script: string): void =>
    writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  expect(await pick(TITLE)).toBeUndefined()
  expect(log).not.toHaveBeenCalled()

  // Prints its working folder and first argument, so the answer proves that it starts in HOME and
  // gets the title whole; `resolve` drops the last slash.
  install('kdialog', 'echo "$PWD/$1/"')
  expect(await pick(TITLE)).toBe(join(folder, `--title=${TITLE}`))
  install('zenity', 'exit 1')
  expect(await pick(TITLE)).toBeNull()
  // 255 isn't the code for choosing nothing, so this failure is logged and kdialog, next in order,
  // answers.
  install('zenity', 'exit 255')
  expect(await pick('')).toBe(join(folder, '--title='))
  expect(log).toHaveBeenCalledOnce()
})

test.each(['darwin', 'win32', 'linux'] as const)('on %s no title or name is part of a script', platform => {
  const questions: readonly PathQuestion[] = [
    { kind: 'folder', title: TITLE },
    { kind: 'open', title: TITLE, type: { name: 'Pack', extension: 'zip' } },
    { kind: 'save', title: TITLE, folder: '/', name: TITLE },
  ]
  for (const { args, env } of questions.flatMap(question => dialogPrograms(question, platform))) {
    const holding = [...args, ...Object.values(env ?? {})].filter(value => value?.includes(TITLE))
    // Without this, a title that got lost would pass, as the loop would have nothing to check.
    expect(holding).not.toEqual([])
    for (const value of holding)
      expect(['', '/', '--title=', '--filename=/']).toContain(value?.replace(TITLE, ''))
  }
})

test("the page's own dialog sees the folders, and makes new ones", () => {
  setEnvironment({ HOME: folder })
  for (const name of ['b10', 'B9', '.hidden']) mkdirSync(join(folder, name))
  writeFileSync(join(folder, 'file'), '')
  symlinkSync('b10', join(folder, 'a link'))
  symlinkSync('missing', join(folder, 'a broken link'))
  expect(makeFolder(folder, 'new')).toBe(join(folder, 'new'))
  for (const name of ['', '.', '..', 'new/inner', '../outside']) {
    expect(() => makeFolder(folder, name)).toThrow(`“${name}” can't be the name of a folder.`)
  }

  const list = listFolder(null)
  // The hidden folder, the file and the broken link are left out; 9 sorts before 10, whatever the
  // case of the letter.
  expect(list.folders.map(({ name }) => name)).toEqual(['a link', 'B9', 'b10', 'new'])
  expect(listFolder(list.folders[1]?.path ?? '')).toEqual({
    path: join(folder, 'B9'),
    parent: folder,
    folders: [],
    files: [],
  })
  expect(listFolder('/').parent).toBeNull()
  rmSync(folder, { recursive: true })
  expect(() => listFolder(folder)).toThrow(`There is no folder ${folder}.`)
})
