/*
 * Runs the store against real files in a temporary folder that is made anew for each test, and
 * reads back what is on disk. The file functions named in `faults` are wrapped, so a test can
 * queue errors for the calls to come. A queue outlives its test, so what one test queues it must
 * also use up. Saves that wait run on fake timers, while the writes they begin are real and must
 * have ended before the disk is read.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { holdPlace } from './projectPlace'
import { onDamagedFile } from './readFile'
import {
  flushSaves,
  hurrySave,
  liveFile,
  readJson,
  readText,
  saveNow,
  saveSoon,
  saveTextSoon,
  saving,
  writeJson,
  writeText,
  writeTextSoon,
} from './store'

/** The errors that the next calls of a file function fail with. */
const faults = vi.hoisted((): Record<string, string[]> => ({
  readFileSync: [],
  writeFileSync: [],
  renameSync: [],
}))

vi.mock('node:fs', async original => {
  const fs = await original<Record<string, (...args: unknown[]) => unknown>>()
  const faulty = Object.keys(faults).map(name => [
    name,
    (...args: unknown[]) => {
      // Each call takes one code from the front, and an empty queue lets it through: with EPERM
      // and EBUSY queued, the first two calls throw and the third reaches the real function.
      const code = faults[name]?.shift()
      if (code) throw Object.assign(new Error(code), { code })
      return fs[name]?.(...args)
    },
  ])
  return { ...fs, ...Object.fromEntries(faulty) }
})

/** Both ways to write; only the second has something to wait for. */
const ways: [string, (file: string, text: string) => unknown][] = [
  ['at once', writeText],
  ['in the background', writeTextSoon],
]

let folder: string
let file: string
const log = vi.spyOn(console, 'error').mockImplementation(() => {})

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'store-'))
  file = join(folder, 'state.json')
  log.mockClear()
})

afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true })
})

/**
 * Works under fake timers too, as setImmediate isn't among those replaced. A save that still waits
 * for its timer keeps this going for ever, so advance the clock first.
 */
const idle = async (path = file) => {
  while (saving(path)) await new Promise(setImmediate)
}

const others = () => readdirSync(folder).filter(name => name !== 'state.json')
const contentOfOthers = () => others().map(name => readFileSync(join(folder, name), 'utf8'))

describe('reading', () => {
  test.each([
    ['a record', '{"a":1}', { a: 1 }, []],
    ['a record behind a byte order mark', '\uFEFF{"a":1}', { a: 1 }, []],
    ['a merge conflict', '<<<<<<< HEAD\n{"a":1}\n', {}, ['<<<<<<< HEAD\n{"a":1}\n']],
    ['a truncated record', '{"a":', {}, ['{"a":']],
    ['a list in place of a record', '[1]', {}, ['[1]']],
    ['nothing at all', '', {}, []],
  ])('%s', (_, content, value, kept) => {
    writeFileSync(file, content)
    expect(readJson(file, {})).toEqual(value)
    expect(contentOfOthers()).toEqual(kept)
    // An empty record as the expected value marks the damaged rows. The empty file is one of them:
    // its damage is logged, but there is no content to keep a copy of.
    const damaged = Object.keys(value).length === 0
    expect(log.mock.calls.flat().map(line => String(line).slice(0, 13))).toEqual(
      damaged ? ["Couldn't read"] : [],
    )
    expect(readFileSync(file, 'utf8')).toBe(content)
  })

  test('a missing file is no damage', () => {
    expect(readJson(file, [])).toEqual([])
    expect(readText(join(file, 'below'))).toBeUndefined()
    expect(log).not.toHaveBeenCalled()
  })

  test('a damage is told once a run and copied once', async () => {
    const heard: string[] = []
    const stop = onDamagedFile(damaged => {
      heard.push(damaged.message)
      throw new Error('A listener failed')
    })
    writeFileSync(file, 'secret?')
    readJson(file, {})
    readJson(file, {})
    stop()
    expect(heard).toEqual([`Couldn't read ${file}: it is damaged. What it held is kept in ${others()[0]}.`])

    // A fresh copy of the module remembers nothing, as after a restart: it tells of the damage
    // again, but makes no second copy of the same content.
    vi.resetModules()
    const nextRun = await import('./store')
    log.mockClear()
    nextRun.readJson(file, {})
    expect(log).toHaveBeenCalledWith(heard[0])
    expect(others()).toHaveLength(1)

    writeFileSync(file, 'other damage')
    nextRun.readJson(file, {})
    expect(contentOfOthers()).toEqual(['secret?', 'other damage'])
  })

  test.each([
    ['a sound file that could not be opened', { readFileSync: ['EMFILE'] }, '{"a":1}'],
    ['a damaged file that could not be copied', { writeFileSync: ['ENOSPC'] }, '{"a":'],
  ])('%s is kept when it is next saved', async (_, fault, content) => {
    for (const [, save] of ways) {
      rmSync(folder, { recursive: true })
      writeText(file, content)
      // The wrapped functions shift codes off these lists, so each way gets a clone; with the
      // lists themselves the second way would meet no fault.
      Object.assign(faults, structuredClone(fault))
      expect(readJson(file, {})).toEqual({})
      expect(others()).toEqual([])
      // The first save has to put the unread content aside before replacing it. The second must
      // not do so with 'new', which is why one copy is expected.
      await save(file, 'new')
      await save(file, 'newer')
      expect(readText(file)).toBe('newer')
      expect(contentOfOthers()).toEqual([content])
    }
  })

  test('a file that another program holds for a moment is read all the same', () => {
    writeText(file, '{"a":1}')
    faults.readFileSync = ['EBUSY', 'EACCES']
    expect(readJson(file, {})).toEqual({ a: 1 })
    expect(log).not.toHaveBeenCalled()
  })
})

