/*
 * Checks how a flat list of messages is cut into turns, how one finished turn is folded, and how
 * turns are gathered into groups. Builders make messages from an id and a time, and `ids` joins
 * the ids, so that an expected turn reads as a short string. The tests of groups compare by
 * identity as well as by content, since a group that is the same object is one that didn't have to
 * be made anew.
 */
import { expect, test } from 'vitest'
import { DAY } from '../../../shared/basics/durations'
import type { ChatMessage } from '../../../shared/chat/chat'
import { duration } from '../../ui/format'
import { groupTurns } from './turnGroups'
import { foldTurn, isBare, keptFirst, segments, toTurns, workLabel } from './turns'

const SECOND = 1000

const user = (id: string, at = 0): ChatMessage => ({ id, at, kind: 'user', text: id })
const reply = (id: string, at = 0): ChatMessage => ({ id, at, kind: 'assistant', text: id })
const tool = (id: string, at = 0): ChatMessage => ({
  id,
  at,
  kind: 'tool',
  name: 'Read',
  summary: '',
  input: '',
  toolUseId: id,
})
const note = (id: string, extra: { tone?: 'error'; keep?: true } = {}): ChatMessage => ({
  id,
  at: 0,
  kind: 'note',
  text: id,
  ...extra,
})
const task = (id: string): ChatMessage => ({ id, at: 0, kind: 'task', taskId: id })
const changes = (id: string): ChatMessage => ({ id, at: 0, kind: 'changes', turnId: id })
/**
 * An absent list counts as empty, so a turn that didn't fold fails a comparison instead of
 * throwing.
 */
const ids = (messages: readonly ChatMessage[] = []) => messages.map(({ id }) => id).join(' ')

test('a message of the person, or the start of a run, opens a turn', () => {
  const chat = [reply('old'), user('u1'), reply('a'), task('t1'), tool('b'), task('t2')]
  // Both tasks are of the same kind; only `t1` opens a turn, because the callback picks it. `old`
  // comes before any head and gets a turn without one.
  const turns = toTurns(chat, message => message.id === 't1')
  expect(turns.map(({ head, items }) => `${head?.id}: ${ids(items)}`)).toEqual([
    'undefined: old',
    'u1: a',
    't1: b t2',
  ])
})

test('a run that no message started leaves the earlier answer in its turn, and the wait out of its time', () => {
  const inRun = (runStart: number, ...own: readonly ChatMessage[]) => own.map(each => ({ ...each, runStart }))
  const turns = toTurns([
    user('u'),
    ...inRun(1, reply('answer', SECOND)),
    task('drafted'),
    ...inRun(170 * SECOND, tool('look'), reply('news', 190 * SECOND)),
  ])
  // `look` has another run start than the turn that already holds `answer`, so it opens a turn
  // without a head. `drafted` belongs to no run and stays where it came.
  expect(turns.map(({ items }) => ids(items))).toEqual(['answer drafted', 'look news'])
  // The first turn has no tool call and doesn't fold. The second is counted from its run's start:
  // 190 s − 170 s = 20 s.
  expect(turns.map(turn => foldTurn(turn)?.durationMs)).toEqual([undefined, 20 * SECOND])
})

test('what the app notes on a later day isn’t of the last answer’s turn, also in a part of the chat', () => {
  const later = { ...note('look-back', { keep: true }), at: 3 * DAY }
  // `odd clock` has time 0 after a message of day 3. An earlier day opens nothing, and neither
  // does a later one for `b`, which is the agent's own.
  const chat = [user('u'), reply('a'), note('same day'), later, note('odd clock'), reply('b', 3 * DAY)]
  const turnsFrom = (start: number) =>
    toTurns(chat.slice(start)).map(({ head, items }) => `${head?.id}: ${ids(items)}`)
  expect(turnsFrom(0)).toEqual(['u: a same day', 'look-back: odd clock b'])
  // `groupTurns` cuts again from the middle of a chat, so a slice that begins at a turn's head
  // must give the same turn as the whole chat.
  expect(turnsFrom(3)).toEqual(['look-back: odd clock b'])
})

test('a finished turn folds its work away and leaves the answer and what can be acted on', () => {
  const fold = foldTurn({
    head: user('u', 10 * SECOND),
    items: [
      reply('thinking aloud'),
      tool('s1'),
      note('info'),
      note('kept', { keep: true }),
      changes('c1'),
      note('bad', { tone: 'error' }),
      tool('s2', 15 * SECOND),
      task('t'),
      changes('c2'),
      reply('answer', 262 * SECOND),
      note('later'),
    ],
  })
  // `s2` is the last tool call. What comes before it is work, unless it is kept or a list of
  // changes.
  expect(ids(fold?.work)).toBe('thinking aloud s1 info s2')
  expect(ids(fold?.summary)).toBe('answer')
  // `later` is a plain note like `info`, but stays in sight because it comes after the last tool
  // call.
  expect(ids(fold?.after)).toBe('kept bad t later')
  expect(ids(fold?.changes)).toBe('c1 c2')
  // The time runs from the head to the answer, 262 s − 10 s = 252 s. The 5 files are passed in,
  // not counted from `c1` and `c2`.
  expect(fold && workLabel(fold, 5, duration)).toBe('Worked for 4m 12s · 2 steps · 5 files changed')
})

