/*
 * Checks how notes become Markdown files and come back, including files that people, other
 * programs or a git merge have left behind. The tests write some files by hand and compare both
 * the parsed notes and the raw text. Whether something has changed is judged against marks that
 * the module keeps for each folder, so the order of reading, writing and asking matters in those
 * tests.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import type { Note } from '../../../shared/documents/notes'
import { deleteNote, joinedNote, notesChanged, notesDir, readNotes, writeNote } from './noteFiles'

let folder: string

beforeEach(async () => {
  folder = await temporaryFolder()
  // Made beforehand because many tests put files there by hand before the app writes any.
  mkdirSync(notesDir(folder), { recursive: true })
})

const fileOf = (id: string): string => join(notesDir(folder), `${id}.md`)

/**
 * The colon in the title would break the YAML without quotes, and the blank lines around the body
 * are there to be trimmed.
 */
const note: Note = {
  id: 'n1',
  title: '007: plan',
  body: '\n\nHello\n\n',
  cardIds: ['c1'],
  createdAt: 5,
  updatedAt: 6,
}

test('a note is written for people and reads back the same', () => {
  // The blank line in front goes, but the four spaces stay, since they make the line a code block
  // in Markdown. The blank lines at the end shrink to one line break.
  const document: Note = {
    ...note,
    body: '\n    code\n\nHello\n\n',
    ownerId: 'writer',
    source: { kind: 'card', cardId: 'c1' },
    kind: 'document',
  }
  writeNote(folder, document)
  // With the `s` flag, `.*` also runs across the lines of the other keys.
  expect(readFileSync(fileOf('n1'), 'utf8')).toMatch(/^---\ntitle: .*\n---\n\n {4}code\n\nHello\n$/s)
  expect(readNotes(folder)).toEqual([
    { ...document, body: '    code\n\nHello\n', updatedBy: 'me', visibility: 'project' },
  ])
})

test('a note is only written if it can be read again', () => {
  // 17 bytes 700,000 times are 11.9 MB, well under the limit.
  const long = { ...note, body: 'A line of a log.\n'.repeat(700_000) }
  writeNote(folder, long)
  expect(readNotes(folder)[0]?.body).toHaveLength(long.body.length)
  // The body alone would just fit into 100,000,000 bytes; the lines above it push the file over.
  // The size is checked before anything is written, so the earlier note survives.
  expect(() => writeNote(folder, { ...note, body: 'x'.repeat(100_000_000) })).toThrow('longer than 100 MB')
  expect(readNotes(folder)[0]?.body).toHaveLength(long.body.length)
})

test('what others keep in a note’s file stays when the app rewrites it', () => {
  writeFileSync(fileOf('n1'), '---\ntags: [a, b] # mine\ntitle: Old\nkind: document\n---\n\nText\n')
  // A key the app doesn't know stays, with its comment. `kind` is one of its own, and goes because
  // this note has none.
  writeNote(folder, note)
  const text = readFileSync(fileOf('n1'), 'utf8')
  expect(text).toContain('tags: [a, b] # mine\n')
  expect(text).not.toContain('kind')
})

test('files by other hands are read as far as they can be', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  writeFileSync(fileOf('plain'), 'Only text.\n')
  // `utimesSync` takes seconds, so 9 becomes 9000 in the note, whose time comes from the file when
  // no `updated` is given.
  utimesSync(fileOf('plain'), 9, 9)
  writeFileSync(fileOf('headed'), '\n## Prices *2027* ##\n\nText')
  utimesSync(fileOf('headed'), 8, 8)
  // Values of the wrong type or an unknown kind count as absent, and the title stays text although
  // it looks like a number.
  writeFileSync(
    fileOf('odd'),
    '---\ntitle: 1234e567\ncards: none\nvisibility: team\nkind: report\nindividual: "yes"\nsource: {kind: chat}\nupdated: 12000\n---\nText',
  )
  writeFileSync(fileOf('menu'), '---\ntags: [a]\ntitle: Menu: summer\nupdated: 10000\n---\nText')
  const damaged = '---\ntitle: [\n<<<<<<< HEAD\n---\nText'
  writeFileSync(fileOf('damaged'), damaged)
  const filledIn = { cardIds: [], updatedBy: 'me', visibility: 'project' }
  // Latest change first: 12,000, 10,000, 9000, 8000. The damaged file is left out without keeping
  // the others from being read.
  expect(readNotes(folder)).toEqual([
    { ...filledIn, id: 'odd', title: '1234e567', body: 'Text', createdAt: 12_000, updatedAt: 12_000 },
    { ...filledIn, id: 'menu', title: 'Menu: summer', body: 'Text', createdAt: 10_000, updatedAt: 10_000 },
    { ...filledIn, id: 'plain', title: 'Untitled', body: 'Only text.\n', createdAt: 9000, updatedAt: 9000 },
    {
      ...filledIn,
      id: 'headed',
      title: 'Prices 2027',
      body: '## Prices *2027* ##\n\nText',
      createdAt: 8000,
      updatedAt: 8000,
    },
  ])
  expect(readFileSync(fileOf('damaged'), 'utf8')).toBe(damaged)
  writeNote(folder, { ...note, id: 'menu', title: 'Menu: summer' })
  expect(readFileSync(fileOf('menu'), 'utf8')).toMatch(/^---\ntags: \[a\]\ntitle: "Menu: summer"\n/)
})

