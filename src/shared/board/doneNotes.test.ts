/*
 * Checks who gets the credit for a finished job, and that the review mark and the unchecked state
 * agree with it. Each row goes through all three functions, so a job that a person did shows no
 * checker and doesn't count as unchecked.
 */
import { expect, test } from 'vitest'
import { card } from '../../../test/kit/card'
import { task } from '../../../test/kit/task'
import type { BoardCard } from './board'
import { doneByPerson, NO_CHANGES_NOTE } from './doneNotes'
import { reviewMark, uncheckedDone } from './reviewMarks'

test.each<[string, Partial<BoardCard>, string | undefined]>([
  ['was theirs from the start', { assignee: 'me' }, 'You did it'],
  ['a teammate did', { assignee: 'person:Ana' }, 'Ana did it'],
  ['they took over when no files had changed', { assignee: 'me', doneNote: NO_CHANGES_NOTE }, 'You did it'],
  ['they still do', { assignee: 'me', column: 'doing' }, undefined],
  ['they got once its work had landed', { assignee: 'me', taskId: 't', landedAs: 'c0ffee' }, undefined],
  ['its agent did', { assignee: 'ada', taskId: 't', doneNote: 'Done' }, undefined],
])("an agent's check counts only for what it did: a job that %s", (_, fields, didIt) => {
  const review = { verdict: 'pass', by: 'qa', notes: '', at: 0 } as const
  const job = card('Menu', { column: 'done', ...fields })
  expect(doneByPerson(job)).toBe(didIt)
  expect(reviewMark({ ...job, review }, [{ id: 'qa', name: 'Priya' }])).toBe(
    didIt ? undefined : 'Checked by Priya',
  )
  // The job passed here has no review, so a finished one counts as unchecked unless a person did
  // it. The row still in "doing" is neither.
  expect(uncheckedDone(job, [task('t', 'done')])).toBe(!didIt && job.column === 'done')
})

// Assignee and column alone would give "You did it"; being closed or replaced has to win over
// them.
test.each([{ doneNote: 'Unfinished' }, { doneNote: 'Merged into “Flyer”', mergedInto: 'flyer' }])(
  'nobody did a job that was closed with %o',
  fields => expect(doneByPerson(card('Menu', { column: 'done', assignee: 'me', ...fields }))).toBeUndefined(),
)
