/*
 * Pins down rules that the board and the documents share: reading an answer to a parked card,
 * telling people from agents, and deciding whose review a card waits for. The review cases build
 * on each other, since needsMyReview first asks awaitingPerson for a name and then matches it to
 * whoever is at this computer. The rest covers agents' documents, the wording of file sizes and
 * limits, and who counts as a teammate.
 */
import { expect, test } from 'vitest'
import { fileTooBig, megabytes, storageFull, storageSize, storageUsed } from '../documents/files'
import { isAgentDoc } from '../documents/notes'
import { parkChoice } from './board'
import {
  awaitingPerson,
  isPerson,
  needsMyReview,
  otherMembers,
  personName,
  showsTeamChat,
  toPeople,
} from './people'

const GB = 1024 ** 3

test.each([
  [' carry ON ', 'Carry on'],
  ['Stop, Unfinished', 'Stop, unfinished'],
  ['allow once', 'Allow once'],
  ['send back', 'Back to To do'],
  ['Close', 'Stop, unfinished'],
  ['carry on, but leave the tests', undefined],
])('the answer "%s" to a parked card chooses %s', (answer, choice) => {
  // Case and outer blanks don't matter, but the whole answer has to be a choice: "carry on" with a
  // condition after it chooses nothing.
  expect(parkChoice(answer)).toBe(choice)
})

test('saved people are read from today’s records and from older plain names', () => {
  const ben = { name: ' Ben ', role: 'QA', userId: 'u1' }
  // Names are trimmed before blank ones are dropped, so " Ben " stays as "Ben" and "  " goes. An
  // entry without a name of type string goes too, while a kept record keeps its role and account.
  expect(toPeople(['Ana', ben, { name: '  ' }, { role: 'QA' }, 7, null])).toEqual([
    { name: 'Ana' },
    { name: 'Ben', role: 'QA', userId: 'u1' },
  ])
  // A lone string isn't a list, so it gives no people instead of one.
  expect(toPeople('Ana')).toEqual([])
  expect(toPeople(undefined)).toEqual([])
})

test.each([
  ['me', true, 'Me'],
  ['person:Ana Li', true, 'Ana Li'],
  ['engineer', false, undefined],
  ['', false, undefined],
  [undefined, false, undefined],
])('the assignee %s', (assignee, person, name) => {
  expect(isPerson(assignee)).toBe(person)
  // personName cuts off seven characters without looking at them, so isPerson has to come first:
  // "engineer" would come out as "r".
  expect(isPerson(assignee) ? personName(assignee) : undefined).toBe(name)
})

const review = (verdict: 'pass' | 'fail' | 'running') => ({ verdict, notes: '', by: 'reviewer', at: 1 })
/**
 * Ana's decision holds only while the card still has the task she sent back. With task "a" nobody
 * is awaited; once the card has task "b", she is awaited again.
 */
const SENT_BACK = {
  reviewer: 'person:Ana',
  review: { ...review('fail'), by: 'person:Ana', sentBack: 'a' },
}

test.each([
  ['a person’s review', { column: 'review', reviewer: 'person:Ana' }, {}, 'Ana'],
  ['the project’s own reviewer', { column: 'review' }, { reviewDefault: 'person:Ben' }, 'Ben'],
  [
    'the card’s reviewer first',
    { column: 'review', reviewer: 'agent' },
    { reviewDefault: 'person:Ben' },
    undefined,
  ],
  ['not in Review yet', { column: 'doing', reviewer: 'person:Ana' }, {}, undefined],
  [
    'an agent reviews first',
    { column: 'review', reviewer: 'person:Ana', review: review('running') },
    { reviewMode: 'agent+human' },
    undefined,
  ],
  [
    'and has passed it',
    { column: 'review', reviewer: 'person:Ana', review: review('pass') },
    { reviewMode: 'agent+human' },
    'Ana',
  ],
  ['sent back on another computer', { column: 'review', taskId: 'a', ...SENT_BACK }, {}, undefined],
  ['and done anew since', { column: 'review', taskId: 'b', ...SENT_BACK }, {}, 'Ana'],
] as const)('a card waits on a person: %s', (_case, card, settings, name) => {
  expect(awaitingPerson(card, settings)).toBe(name)
})

