/*
 * Lets an agent use its browser through the whole app, on a small site that the test serves
 * itself. The scripted model calls the browser tools, and their results are read from the text of
 * the model's next requests. The first round leaves a cookie behind, the app restarts, and the
 * second round must find it.
 */
import { expect, test } from 'vitest'
import { startApp } from '../../kit/app'
import { scriptedModel, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { startSite } from '../../kit/site'

test(
  'the window opens a page for an agent, and its sign-ins outlast a restart',
  { timeout: 180_000 },
  async () => {
    // The page writes out its cookies before it sets one, so `guest=Robin` shows from the second
    // load on. `max-age` makes the cookie a lasting one, as a session cookie would not have to
    // survive a restart.
    const site = await startSite({
      '/': `<title>Shop</title><form action="/found"><input name="q"></form>
      <script>document.write(document.cookie); document.cookie = 'guest=Robin; max-age=3600'</script>`,
      '/found': '<title>Found</title>',
    })
    const model = await scriptedModel()
    const app = await startApp({ project: await temporaryProject() })
    const browser = (name: string, input = {}) => tool(`mcp__browser__browser_${name}`, input)
    const ask = async (...steps: ReturnType<typeof browser>[]): Promise<string> => {
      // The number of requests so far marks where this round begins. It also makes the answer
      // differ from the one before, which is still in the chat after a restart and would otherwise
      // end the wait too early.
      const from = model.requests.length
      const answer = `Looked ${from} times.`
      model.replies(browser('navigate', { url: site.address }), ...steps, answer)
      await app.page.locator('.composer textarea').fill('Look at the shop')
      await app.page.keyboard.press('Enter')
      await expect
        .poll(() => app.page.evaluate(() => document.body.innerText), { timeout: 60_000 })
        .toContain(answer)
      return model.requests
        .slice(from)
        .map(({ text }) => text)
        .join('\n')
    }

    const first = await ask(browser('type', { selector: '[name=q]', text: 'rye' }), browser('screenshot'))
    expect(first).toContain(`Loaded ${site.address}/\nTitle: Shop`)
    expect(first).toContain('Typed into [name=q]')
    await app.restart()
    const second = await ask(
      browser('read_page'),
      browser('navigate', { url: `${site.address}/found` }),
      browser('back'),
    )
    expect(second).toContain('guest=Robin')
    // Going back must report the first page, although `/found` was the last address asked for.
    expect(second).toContain(`Now at ${site.address}/\nTitle: Shop`)
  },
)
