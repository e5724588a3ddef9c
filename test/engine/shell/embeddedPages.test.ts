/*
 * Drives embedded pages in a real engine against a small local site: opening, loading, scripts,
 * pictures, new windows, questions and stored data. The test stands where the window would be:
 * requests and commands go in through the handlers that `pages.before` gives back, and what the
 * pages report is collected in `news`. Most tests share one service and one site, so `news` and
 * the site's request log keep growing, and checks look at slices, last entries or particular
 * messages. The last test starts services of its own, as it has to close one to see what outlasts
 * it.
 */
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { PageCommand, PageNews } from '../../../src/shared/channels/embeddedPages'
import { EmbeddedPages, type EmbeddedPage } from '../../../src/shell/embeddedPages'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { temporaryFolder } from '../../kit/project'
import { startSite } from '../../kit/site'

/**
 * Set before the first service starts, so that the sessions store their data here. The last test
 * looks for a session's folder in it.
 */
const userData = await temporaryFolder()
setUserDataFolder(userData)

/** Computers that run many tests at once take their time. */
const soon = <Result>(check: () => Result | Promise<Result>): Promise<Result> => vi.waitFor(check)

/** The service, with this test in the place of the window. */
const startPages = () => {
  const news: PageNews[] = []
  const pages = new EmbeddedPages({
    // Two projects count as open. The pattern is anchored at both ends, so `persist:three` and
    // `persist:../one` don't pass.
    isProjectSession: partition => /^persist:(one|two)$/.test(partition),
    silent: true,
    send: (_channel, _id, about) => news.push(about as PageNews),
  })
  atEnd(() => pages.close())
  // Takes whatever the service doesn't handle itself, so a misspelt channel fails loudly instead
  // of getting no answer.
  const unknown = (): never => {
    throw new Error('This message is not about embedded pages.')
  }
  const window = pages.before({ request: unknown, message: unknown })
  return {
    pages,
    news,
    open: async (partition: string, address?: string): Promise<EmbeddedPage> => {
      // The answer is only an id, so the page is looked up in the service. A refused page rejects
      // here already, with another message than the one below.
      const id = await window.request('desktop:open-page', [partition, address, 'A Browser'])
      const page = pages.find(String(id))
      if (!page) throw new Error('There is no such page.')
      return page
    },
    tell: (page: EmbeddedPage, command: PageCommand) => window.message('desktop:to-page', [page.id, command]),
  }
}

const { open, tell, news } = startPages()

const site = await startSite({
  '/': '<title>Start</title><a href="/next">Next</a>',
  '/next': '<title>Next</title>',
  '/windows': `
    <title>Windows</title>
    <a id="link" target="_blank" href="/next?link">Elsewhere</a>
    <form target="_blank" action="/next"><button id="form">Send</button></form>`,
  '/questions': `
    <title>Questions</title>
    <script>addEventListener('beforeunload', event => event.preventDefault())</script>`,
})

test('a page opens only in the session of an open project, and only if it lies on the web', async () => {
  // The first three have a session that isn't open, the others an open session with an address
  // that isn't on the web.
  const refused: readonly (readonly [partition: string, address?: string])[] = [
    ['persist:three'],
    ['persist:../one'],
    [''],
    ['persist:one', 'file:///etc/passwd'],
    ['persist:one', 'chrome://settings'],
    ['persist:one', 'javascript:1'],
  ]
  for (const [partition, address] of refused) {
    await expect(open(partition, address), `${partition} ${address}`).rejects.toThrow("can't be opened")
  }
  const page = await open('persist:one')
  expect(page.address).toBe('about:blank')
  // An open page is held to the same rule: it can't be sent to a file later on.
  await expect(page.load('file:///etc/passwd')).rejects.toThrow('Only web pages')
})

test('the engine drives a page and hears what happens to it', async () => {
  const page = await open('persist:one')
  await once(page, 'loaded') // The blank page that it starts with, to which it may go a second time.
  const heard: string[] = []
  for (const event of ['navigated', 'navigatedWithin', 'titled', 'loaded'] as const) {
    page.on(event, () => {
      // Late events of the blank page would otherwise get into the order that is checked below.
      if (page.address !== 'about:blank') heard.push(event)
    })
  }
  await page.load(site.address)
  expect([page.address, page.title, page.canGoBack]).toEqual([`${site.address}/`, 'Start', false])
  expect(heard).toEqual(['navigated', 'titled', 'loaded'])
  expect(news).toContainEqual({ type: 'ready' })

  // Only the part after the # changes, so the document stays and the page reports
  // `navigatedWithin`. The first three events are cut off below, and the order of the new ones is
  // left open.
  await page.load(`${site.address}/#part`)
  await page.run('document.title = "Changed"')
  await soon(() => expect(page.title).toBe('Changed'))
  expect(heard.slice(3)).toEqual(expect.arrayContaining(['navigatedWithin', 'titled']))

  await page.load(`${site.address}/next`)
  expect(page.canGoBack).toBe(true)
  // The history is now `/`, `/#part`, `/next`, so one step back leads to the address with the
  // part.
  await page.back()
  await once(page, 'loaded')
  expect(page.address).toBe(`${site.address}/#part`)

  // The load fails, yet the page counts as being at the address that it couldn't reach.
  await expect(page.load('http://nowhere.invalid')).rejects.toThrow('ERR_NAME_NOT_RESOLVED')
  await soon(() => expect(page.address).toBe('http://nowhere.invalid/'))
})

