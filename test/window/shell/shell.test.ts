/** What befalls an app's window in a day is ordinary: it stays in its place, comes back and leaves nothing behind. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmod, mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { fileUrl } from '../../../src/shared/app/fileUrl'
import { startApp } from '../../kit/app'
import type { App } from '../../kit/app'
import { atEnd } from '../../kit/cleanup'
import { endEngine, startEngine, windowPage } from '../../kit/engine'
import { temporaryFolder, temporaryProject } from '../../kit/project'
import type { TemporaryProject } from '../../kit/project'

const PICTURE = '<svg xmlns="http://www.w3.org/2000/svg" width="7" height="5" />'

let app: App
let project: TemporaryProject
let openerLog: string

beforeAll(async () => {
  // Stands in for the system's own program that opens addresses.
  const folder = await temporaryFolder()
  // The log exists before anything is opened, so that reading it early finds an empty file instead
  // of failing.
  openerLog = join(folder, 'log')
  await writeFile(openerLog, '')
  // macOS opens addresses with "open" and Linux desktops with "xdg-open", so both names get the
  // same script, which appends its arguments as one line.
  for (const name of ['open', 'xdg-open']) {
    await writeFile(join(folder, name), `#!/bin/sh\necho "$@" >> '${openerLog}'\n`)
    await chmod(join(folder, name), 0o755)
  }
  project = await temporaryProject({ files: { 'a picture.svg': PICTURE } })
  // The folder comes first in PATH, so its scripts are found before the system's programs of the
  // same names.
  app = await startApp({ project, env: { PATH: `${folder}:${process.env.PATH}` }, ownBrowser: true })
})

/** The window is one page that reaches the engine and the project's files. */
const stillWorks = async (): Promise<void> => {
  // A popup or a second window that stayed open would make this count two.
  expect(await app.page.browser().pages()).toHaveLength(1)
  expect(await app.page.evaluate(() => globalThis.app.getSnapshot())).toMatchObject({
    projects: [{ folder: project.folder }],
  })
  // PICTURE is 7 wide. The space in the file's name makes this check the escaping in the address
  // as well.
  expect(await widthOf(join(project.folder, 'a picture.svg'))).toBe(7)
}

/** The width of a picture that the page loads by its path; 0 when it can't. */
const widthOf = (path: string): Promise<number> =>
  app.page.evaluate(async address => {
    const picture = new Image()
    picture.src = address
    // A picture that can't be loaded makes decode reject. With that swallowed, the width stays 0,
    // which the tests read as refused.
    await picture.decode().catch(() => undefined)
    return picture.width
  }, fileUrl(path))

test('what the page stores is on the disk a moment later, so that a crash costs no words', async () => {
  // Chromium keeps localStorage in a LevelDB database within the profile, whose newest writes go
  // to a file ending in .log.
  const folder = join(app.userData, 'window', 'Default', 'Local Storage', 'leveldb')
  const stored = async (): Promise<string> => {
    // The files are binary. Read as latin1, each byte becomes one character, so nothing fails to
    // decode and plain English text can be found in between.
    const files = (await readdir(folder)).filter(name => name.endsWith('.log'))
    return (await Promise.all(files.map(name => readFile(join(folder, name), 'latin1')))).join('')
  }
  // Left to itself, the browser writes once a minute where much is stored.
  for (const text of ['Dear par', 'Dear parents, on Th', 'Dear parents, on Thursday we walk']) {
    await app.page.evaluate(typed => localStorage.setItem('draft', typed), text)
    // Each text is longer than the one before, so an earlier write can't satisfy the search: "Dear
    // par" doesn't contain "Dear parents, on Th".
    await expect.poll(stored).toContain(text)
  }
})

test('the page loads the files of a project only, and learns where a picked file lies', async () => {
  await stillWorks()
  const outside = join(app.userData, 'outside.svg')
  await writeFile(outside, PICTURE)
  expect(await widthOf(outside)).toBe(0)
  // This path begins with the project's folder but climbs out of it by "..", so comparing the
  // beginnings of paths without resolving them would let it through.
  expect(await widthOf(`${project.folder}/../${basename(app.userData)}/outside.svg`)).toBe(0)

  const chooser = await app.page.evaluateHandle(() => {
    const chooser = document.createElement('input')
    chooser.type = 'file'
    return chooser
  })
  // A file chosen from the disk has a path to tell. The one built in the script below has none and
  // must give an empty string.
  await chooser.uploadFile(outside)
  const paths = await chooser.evaluate(({ files }) =>
    Promise.all([...(files ?? []), new File(['Typed'], 'typed.txt')].map(globalThis.app.documentsPathFor)),
  )
  expect(paths).toEqual([outside, ''])
})

