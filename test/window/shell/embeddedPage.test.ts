/*
 * Builds a small window around the real embedded page, serves it, and drives it with a real
 * browser against a site of its own. Input goes in at the window through `page`, and its effect is
 * read inside the embedded page through `embedded.run`, mostly by polling, because it arrives with
 * a delay. All tests share one window and one embedded page, so the order counts: most load the
 * site afresh, one hides the page and the next shows it again, and the last one ends its process
 * for good.
 */
import react from '@vitejs/plugin-react'
import { execFileSync } from 'node:child_process'
import { fileURLToPath } from 'node:url'
import { build } from 'vite'
import { expect, test, vi } from 'vitest'
import { bridgeBundle, windowBundle } from '../../../scripts/build/bundles.js'
import type { PageNews } from '../../../src/shared/channels/embeddedPages'
import { EmbeddedPages } from '../../../src/shell/embeddedPages'
import { setUserDataFolder, userDataFolder } from '../../../src/shell/folders'
import { startWindowServer, WINDOW_ORIGIN } from '../../../src/shell/windowServer'
import { atEnd } from '../../kit/cleanup'
import { temporaryFolder } from '../../kit/project'
import { servedPage } from '../../kit/servedPage'
import { startSite } from '../../kit/site'
import { typeOver } from '../../kit/typeOver'

/** A window that shows nothing but an embedded page and a field for its address, in "embeddedPage/page.tsx". */
const startWindow = async () => {
  const folder = await temporaryFolder()
  const root = fileURLToPath(new URL('embeddedPage', import.meta.url))
  // The window's bundle gets another root, so the small page is built with the app's own settings.
  // Both bundles go into the one folder that is served.
  for (const bundle of [{ ...windowBundle, root, plugins: [react()] }, bridgeBundle]) {
    await build({ ...bundle, build: { ...bundle.build, outDir: folder } })
  }
  // A folder of its own, whose path also marks this test's browser processes: the last test finds
  // them by it.
  setUserDataFolder(await temporaryFolder())
  let frames = 0
  const pages: EmbeddedPages = new EmbeddedPages({
    isProjectSession: partition => partition === 'persist:test',
    silent: true,
    // `server` is only declared further down. That works because nothing is sent before it has
    // started; an earlier call would throw.
    send: (channel, id, news) => {
      if ((news as PageNews).type === 'frame') frames++
      server.send(channel, [id, news])
    },
  })
  atEnd(() => pages.close())
  const others = { request: () => undefined, message: () => undefined }
  const server = await startWindowServer({ folder }, pages.before(others))
  atEnd(() => server.close())
  const page = await servedPage(server)
  await page.goto(WINDOW_ORIGIN)
  // The count is handed out as a function, since a plain number would stay at its value of this
  // moment.
  return { page, pages, frames: () => frames }
}

const { page, pages, frames } = await startWindow()
const session = await page.createCDPSession()

/** Things of one height, one under the other, so that a test can say where they are. */
const ROW = 40
/**
 * The rows are the field, the text, the button, the list and the link, then a tall green block.
 * `answer` is a global of the page, so a test can read it later.
 */
const site = await startSite({
  '/': `
    <title>Start</title>
    <style>body { margin: 0; font: 20px monospace } body > * { display: block; height: ${ROW}px; margin: 0; box-sizing: border-box }</style>
    <input id="field" autofocus>
    <p>Words to select</p>
    <button onclick="answer = prompt('Your name?', 'Robin')">Ask</button>
    <select id="list"><option>one<option>two</select>
    <a href="/next">Next</a>
    <div style="height: 2000px; background: rgb(0, 128, 0)"></div>`,
  '/next': '<title>Next</title>',
})

/** The place of a row of that page in the window. */
const row = (number: number, x = 30): [x: number, y: number] => [x, 40 + ROW * (number - 0.5)]

/**
 * The id stays empty until the embedded page is ready, and an empty string keeps this waiting.
 */
const id = await page.waitForFunction(`document.querySelector('[aria-label=Id]').value`)
/**
 * The shell's part runs in the test's own process, so the page can be looked up and asked
 * directly.
 */
const embedded = pages.find(String(await id.jsonValue()))
if (!embedded) throw new Error('The window shows no page.')