describe('writing', () => {
  test.each(ways)('%s: folders, links and modes', async (_, write) => {
    const real = join(folder, 'deep/er/board.json')
    // The link points to nothing yet: the first write has to make the folders behind it and leave
    // the link itself in place.
    symlinkSync('deep/er/board.json', file)
    await write(file, 'first')
    writeText(real, 'second', 0o600)
    await write(file, 'third')
    expect(readText(real)).toBe('third')
    expect(statSync(real).mode & 0o777).toBe(0o600)
    expect(lstatSync(file).isSymbolicLink()).toBe(true)
    expect(readdirSync(join(folder, 'deep/er'))).toEqual(['board.json'])
  })

  test.each(ways)('%s: a file that is held for a moment is replaced all the same', async (_, write) => {
    faults.renameSync = ['EPERM', 'EBUSY']
    await write(file, 'text')
    expect(readText(file)).toBe('text')
  })

  test('a failed write throws, or is logged in the background, and leaves the old text alone', async () => {
    writeText(file, 'old')
    // One error for each of the two writes. If EIO were tried again as EBUSY is, the first write
    // would use up both.
    faults.renameSync = ['EIO', 'EIO']
    expect(() => writeText(file, 'new')).toThrow('EIO')
    await writeTextSoon(file, 'new')
    expect(log).toHaveBeenCalledExactlyOnceWith(`Couldn't save ${file}`, expect.any(Error))
    expect(readText(file)).toBe('old')
    expect(others()).toEqual([])
  })

  test.each(ways)('a folder that took the name of a project’s gets nothing of it %s', async (_, write) => {
    const project = join(folder, 'project')
    mkdirSync(project)
    onTestFinished(holdPlace(project))
    renameSync(project, join(folder, 'renamed'))
    mkdirSync(project)
    // The async wrapper turns a throw of `writeText` into a rejection, so that one catch serves
    // both ways. Whether the write fails aloud doesn't matter here, just that the new folder stays
    // empty.
    const saving = async () => write(join(project, '.halvo', 'board.json'), '{}')
    await saving().catch(() => {})
    expect(readdirSync(project)).toEqual([])
  })

  test('a link planted as the temporary file is not followed', () => {
    const outside = join(folder, 'outside')
    writeFileSync(outside, 'precious')
    symlinkSync(outside, `${file}.tmp`)
    writeText(file, 'text')
    expect(readText(outside)).toBe('precious')
    expect(lstatSync(file).isFile()).toBe(true)
  })

  test('temporary files of a killed run go with the next background write', async () => {
    for (const name of ['state.json.7.tmp', 'state.json.tmp', 'state.json.bak', 'my.state.json.7.tmp']) {
      writeFileSync(join(folder, name), '')
      utimesSync(join(folder, name), 1, 1)
    }
    // Its time is now, unlike the others' of 1970, so it may belong to a write that is still going
    // on and has to stay.
    writeFileSync(join(folder, 'state.json.8.tmp'), 'under way')
    await writeTextSoon(file, 'text')
    expect(others()).toEqual(['my.state.json.7.tmp', 'state.json.8.tmp', 'state.json.bak'])
  })
})

