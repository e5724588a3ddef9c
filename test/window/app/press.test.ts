/** What a press lands on when the page moves at that moment. */
import { expect, test } from 'vitest'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

const ended = (id: string, at: number) => ({
  id,
  taskId: id,
  agentId: 'lead',
  title: id,
  ok: true,
  summary: '',
  at,
})

test('a row that comes in moves no other away from under the pointer', async () => {
  const before = [ended('soup', 1), ended('fish', 2)]
  const { page, send, actions } = await openWindow({ taskInbox: before })
  const { named, textsOf } = screenOf(page)
  const titles = async () => (await textsOf('.inbox-open > .inbox-verdict + span')).join(' ')
  await expect.poll(titles).toBe('fish soup')
  await named('Dismiss “soup”', 'button').hover()
  send({ type: 'inbox', items: [...before, ended('cake', 3), ended('bread', 4)] })
  await expect.poll(titles).toBe('fish soup bread cake')
  await page.mouse.down()
  await page.mouse.up()
  await expect.poll(() => actions.at(-1)).toEqual({ type: 'inbox_dismiss', id: 'soup' })
  send({ type: 'inbox', items: [ended('fish', 2), ended('cake', 3), ended('bread', 4), ended('tea', 5)] })
  await expect.poll(titles).toBe('fish bread cake tea')
  await page.mouse.move(700, 400)
  await expect.poll(titles).toBe('tea bread cake fish')
})

test('a test presses a button where it has moved to, and nothing that came in its place', async () => {
  const { page } = await openWindow()
  await page.evaluate(() => {
    document.body.innerHTML = '<button id=near>Near</button><br><button id=far>Far</button><p></p>'
    const told = document.querySelector('p')
    addEventListener('click', ({ target }) => {
      if (target instanceof Element) told?.append(target.id)
    })
    addEventListener('mousemove', () => document.body.prepend(document.querySelector('#far') ?? ''), {
      once: true,
    })
  })
  await page.click('#far')
  expect(await page.$eval('p', ({ textContent }) => textContent)).toBe('far')
})
