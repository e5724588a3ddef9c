/*
 * Measures how quickly the window's calls to the engine are answered while an embedded page is
 * still, while only the window animates, and while the embedded page animates. The embedded page's
 * frames pass through this process to the window's server, so they compete with the calls for the
 * same connection and processor time. The window is built and opened once, before the test, and
 * each round prints its figures without asserting any.
 */
import react from '@vitejs/plugin-react'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { expect, test, vi } from 'vitest'
import { bridgeBundle, windowBundle } from '../../scripts/build/bundles.js'
import type { PageNews } from '../../src/shared/embeddedPages'
import { startChromium } from '../../src/shell/chromium'
import { EmbeddedPages } from '../../src/shell/embeddedPages'
import { setUserDataFolder } from '../../src/shell/folders'
import { startWindowServer, WINDOW_HOST, WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { atEnd } from '../kit/cleanup'
import { temporaryFolder } from '../kit/project'
import { startSite } from '../kit/site'

const PATIENCE = { timeout: 10_000 }

/** A window that shows nothing but an embedded page and a field for its address, in "embeddedPage/page.tsx". */
const startWindow = async () => {
  const folder = await temporaryFolder()
  const root = fileURLToPath(new URL('embeddedPage', import.meta.url))
  for (const bundle of [{ ...windowBundle, root, plugins: [react()] }, bridgeBundle]) {
    await build({ ...bundle, build: { ...bundle.build, outDir: folder } })
  }
  setUserDataFolder(await temporaryFolder())
  let frames = 0
  // The pages and the server need each other: the server hands messages to the pages, and the
  // pages send their news through the server. It works because send first runs after the server
  // has been assigned.
  const pages: EmbeddedPages = new EmbeddedPages({
    isProjectSession: partition => partition === 'persist:test',
    silent: true,
    send: (channel, id, news) => {
      // Counts the frames on their way out; they are sent on like all other news.
      if ((news as PageNews).type === 'frame') frames++
      server.send(channel, [id, news])
    },
  })
  atEnd(() => pages.close())
  const others = { request: () => undefined, message: () => undefined }
  const server = await startWindowServer({ folder }, pages.before(others))
  atEnd(() => server.close())
  // The browser is told to reach the window's host at the port that the server really got, so the
  // page can be opened at WINDOW_ORIGIN.
  const browser = await startChromium({
    profile: await temporaryFolder(),
    hidden: true,
    args: [`--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${server.port}`, '--window-size=1400,940'],
  })
  atEnd(() => browser.close())
  // Set before the first navigation, so that even the first request carries the cookie.
  await browser.setCookie({ ...server.cookie, domain: WINDOW_HOST, path: '/', httpOnly: true })
  const page = await browser.newPage()
  await page.goto(WINDOW_ORIGIN)
  return { page, pages, frames: () => frames }
}

/**
 * Runs while the module loads, so the builds and the browser's start don't count towards the
 * test's 60 seconds.
 */
const { page, pages, frames } = await startWindow()

/**
 * The loop asks for frames all the time but changes something only while "on" is true. Then n
 * counts the frames drawn.
 */
const site = await startSite({ '/': `<body style="margin:0;background:#fff;font:14px sans-serif"><div id=a style="position:absolute;width:60px;height:60px"></div>${'<p>The quick brown fox jumps over the lazy dog and runs away from here</p>'.repeat(40)}<script>n=0;on=false;(function f(){if(on){n++;a.style.background='hsl('+n+' 60% 60%)';a.style.translate=(n%800)+'px'};requestAnimationFrame(f)})()</script>` })
test('perf', async () => {
  const id = await page.waitForFunction(`document.querySelector('[aria-label=Id]').value`)
  const embedded = pages.find(String(await id.jsonValue()))!
  await embedded.load(site.address)
  const ping = () => page.evaluate(async () => {
    const times: number[] = []
    // The calls run one after another with a pause between them, so each time is that of a single
    // round trip.
    for (let i = 0; i < 300; i++) { const t = performance.now(); await (globalThis as any).app.makeFolder('a', 'b'); times.push(performance.now() - t); await new Promise(r => setTimeout(r, 5)) }
    times.sort((a, b) => a - b)
    // Of 300 sorted times, index 150 is the median, 285 has 95 percent below it and the last is
    // the slowest.
    return [times[150], times[285], times.at(-1)].map(t => t!.toFixed(2)).join(' / ')
  })
  for (const round of [1, 2]) {
    console.log('still: p50/p95/max ms', await ping())
    // The canvas covers the window but lets the mouse through. Its loop removes it in the first
    // frame after "go" turns false.
    await page.evaluate(() => { const c = document.createElement('canvas'); c.width = 1400; c.height = 900; c.style.cssText = 'position:fixed;inset:0;pointer-events:none'; document.body.append(c); const x = c.getContext('2d')!; let n = 0; const g = globalThis as any; g.go = true; (function f() { x.fillStyle = `hsl(${n++} 50% 50%)`; x.fillRect(0, 0, 1400, 900); if (g.go) requestAnimationFrame(f); else c.remove() })() })
    console.log('control, only the window animates:', await ping())
    await page.evaluate('go=false')
    // The page's counter starts at 0 together with the three readings here, so all the rates below
    // cover the same stretch.
    await embedded.run('on=true;n=0'); const f0 = frames(), t0 = performance.now(), c0 = process.cpuUsage()
    const r = await ping()
    const s = (performance.now() - t0) / 1000, c = process.cpuUsage(c0)
    // Processor time comes in microseconds: one second of it within two seconds is 1,000,000 /
    // 10,000 / 2, or 50 percent.
    console.log('animated:', r, 'frames/s', ((frames() - f0) / s).toFixed(1), 'drawn by page/s', (Number(await embedded.run('n')) / s).toFixed(1), 'engine cpu %', ((c.user + c.system) / 10000 / s).toFixed(0))
    await embedded.run('on=false')
  }
}, 60000)
