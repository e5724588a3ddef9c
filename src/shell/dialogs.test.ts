import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setEnvironment } from '../../test/kit/cleanup'
import { temporaryFolder } from '../../test/kit/project'
import { folderDialogs, listFolders, makeFolder, pickInSystemDialog } from './dialogs'

let folder: string

beforeEach(async () => {
  folder = await temporaryFolder()
})

const TITLE = `-e "; touch /tmp/x; $(touch /tmp/x) 'Où ?'`

test.runIf(process.platform === 'linux')('the first dialog program that works asks the person', async () => {
  setEnvironment({ PATH: folder, HOME: folder })
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const install = (program: string, script: string): void =>
    writeFileSync(join(folder, program), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  expect(await pickInSystemDialog(TITLE)).toBeUndefined()
  expect(log).not.toHaveBeenCalled()

  install('kdialog', 'echo "$PWD/$1/"')
  expect(await pickInSystemDialog(TITLE)).toBe(join(folder, `--title=${TITLE}`))
  install('zenity', 'exit 1')
  expect(await pickInSystemDialog(TITLE)).toBeNull()
  install('zenity', 'exit 255')
  expect(await pickInSystemDialog('')).toBe(join(folder, '--title='))
  expect(log).toHaveBeenCalledOnce()
})

test.each(['darwin', 'win32', 'linux'] as const)('on %s the title is no part of a script', platform => {
  for (const { args, env } of folderDialogs(TITLE, platform)) {
    const values = [...args, ...Object.values(env ?? {})]
    const holding = values.filter(value => value?.includes(TITLE))
    expect([[TITLE], [`--title=${TITLE}`]]).toContainEqual(holding)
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

  const list = listFolders(null)
  expect(list.folders.map(({ name }) => name)).toEqual(['a link', 'B9', 'b10', 'new'])
  expect(listFolders(list.folders[1]?.path ?? '')).toEqual({
    path: join(folder, 'B9'),
    parent: folder,
    folders: [],
  })
  expect(listFolders('/').parent).toBeNull()
  rmSync(folder, { recursive: true })
  expect(() => listFolders(folder)).toThrow('ENOENT')
})
