/*
 * Reads, saves and lists files on a real disk, with links, a pipe and a device among them, so it
 * needs a Unix system. The first three tests only read from one project that is filled once before
 * them. The later ones make projects of their own, because they change files or need an exact set
 * of them. Checkouts lie in one folder for all tests, under different names so that they don't
 * meet.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, symlinkSync } from 'node:fs'
import { chmod, mkdir, readdir, readlink, rename, stat, symlink, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { codeFiles } from './codeFiles'
import { worktreesFolder } from './dataDir'
import { existingFiles, readEditorFile, writeEditorFile } from './editorFiles'

/**
 * The largest size that is still read, in bytes: "full.txt" has exactly this many and "over.txt"
 * one more.
 */
const LIMIT = 2_097_152

let folder: string

beforeAll(async () => {
  const outside = await temporaryFolder()
  const project = await temporaryProject({
    git: false,
    files: {
      'docs/plan.md': '\uFEFF# Plan\n',
      'full.txt': 'x'.repeat(LIMIT),
      'over.txt': 'x'.repeat(LIMIT + 1),
      'picture.png': Uint8Array.from([137, 80, 78, 71, 0, 0]),
      // Saved as UTF-8, its letters would be lost.
      'latin1.txt': Buffer.from('Un café', 'latin1'),
    },
  })
  folder = project.folder
  symlinkSync(outside, join(folder, 'elsewhere'))
  // Reading this device never comes to an end, so a reader that followed the link would hang.
  symlinkSync('/dev/zero', join(folder, 'zero'))
  symlinkSync('docs/plan.md', join(folder, 'link.md'))
  // Opening a pipe waits for a writer, so it has to be refused by its kind before anything opens
  // it.
  execFileSync('mkfifo', [join(folder, 'pipe')])
  mkdirSync(join(worktreesFolder(), 'card'), { recursive: true })
  execFileSync('cp', [join(folder, 'docs/plan.md'), join(worktreesFolder(), 'card/plan.md')])
})

test('a text is read as it is, also through a link and from a card’s checkout', async () => {
  // The byte order mark has to survive, or a save would drop it from the file. The decoder keeps
  // it only because textOf sets ignoreBOM.
  const plan = { content: '\uFEFF# Plan\n', mtime: expect.any(Number) }
  expect(await readEditorFile(folder, 'docs/plan.md')).toEqual({ path: 'docs/plan.md', ...plan })
  // A full path comes back relative to the project, and under the link's own name instead of its
  // target's.
  expect(await readEditorFile(folder, join(folder, 'link.md'))).toEqual({ path: 'link.md', ...plan })
  // A checkout lies outside the project's folder, so its path stays whole, also when it was asked
  // for with "~".
  const inCheckout = join(worktreesFolder(), 'card/plan.md')
  for (const path of [inCheckout, inCheckout.replace(homedir(), '~')]) {
    expect(await readEditorFile(folder, path)).toEqual({ path: inCheckout, ...plan })
  }
  expect((await readEditorFile(folder, 'full.txt')).content).toHaveLength(LIMIT)
})

test('what is too large or no text comes without its content', async () => {
  expect(await readEditorFile(folder, 'over.txt')).toMatchObject({ content: '', tooLarge: true })
  // The picture is caught by its zero bytes. The other has none, but its last byte, 0xE9, begins a
  // sequence in UTF-8 that never ends, so the strict decoder throws.
  for (const file of ['picture.png', 'latin1.txt']) {
    expect(await readEditorFile(folder, file)).toMatchObject({ content: '', binary: true })
  }
})

// The device is refused for where its link leads, before its kind is looked at. The pipe lies in
// the project and gets as far as the check for regular files.
test.each([
  ['../other/file', "That file isn't inside this project."],
  ['elsewhere/key', "That file isn't inside this project."],
  ['zero', "That file isn't inside this project."],
  ['docs', "That's a folder."],
  ['gone.md', "That file doesn't exist."],
  ['pipe', "pipe isn't a regular file."],
])('%s is refused: %s', async (path, sentence) => {
  await expect(readEditorFile(folder, path)).rejects.toThrow(sentence)
})