test('a card needs my review when the person it waits on has my account', () => {
  const card = { column: 'review', reviewer: 'person:ana' } as const
  const ana = { userId: 'u1', people: [{ name: 'Ana', userId: 'u1' }] }
  // The match is by name and ignores case: "ana" on the card finds "Ana" among the people.
  expect(needsMyReview(card, ana)).toBe(true)
  expect(needsMyReview({ ...card, reviewer: 'person:Ben' }, ana)).toBe(false)
  expect(needsMyReview({ ...card, reviewer: 'me' }, ana)).toBe(true)
  // With an agent as reviewer no person is awaited, so the answer falls to asksOwner, which says
  // no without a report.
  expect(needsMyReview({ ...card, reviewer: 'agent' }, ana)).toBe(false)
  // Ben's computer asks Ben, whomever the settings on Ana's name.
  const report = { text: '', files: [], at: 'person:Ben', asks: true } as const
  // The card names no reviewer and its report asks the owner, so the default reviewer in these
  // settings is passed over. The work is at Ben's, not at "me", and so it isn't for Ana to review.
  expect(needsMyReview({ column: 'review', report }, { ...ana, reviewDefault: 'person:Ana' })).toBe(false)
})

test('whoever works alone does every review that a person is to do', () => {
  const alone = { people: [], alone: true }
  const reviews = ['person:Ana', 'me', 'agent', undefined].map(reviewer =>
    needsMyReview({ column: 'review', reviewer }, alone),
  )
  expect(reviews).toEqual([true, true, false, false])
  expect(needsMyReview({ column: 'doing', reviewer: 'me' }, alone)).toBe(false)
  // Merging is looked at before anything else, so even working alone doesn't bring an approved
  // card back.
  expect(needsMyReview({ column: 'review', reviewer: 'me', merging: true }, alone)).toBe(false)
})

test.each([
  ['an agent’s document', { ownerId: 'writer' }, true],
  ['one known by its source only', { source: { kind: 'card', cardId: 'c1' } }, true],
  ['an agent’s note for the team', { ownerId: 'writer', team: true }, false],
  ['the person’s own note', {}, false],
] as const)('documents: %s', (_case, note, document) => {
  expect(isAgentDoc(note)).toBe(document)
})

test('sizes are rounded up in megabytes and to the nearest tenth in gigabytes', () => {
  // A megabyte is 1024 × 1024 bytes here. 53,000,000 bytes are about 50.54 of them, shown as 50.6,
  // so a file just over the limit never reads as being at it.
  expect([1, 52_428_800, 53_000_000].map(megabytes)).toEqual(['0.1 MB', '50 MB', '50.6 MB'])
  // One byte below a gigabyte is still told in megabytes and rounds up to 1024.
  expect([GB - 1, GB, 2.12 * GB].map(storageSize)).toEqual(['1024 MB', '1 GB', '2.1 GB'])
})

test('a file that is too big, or has no room, is refused in one sentence', () => {
  const use = { used: 2.12 * GB, quota: 5 * GB }
  expect(fileTooBig('report.pdf', 53_000_000)).toBe('"report.pdf" is 50.6 MB. Files can be up to 50 MB.')
  expect(storageUsed(use)).toBe('2.1 GB of 5 GB used')
  expect(storageFull('a.pdf', use)).toBe(
    `There's no room for "a.pdf": your team's files are at their limit (2.1 GB of 5 GB used). Delete files you don't need to make room.`,
  )
  // Without the usage numbers the sentence leaves out its brackets.
  expect(storageFull('a.pdf')).toContain('at their limit. Delete')
})

test('teammates are counted once, without the person, and open the team chat of shared projects', () => {
  const rows = ['a', 'b', 'b', 'me', '', null].map(user_id => ({ user_id }))
  // "b" counts once though it has two rows, and the person, the empty id and null don't count,
  // which leaves "a" and "b".
  expect(otherMembers(rows, 'me')).toBe(2)

  const share = { teamId: 't', remoteId: 'p', teamName: 'Team' }
  expect(showsTeamChat({ signedIn: true, teammates: 2 }, { share })).toBe(true)
  expect(showsTeamChat({ signedIn: true, teammates: 2 }, {})).toBe(false)
  // An unknown number of teammates counts as none.
  expect(showsTeamChat({ signedIn: true }, { share })).toBe(false)
  expect(showsTeamChat({ signedIn: false, teammates: 2 }, { share })).toBe(false)
})
