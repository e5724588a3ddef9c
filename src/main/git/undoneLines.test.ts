import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { hunksOf, linesOf } from '../../shared/documents/hunks'
import { takeOut } from '../../shared/documents/withoutChange'
import { stagedWithoutUndone } from './undoneLines'

const LONG = Array.from({ length: 4000 }, (_, at) => `${at}\n`).join('')
const ends = (first: string, last: string): string => `${first}\n${LONG}${last}\n`

test.each([
  {
    does: 'takes out a line alone beside one that the person has left out',
    committed: 'a\nb\nc\n',
    before: 'a\nAGENT\nSECRET\n',
    staged: 'a\nAGENT\nc\n',
    after: 'a\nb\nSECRET\n',
    next: 'a\nb\nc\n',
  },
  {
    does: 'keeps a line out that the agent had deleted on disk alone',
    committed: 'a\nb\nc\n',
    before: 'a\nSECRET\n',
    staged: 'a\nb\nc\n',
    after: 'a\nb\nSECRET\n',
    next: 'a\nb\nc\n',
  },
  {
    does: 'brings back a line whose deletion was staged beside the person’s own',
    committed: 'a\nb\nc\nd\n',
    before: 'a\nOWN\nd\n',
    staged: 'a\nOWN\nd\n',
    after: 'a\nb\nOWN\nd\n',
    next: 'a\nb\nOWN\nd\n',
  },
  {
    does: 'takes a photo whole',
    committed: '\0old\n1\n',
    before: '\0agent\n2\n',
    staged: '\0agent\n2\n',
    after: '\0own\n1\n',
    next: '\0own\n1\n',
  },
  {
    does: 'follows the disk in a text that is too long to compare, if all of it was staged',
    committed: ends('a', 'b'),
    before: ends('AGENT', 'OWN'),
    staged: ends('AGENT', 'OWN'),
    after: ends('a', 'OWN'),
    next: ends('a', 'OWN'),
  },
  {
    does: 'leaves out of a long text what the person has left out',
    committed: ends('a', 'b'),
    before: ends('AGENT', `SECRET\n${LONG}MORE`),
    staged: ends('AGENT', `b\n${LONG}c`),
    after: ends('a', `SECRET\n${LONG}MORE`),
    next: ends('a', `b\n${LONG}c`),
  },
])('what is staged after an undo $does', ({ committed, next, ...texts }) => {
  const turn = { found: texts.after, left: texts.before }
  expect(stagedWithoutUndone({ ...texts, turn, committed })).toBe(next)
})

type Lines = readonly string[]

type File = { readonly disk: Lines; readonly staged: Lines; readonly committed: Lines }

/** What somebody does to a file; gives it as it is then. */
type Step = (file: File, newLine: () => string) => File

/** One text with some of the changes that make it another: each bit of `picked` stands for a hunk. */
const partly = (old: Lines, now: Lines, picked: number): Lines => {
  const hunks = hunksOf(old, now).filter((_, at) => (picked >> at) & 1)
  return hunks.reduceRight(
    (lines: Lines, { from, to, lines: fresh }) => lines.toSpliced(from, to - from, ...fresh),
    old,
  )
}

const edit = fc.tuple(fc.nat(6), fc.nat(2), fc.nat(2)).map(([at, gone, fresh]): Step => {
  return (file, newLine) => ({
    ...file,
    disk: file.disk.toSpliced(at, gone, ...Array.from({ length: fresh }, newLine)),
  })
})
const stage = fc.nat(15).map((picked): Step => {
  return file => ({ ...file, staged: partly(file.staged, file.disk, picked) })
})
const putBack = fc.tuple(fc.nat(15), fc.constantFrom('staged', 'committed')).map(([picked, to]): Step => {
  return file => ({ ...file, disk: partly(file.disk, file[to], picked) })
})
const commit = fc.constant<Step>(file => ({ ...file, committed: file.staged }))

const agentSteps = fc.array(fc.oneof(edit, edit, stage), { minLength: 1, maxLength: 4 })
const ownSteps = fc.array(fc.oneof(edit, edit, stage, stage, putBack, commit), { maxLength: 5 })

test('an undo leaves staged all that is the person’s, nothing of the turn’s, and brings nothing else', () => {
  const play = fc.property(ownSteps, agentSteps, ownSteps, (first, turn, since) => {
    let count = 0
    const after = (file: File, steps: readonly Step[], who: string): File =>
      steps.reduce((now, step) => step(now, () => `${who} ${count++}\n`), file)
    const clean = ['a\n', 'b\n', 'c\n', 'd\n', 'e\n']
    const found = after({ disk: clean, staged: clean, committed: clean }, first, 'own')
    const left = after(found, turn, 'agent')
    const now = after(left, since, 'own')
    const text = (lines: Lines): string => lines.join('')
    const undone = takeOut(text(found.disk), text(left.disk), text(now.disk))?.text ?? ''
    const disk = linesOf(undone)
    // Where the person agrees to lose edits, others may change places on disk.
    fc.pre([found, now].every(file => isInOrder(file.disk, disk)))
    const next = linesOf(
      stagedWithoutUndone({
        staged: text(now.staged),
        before: text(now.disk),
        after: undone,
        turn: { found: text(found.disk), left: text(left.disk), staged: text(left.staged) },
        committed: text(now.committed),
        earlier: text(found.staged),
      }),
    )
    const isOnDisk = (line: string): boolean => disk.includes(line)
    const isCommitted = (line: string): boolean => now.committed.includes(line)
    const isLost = (line: string): boolean => now.disk.includes(line) && !isOnDisk(line)
    const isOwn = (line: string): boolean => line.startsWith('own')
    expect({
      agents: next.filter(line => line.startsWith('agent') && !isCommitted(line) && !isOnDisk(line)),
      lost: now.staged.filter(line => isOwn(line) && !next.includes(line) && !isLost(line)),
      unasked: next.filter(line => ![now.staged, disk, now.committed].some(lines => lines.includes(line))),
    }).toEqual({ agents: [], lost: [], unasked: [] })
    // Lines that the turn took away are back.
    if (!first.length && !since.length) expect(next).toEqual(clean)
  })
  fc.assert(play, { seed: 1, numRuns: 1000 })
})

/** Whether two texts have the lines that are in both in the same order, each once. */
const isInOrder = (one: Lines, other: Lines): boolean =>
  one.filter(line => other.includes(line)).join('') === other.filter(line => one.includes(line)).join('')
