/** What befalls an app's window in a day is ordinary: it comes back, stays in its place and leaves nothing behind. */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { chmod, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { startApp, startEngine } from '../kit/app'
import type { App } from '../kit/app'
import { temporaryFolder } from '../kit/project'

const SLOW = 60_000

let app: App
let openerLog: string

beforeAll(async () => {
  // Stands in for the system's own program that opens addresses.
  const folder = await temporaryFolder()
  openerLog = join(folder, 'log')
  // macOS has `open` and Linux `xdg-open`, so both names are covered.
  for (const name of ['open', 'xdg-open']) {
    // Each call adds its arguments as one line to the log, so an address opened twice is seen
    // twice.
    await writeFile(join(folder, name), `#!/bin/sh\necho "$@" >> '${openerLog}'\n`)
    await chmod(join(folder, name), 0o755)
  }
  // The log has to exist from the start, or reading it before the first link is opened would fail.
  await writeFile(openerLog, '')
  // The folder comes first in the path, so its programs are found before the system's own.
  app = await startApp({ env: { PATH: `${folder}:${process.env.PATH}` } })
}, SLOW)

/**
 * A second page would mean that a link opened a window inside the app. If the page itself had gone
 * elsewhere, `globalThis.app` would no longer answer.
 */
const stillWorks = async (app: App): Promise<void> => {
  expect(await app.page.browser().pages()).toHaveLength(1)
  expect(await app.page.evaluate(() => globalThis.app.getSnapshot())).toMatchObject({ projects: [] })
}

test('links leave the app, and only those that are safe to open', async () => {
  const { page } = app
  // Tries an address in five ways. Each adds its own ending, so the log tells which way an address
  // took.
  const follow = async (address: string): Promise<void> => {
    await page.evaluate(address => {
      document.querySelector('#trial')?.remove()
      const box = document.body.appendChild(document.createElement('div'))
      box.id = 'trial'
      // The box covers the whole window, so the clicks can't land on anything of the app.
      box.style.cssText = 'position: fixed; inset: 0; z-index: 99999; display: grid'
      for (const [name, target] of [
        ['plain', ''],
        ['blank', '_blank'],
      ]) {
        const link = box.appendChild(document.createElement('a'))
        Object.assign(link, { id: name, href: `${address}${name}`, target, textContent: address })
      }
      window.open(`${address}window`)
    }, address)
    await page.click('#blank')
    await page.click('#plain')
    await page.click('#plain', { button: 'middle' })
    await page.evaluate(address => location.assign(`${address}assigned`), address)
  }
  // These leave no line of their own to wait for. They go first, and the whole log is compared
  // afterwards, so any that got through would be one line too many.
  for (const unsafe of [
    'file:///etc/',
    'vscode://file/',
    'ssh://host/',
    'halvo-file://local/',
    'javascript:open',
  ]) {
    await follow(unsafe)
  }
  await follow('https://example.com/')

  // "plain" is there twice, for the left and the middle button.
  const ways = ['window', 'blank', 'plain', 'plain', 'assigned'].map(way => `https://example.com/${way}`)
  const opened = async (): Promise<readonly string[]> =>
    (await readFile(openerLog, 'utf8')).trim().split('\n')
  // Each address is opened by a process of its own, so the order of the lines isn't fixed and both
  // lists are sorted.
  await expect.poll(async () => (await opened()).toSorted()).toEqual(ways.toSorted())
  await page.evaluate(() => document.querySelector('#trial')?.remove())
  await stillWorks(app)
})

test('a dropped file and the browser’s own keys do nothing', async () => {
  const { page } = app
  // The handle keeps the list in the page, where it goes on filling while the test sends its
  // events.
  const left = await page.evaluateHandle(() => {
    const left: string[] = []
    for (const type of ['dragover', 'drop', 'keydown'] as const) {
      addEventListener(type, event => {
        // What nobody has cancelled in the end is the browser's.
        setTimeout(() => {
          console.log(type, event.defaultPrevented)
          if (!event.defaultPrevented) left.push(event instanceof KeyboardEvent ? event.key : type)
        })
      })
    }
    return left
  })
  page.on('console', m => console.log(m.text()))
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
  await page.keyboard.up('Control')
  await page.keyboard.press('a')
  // Neither `dragover` nor `drop` is left, nor F12 or Ctrl with n, t, w, u, h or j. Ctrl itself,
  // Ctrl+C and plain typing must stay with the browser.
  await expect.poll(() => left.jsonValue()).toEqual(['Control', 'c', 'a'])
  await stillWorks(app)
})