test('a note that two people changed is there in the middle of a merge, with the words of both', () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const conflict = (ours: string, theirs: string): string =>
    `<<<<<<< HEAD\n${ours}\n=======\n${theirs}\n>>>>>>> theirs\n`
  // Both sides changed the time, so the conflict reaches into the frontmatter and not just the
  // text.
  const times = conflict('updated: 7', 'updated: 8')
  const text = `---\ntitle: Menu\n${times}updatedBy: me\n---\n\nSoup\n${conflict('Bread', 'Salad')}Cake\n`
  writeFileSync(fileOf('menu'), text)
  const [menu] = readNotes(folder)
  // The two lookaheads ask for both words in either order.
  expect(menu).toMatchObject({
    title: 'Menu',
    body: expect.stringMatching(/^Soup\n(?=.*Bread)(?=.*Salad).*Cake\n$/s),
  })
  expect(menu?.body).not.toContain('<<<')
  // Reading joins the two sides in memory; the conflict stays in the file until the note is saved.
  expect(readFileSync(fileOf('menu'), 'utf8')).toBe(text)
  if (menu) writeNote(folder, { ...menu, title: 'Lunch' }, menu)
  expect(readNotes(folder)).toMatchObject([{ title: 'Lunch', body: menu?.body }])
})

test.each([
  ['older than those here, which the team has brought', { at: 2, isTeams: true }, 'Leek. Soup.'],
  ['of somebody without a team', { at: 2, isTeams: false }, 'Leek. Soup. Bread.'],
  ['newer than those here', { at: 4, isTeams: true }, 'Leek. Soup. Bread.'],
  ['written by hand, which leaves the time as it was', { at: 1, isTeams: true }, 'Leek. Soup. Bread.'],
])('a note and words from git, %s', (_, { at, isTeams }, body) => {
  // The base is from 1 and mine from 3. With a team, theirs from 2 lies between them, so mine is
  // taken as it is. At 4 or 1 it doesn't, and the texts are merged. The result keeps the time of
  // mine, 3, in all four cases.
  const file = (updated: number, text: string): string => `---\nupdated: ${updated}\n---\n\n${text}\n`
  const sides = { base: file(1, 'Soup.'), mine: file(3, 'Leek. Soup.'), theirs: file(at, 'Soup. Bread.') }
  expect(joinedNote({ ...sides, isTeams })).toBe(file(3, body))
})

test('only changes by other hands count as changes', () => {
  writeNote(folder, note)
  writeNote(folder, { ...note, id: 'n2' })
  // Nothing has been read yet, but the app's own writes are known by their marks.
  expect(notesChanged(folder)).toBe(false)
  writeFileSync(fileOf('n1'), 'Edited')
  expect(notesChanged(folder)).toBe(true)
  readNotes(folder)
  expect(notesChanged(folder)).toBe(false)
  rmSync(fileOf('n1'))
  expect(notesChanged(folder)).toBe(true)
  readNotes(folder)
  // Deleting through the app also drops the remembered mark, so the file isn't missed afterwards,
  // unlike the one removed by hand above.
  deleteNote(folder, 'n2')
  expect(notesChanged(folder)).toBe(false)
})

test('a note that was moved away and comes back as it was has changed', () => {
  // Reading the empty folder starts the record of marks to which `writeNote` then adds the new
  // file.
  readNotes(folder)
  writeNote(folder, note)
  const away = join(folder, 'away.md')
  renameSync(fileOf('n1'), away)
  // This reading no longer sees the file, so its return counts as a change even if its mark is the
  // one the app left.
  readNotes(folder)
  renameSync(away, fileOf('n1'))
  expect(notesChanged(folder)).toBe(true)
  readNotes(folder)
  expect(notesChanged(folder)).toBe(false)
})

// Backslashes are turned into slashes first and then just the last part counts, so each of these
// ids ends at `evil.md` in the notes folder, for writing and deleting alike.
test.each(['../../evil', '..\\..\\evil', '/etc/evil'])('the id %s leads nowhere else', id => {
  writeNote(folder, { ...note, id })
  expect(readNotes(folder)).toMatchObject([{ id: 'evil' }])
  deleteNote(folder, id)
  expect(readNotes(folder)).toEqual([])
})