describe('saves that wait', () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'], now: 0 })
  })

  test('a steady stream is written once per wait, as it is at that time', async () => {
    const written: number[] = []
    const state = { changes: 0 }
    for (let at = 0; at < 1000; at += 100) {
      state.changes += 1
      saveSoon(file, () => {
        written.push(Date.now())
        return state
      })
      vi.advanceTimersByTime(100)
    }
    vi.advanceTimersByTime(1000)
    // The request at 0 sets the timer for 250, and those at 100 and 200 leave it as it is. The
    // next timers start with the requests at 300, 600 and 900, each firing 250 later.
    expect(written).toEqual([250, 550, 850, 1150])
    await idle()
    expect(readJson(file, {})).toEqual({ changes: 10 })
  })

  test('saving at once replaces a waiting save', async () => {
    saveSoon(file, 'waiting')
    expect(saving(file)).toBe(true)
    saveNow(file, 'now')
    expect(saving(file)).toBe(false)
    vi.advanceTimersByTime(1000)
    await idle()
    expect(readText(file)).toBe('"now"')
  })

  test('one that can’t wait stays due all the same when it fails', async () => {
    saveSoon(file, 1)
    faults.writeFileSync?.push('ENOSPC')
    hurrySave(file)
    expect([saving(file), existsSync(file)]).toEqual([true, false])
    vi.advanceTimersByTime(2000)
    await idle()
    expect(readText(file)).toBe('1')
  })

  test('the write begun last wins', async () => {
    const writes = ['a', 'b', 'c'].map(text => writeTextSoon(file, text))
    await Promise.all(writes)
    expect(readText(file)).toBe('c')
    // The write at once removes the background one from the table, so the latter resolves without
    // a word and must not bring its text to disk.
    const overtaken = writeTextSoon(file, 'background')
    writeText(file, 'at once')
    await overtaken
    expect(readText(file)).toBe('at once')
    expect(others()).toEqual([])
  })

  test('the quit writes all that is waiting or under way, whatever fails', async () => {
    // A plain file stands where a folder is needed, so this save can't succeed.
    const stuck = join(folder, 'plain file/below')
    const broken = join(folder, 'broken')
    const board = join(folder, 'board')
    writeText(join(folder, 'plain file'), '')
    const write = writeTextSoon(file, 'under way')
    saveSoon(stuck, 1)
    saveTextSoon(broken, () => {
      throw new Error('No text')
    })
    saveSoon(board, 2)
    flushSaves()
    expect([readText(file), readText(board)]).toEqual(['under way', '2'])
    expect(log.mock.calls.map(([line]) => String(line))).toEqual([
      `Couldn't save ${stuck}`,
      `Couldn't save ${broken}`,
    ])
    // With nothing left waiting or under way, a second flush must not bring the file back, nor may
    // the background write that began before the first.
    rmSync(file)
    flushSaves()
    await write
    expect(existsSync(file)).toBe(false)
    expect(others()).toEqual(['board', 'plain file'])
  })

  test('a value that cannot be written is a failed save, not a crash', () => {
    saveSoon(file, () => {
      throw new Error('No state')
    })
    // Five tries fall into this time, at 250, 2250, 4250, 6250 and 8250 ms, yet one line is
    // logged, as `failing` remembers the file.
    vi.advanceTimersByTime(10_000)
    expect(log).toHaveBeenCalledExactlyOnceWith(`Couldn't save ${file}`, expect.any(Error))
    expect(saving(file)).toBe(true)
    flushSaves()
    expect(saving(file)).toBe(false)
  })
})

test('the live file lies beside the state file', () => {
  expect(liveFile('/projects/ab12cd34/state.json')).toBe('/projects/ab12cd34/state.live.json')
  writeJson(file, { pretty: false })
  expect(readText(file)).toBe('{"pretty":false}')
})
