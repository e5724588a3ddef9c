/*
 * Starts a small local site and a page that needs no visible window, drives the page through its
 * handle, and reads back its title, user agent and picture.
 */
import { expect, test } from 'vitest'
import { EmbeddedPages } from '../../src/shell/embeddedPages'
import { atEnd } from '../kit/cleanup'
import { temporaryFolder } from '../kit/project'
import { startSite } from '../kit/site'

test('x', async () => {
  const site = await startSite({
    '/': '<title>One</title><h1>Hello</h1><a href="/two">two</a>',
    '/two': '<title>Two</title>',
  })
  const pages = new EmbeddedPages({
    folder: await temporaryFolder(),
    isOpen: name => name === 'persist:a',
    silent: true,
    send: (_channel, id, news) => {
      const { type, ...rest } = news as { type: string }
      console.log(type, JSON.stringify(rest).slice(0, 200))
    },
  })
  atEnd(() => pages.close())
  const { request } = pages.before({ request: () => undefined, message: () => undefined })
  // Opening goes through the wrapped `request` handler, whose answer is the id that `find` takes.
  const id = await request('desktop:open-page', ['persist:a', site.address, 'Test Headless'])
  const page = pages.find(String(id))
  if (!page) throw new Error()
  await page.load(`${site.address}/two`)
  expect(page.title).toBe('Two')
  // The page was opened with 'Test Headless', yet a script in it reads 'Test ', with the space
  // left over.
  expect(await page.run('navigator.userAgent')).toBe('Test ')
  let t = performance.now()
  const image = await page.capture({ maxWidth: 640, quality: 75 })
  console.log(image.length, performance.now() - t)
})
