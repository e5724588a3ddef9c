import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { temporaryFolder, temporaryProject } from '../../../test/kit/project'
import { worktreesFolder } from './dataDir'
import { readEditorFile } from './editorFiles'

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
    },
  })
  folder = project.folder
  symlinkSync(outside, join(folder, 'elsewhere'))
  symlinkSync('/dev/zero', join(folder, 'zero'))
  symlinkSync('docs/plan.md', join(folder, 'link.md'))
  execFileSync('mkfifo', [join(folder, 'pipe')])
  mkdirSync(join(worktreesFolder(), 'card'), { recursive: true })
  execFileSync('cp', [join(folder, 'docs/plan.md'), join(worktreesFolder(), 'card/plan.md')])
})

test('a text is read as it is, also through a link and from a card’s checkout', async () => {
  const plan = { content: '\uFEFF# Plan\n', mtime: expect.any(Number) }
  expect(await readEditorFile(folder, 'docs/plan.md')).toEqual({ path: 'docs/plan.md', ...plan })
  expect(await readEditorFile(folder, join(folder, 'link.md'))).toEqual({ path: 'link.md', ...plan })
  const inCheckout = join(worktreesFolder(), 'card/plan.md')
  for (const path of [inCheckout, inCheckout.replace(homedir(), '~')]) {
    expect(await readEditorFile(folder, path)).toEqual({ path: inCheckout, ...plan })
  }
  expect((await readEditorFile(folder, 'full.txt')).content).toHaveLength(LIMIT)
})

test('what is too large or no text comes without its content', async () => {
  expect(await readEditorFile(folder, 'over.txt')).toMatchObject({ content: '', tooLarge: true })
  expect(await readEditorFile(folder, 'picture.png')).toMatchObject({ content: '', binary: true })
})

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
