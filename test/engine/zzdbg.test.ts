/*
 * Opens a small local site in an embedded page and prints what the page reports, each entry with
 * the milliseconds since the start. It expects nothing, so it passes unless a step throws or takes
 * too long.
 */
import { test } from 'vitest'
import { EmbeddedPages } from '/work/main/src/shell/embeddedPages'
import { atEnd } from '/work/main/test/kit/cleanup'
import { temporaryFolder } from '/work/main/test/kit/project'
import { startSite } from '/work/main/test/kit/site'
test('x', async () => {
  const site = await startSite({
    '/': '<title>One</title><h1>Hello</h1><a href="/two">two</a>',
    '/two': '<title>Two</title>',
  })
  const log: string[] = []
  const t0 = performance.now()
  const pages = new EmbeddedPages({
    folder: await temporaryFolder(),
    isOpen: name => name === 'persist:a',
    silent: true,
    send: (_channel, id, news) => {
      const { type, ...rest } = news as { type: string }
      log.push(((performance.now() - t0) | 0) + ' ' + type + ' ' + JSON.stringify(rest).slice(0, 200))
    },
  })
  atEnd(() => pages.close())
  const { request } = pages.before({ request: () => undefined, message: () => undefined })
  const id = await request('desktop:open-page', ['persist:a', site.address, 'Test Headless'])
  const page = pages.find(String(id))!
  await new Promise(f => setTimeout(f, 3000))
  // A script that fails or times out becomes a line of the log, so the rest still runs and gets
  // printed.
  log.push(String(await page.run('document.readyState+navigator.userAgent', 1000).catch(e => e.message)))
  if (process.env.TWO) {
    log.push('load')
    // Goes on after three seconds even if the load never settles.
    await Promise.race([page.load(site.address + '/two'), new Promise(f => setTimeout(f, 3000))])
  }
  console.log(log.join('\n'))
})