test('links leave the app, and only those that are safe to open', async () => {
  const { page } = app
  // Tries five ways out for one address: a script's window.open, a link for a new window, a plain
  // link by left and by middle click, and location.assign. The page has to stay where it is
  // throughout, or the next click would find no link.
  const follow = async (address: string): Promise<void> => {
    await page.evaluate(address => {
      document.querySelector('#trial')?.remove()
      const box = document.body.appendChild(document.createElement('div'))
      box.id = 'trial'
      // The box covers the whole window, so that the clicks meet the links and nothing of the app.
      box.style.cssText = 'position: fixed; inset: 0; z-index: 99999; display: grid'
      for (const [id, target] of [
        ['plain', ''],
        ['blank', '_blank'],
      ]) {
        const link = box.appendChild(document.createElement('a'))
        Object.assign(link, { id, target, href: `${address}${id}`, textContent: id })
      }
      window.open(`${address}window`)
    }, address)
    await page.click('#blank')
    await page.click('#plain')
    await page.click('#plain', { button: 'middle' })
    await page.evaluate(address => location.assign(`${address}assigned`), address)
  }
  // The way's name is appended to each address, as in "javascript:openplain". These come before
  // the https address, and the log is compared as a whole, so a single one that got opened would
  // show up as an extra line.
  const unsafe = ['file:///etc/', 'vscode://file/', 'ssh://host/', 'halvo-file://local/', 'javascript:open']
  for (const address of [...unsafe, 'https://example.com/']) await follow(address)

  const opened = async (): Promise<readonly string[]> =>
    (await readFile(openerLog, 'utf8')).trim().split('\n')
  // "plain" stands twice, for the left and the middle click. The openers run as separate processes
  // and may write in any order, hence the sorting before the comparison.
  const ways = ['assigned', 'blank', 'plain', 'plain', 'window']
  await expect
    .poll(async () => (await opened()).toSorted())
    .toEqual(ways.map(way => `https://example.com/${way}`))
  await page.evaluate(() => document.querySelector('#trial')?.remove())
  await stillWorks()
})

test('a dropped file, the browser’s own keys and the way back do nothing', async () => {
  const { page } = app
  // The array lives on in the page and the listeners keep adding to it. The handle lets the test
  // read its present state at each poll.
  const left = await page.evaluateHandle(() => {
    const left: string[] = []
    for (const type of ['dragover', 'drop', 'keydown'] as const) {
      // The timeout runs after all listeners for the event have had their turn, so
      // defaultPrevented is final by then, even if a later listener cancels.
      addEventListener(type, event => {
        // What nobody has cancelled in the end is the browser's.
        setTimeout(() => {
          const what = event instanceof KeyboardEvent ? event.key : type
          if (!event.defaultPrevented && !/Control|Shift|Alt/.test(what)) left.push(what)
        })
      })
    }
    return left
  })
  const file = join(app.userData, 'dropped.txt')
  await writeFile(file, 'Dropped')
  const session = await page.createCDPSession()
  const data = { items: [], files: [file], dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: 300, y: 300, data })
  }
  await page.keyboard.press('F12')
  await page.keyboard.down('Control')
  for (const key of ['n', 't', 'w', 'u', 'h', 'j', 'c'] as const) await page.keyboard.press(key)
  await page.keyboard.down('Shift')
  for (const key of ['C', 'I', 'Z'] as const) await page.keyboard.press(key)
  await page.keyboard.down('Alt')
  await page.keyboard.press('@') // typed so on many keyboards
  for (const key of ['Alt', 'Shift', 'Control'] as const) await page.keyboard.up(key)
  // The app leaves three keys to the browser: Control+C, Control+Shift+Z and the "@" typed with
  // all three modifiers. Control+Shift+C isn't among them, which is why the capital matters. F12,
  // the two drag events and the other combinations must have been cancelled.
  await expect.poll(() => left.jsonValue()).toEqual(['c', 'Z', '@'])

  // Puppeteer rejects when the history holds no earlier entry, so the page can't be led back to
  // anything before the app.
  await expect(page.goBack()).rejects.toThrow('not found')
  await stillWorks()
})

