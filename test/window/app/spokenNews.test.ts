import { expect, test } from 'vitest'
import { lead, message, openWindow } from '../../kit/window'

const step = { agentId: 'lead', toolName: 'Bash', input: { command: 'rm a.txt' }, at: 1 }

test('who hears the window is told of answers, and of how much needs them', async () => {
  const messages = { lead: [message({ kind: 'assistant', text: 'Read before.' })] }
  const { page, send } = await openWindow({ agents: [lead], messages }, { view: 'simple' })
  await page.locator('.composer textarea').wait()
  const heard = () => page.$$eval('output.spoken span', said => said.map(words => words.textContent))
  expect(await heard()).toEqual([])
  const reply = message({ kind: 'assistant', text: 'It is done.' })
  send({ type: 'message', agentId: 'lead', message: reply })
  await expect.poll(heard).toEqual(['Juno has answered'])
  // Outside an open dialog nothing is heard.
  await page.keyboard.down('Control')
  await page.keyboard.press(',')
  await page.keyboard.up('Control')
  await page.locator('dialog').wait()
  send({ type: 'permission', request: { ...step, id: 'step' } })
  await expect.poll(heard).toEqual(['1 thing needs you', 'Juno has answered'])
  expect(await page.$('dialog .spoken')).not.toBeNull()
})
