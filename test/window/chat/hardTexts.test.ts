/** Replies that are long, or made to keep the parser busy, never hold the window. */
import { expect, test } from 'vitest'
import { lead, message, openWindow } from '../../kit/window'

/** The parser gives each of them up after seconds. */
const HARD = [`\`\`\` \`\n${'*a_ '.repeat(20_000)}\n\`\`\``, `www.a${'.'.repeat(60_000)}x`]
const HARD_AT_ITS_END = `http://a.b/${')'.repeat(60_000)}x`
/** Of a kind that the browser can't draw. */
const PICTURE = `![](data:image/tiff;base64,${'A'.repeat(20_000)})`
const list = (name: string): string =>
  `- **${name}**: see [the page](https://a.example/b) &amp; more.\n`.repeat(250)

test('what is too hard shows as it was written, and what is only long is drawn', async () => {
  const replies = [...HARD, PICTURE, list('Old')].map(text => message({ kind: 'assistant', text }))
  const { page, send } = await openWindow({
    agents: [{ ...lead, status: 'working' }],
    messages: { lead: [message({ kind: 'user', text: 'Go' }), ...replies] },
  })
  const count = (selector: string) => () => page.$$eval(selector, all => all.length)
  // The list's turn comes when the parser has given up on those before it.
  await expect.poll(count('.md li')).toBe(250)
  expect(await count('.md-source')()).toBe(HARD.length)
  const texts = () => page.$$eval('.md', all => all.map(({ textContent }) => textContent))
  await expect.poll(texts).toContainEqual(expect.stringMatching(/^data:image\/tiff;base64,A{1,300}…$/))

  for (const piece of ['Then:\n\n', list('New'), list('Newer')])
    send({ type: 'delta', agentId: 'lead', text: piece })
  await expect.poll(count('.md li')).toBe(750)
  send({ type: 'delta', agentId: 'lead', text: `\n${HARD_AT_ITS_END}` })
  await expect.poll(count('.md-source')).toBe(HARD.length + 1)
})