test('a second start hands over to the first and ends', async () => {
  // The same user data folder makes this a second start of the running app. Its exit event carries
  // code 0 and no signal.
  const second = startEngine([`--user-data-dir=${app.userData}`])
  expect(await once(second, 'exit')).toEqual([0, null])
  await stillWorks()
})

test('whatever part of the browser dies, the window comes back', async () => {
  // The class marks the present document. A body without it can only belong to a newly loaded
  // page, so the wait below can't be met by the old one.
  await app.page.evaluate(() => document.body.classList.add('before'))
  process.kill(idOf('NetworkService'), 'SIGKILL')
  await app.page.waitForSelector('body:not(.before) .app')
  await stillWorks()

  // The listener is in place before the crash, so that the event can't be missed.
  const crashed = new Promise(resolve => app.page.once('error', resolve))
  const session = await app.page.createCDPSession()
  void session.send('Page.crash').catch(() => undefined) // Nobody is left to answer.
  await crashed
  await app.reconnect()
  await stillWorks()

  process.kill(idOf('--app='), 'SIGKILL')
  // Reconnecting waits until the old connection is known to be gone, as it could otherwise still
  // pass for a working one.
  await expect.poll(() => app.page.browser().connected).toBe(false)
  await app.reconnect()
  await stillWorks()
})

test('the window opens where it was last', async () => {
  const moved = await app.page.createCDPSession()
  const { windowId } = await moved.send('Browser.getWindowForTarget')
  await moved.send('Browser.setWindowBounds', { windowId, bounds: { left: 70, top: 40 } })
  // The restart ends the browser that the first session belonged to, so the bounds are read
  // through a new session.
  await app.restart()
  const session = await app.page.createCDPSession()
  expect((await session.send('Browser.getWindowForTarget')).bounds).toMatchObject({ left: 70, top: 40 })
})

test('an engine leaves nothing behind, killed or asked to end', async () => {
  await killEngine()
  // The browser has to notice by itself that its killed engine is gone, so the list empties only
  // after a while. It is found by the user data folder in its command lines.
  await expect.poll(processes).toEqual([])
  await app.restart()

  // The id is taken while the engine runs. A stopped process can't react to anything, so the next
  // start meets a browser that still has hold of the same user data folder.
  const hanging = idOf('--app=')
  process.kill(hanging, 'SIGSTOP') // It doesn't notice that its engine is gone.
  await killEngine()
  await app.restart()
  await stillWorks()

  // This sends SIGTERM. Code 0 without a signal shows that the engine handled it and ended by
  // itself, and the list is read without polling because everything must be gone by the time it
  // exits.
  app.engine.kill()
  expect(await once(app.engine, 'exit')).toEqual([0, null])
  expect(processes()).toEqual([])
})

test('without a locale too, the page keeps things in a folder whose name has an umlaut', async () => {
  const userData = join(await temporaryFolder(), 'Daten für Übung')
  await mkdir(userData)
  // Undefined takes the variables out of the engine's environment, so no locale tells the browser
  // how file names are encoded.
  const locale = { LANG: undefined, LC_ALL: undefined, LC_CTYPE: undefined }
  const engine = startEngine([`--user-data-dir=${userData}`], locale)
  atEnd(() => endEngine(engine))
  const page = await windowPage(userData, engine)
  // IndexedDB needs files below the user data folder. Only success settles the promise, so a
  // failed opening shows as a test that runs into its time limit.
  const opens = page.evaluate(
    () => new Promise(resolve => (indexedDB.open('kept').onsuccess = () => resolve(true))),
  )
  expect(await opens).toBe(true)
})

const killEngine = async (): Promise<void> => {
  app.engine.kill('SIGKILL')
  await once(app.engine, 'exit')
}

/** The command lines of all that runs for the app, each behind its process's id. */
const processes = (): readonly string[] =>
  execFileSync('ps', ['-axww', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: Infinity })
    .split('\n')
    .filter(line => line.includes(app.userData))

/** The process whose command line has a text; the browser's own has the window's first address. */
const idOf = (text: string): number => Number.parseInt(processes().find(line => line.includes(text)) ?? '')
