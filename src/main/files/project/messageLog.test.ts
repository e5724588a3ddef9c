/*
 * Runs chat logs against real files in a temporary folder and checks what pages hold, how many
 * bytes are read, when a file is rewritten and what happens when the disk fails. Records often go
 * into the file directly, past the log under test, so that it meets lines it hasn't written
 * itself. A second instance from `open` remembers nothing of the first, so what it returns comes
 * from the file alone. The problems told to the person gather in one shared array, which is
 * emptied before each test.
 */
import type * as NodeFs from 'node:fs'
import { mkdirSync, readFileSync, readSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../test/kit/project'
import type { ChatMessage } from '../../../shared/chat/chat'
import { appendRecords } from '../jsonLines'
import { MessageLog } from './messageLog'

// The real function still runs behind the spy. Its results add up to the bytes read, and a single
// test can replace the next few calls to imitate a failing disk.
vi.mock('node:fs', async original => {
  const fs = await original<typeof NodeFs>()
  return { ...fs, readSync: vi.fn(fs.readSync) }
})

const MiB = 1024 ** 2

let dir: string
let log: MessageLog
const told: string[] = []
const errors = vi.spyOn(console, 'error').mockImplementation(() => {})

const open = () => new MessageLog(dir, problem => told.push(problem))

beforeEach(async () => {
  // The folder isn't made here: a test that writes the log's file by hand has to create it first.
  dir = join(await temporaryFolder(), 'messages')
  log = open()
  // Emptied in place, because the callback given in `open` holds on to this very array.
  told.length = 0
  errors.mockClear()
})

afterEach(() => void vi.useRealTimers())

const said = (id: number | string, text = ''): ChatMessage => ({
  id: `${id}`,
  at: 1,
  kind: 'assistant',
  text,
})
/**
 * Both ends count: 701 to 1200 is 500 messages, exactly one page.
 */
const range = (from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => said(from + index))
const ids = ({ messages }: { readonly messages: readonly ChatMessage[] }) => messages.map(({ id }) => id)

describe('what a log comes to', () => {
  // The log is read from its end. For the message added twice, `a3` is met first, then `b1`, then
  // the outdated `a2`, and last the first `a`, which moves the message to the older place but
  // keeps text 3: `a3 b1`.
  test.each<[string, readonly [t: string, id: string, text: string][], string]>([
    [
      'a changed message stays in its place',
      [
        ['add', 'a', '1'],
        ['add', 'b', '1'],
        ['update', 'a', '2'],
      ],
      'a2 b1',
    ],
    [
      'the last of several changes counts',
      [
        ['add', 'a', '1'],
        ['update', 'a', '2'],
        ['update', 'a', '3'],
      ],
      'a3',
    ],
    [
      'a change of an unknown message is dropped',
      [
        ['update', 'x', '2'],
        ['add', 'a', '1'],
      ],
      'a1',
    ],
    [
      'a message added twice is one',
      [
        ['add', 'a', '1'],
        ['update', 'a', '2'],
        ['add', 'b', '1'],
        ['add', 'a', '3'],
      ],
      'a3 b1',
    ],
  ])('%s', (_, records, expected) => {
    // The first two records hold no message, so they count as damaged and are gone after the
    // rewrite that `load` sets off.
    appendRecords(log.file('lead'), [
      null,
      { t: 'add' },
      ...records.map(([t, id, text]) => ({ t, m: said(id, text) })),
    ])
    const messages = expected.split(' ').map(([id = '', text = '']) => said(id, text))
    expect(log.load('lead')).toEqual({ messages, more: false })
    // It has been rewritten without what is outdated.
    expect(readFileSync(log.file('lead'), 'utf8')).toBe(
      messages.map(m => `${JSON.stringify({ t: 'add', m })}\n`).join(''),
    )
    expect(open().load('lead')).toEqual({ messages, more: false })
  })

  test('a cleared chat is an empty log', () => {
    // Every plain object inherits something called `constructor`, so an id like this would be
    // found by mistake if logs were looked up in one.
    expect(log.has('constructor')).toBe(false)
    log.add('constructor', said(1))
    log.clear('constructor')
    expect(log.has('constructor')).toBe(true)
    expect(log.load('constructor')).toEqual({ messages: [], more: false })
  })

  test('an id that no file can have', () => {
    expect(log.file('../lead/1')).toBe(join(dir, '.._lead_1.jsonl'))
  })
})

describe('a long chat', () => {
  test('comes in pages', () => {
    log.write('lead', range(1, 1200))
    expect(log.load('lead')).toEqual({ messages: range(701, 1200), more: true })
    // The new line goes to the end of the file and leaves the place where message 701 begins as it
    // was, so the next page can still start from there.
    log.add('lead', said(1201))
    expect(log.older('lead', '701')).toEqual({ messages: range(201, 700), more: true })
    expect(log.older('lead', '201')).toEqual({ messages: range(1, 200), more: false })
    // From any other message too, as after a restart.
    expect(open().older('lead', '701', 2)).toEqual({ messages: range(699, 700), more: true })
    expect(log.older('lead', '1')).toEqual({ messages: [], more: false })
    expect(log.older('lead', 'unknown')).toEqual({ messages: [], more: false })
  })

  test('a change that stands far behind its message shows with it', () => {
    log.write('lead', range(1, 1200))
    // This line stands at the very end, 900 messages behind the one it changes. `load` meets it,
    // finds no message 300 on its page and keeps the version for a later one.
    log.update('lead', said(300, 'before'))
    log.load('lead')
    // Reading goes on from message 701 towards the start and never passes this line, so `update`
    // itself has to hand the version over.
    log.update('lead', said(100, 'since'))
    const page = log.older('lead', '701')
    // The page runs from 201 to 700, so index 99 is message 300. On the page from 1 to 200 it is
    // message 100.
    expect(page.messages[99]).toEqual(said(300, 'before'))
    expect(log.older('lead', '201').messages[99]).toEqual(said(100, 'since'))
  })

  test('is read only as far as it is shown', () => {
    log.write(
      'lead',
      range(1, 20_000).map(message => ({ ...message, text: 'x'.repeat(500) })),
    )
    const bytes = (work: () => unknown) => {
      vi.mocked(readSync).mockClear()
      work()
      return vi.mocked(readSync).mock.results.reduce((sum, { value }) => sum + Number(value), 0)
    }
    const size = statSync(log.file('lead')).size
    // A page is 500 of 20,000 messages, a fortieth of the log. The limit of a twentieth leaves
    // room for reading in blocks, but not for starting again at the end on later pages.
    expect(bytes(() => log.load('lead'))).toBeLessThan(size / 20)
    expect(bytes(() => log.older('lead', '19501'))).toBeLessThan(size / 20)
    expect(bytes(() => log.older('lead', '19001'))).toBeLessThan(size / 20)
    expect(bytes(() => log.add('lead', said('new')))).toBe(1)
  })

  test('names the tasks it points at, however far back, or since a moment', () => {
    const at = 5
    // The 600 messages in between are from moment 1. Were they looked at, the search from 5 would
    // stop there and miss `t1` and `t2`; lines without a `taskId` key are passed over instead. The
    // text of `c` merely mentions one.
    log.write('lead', [
      { id: 'a', at, kind: 'task', taskId: 't1' },
      { id: 'b', at, kind: 'note', text: '', needs: { taskId: 't2' } },
      said('c', '"taskId":"t3"'),
      ...range(1, 600),
      { id: 'd', at: 7, kind: 'task', taskId: 't4' },
    ])
    expect([...log.taskIds('lead', 5)].toSorted()).toEqual(['t1', 't2', 't4'])
    expect([...log.taskIds('lead', 6)]).toEqual(['t4'])
  })
})

describe('a log that has grown', () => {
  const big = (size: number) => said('big', 'x'.repeat(size))
  const size = () => statSync(log.file('lead')).size

  test('loses its outdated versions now and then', () => {
    // Written past the log, which therefore knows of no earlier rewrite and takes the whole 6 MiB
    // as growth.
    appendRecords(log.file('lead'), [
      { t: 'add', m: big(3 * MiB) },
      { t: 'update', m: big(3 * MiB) },
    ])
    log.add('lead', said(1))
    expect(size()).toBeLessThan(3.1 * MiB)
    // 3 MiB and 5.5 MiB make 8.5 MiB, which is within the 10 MiB up to which a log is rewritten,
    // so the old 3 MiB go.
    log.update('lead', big(5.5 * MiB))
    expect(size()).toBeLessThan(5.6 * MiB)
    // Growth since the rewrite is now about 0.9 MiB, less than the 1 MiB it takes, so the outdated
    // text stays for the moment.
    log.add('lead', said(2, 'x'.repeat(0.9 * MiB)))
    log.update('lead', said(2, 'short'))
    expect(size()).toBeGreaterThan(6.4 * MiB)
    // Another 0.2 MiB brings the growth to 1.1 MiB. What remains is 5.5 MiB and 0.2 MiB, about 5.7
    // MiB.
    log.update('lead', said(1, 'x'.repeat(0.2 * MiB)))
    expect(size()).toBeLessThan(5.8 * MiB)
    expect(ids(log.load('lead'))).toEqual(['big', '1', '2'])
  })

  test('keeps them when a rewrite would take long', () => {
    appendRecords(log.file('lead'), [
      { t: 'add', m: big(5.1 * MiB) },
      { t: 'update', m: big(5.1 * MiB) },
    ])
    log.add('lead', said(1))
    expect(size()).toBeGreaterThan(10.2 * MiB)
  })
})

describe('a disk that refuses', () => {
  test('is told once and stops nobody, and gets what it lacks once it takes it', () => {
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    // A folder in the place of the file makes reading and writing fail with EISDIR.
    mkdirSync(log.file('lead'), { recursive: true })
    log.add('lead', said(1))
    log.update('lead', said(1))
    expect(told).toEqual([
      "New chat messages can't be saved (EISDIR). They are kept while the project is open, and saved as soon as that works again.",
    ])
    // Has to come before `load`, which logs an error of its own.
    expect(errors).toHaveBeenCalledTimes(1)
    // Showing a chat hides the failure behind an empty page, while `taskIds` and `clear` pass it
    // on to their caller.
    expect(log.load('lead')).toEqual({ messages: [], more: false })
    expect(() => log.taskIds('lead', 0)).toThrow('EISDIR')
    expect(() => log.clear('lead')).toThrow('EISDIR')
    rmSync(log.file('lead'), { recursive: true })
    // The retry writes both records that are due, in their order, before message 2 is added.
    vi.advanceTimersByTime(2000)
    log.add('lead', said(2))
    expect(ids(open().load('lead'))).toEqual(['1', '2'])
  })

  test('a log that is read only in part is never rewritten', () => {
    const text = `${JSON.stringify({ t: 'add', m: said(1, 'x'.repeat(6 * MiB)) })}\n`
    mkdirSync(dir)
    writeFileSync(log.file('lead'), text)
    // The first call serves the append, the second the rewrite that follows because the log is
    // over 5 MiB. That one fails after the new message has been saved, so nobody is told.
    vi.mocked(readSync)
      .mockReturnValueOnce(1)
      .mockImplementationOnce(() => {
        throw new Error('EIO')
      })
    log.add('lead', said(2))
    expect(readFileSync(log.file('lead'), 'utf8').startsWith(text)).toBe(true)
    expect(ids(log.load('lead'))).toEqual(['1', '2'])
    expect(told).toEqual([])
  })
})
