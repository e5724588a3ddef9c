/*
 * Writes agent files into a temporary project, then reads or changes them through the module and
 * compares the result with the text on disk. Reading is tested for defaults, ids and files that
 * are left out; changing is tested for what it must not touch. Exact text matters throughout,
 * since people edit these files by hand as well.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryProject } from '../../../test/kit/project'
import { readAgentFiles, readTeamDir, updateAgentFile } from './agentFiles'
import { SPECIALIST_BUILTIN } from './builtInPrompts'

/**
 * Takes file names relative to the agents' folder and puts them there. `read` goes to the disk
 * anew, so it shows what a change has really written.
 */
const agentsFolder = async (files: Readonly<Record<string, string>>) => {
  const named = Object.entries(files).map(([name, text]) => [`.halvo/agents/${name}`, text])
  const { folder } = await temporaryProject({ files: Object.fromEntries(named), git: false })
  const path = (name: string) => join(folder, '.halvo/agents', name)
  return { folder, path, read: (name: string) => readFileSync(path(name), 'utf8') }
}

// 007 must stay text, as a number would lose its zeros. An unknown permission mode is dropped,
// `lead: 1` counts as yes, and a library link without a version gets 0. The built-in prompt at the
// end is not part of the instructions.
test('reads what a file says, and the rest by default', async () => {
  const { folder, path } = await agentsFolder({
    'ada.md': `---
name: 007
role: Product copy and docs
model: opus
permissionMode: whatever
lead: 1
library: l1
---

Write well.

${SPECIALIST_BUILTIN}
`,
    'bo.md': 'Just text\n',
    'notes.txt': 'No agent',
  })
  const [ada, bo, ...others] = readAgentFiles(folder)
  expect(others).toEqual([])
  expect(ada).toEqual({
    id: 'ada',
    name: '007',
    role: 'Product copy and docs',
    instructions: 'Write well.',
    model: 'opus',
    icon: 'preset:writer',
    orchestrator: false,
    lead: true,
    path: path('ada.md'),
    library: { id: 'l1', version: 0 },
  })
  // Without frontmatter the whole file is instructions, and the name falls back to the file's own.
  expect(bo).toMatchObject({ id: 'bo', name: 'bo', role: '', instructions: 'Just text' })
  expect(readAgentFiles(join(folder, 'nowhere'))).toEqual([])
})

// Where an id is refused, the file name takes its place. "A" differs from the file name "a" by
// case alone, and "broken" belongs to a file that can't be read but still holds its id.
// "constructor" is a valid id, though plain objects inherit a property of that name.
test('an id in a file counts unless it is or looks like another agent’s, or leads elsewhere', async () => {
  const { folder } = await agentsFolder({
    'a.md': '---\nid: 0012\n---\nx',
    'b.md': '---\nid: A\n---\nx',
    'c.md': '---\nid: lead_1\n---\nx',
    'd.md': '---\nid: lead 1\n---\nx',
    'e.md': '---\nid: ../../x\n---\nx',
    'f.md': '---\nid: constructor\n---\nx',
    'g.md': '---\nid: broken\n---\nx',
    'broken.md': '---\nid: a: b\n---\nx',
  })
  // The fourth character from the end is the letter before ".md".
  expect(Object.fromEntries(readTeamDir(folder).sources.map(({ id, path }) => [path.at(-4), id]))).toEqual({
    a: '0012',
    b: 'b',
    c: 'lead_1',
    d: 'd',
    e: 'e',
    f: 'constructor',
    g: 'g',
  })
})

// Each of these could pass for an agent with odd instructions or none. They are reported with a
// reason instead, the file stays as it is, and its neighbour is still read.
test.each([
  ['a conflict in the frontmatter', '---\n<<<<<<< HEAD\nname: A\n=======\nname: B\n>>>>>>> theirs\n---\nx'],
  ['a conflict around all of it', '<<<<<<< HEAD\n---\nname: A\n---\n=======\n>>>>>>> theirs\n'],
  ['one that was cut off', '---\nname: Ada\nrole: Des'],
  ['one that was emptied', ''],
])('leaves out %s', async (_, text) => {
  const { folder, path, read } = await agentsFolder({ 'ada.md': text, 'bo.md': 'x' })
  const { sources, unreadable } = readTeamDir(folder)
  expect(sources.map(({ id }) => id)).toEqual(['bo'])
  expect(unreadable).toEqual([{ path: path('ada.md'), reason: expect.stringMatching(/\w\.$/) }])
  expect(read('ada.md')).toBe(text)
})

/**
 * Holds what is lost when YAML is parsed and written anew: comments, the style of the list, blank
 * lines and indentation.
 */
const FILE = `---
# Hired in spring.
name: Ada
role: Engineer # for now
model: opus
tools: [Read, Grep]
---
Write code.


    indented
`

// A blank name is ignored, while a blank role is written as "". An empty optional field loses its
// line, and a new one goes after the last key. The color needs quotes, or YAML would take "#fff"
// for a comment.
test.each([
  ['nothing', {}, FILE],
  ['a blank name', { name: ' ' }, FILE],
  ['its present text', { instructions: 'Write code.\n\n\n    indented' }, FILE],
  ['name and role', { name: ' Bo ', role: ' ' }, FILE.replace('Ada', 'Bo').replace('Engineer', '""')],
  [
    'an optional field',
    { model: '', color: '#fff' },
    FILE.replace('model: opus\n', '').replace(']\n', ']\ncolor: "#fff"\n'),
  ],
  ['another text', { instructions: `New.\n\n${SPECIALIST_BUILTIN}` }, FILE.replace(/Write[^]*/, '\nNew.\n')],
  ['no text', { instructions: ' ' }, FILE.replace(/Write[^]*/, '')],
])('a change of %s leaves the rest of the file as it is', async (_, patch, expected) => {
  const { path, read } = await agentsFolder({ 'ada.md': FILE })
  updateAgentFile(path('ada.md'), patch)
  expect(read('ada.md')).toBe(expected)
})

test('a library link comes and goes', async () => {
  const { folder, path, read } = await agentsFolder({ 'ada.md': FILE })
  updateAgentFile(path('ada.md'), { library: { id: 'l1', version: 5 } })
  expect(readAgentFiles(folder)[0]?.library).toEqual({ id: 'l1', version: 5 })
  // Null removes the link, and no trace of it may stay behind in the text.
  updateAgentFile(path('ada.md'), { library: null })
  expect(read('ada.md')).toBe(FILE)
})

test('a file that can’t be read is never written', async () => {
  const broken = FILE.replace('name: Ada', 'name: a: b')
  const { path, read } = await agentsFolder({ 'ada.md': broken })
  // The time of the last change shows that not even the same text was written again.
  const { mtimeMs } = statSync(path('ada.md'))
  expect(() => updateAgentFile(path('ada.md'), { name: 'Bo' })).toThrow('valid YAML')
  expect([read('ada.md'), statSync(path('ada.md')).mtimeMs]).toEqual([broken, mtimeMs])
  // A missing file is an error too; a change doesn't create one.
  expect(() => updateAgentFile(path('gone.md'), { name: 'Bo' })).toThrow('ENOENT')
})