test('a turn that ends with a step has no answer, and one without steps doesn’t fold', () => {
  const fold = foldTurn({ items: [reply('a', 5), tool('s', 8)] })
  // Without a head or a run start the first item's time counts, and without an answer the last
  // tool call ends the turn: 8 − 5 = 3. Less than a second isn't named in the label.
  expect(fold).toMatchObject({ summary: [], durationMs: 3 })
  expect(fold && workLabel(fold, 1, duration)).toBe('Worked · 1 step · 1 file changed')
  expect(foldTurn({ head: user('u'), items: [reply('a')] })).toBeNull()
  // Where nobody can open the work, it would be lost there.
  const simple = foldTurn({ items: [reply('a'), tool('s'), reply('b'), tool('t')] }, false)
  expect([ids(simple?.earlier), ids(simple?.summary)]).toEqual(['a', 'b'])
})

test('an answer stays below its question, and of steps alone nothing is left', () => {
  const [lesson, answer] = [note('lesson', { keep: true }), note('answer', { keep: true })]
  // The task is left out before the notes are looked at, so it doesn't come between them. A note
  // without `keep` does, and ends the list.
  expect(ids(keptFirst([lesson, task('t'), answer]))).toBe('lesson answer')
  expect(ids(keptFirst([lesson, note('question'), answer]))).toBe('lesson')
  const bare = (...items: ChatMessage[]) => isBare(foldTurn({ head: user('u'), items }))
  // The last turn has no tool call, so its fold is null, which doesn't count as bare.
  expect([bare(tool('s')), bare(tool('s'), reply('a')), bare(reply('a'))]).toEqual([true, false, false])
})

test('steps that follow each other form one run', () => {
  const found = segments([tool('a'), tool('b'), reply('c'), tool('d')])
  expect(found.map(each => ('kind' in each ? each.id : ids(each)))).toEqual(['a b', 'c', 'd'])
})

test('a change touches only its own group of turns, and no turn ever moves to another', () => {
  const chat = Array.from({ length: 30 }, (_, at) => [user(`u${at}`), reply(`r${at}`)]).flat()
  const before = groupTurns(chat)
  expect(before.groups.map(({ turns }) => turns.length)).toEqual([6, 6, 6, 6, 6])

  // `new` joins the turn of `u29` and so changes the fifth group. That one is full with six turns,
  // so `u30` opens a sixth.
  const more = groupTurns([...chat, reply('new'), user('u30')], undefined, before)
  expect(more.groups.slice(0, 4)).toEqual(before.groups.slice(0, 4))
  expect(more.groups.map((group, at) => group === before.groups[at])).toEqual([
    true,
    true,
    true,
    true,
    false,
    false,
  ])
  expect(more.groups[4]?.turns.slice(0, 5)).toEqual(before.groups[4]?.turns.slice(0, 5))
  // The fifth group is a new object, but its untouched turns are still the old ones.
  expect(more.groups[4]?.turns[0]).toBe(before.groups[4]?.turns[0])
  expect(ids(more.groups[4]?.turns.at(-1)?.items)).toBe('r29 new')

  // Message 14 is replaced by an equal one that is another object. Only the first group, messages
  // 0 to 11, ends before it. The later ones are built again, found to hold the same turns, and
  // swapped for the old objects.
  const changed = groupTurns(chat.with(14, user('u7')), undefined, before)
  expect(changed.groups.map((group, at) => group === before.groups[at])).toEqual([
    true,
    false,
    true,
    true,
    true,
  ])

  // An older page comes in front; its last turn takes in what stood without a head.
  const page = [user('o1'), reply('o2'), user('o3')]
  const headless = groupTurns([reply('r'), ...chat])
  const older = groupTurns([...page, reply('r'), ...chat], undefined, headless)
  // `o3` becomes the head of the turn with `r`, which is still known by its last message and keeps
  // its group. The turn of `o1` is unknown and gets a group of its own in front, rather than
  // shifting all others by one.
  expect(older.groups.map(({ turns }) => turns.length)).toEqual([1, 6, 6, 6, 6, 6, 1])
  expect(older.groups.slice(2)).toEqual(headless.groups.slice(1))
})
