/*
 * Checks that links in a project's data folder don't lead an office to files outside the project.
 * The tests build real links and a pipe on disk, with "PRIVATE" in an outside file as the text
 * that must neither show up nor change. The first opens such a clone, the second also tries to
 * write through the links. The last swaps the data folder itself under an open office, and checks
 * that the office goes on and writes its board back.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { execFileSync } from 'node:child_process'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { appendChangelog } from '../../../src/main/files/project/changelog'
import { flushSaves, writeText } from '../../../src/main/files/store'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject } from '../../kit/project'

test('a clone whose files are links to a pipe or a private file opens, and gives nothing away', async () => {
  const { folder } = await temporaryProject()
  const home = await temporaryFolder()
  writeFileSync(join(home, 'key'), 'PRIVATE')
  // Opening a pipe to read waits until somebody writes to it. A plain read of one of these links
  // would hang and never give an error.
  execFileSync('mkfifo', [join(home, 'pipe')])
  const links = {
    key: ['AGENTS.md', '.halvo/notes/key.md'],
    pipe: ['.halvo/board.json', '.halvo/settings.json', '.halvo/agents/ann.md', '.halvo/notes/pipe.md'],
  }
  for (const [target, names] of Object.entries(links)) {
    for (const link of names.map(name => join(folder, name))) {
      mkdirSync(dirname(link), { recursive: true })
      symlinkSync(join(home, target), link)
    }
  }
  const { office } = await openOffice({ folder })
  // Neither the private file nor the pipe became a note. AGENTS.md is a link as well, so the
  // lead's instructions are searched for the private text.
  expect(office.notes).toEqual([])
  expect(office.systemPromptFor(office.mustGet(office.leadId).config)).not.toContain('PRIVATE')
})

test('nothing outside the project is read, copied or written through a link in its data folder', async () => {
  const { folder } = await temporaryProject()
  const home = await temporaryFolder()
  const data = join(folder, '.halvo')
  mkdirSync(join(data, 'agents'), { recursive: true })
  writeFileSync(join(home, 'key'), 'PRIVATE')
  for (const name of ['board.json', 'changelog.jsonl', 'agents/ann.md'])
    symlinkSync(join(home, 'key'), join(data, name))
  // Here the folder is the link, so a file below it looks like a plain path and still ends up
  // outside.
  symlinkSync(home, join(data, 'notes'))

  const { office } = await openOffice({ folder })
  // Saving a card makes the office write its board, which is a link. The refusal arrives as a
  // message in the lead's chat instead of ending the office.
  office.act({ type: 'card_save', card: { id: 'menu', title: 'Write the menu' } })
  const said = () => JSON.stringify(office.chatOf(office.leadId).list)
  await expect.poll(said).toMatch(/The board can't be saved \(.*board.json leads out/)
  // Pending writes are pushed out now, so that the checks below see whatever they would have done.
  office.writeBack()
  flushSaves()
  expect(() => appendChangelog(folder, { kind: 'note', agentId: 'lead', summary: 'Hi' })).toThrow('leads out')
  expect(() => writeText(join(data, 'notes', 'new.md'), 'Hi')).toThrow('leads out')

  expect(office.agents.has('ann')).toBe(false)
  // The outside folder still holds its one file with the same text. No backup was made in the
  // project either, as that would have copied the private text into it.
  expect(readdirSync(home)).toEqual(['key'])
  expect(readFileSync(join(home, 'key'), 'utf8')).toBe('PRIVATE')
  expect(readdirSync(data).filter(name => name.includes('backup'))).toEqual([])
})

test('a checkout that brings a file in the data folder’s place, or links in a circle, ends nothing', async () => {
  const project = await temporaryProject({ files: { '.halvo/board.json': '{"cards":[]}' } })
  const { office } = await openOffice(project)
  const data = join(project.folder, '.halvo')
  office.act({ type: 'card_save', card: { id: 'menu', title: 'Write the menu' } })
  // The board is written out before the folder goes, so the later failure comes from the file in
  // its place.
  office.flushBoard()
  rmSync(data, { recursive: true })
  writeFileSync(data, 'A file')
  await expect
    .poll(() => JSON.stringify(office.chatOf(office.leadId).list))
    .toContain("can't write them back")

  rmSync(data)
  mkdirSync(join(data, 'notes'), { recursive: true })
  // The link points to its own name, so following it never arrives anywhere and the system gives
  // an error.
  symlinkSync('round.md', join(data, 'notes', 'round.md'))
  await project.write({ '.halvo/notes/hours.md': 'Nine to five' })
  // The note beside the circular link is still read, and the link itself is left out.
  await expect.poll(() => office.notes.map(({ id }) => id)).toEqual(['hours'])
  // Nobody puts the board file back, so the card can only come from the office's memory. A file
  // that isn't there yet becomes an error text that doesn't match, and the poll goes on.
  await expect.poll(() => project.read('.halvo/board.json').catch(String)).toContain('Write the menu')
})
