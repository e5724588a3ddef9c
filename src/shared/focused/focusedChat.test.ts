/*
 * Checks that what an owner reads in the Focused chat is free of the app's inner terms, and that
 * the chat leaves out rows that would repeat themselves. Raw errors and notes go in as the app or
 * its tools word them, and the tests look for a plain sentence, a fix or a technical mark. The
 * list functions are also held to returning the very same array when there is nothing to drop.
 */
import { expect, test } from 'vitest'
import { reviewMark } from '../board/reviewMarks'
import type { ChatMessage } from '../chat/chat'
import { plainTurnError } from '../chat/turnErrors'
import { capQuestion } from '../planning/run/blockers'
import {
  dayLabel,
  looksLikeWorkingNotes,
  onceEachJob,
  plainParkText,
  plainProblem,
  technicalNote,
  withoutFailedJobs,
} from './focusedChat'

// Each row has the raw text, a part of the plain sentence and the fix that goes with it. Words
// inside a job's title or a folder's path must not decide the reading: “Subscription” in a title
// gives no sentence, and "Shop 401" is a missing folder, not a sign-in problem. In “Gift tokens”
// the reason after the colon does count.
test.each([
  ['Stopped.', undefined, undefined],
  ['That folder is empty.', undefined, undefined],
  ["error: ChatGPT couldn't take this job on your plan", 'ChatGPT couldn', undefined],
  ['The model gpt-9 is not supported', 'Your AI plan couldn', undefined],
  ['A newer version is needed', 'out of date', 'update'],
  ['Paused until 4:51 PM (5h limit)', 'at 4:51 pm.', undefined],
  ['Paused until tomorrow', 'when it resets', undefined],
  ['401 Unauthorized', 'signed you out', 'signin'],
  ['Invalid API key · Fix external API key', 'Your API key', 'connect'],
  ['Paused: the daily budget of $10 is used up', 'enough for today', undefined],
  ["Paused: you've used your $50.00 monthly budget for this team.", 'next month', undefined],
  ['Stopped: over its budget', 'used more than planned', undefined],
  ["Claude Code isn't installed.", "isn't connected", 'connect'],
  ['Not logged in · Please run /login', "isn't connected", 'connect'],
  ['API Error 529 overloaded', 'Something went wrong', undefined],
  ['Credit balance is too low', 'no credit left', undefined],
  ['“Designing the “Subscription” logo” has no agent to retry it.', undefined, undefined],
  ['Blocked “Gift tokens”: 401 Unauthorized', 'signed you out', 'signin'],
  ["Couldn't open “Menu” for review: GitHub wants you to sign in again.", undefined, undefined],
  [
    "Merged “Menu” into dev, but couldn't push dev: Authentication failed for 'https://example.com/'",
    undefined,
    undefined,
  ],
  ['spawn ENOENT', 'Something went wrong', undefined],
  ["New chat messages can't be saved (ENOSPC).", 'out of disk space', undefined],
  ['API Error: write failed, no space left on device', 'out of disk space', undefined],
  [
    "The folder /mnt/Shop 401 isn't there. The work goes on by itself",
    'Jobs then go on by themselves',
    undefined,
  ],
  ['The folder C:\\token is another one now, so nothing is written there.', "folder isn't there", undefined],
  ['PDF is password protected. Try using a CLI tool to convert it.', 'has a password', undefined],
  ['API Error: an image in the conversation could not be processed', 'as PNG or JPG', undefined],
])('the error "%s" reads plainly', (text, part, fix) => {
  const plain = plainTurnError(text)
  // A row without a part expects no sentence at all. The others compare just a fragment, so the
  // wording around it may change.
  expect(plain?.sentence).toEqual(part === undefined ? undefined : expect.stringContaining(part))
  // The fix is compared in every row, so one that turns up where none is listed fails too.
  expect(plain?.fix).toBe(fix)
})