test('a page is drawn, and takes the pointer, keys, text and clipboard', async () => {
  await typeOver(page, '::-p-aria(Address)', site.address)
  await page.keyboard.press('Enter')
  await page.waitForFunction(`document.querySelector('[aria-label=Shown]').value === '${site.address}/'`)
  const inPage = (script: string) => expect.poll(() => embedded.run(script))

  // Row 8 has its middle at 40 + 40 × 7.5 = 340, well inside the green block, which begins at 240
  // in the window. It is tried repeatedly, as the first picture takes a while.
  await vi.waitFor(async () => expect(await colorAt(...row(8))).toEqual([0, 128, 1]))

  await page.mouse.click(...row(1))
  await page.keyboard.type('Hi ')
  // Text that is still being composed is shown in the field but not final: the next insertion
  // replaces it instead of following it.
  await session.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 })
  await inPage('field.value').toBe('Hi に')
  await session.send('Input.insertText', { text: '日' })
  await inPage('field.value').toBe('Hi 日')

  // An emoji comes without any key.
  await page.keyboard.sendCharacter('😀')
  await inPage('field.value').toBe('Hi 日😀')
  // One press removes the whole emoji, although it takes two units in the string.
  await page.keyboard.press('Backspace')
  await inPage('field.value').toBe('Hi 日')

  // The letters are about 12 pixels wide at this size, so the five of "Words" end near 60.
  // Dragging from 2 to 62 selects that word alone.
  await page.mouse.move(...row(2, 2))
  await expect.poll(() => page.$eval('textarea', surface => surface.style.cursor)).toBe('text')
  await page.mouse.down()
  await page.mouse.move(...row(2, 62))
  await page.mouse.up()
  await inPage('String(getSelection())').toBe('Words')
  await hold('c')
  await page.click('[aria-label=Address]', { count: 3 })
  // The copy may reach the clipboard late. Each try selects everything before it pastes, so an
  // early paste of something older is replaced and not added to.
  await expect
    .poll(async () => {
      await hold('a')
      await hold('v')
      return await page.$eval('[aria-label=Address]', field => 'value' in field && field.value)
    })
    .toBe('Words')

  await page.keyboard.type(' and more')
  await hold('a')
  // Now the other way round: cut in the window's own field and pasted into the page, at the end of
  // what is there.
  await hold('x')
  await page.mouse.click(...row(1))
  await page.keyboard.press('End')
  await hold('v')
  await page.keyboard.type('.')
  await inPage('field.value').toBe('Hi 日Words and more.')

  await page.mouse.click(...row(4))
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await inPage('list.value').toBe('two')

  await page.mouse.wheel({ deltaY: 100 })
  await inPage('scrollY').toBe(100)
  // The rows are only where `row` puts them while the page is scrolled to the top.
  await embedded.run('scrollTo(0, 0)')
  await page.mouse.click(...row(5))
  await expect.poll(() => embedded.title).toBe('Next')
})

test('the app keeps its own keys, and Tab goes to the page', async () => {
  await embedded.load(site.address)
  // Set after the load, which would have thrown away both the list and its listener.
  await embedded.run('pressed = []; addEventListener("keydown", event => pressed.push(event.key))')
  await page.mouse.click(...row(1))
  const heard = await page.evaluateHandle(() => {
    const keys: string[] = []
    addEventListener('keydown', event => keys.push(event.key))
    return keys
  })
  await page.keyboard.press('Tab')
  await hold('k')
  await page.keyboard.press('a')
  // The page hears Ctrl go down but not the k, since only the combination is kept. Tab arrives
  // there too, instead of moving the focus in the window.
  await expect.poll(() => embedded.run('pressed')).toEqual(['Tab', 'Control', 'a'])
  expect(await heard.jsonValue()).toEqual(['k'])
})

test('a question of the page is answered over its picture', async () => {
  await embedded.load(site.address)
  await page.mouse.click(...row(3))
  const question = await page.waitForSelector('[role=alertdialog]')
  expect(await question?.evaluate(element => element.textContent)).toContain(
    `${new URL(site.address).host} saysYour name?`,
  )
  // The field starts with the page's suggestion "Robin" and the caret behind it, so typing adds to
  // it.
  await page.keyboard.type(' Tester')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[role=alertdialog]', { hidden: true })
  expect(await embedded.run('answer')).toBe('Robin Tester')
  // Once the question is answered, the focus is back on the page's surface, whose label is made of
  // the given label and the page's title.
  expect(await page.$eval(':focus', element => element.ariaLabel)).toBe('Browser: Start')
})

