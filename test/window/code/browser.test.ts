/*
 * Drives the built-in browser pane through one long test, with two local sites to visit: a home
 * page that puts its cookies in its title, and a shop whose dev server the app itself starts. The
 * titles are read from the label of the embedded page, so they tell both which page is loaded and
 * which cookies it was given. The steps build on each other: the agent's visit continues the
 * person's, and the check after the restart needs the cookie that the shop set before it.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { hold, tool } from '../../kit/model'
import { screenOf } from '../../kit/screen'
import { freePort, startSite } from '../../kit/site'
import { startTeamApp } from '../../kit/teamApp'

test('the person and the agents share one browser, which a start opens only for its pane', async () => {
  const home = await startSite({ '/': '<script>document.title = `Home ${document.cookie}`</script>' })
  const port = await freePort()
  const shop = `http://127.0.0.1:${port}/`
  // Only the port is filled in here; the url is joined in by the server's own process at each
  // request. The cookie has a max-age because one without it would end with the browser session
  // and be gone after the restart.
  const server = `require('node:http').createServer(({ url }, answer) => {
      answer.setHeader('content-type', 'text/html')
      answer.end('<title>Shop ' + url + '</title><script>document.cookie = "guest=Robin; max-age=3600"</script>')
    }).listen(${port}, '127.0.0.1', () => console.log('Open at last'))`
  const { app, model, write } = await startTeamApp([], {
    env: { HOME_URL: home.address },
    files: { 'shop.cjs': server },
  })
  const title = () =>
    app.page.$$eval('.browser-slot .embedded-page textarea', all => all.map(({ ariaLabel }) => ariaLabel))
  const address = () =>
    app.page.$eval('[aria-label=Address]', field => (field instanceof HTMLInputElement ? field.value : ''))
  const widths = () =>
    app.page.$$eval('.pane', all => all.map(pane => `${pane.ariaLabel} ${pane.clientWidth}`))
  const { press, sees, named } = screenOf(app.page)

  await app.page.evaluate(async url => {
    const settings = await globalThis.app.getProjectSettings('project')
    await globalThis.app.setProjectSettings('project', {
      ...settings,
      dev: { command: 'node shop.cjs', url },
    })
  }, shop)
  await sees('Dev server stopped')
  // Checked before Start is pressed, while no page has been opened and so no browser data should
  // be on disk.
  expect(existsSync(join(app.userData, 'Partitions'))).toBe(false)
  await press('Start')
  await press('Log')
  await sees('Open at last')
  await press('Preview')
  await expect.poll(title).toEqual(['Browser of Project: Shop /'])
  // The pane went straight to the shop's url, without loading the home page first.
  expect(home.requests).toEqual([])

  // At the end of a load the field follows the page. A click selects the address that stands there.
  await named('Reload', 'button').wait()
  await named('Address', 'textbox').click()
  await app.page.keyboard.type(`${shop}bread`)
  await app.page.keyboard.press('Enter')
  await expect.poll(title).toEqual(['Browser of Project: Shop /bread'])
  await press('Back')
  await expect.poll(address).toBe(shop)

  // An agent goes on in the same page while the person is elsewhere. They have been on this site, so nobody asks.
  const away = hold()
  const go = tool('mcp__browser__browser_navigate', { url: `${shop}fish` })
  // The turn stops at the hold, then runs three calls: to the fish, back, and to the fish again.
  // It therefore ends on the fish page, which the address field must show later.
  model.on(/Look at the fish/, away, go, tool('mcp__browser__browser_back'), go, 'It is fresh.')
  await write('Look at the fish')
  await away.reached
  // Its tab stays there for the way back.
  await app.page.evaluate(() => globalThis.app.setPinned('project', true))
  await press('Home')
  await app.page.waitForSelector('main.home')
  away.release()
  // A tool's result reaches the model in its next request, so this shows that the page loaded
  // while its pane was out of view.
  await expect.poll(() => model.requests.at(-1)?.text).toMatch(/Title: Shop \/fish/)
  await app.page.keyboard.down('Control')
  await app.page.keyboard.press('1')
  await app.page.keyboard.up('Control')
  await sees('It is fresh.')
  await expect.poll(address).toBe(`${shop}fish`)

  await (await named('Width of the panes', 'separator').waitHandle()).focus()
  await app.page.keyboard.press('ArrowRight')
  const before = await widths()
  await app.restart()
  // The widths are in pixels and depend on the size of the window, so the size is set before they
  // are compared.
  await app.page.setViewport({ width: 1400, height: 900 })
  // Cookies belong to a host and not to a port, so the home site is given the one that the shop
  // set.
  await expect.poll(title).toEqual(['Browser of Project: Home guest=Robin'])
  expect(await widths()).toEqual(before)
})