test('a script gives its plain result, its failure, or nothing in time', async () => {
  const page = await open('persist:one')
  await page.load(site.address)
  expect(await page.run('Promise.resolve({ links: [1, "two"] })')).toEqual({ links: [1, 'two'] })
  await expect(page.run('document.querySelector("[")')).rejects.toThrow('not a valid selector')
  await expect(page.run('new Promise(() => {})', 50)).rejects.toThrow("didn't answer in time")
  // This loop blocks the page's own thread, unlike the promise above that is merely never settled.
  // The sum afterwards shows that the page can be used again.
  await expect(page.run('while (true);', 50)).rejects.toThrow()
  expect(await page.run('1 + 1')).toBe(2)
})

test('a picture shows the page as it is, no wider than asked', async () => {
  const page = await open('persist:one')
  // 1000 × 500 at scale 2 are 2000 × 1000 pixels. Limited to a width of 1280, the picture keeps
  // its proportions: 1280 × 500 / 1000 = 640 high.
  tell(page, { type: 'view', shown: false, width: 1000, height: 500, scale: 2 })
  await page.load(site.address)
  await page.run(`document.body.style.background = 'rgb(0, 128, 0)'`)
  const image = await page.capture({ maxWidth: 1280, quality: 75 })
  // The page itself decodes the picture. Drawn at (-640, -320) on a canvas of one pixel, it leaves
  // just its middle there to be read.
  const middle = await page.run(`(async () => {
    const data = await fetch('data:image/jpeg;base64,${image.toString('base64')}')
    const bitmap = await createImageBitmap(await data.blob())
    const context = new OffscreenCanvas(1, 1).getContext('2d')
    context.drawImage(bitmap, -bitmap.width / 2, -bitmap.height / 2)
    return [bitmap.width, bitmap.height, ...context.getImageData(0, 0, 1, 1).data.slice(0, 3)]
  })()`)
  // Size first, then red, green and blue. The blue of 0 comes back as 1 from the JPEG.
  expect(middle).toEqual([1280, 640, 0, 128, 1])
})

test('a new window opens as the same page, asked for once', async () => {
  const page = await open('persist:one')
  // A link, a form, a script and a script that opens its window only after `run` has returned. The
  // form has no fields, so its address ends in a bare question mark.
  for (const [script, path] of [
    ['link.click()', '/next?link'],
    ['form.click()', '/next?'],
    ['void window.open("/next?script")', '/next?script'],
    ['void setTimeout(() => window.open("/next?later", "other", "width=200"), 50)', '/next?later'],
  ]) {
    await page.load(`${site.address}/windows`)
    // Counted after the page has loaded, so that just the new window's requests are compared. An
    // address fetched for a window and then again for the page would show up twice.
    const asked = site.requests.length
    await page.run(script ?? '')
    await soon(() => expect(page.title).toBe('Next'))
    expect(page.address).toBe(`${site.address}${path}`)
    expect(site.requests.slice(asked)).toEqual([`GET ${path}`])
  }
})

test('what a page asks gets an answer, from the person if they see it', async () => {
  const page = await open('persist:one', `${site.address}/questions`)
  await once(page, 'loaded')
  // `confirm` holds up the script that calls it. From a timer it doesn't hold up `run`, and the
  // result is left in a global variable.
  const ask = `void setTimeout(() => { answer = confirm('Sure?') })`
  // Until the question is answered for the first time, `answer` doesn't exist and reading it
  // throws, which makes `soon` try again.
  const answered = (): Promise<unknown> => soon(async () => await page.run('answer'))
  // News of a question that is over carries no question, so it gives an undefined entry here.
  const questions = () => news.flatMap(about => (about.type === 'question' ? [about.question?.message] : []))

  expect(await page.run(`confirm('Nobody can answer this.')`)).toBe(false)
  await page.run(ask)
  expect(await answered()).toBe(false)
  expect(questions()).not.toContain('Sure?')

  // From here on the page is in view, so the same question goes to the person.
  tell(page, { type: 'view', shown: true, width: 800, height: 600, scale: 1 })
  await page.run(ask)
  await soon(() => expect(questions().at(-1)).toBe('Sure?'))
  tell(page, { type: 'answer', accept: true })
  // `answer` still holds false from the round before, so waiting for it to exist would prove
  // nothing. The withdrawn question is what shows that the answer has arrived.
  await soon(() => expect(questions().at(-1)).toBeUndefined())
  expect(await page.run('answer')).toBe(true)

  // It would rather not be left.
  await page.load(`${site.address}/next`)
  expect(page.title).toBe('Next')
})

test('what a page stores stays in its project, also over a restart, until it is cleared', async () => {
  // Without stored data this gives 'undefined' and an empty cookie string, with it 'yes' followed
  // by 'kept=yes'.
  const kept = `localStorage.kept + document.cookie`
  const before = startPages()
  const page = await before.open('persist:two')
  await page.load(site.address)
  // The `max-age` makes the cookie outlive its session. Without it, a restart would drop it.
  await page.run(`localStorage.kept = 'yes'; document.cookie = 'kept=yes; max-age=1000'`)
  await before.pages.close()
  expect([page.closed, before.news.at(-1)]).toEqual([true, { type: 'closed' }])

  // The same site in another project's session sees nothing of it.
  const other = await open('persist:one')
  await other.load(site.address)
  expect(await other.run(kept)).toBe('undefined')

  const after = startPages()
  const again = await after.open('persist:two')
  await again.load(site.address)
  expect(await again.run(kept)).toBe('yeskept=yes')
  // Cleared while a page still uses the session: the data goes at once. The folder is checked only
  // after the page is closed and the session cleared again.
  await after.pages.clear('persist:two')
  expect(await again.run(kept)).toBe('undefined')
  await again.close()
  await after.pages.clear('persist:two')
  expect(existsSync(join(userData, 'Partitions', 'two'))).toBe(false)
})