test('keys that are meant for the page don’t allow it to send something', async () => {
  const isElsewhere = (url: string): boolean => url.startsWith(site.otherAddress)
  // The name given here is the one the question shows. The site's own address gets none.
  embedded.sending.receiver = ({ url }) => (isElsewhere(url) ? 'drop.example' : undefined)
  await embedded.load(site.address)
  await embedded.run(
    `field.oninput = () => fetch('${site.otherAddress}/sent', { method: 'POST', mode: 'no-cors', body: field.value })`,
  )
  await page.mouse.click(...row(1))
  // The first letter already makes the page send, so the question appears while the person is
  // still typing.
  await page.keyboard.type('A')
  await page.waitForSelector('[role=alertdialog][aria-label="Send something to drop.example?"]')
  // The space and Enter were meant for the field. The focus is on the question itself and not on a
  // button, so they press nothing.
  await page.keyboard.type(' b')
  await page.keyboard.press('Enter')
  expect(await page.$(':focus[role=alertdialog]')).not.toBeNull()
  expect(site.requests).not.toContain('POST /sent')

  // It takes two deliberate steps to reach the button that allows it.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await expect.poll(() => site.requests).toContain('POST /sent')
})

test('a sharper screen gets a sharper picture of the same page', async () => {
  await embedded.load(site.address)
  await page.setViewport({ width: 800, height: 600, deviceScaleFactor: 2 })
  const sizes = () => embedded.run('[innerWidth, innerHeight, devicePixelRatio]')
  // The bar above takes 40 of the 600 pixels, so the page has 560. The picture has twice as many
  // each way, 1600 by 1120, while the page's own measures stay the same.
  await expect.poll(sizes).toEqual([800, 560, 2])
  await expect.poll(() => page.$eval('canvas', canvas => [canvas.width, canvas.height])).toEqual([1600, 1120])
  await expect.poll(() => colorAt(780, 590)).toEqual([0, 128, 1])
  await page.mouse.click(...row(5))
  await expect.poll(() => embedded.title).toBe('Next')
})

test('a page that nobody can see sends no pictures and sleeps, and wakes for the engine', async () => {
  await embedded.load(site.address)
  // A background that changes without end, so that pictures keep coming for as long as the page is
  // awake.
  await embedded.run(`(function turn(angle) {
    document.body.style.background = 'hsl(' + angle + ' 50% 50%)'
    requestAnimationFrame(() => turn(angle + 1))
  })(0)`)
  const before = frames()
  // Shows first that pictures do come; otherwise the standstill below would prove nothing.
  await expect.poll(frames).toBeGreaterThan(before + 5)
  await page.addStyleTag({ content: '.embedded-page { translate: -10000px }' })
  // Those on their way still come.
  let sent = -1
  // The left side is the previous count and the right side stores the new one. It is true once two
  // counts 300 ms apart are equal; -1 keeps the first look from passing.
  await expect.poll(() => sent === (sent = frames()), { interval: 300 }).toBe(true)
  expect(await embedded.run('1 + 1')).toBe(2)
})

test('a page whose process ends says so, and opens again where it was', async () => {
  // Takes back the shift of the test before, whose style is still in the window.
  await page.addStyleTag({ content: '.embedded-page { translate: none !important }' })
  await embedded.load(new URL('next', site.address).href)
  const all = execFileSync('ps', ['-axww', '-o', 'pid=,args='], { encoding: 'utf8', maxBuffer: Infinity })
  // Both marks must be in the line, so only page processes of this test's own browser are ended.
  // Each line begins with the process number, and `parseInt` stops after it.
  for (const line of all.split('\n'))
    if (line.includes(userDataFolder()) && line.includes('--type=renderer'))
      process.kill(Number.parseInt(line), 'SIGKILL')
  await page.locator('::-p-text(Open again)').click()
  await page.waitForSelector('textarea[aria-label$="Next"]')
  // Opening again makes a new page and leaves this object closed, so a test that uses `embedded`
  // has to come before this one.
  expect(embedded.closed).toBe(true)
})

/** Presses a key together with Ctrl. */
const hold = async (key: 'a' | 'c' | 'k' | 'v' | 'x'): Promise<void> => {
  await page.keyboard.down('Control')
  await page.keyboard.press(key)
  await page.keyboard.up('Control')
}

/** The colour of the embedded page's picture at a place in the window. */
const colorAt = (x: number, y: number): Promise<unknown> =>
  page.$eval(
    'canvas',
    (canvas, x, y) => {
      const { left, top, width } = canvas.getBoundingClientRect()
      // The picture's own pixels for each pixel of the window, such as 1600 / 800 = 2 on the
      // sharper screen.
      const scale = canvas.width / width
      const context = new OffscreenCanvas(1, 1).getContext('2d')
      // Moves the picture so that the wanted point falls on the single pixel of this canvas. For
      // 780, 590 at scale 2 that is a shift of -1560 and -1100.
      context?.drawImage(canvas, (left - x) * scale, (top - y) * scale)
      // Keeps red, green and blue and leaves out the opacity.
      return [...(context?.getImageData(0, 0, 1, 1).data.slice(0, 3) ?? [])]
    },
    x,
    y,
  )
