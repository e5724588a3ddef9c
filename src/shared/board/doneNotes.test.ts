import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import type { BoardCard } from './board'
import { doneByPerson, NO_CHANGES_NOTE, withoutNote } from './doneNotes'
import { reviewMark, uncheckedDone } from './reviewMarks'

const TAKEN = { assignee: 'me', takenOver: true } as const
const WITHOUT = withoutNote('Ada')

test.each<[string, Partial<BoardCard>, string | undefined]>([
  ['was theirs from the start', { assignee: 'me' }, 'You did it'],
  ['a teammate did', { assignee: 'person:Ana' }, 'Ana did it'],
  ['they took over', { ...TAKEN, doneNote: WITHOUT }, 'You did it'],
  [
    'they took over when no files had changed',
    { ...TAKEN, taskId: 't', doneNote: NO_CHANGES_NOTE },
    'You did it',
  ],
  ['they took back from its agent', { assignee: 'ada', taskId: 't', doneNote: WITHOUT }, WITHOUT],
  ['they still do', { ...TAKEN, taskId: 't', column: 'doing' }, undefined],
  ['they got once its work had landed', { ...TAKEN, taskId: 't', landedAs: 'c0ffee' }, undefined],
  ['they only answer for', { assignee: 'me', taskId: 't' }, undefined],
  ['its agent did', { assignee: 'ada', taskId: 't', doneNote: 'Done' }, undefined],
])("an agent's check counts only for what it did: a job that %s", (_, fields, didIt) => {
  const review = { verdict: 'pass', by: 'qa', notes: '', at: 0 } as const
  const job = card('Menu', { column: 'done', ...fields })
  expect(doneByPerson(job)).toBe(didIt)
  expect(reviewMark({ ...job, review }, [{ id: 'qa', name: 'Priya' }])).toBe(
    didIt ? undefined : 'Checked by Priya',
  )
  expect(uncheckedDone(job, [task('t', 'done')])).toBe(!didIt && job.column === 'done')
})

test.each([{ doneNote: 'Unfinished' }, { doneNote: 'Merged into “Flyer”', mergedInto: 'flyer' }])(
  'nobody did a job that was closed with %o',
  fields => expect(doneByPerson(card('Menu', { column: 'done', assignee: 'me', ...fields }))).toBeUndefined(),
)