test('notes about branches and earlier runs are technical', () => {
  // Whatever is passed as the rest goes over the note's own fields, so a test can set the
  // technical flag itself.
  const isTechnical = (text: string, rest?: object) => technicalNote({ kind: 'note', text, ...rest })
  expect(isTechnical('Switched the project to dev (from main) for “A card”.')).toBe(true)
  expect(isTechnical("“A” runs on x: the project has uncommitted changes, so it didn't switch to y.")).toBe(
    true,
  )
  expect(isTechnical('Closed the earlier run of “A”: the card was started again.')).toBe(true)
  expect(isTechnical('Switched to Opus.')).toBe(false)
  expect(isTechnical('Merged “A” into dev.', { technical: true })).toBe(true)
  // The word "branch" becomes "copy" in the app's own sentence but stays in the quoted title,
  // which is the owner's wording.
  expect(plainProblem("Couldn't undo “New branch”: its branch is in use.")).toBe(
    "Couldn't undo “New branch”: its copy is in use.",
  )
  const push = "Merged “Menu” into dev, but couldn't push dev: ! [rejected]\nhint: Updates were rejected"
  // The pattern allows no line break, so the second line of the push error can't slip through to
  // the owner.
  expect(plainProblem(push)).toMatch(
    /^The team's finished work is saved [^\n]*Ask your manager to see why\.$/,
  )
  // No colon may follow "is finished", which keeps out the reason with its command to run.
  expect(plainProblem("Couldn't open “Menu” for review: Run “gh auth login”.")).toMatch(
    /^“Menu” is finished, [^:]*\.$/,
  )
  // The branch's name goes together with the words that lead up to it, and the sentence still has
  // to end properly.
  expect(plainParkText('That counts. What was done here is kept on the branch halvo/menu-1.')).toBe(
    'That counts. What was done here is kept.',
  )
  // The tool's name is dropped, while the waiting time and the closing question stay.
  expect(plainParkText('Wanted to use Bash, and nobody answered for 10 minutes. Go on?')).toBe(
    'Stopped waiting for an answer: nobody answered for 10 minutes. Go on?',
  )
})

// The texts lack their first word, "Autopilot", which the test puts in front. The spending limit
// comes from capQuestion itself, so this row follows that function if its wording changes.
test.each([
  [
    'planning failed at “Planning”: The planner finished without a plan.',
    "The plan couldn't start, because your manager didn't finish preparing it. Press Go",
  ],
  ['planning failed: The app was closed while it planned.', "The plan couldn't start: The app was closed"],
  [
    `paused: ${capQuestion(10)} Turns under way finish. Raise the cap.`,
    'The team reached your spending limit',
  ],
  ['paused: Not logged in. Nothing starts until you sign in.', 'The team stopped: Not logged in.'],
])('an owner never reads of a run: "Autopilot %s"', (text, plain) => {
  const said = plainProblem(`Autopilot ${text}`)
  expect(said).toContain(plain)
  // The word boundary after "cap" lets longer words that begin with it pass, such as "capture".
  expect(said).not.toMatch(/autopilot|planner|cap\b/i)
})

test("an owner, who has no board of sprints, reads where a goal's budget can be answered", () => {
  const used =
    'Sprint paused: "Two branches" has used its $2.00 budget. Raise the budget on the board to go on.'
  // The goal's title keeps its word "branches", and its straight quotes become curly ones.
  expect(plainProblem(used)).toBe(
    'The goal “Two branches” has used its $2.00 budget. What that stops waits under Needs you.',
  )
})

test('a reply that speaks to nobody reads as working notes', () => {
  // Three sentences of 55 characters with their spaces and a last one of 13 make 178. The variants
  // below each change one thing: cut to 100 characters, made a list item, ended with a question,
  // or given a sentence in the first person.
  const notes = `${'The agent looked at the files and weighed the options. '.repeat(3)}It chose one.`
  expect(looksLikeWorkingNotes(notes)).toBe(true)
  for (const other of [notes.slice(0, 100), `- ${notes}`, `${notes} Fine?`, `${notes} I’ll go on.`]) {
    // The second argument of expect is shown on failure and tells which variant it was.
    expect(looksLikeWorkingNotes(other), other).toBe(false)
  }
})