test('the editor stays in the project and its cards’ checkouts, wherever links lead', async () => {
  const { folder } = await temporaryProject({ files: { 'src/a.js': 'export const a = 1\n' } })
  const outside = await temporaryFolder()
  await writeFile(join(outside, 'secret.md'), 'secret')
  await symlink(join(outside, 'secret.md'), join(folder, 'notes.md'))
  await symlink(outside, join(folder, 'linked'))
  await symlink('/dev/zero', join(folder, 'z.js'))
  const checkout = join(worktreesFolder(), 'project', 'card')
  await mkdir(checkout, { recursive: true })
  await writeFile(join(checkout, 'b.js'), 'b')

  const refused = "That file isn't inside this project."
  for (const file of [
    '../x',
    'notes.md',
    'linked/secret.md',
    'z.js',
    '~/.profile',
    join(outside, 'secret.md'),
  ]) {
    await expect(readEditorFile(folder, file)).rejects.toThrow(refused)
    await expect(writeEditorFile(folder, file, 'mine')).rejects.toThrow(refused)
  }
  // The file doesn't exist yet, so the folder it would go in has to be resolved.
  await expect(writeEditorFile(folder, 'linked/new.md', 'mine')).rejects.toThrow(refused)
  // Refusal comes before the temporary copy is made, so not even that may turn up here.
  expect(await readdir(outside)).toEqual(['secret.md'])

  expect(await readEditorFile(folder, join(checkout, 'b.js'))).toMatchObject({ content: 'b' })
  expect(await readEditorFile(folder, join(folder, 'src/a.js'))).toMatchObject({ path: 'src/a.js' })
  // A folder and a link that leads out count as no file, and neither throws.
  expect(existingFiles(folder, ['src/a.js', 'src', 'notes.md', 'gone', join(checkout, 'b.js')])).toEqual([
    true,
    false,
    false,
    false,
    true,
  ])
  expect(await codeFiles(folder)).toEqual([{ path: 'src/a.js', text: 'export const a = 1\n' }])
})

test('a save is whole, keeps mode, links and neighbours, and never covers what others wrote', async () => {
  const project = await temporaryProject({ files: { 'run.sh': 'one', 'run.sh.tmp': 'mine' }, git: false })
  const { folder } = project
  const script = join(folder, 'run.sh')
  await chmod(script, 0o755)
  await symlink('run.sh', join(folder, 'start'))

  const { mtime } = await readEditorFile(folder, 'start')
  const saved = await writeEditorFile(folder, 'start', 'two', mtime)
  // The time is taken from the copy before it is renamed, and renaming keeps it.
  expect(saved).toBe((await stat(script)).mtimeMs)
  expect((await stat(script)).mode & 0o777).toBe(0o755)
  expect(await readlink(join(folder, 'start'))).toBe('run.sh')

  // The file is now at least 5 ms newer than the time given, well over the 1 ms that savable lets
  // pass.
  await expect(writeEditorFile(folder, 'run.sh', 'three', mtime - 5)).rejects.toThrow(/^CHANGED_ON_DISK$/)
  expect(await project.read('run.sh')).toBe('two')
  await writeEditorFile(folder, 'run.sh', 'three')
  // With no file there, the time has nothing to be compared with, and the missing folder is made.
  await writeEditorFile(folder, 'new/file.md', 'new', mtime)
  expect([await project.read('run.sh'), await project.read('new/file.md')]).toEqual(['three', 'new'])

  // Renaming a copy over a read-only file would succeed, so only the look at its mode prevents it.
  await chmod(script, 0o444)
  await expect(writeEditorFile(folder, 'run.sh', 'four')).rejects.toThrow('run.sh is read-only')
  expect(await project.read('run.sh')).toBe('three')
  expect((await readdir(folder)).toSorted()).toEqual(['new', 'run.sh', 'run.sh.tmp', 'start'])

  await rename(folder, `${folder}-moved`)
  await expect(writeEditorFile(folder, 'new/file.md', 'five')).rejects.toThrow('its folder is gone')
  // Making the missing folders for the file would have brought the project's old folder back.
  expect(existsSync(folder)).toBe(false)
  await rename(`${folder}-moved`, folder)
})

test('scripts come with their text up to a limit, without what programs made', async () => {
  const files = {
    'a.ts': 'a',
    'b.mjs': 'bb',
    'c.cts': 'ccc',
    'd.md': '',
    'e.min.js': '',
    'app/vendor/f.js': '',
    'long.js': 'x'.repeat(400_001),
  }
  const { folder } = await temporaryProject({ files })
  const paths = async (...limits: number[]) => (await codeFiles(folder, ...limits)).map(({ path }) => path)
  expect(await paths()).toEqual(['a.ts', 'b.mjs', 'c.cts'])
  expect(await paths(2)).toEqual(['a.ts', 'b.mjs'])
  // The texts have 1, 2 and 3 characters. The third brings the total to 6, over the 5 allowed, and
  // ends the list.
  expect(await paths(10, 5)).toEqual(['a.ts', 'b.mjs'])
})
