/*
 * Drives an embedded page through a hidden window with real mouse input and prints what the page
 * and the window report after each step. Input goes to the window's session, the window passes it
 * on to the embedded page, and the resulting frames come back through the server; the wrappers
 * around both directions log them with their time. Nothing is asserted, so the test fails only
 * when something throws. The steps depend on their order, as they share one page with its scroll
 * position and history.
 */
import react from '@vitejs/plugin-react'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { expect, test, vi } from 'vitest'
import { build } from 'vite'
import { openWindow } from '../../src/shell/openWindow'
import { startWindowServer, WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { EmbeddedPages } from '../../src/shell/embeddedPages'
import { setUserDataFolder } from '../../src/shell/folders'
import { atEnd } from '../kit/cleanup'
import { temporaryFolder } from '../kit/project'
import { startSite } from '../kit/site'
import { writeFileSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { bridgeBundle } from '../../scripts/build/bundles.js'

test('x', async () => {
  // Prints the whole milliseconds since the start in front of each message; "|0" cuts off the
  // fraction.
  const t0=performance.now(); const lap=(n: unknown)=>console.log((performance.now()-t0|0)+' '+n)
  const folder = await temporaryFolder()
  setUserDataFolder(await temporaryFolder())
  // Both builds write to the same folder, which the server then serves, so this one is told not to
  // empty it. The project's own Vite configuration isn't read.
  await build({ configFile: false, logLevel: 'warn', root: fileURLToPath(new URL('embeddedPage', import.meta.url)), plugins: [react()], build: { outDir: folder, emptyOutDir: false } })
  await build({ ...bridgeBundle, build: { ...bridgeBundle.build, outDir: folder } })
  lap('built')

  // Places a piece of the page at a fixed height, so that it can be hit by coordinates. These
  // heights count within the embedded page, whereas the clicks below use the window's points, so
  // whatever the window shows above the page shifts them.
  const box = (y: number, inner: string) => `<div style="position:absolute;left:0;top:${y}px">${inner}</div>`
  // The page is 3000 pixels high so that it can scroll, r keeps the latest answer to a question,
  // and log collects the names of keyboard, composition and clipboard events.
  const site = await startSite({ '/': `<title>One</title><body style="height:3000px;margin:0;font:16px monospace">${box(0, '<input id=i style="width:300px">')}${box(40, '<p style="margin:0" id=p>Some words to select</p>')}${box(80, '<select id=s><option>one<option>two<option>three</select>')}${box(120, '<button onclick="r=confirm(`Sure?`)">ask</button>')}${box(160, '<button onclick="r=prompt(`Name?`,`Bob`)">prompt</button>')}${box(200, '<button onclick="navigator.clipboard.writeText(`by button`)">copy</button>')}${box(240, '<a href="/two" target=_blank>two</a>')}${box(280, '<a href="/two">ctrl</a>')}${box(320, '<textarea id=t></textarea>')}${box(400, '<div style="cursor:url(/x.png),grab">grab</div>')}<script>r=0;log=[];for(const t of ['keydown','keyup','compositionstart','compositionupdate','compositionend','input','paste','copy'])addEventListener(t,e=>log.push(t+':'+(e.key??e.data??'')))</script>`, '/two': '<title>Two</title>two' })
  // Logs each frame with its number and size in bytes before passing it on. It uses win, which is
  // assigned further down, so no news may come before the window is open.
  const pages: EmbeddedPages = new EmbeddedPages({ folder: await temporaryFolder(), isOpen: name => name === 'persist:test', silent: true, send: (channel, ...args) => { const n = args[1] as { type: string; cast?: number; image?: Uint8Array }; if (n.type === 'frame') lap(`  frame ${n.cast} ${n.image?.length}`); win.send(channel, ...args) } })
  // Requests pass unchanged. Of the messages, only "drawn" and "view" are logged, and all go on to
  // the real handler.
  const spy = (h: ReturnType<typeof pages.before>) => ({ request: h.request, message: (c: string, a: unknown[]) => { const m = a[1] as { type: string; cast?: number }; if (m?.type === 'drawn' || m?.type === 'view') lap('  ' + JSON.stringify(m)); h.message(c, a) } })
  const server = await startWindowServer({ folder }, spy(pages.before({ request: (c: string) => { if (c === 'echo') return 1; throw new Error(c) }, message: (c) => console.log('msg',c) })))
  const { browser, session } = await openWindow({ title: 'Test', width: 900, height: 600, background: { light: '#fff', dark: '#000' }, appearance: 'light', hidden: true }, server, () => undefined, () => undefined)
  // Wraps the server and the window's session. Results are returned by value, so a script has to
  // end in something that can be serialised, not in an element.
  const win = { send: (c: string, ...a: unknown[]) => server.send(c, a), capture: async () => Buffer.from((await session.send('Page.captureScreenshot', { format: 'png' })).data, 'base64'), evaluate: async (expression: string) => (await session.send('Runtime.evaluate', { expression, returnByValue: true })).result.value as unknown }
  // The pages close first, while the browser and the server that they work with still run.
  atEnd(async () => { await pages.close(); await browser.close(); server.close() })
  await session.send('Page.navigate', { url: WINDOW_ORIGIN })
  // "buttons" tells which ones are held: none after a release, otherwise the left one. What is
  // passed as o comes last and overrides this, as a mere movement needs.
  const mouse = (type: 'mousePressed' | 'mouseReleased' | 'mouseMoved', x: number, y: number, o = {}) => session.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: type === 'mouseReleased' ? 0 : 1, clickCount: 1, ...o })
  // The pointer moves to the place before it presses, as a real mouse would, so the page learns of
  // the position first.
  const click = async (x: number, y: number, o = {}) => { await mouse('mouseMoved', x, y, { buttons: 0, button: 'none' }); await mouse('mousePressed', x, y, o); await mouse('mouseReleased', x, y, o) }
  const key = async (key: string, code: string, windowsVirtualKeyCode: number, o = {}) => { await session.send('Input.dispatchKeyEvent', { type: key.length === 1 && !('modifiers' in o) ? 'keyDown' : 'rawKeyDown', key, code, windowsVirtualKeyCode, ...(key.length === 1 && !('modifiers' in o) ? { text: key } : {}), ...o }); await session.send('Input.dispatchKeyEvent', { type: 'keyUp', key, code, windowsVirtualKeyCode, ...o }) }
  // Throwing makes waitFor try again, for up to eight seconds, until the window shows an id of at
  // least 12 characters.
  const id = await vi.waitFor(async () => { const id = String(await win.evaluate('document.querySelector("[aria-label=Id]").textContent')); if (id.length < 12) throw new Error('no id'); return id }, 8000)
  lap(id)
  const page = pages.find(id)
  if (!page) throw new Error('no page')
  await page.load(site.address)
  // The pause lets the effect of the last input arrive before the script reads it within the
  // embedded page.
  const see = async (name: string, script: string) => { await wait(250); lap(name + ': ' + JSON.stringify(await page.run(script))) }
  // Does the same in the window itself, after an optional script; the default "0" does nothing.
  const inWindow = async (name: string, script: string, first = '0') => { await win.evaluate(first); await wait(250); lap(name + ' [win]: ' + JSON.stringify(await win.evaluate(script))) }


  // The folder /tmp/ep has to exist, as writing a file doesn't create it.
  await click(20, 210); await wait(800); writeFileSync('/tmp/ep/w3.png', await win.capture())
  await see('run while it asks', 'r')
  await wait(400)
  // Without a dialog the first half is undefined, so the text begins with "undefined", followed by
  // the label of the focused element.
  await inWindow('question gone', 'document.querySelector("[role=alertdialog]")?.innerText+document.activeElement.ariaLabel')
  await mouse('mouseMoved', 10, 450, { buttons: 0, button: 'none' }); await wait(400)
  // The cursor is read from the window's textarea, not from the embedded page.
  await inWindow('cursor grab', 'document.querySelector("textarea").style.cursor')
  await session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x: 300, y: 300, deltaX: 0, deltaY: 200 }); await wait(800)
  // Scrolls back to the top, as the clicks that follow count on the page's unscrolled position.
  await see('scrolled', 'scrollY'); await page.run('scrollTo(0,0)')
  // A click doesn't wait for the navigation that it starts, hence the pauses. Going back restores
  // the page with the links for the next click.
  await click(10, 290); await wait(800); await see('blank link', 'location.pathname'); await page.back(); await wait(800)
  await see('back', 'location.pathname+scrollY')
  // In this protocol the modifier 2 stands for Control. The site's requests are printed too, as
  // they show what was fetched even if the page's own path didn't change.
  await click(10, 330, { modifiers: 2 }); await wait(800); await see('ctrl link', 'location.pathname'); lap(site.requests)
  await page.back(); await wait(500)
  await see('back', 'location.pathname')
  lap(`${page.address} ${page.title} ${page.canGoBack}`)
})
