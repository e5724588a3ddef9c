import { expect, test } from 'vitest'
import type { View } from '../../../src/shared/app/view'
import { card } from '../../kit/card'
import { task } from '../../kit/task'
import { agent, lead, message, openWindow } from '../../kit/window'

const step = { agentId: 'lead', toolName: 'Bash', input: { command: 'rm a.txt' }, at: 1 }

test.each<[View, string]>([
  ['developer', 'Juno asks to be allowed a step'],
  ['simple', 'Juno wants to delete a file'],
])('in the %s view, who hears the window is told of answers and of what needs them', async (view, asks) => {
  const messages = { lead: [message({ kind: 'assistant', text: 'Read before.' })] }
  const agents = [{ ...lead, status: 'needs_you' } as const, agent({ id: 'ada', name: 'Ada', role: 'Cook' })]
  const { page, send } = await openWindow({ agents, messages }, { view })
  await page.locator('.composer textarea').wait()
  await page.evaluate(() => {
    const heard: string[] = []
    new MutationObserver(changes => {
      for (const { addedNodes } of changes)
        for (const node of addedNodes)
          if (node.parentElement?.closest('.spoken[aria-live]')) heard.push(node.textContent ?? '')
    }).observe(document.body, { childList: true, subtree: true })
    Object.assign(globalThis, { heard })
  })
  const heard = () => page.evaluate((): unknown => Reflect.get(globalThis, 'heard'))

  const reply = message({ kind: 'assistant', text: 'It is **done**:\n\n- [one](https://a.example/b)' })
  send({ type: 'message', agentId: 'lead', message: reply })
  await expect.poll(heard).toEqual(['Juno: It is done:\n\none'])
  // Outside an open dialog nothing is heard.
  await page.keyboard.down('Control')
  await page.keyboard.press(',')
  await page.keyboard.up('Control')
  await page.locator('dialog').wait()
  send({ type: 'permission', request: { ...step, id: 'step' } })
  await expect.poll(heard).toEqual(['Juno: It is done:\n\none', asks])
  expect(await page.$('dialog .spoken')).not.toBeNull()
  await page.waitForFunction(() => !document.querySelector('.spoken[aria-live] p'))

  // Finished work lands by itself, and waits for nobody.
  const menu = { assignee: 'ada', taskId: 't' }
  send(
    { type: 'task', task: task('t', 'done') },
    { type: 'board', cards: [card('Menu', { ...menu, column: 'review' })] },
  )
  await page.evaluate(() => new Promise(drawn => setTimeout(drawn, 200)))
  send({ type: 'cards', cards: [card('Menu', { ...menu, column: 'done' })] })
  send({ type: 'permission', request: { ...step, id: 'next' } })
  await expect.poll(heard).toEqual(['Juno: It is done:\n\none', asks, asks])
})