test('each job keeps the row of its latest run', () => {
  const row = (id: string, taskId: string): ChatMessage => ({ id, at: 0, kind: 'task', taskId })
  const chat = [row('1', 'a'), row('2', 'b'), row('3', 'a'), row('4', 'gone')]
  // Rows 1 and 3 belong to job "a", so the later one stays, in its own place after row 2. Row 4
  // has no key, and it is dropped.
  const kept = onceEachJob(chat, ({ taskId }) => (taskId === 'gone' ? undefined : taskId))
  expect(kept.map(({ id }) => id)).toEqual(['2', '3'])
  const once = chat.slice(1, 3)
  // Rows 2 and 3 are of different jobs, so nothing is dropped and toBe asks for the same array,
  // not an equal copy.
  expect(onceEachJob(once)).toBe(once)
})

test('a job that failed is told once, and all else that went wrong', () => {
  const row = (taskId: string): ChatMessage => ({ id: taskId, at: 0, kind: 'task', taskId })
  const error = (id: string, text = 'API Error 500'): ChatMessage => ({
    id,
    at: 0,
    kind: 'note',
    tone: 'error',
    text,
    endsTurn: true,
  })
  const asked: ChatMessage = { id: 'asked', at: 0, kind: 'user', text: 'And?' }
  const chat = [
    row('own'),
    error('1'),
    error('2', '401 Unauthorized'),
    asked,
    error('3'),
    row('other'),
    error('4'),
  ]
  // Only error 1 goes, as it follows the row of the job that failed. Error 2 has another text, 3
  // comes after the owner's message, and 4 follows a job that didn't fail.
  const kept = withoutFailedJobs(chat, ({ taskId }) => taskId === 'own')
  expect(kept.map(({ id }) => id)).toEqual(['own', '2', 'asked', '3', 'other', '4'])
  expect(withoutFailedJobs(kept, () => false)).toBe(kept)
})

test('days have names', () => {
  // Months count from 0 in a Date, so 11 is December. The times are local ones.
  const at = (...date: [number, number, number, number]) => new Date(...date).getTime()
  const now = at(2026, 11, 26, 9)
  // Calendar days count, not spans of 24 hours: midnight on the 25th is 33 hours before now and
  // still "Yesterday", and a later hour of the same day is "Today". The year is added when it
  // differs from the present one.
  expect(
    [at(2026, 11, 26, 23), at(2026, 11, 25, 0), at(2026, 11, 14, 5), at(2020, 11, 14, 5)].map(day =>
      dayLabel(day, now),
    ),
  ).toEqual(['Today', 'Yesterday', 'Mon, Dec 14', 'Mon, Dec 14, 2020'])
})

test('a finished job says how it was checked', () => {
  const review = { verdict: 'pass', by: 'qa', notes: '', at: 0 } as const
  const agents = [{ id: 'qa', name: 'Quinn' }]
  // The note that nothing was checked wins over a review that passed.
  expect(reviewMark({ review, doneNote: 'Done · not checked' }, agents)).toBe('Not checked')
  expect(reviewMark({ review }, agents)).toBe('Checked by Quinn')
  // The reviewer's id isn't in the empty list, so a general name stands in.
  expect(reviewMark({ review }, [])).toBe('Checked by your checker')
  expect(reviewMark({ doneNote: "Done · Sam wasn't sure about the date" }, [])).toBe(
    "Sam wasn't sure about the date",
  )
  // A plain approval adds nothing worth showing, so there is no mark.
  expect(reviewMark({ doneNote: 'Done · approved' }, [])).toBeUndefined()
})
