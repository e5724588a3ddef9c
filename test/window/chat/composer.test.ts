/** Writing to an agent: what goes out, when, and that not a word or a file is lost on the way. */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import { temporaryFolder } from '../../kit/project'
import { answerQuestion } from '../../kit/question'
import { agent, lead, message, openWindow } from '../../kit/window'
import type { PlayedWindow } from '../../kit/window'

const mika = agent({ id: 'mika', name: 'Mika', role: 'Web pages', reportsTo: 'lead' })

let window: PlayedWindow
let folder: string
const searches = new Map<string, (paths: readonly string[]) => void>()

beforeAll(async () => {
  folder = await temporaryFolder()
  window = await openWindow(
    { agents: [lead, mika], messages: { lead: [message({ kind: 'user', text: 'Hello' })] } },
    {
      answers: {
        'files:search': (_, query) => new Promise(resolve => searches.set(query, resolve)),
      },
    },
  )
})

beforeEach(async () => {
  await window.page.focus('.composer textarea')
  await window.page.keyboard.down('Control')
  await window.page.keyboard.press('a')
  await window.page.keyboard.up('Control')
  await window.page.keyboard.press('Delete')
  window.actions.length = 0
})

const typed = (): Promise<string> => window.page.$eval('.composer textarea', box => box.value)
const composer = (): Promise<string> => window.page.$eval('.composer', box => box.textContent)
const sent = (): readonly OfficeAction[] => window.actions

test('Enter sends, a busy agent takes more, and an empty box stops it', async () => {
  const { page, send } = window
  await page.keyboard.type('One')
  await page.keyboard.down('Shift')
  await page.keyboard.press('Enter')
  await page.keyboard.up('Shift')
  await page.keyboard.type('Two')
  await page.keyboard.press('Enter')
  expect(await typed()).toBe('')
  await expect.poll(sent).toEqual([{ type: 'send', agentId: 'lead', text: 'One\nTwo' }])

  send({ type: 'agent', agent: { ...lead, status: 'working' } })
  await page.locator('::-p-aria(Stop)').wait()
  await page.keyboard.type('a')
  await page.locator('::-p-aria(Send)').click()
  await page.locator('::-p-aria(Stop)').wait()
  // The second half of a double click.
  await page.mouse.down({ clickCount: 2 })
  await page.mouse.up({ clickCount: 2 })
  await page.locator('::-p-aria(Stop)').click()
  await expect.poll(sent).toMatchObject([{ type: 'send' }, { type: 'send', text: 'a' }, { type: 'stop' }])
  await page.keyboard.type('No, ')
  send({ type: 'agent', agent: lead })
  await page.locator('::-p-aria(Send)').wait()
  await page.keyboard.type('soup')
  expect(await typed()).toBe('No, soup')
})

test('three files of 25 MB go once, with what was written when they were sent', async () => {
  const { page } = window
  const files = ['a.pdf', 'b.pdf', 'c.pdf', 'large.pdf'].map(name => join(folder, name))
  const size = 25 * 1024 ** 2
  for (const [at, file] of files.entries())
    await writeFile(file, Buffer.alloc(at === 3 ? size + 1 : size, at))
  const chooser = await page.$('input[type=file]')
  await chooser?.uploadFile(...files)
  await page.locator('::-p-text(large.pdf is over 25 MB.)').wait()

  await page.focus('.composer textarea')
  await page.keyboard.type('Read these')
  await page.keyboard.press('Enter')
  await page.keyboard.press('Enter')
  await page.keyboard.type(', please')
  await expect.poll(sent).toHaveLength(1)
  const [action] = sent()
  if (action?.type !== 'send') throw new Error('Something else was sent.')
  expect(action.text).toMatch(/^Read these/)
  const whole = action.uploads?.map(({ name, data }, at) =>
    Buffer.from(data, 'base64').equals(Buffer.alloc(size, at)) ? name : `${name}, damaged`,
  )
  expect(whole).toEqual(['a.pdf', 'b.pdf', 'c.pdf'])
  await expect.poll(composer).not.toContain('.pdf')
  expect(action.text + (await typed())).toBe('Read these, please')
  expect(sent()).toHaveLength(1)
})

test('pictures are pasted, files dropped anywhere, and one that is gone keeps the message', async () => {
  const { page } = window
  /** Gives whether the text box takes it, as it takes text. */
  const pastesText = (...texts: readonly string[]): Promise<boolean | undefined> =>
    page.evaluate(types => {
      const data = new DataTransfer()
      for (const type of types) data.setData(type, 'Soup')
      data.items.add(new File(['picture'], '', { type: 'image/png' }))
      const paste = new ClipboardEvent('paste', { clipboardData: data, bubbles: true, cancelable: true })
      return document.querySelector('.composer textarea')?.dispatchEvent(paste)
    }, texts)
  // Copied from a spreadsheet, and then in a browser.
  expect(await pastesText('text/plain', 'text/html')).toBe(true)
  expect(await pastesText('text/html')).toBe(false)
  await page.locator('::-p-text(Pasted image)').wait()
  const dropped = join(folder, 'dropped.txt')
  await writeFile(dropped, 'Dropped')
  const session = await page.createCDPSession()
  const data = { items: [], files: [dropped], dragOperationsMask: 1 }
  await session.send('Input.dispatchDragEvent', { type: 'dragEnter', x: 600, y: 200, data })
  await session.send('Input.dispatchDragEvent', { type: 'dragOver', x: 600, y: 200, data })
  await page.locator('::-p-text(Drop files to attach)').wait()
  await session.send('Input.dispatchDragEvent', { type: 'drop', x: 600, y: 200, data })
  await page.locator('::-p-text(dropped.txt)').wait()

  await page.focus('.composer textarea')
  await page.keyboard.type('/clear')
  await page.keyboard.press('Escape')
  await writeFile(dropped, 'Changed since')
  await page.keyboard.press('Enter')
  await page.locator("::-p-text(Couldn't read a file)").wait()
  expect([await typed(), sent()]).toEqual(['/clear', []])

  await page.locator('::-p-aria(Remove dropped.txt)').click()
  await page.focus('.composer textarea')
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  const picture = { name: 'pasted-image.png', mime: 'image/png', data: btoa('picture') }
  await expect.poll(sent).toEqual([{ type: 'send', agentId: 'lead', text: '/clear', uploads: [picture] }])
})

test('a command typed in front of a message leaves the message', async () => {
  const { page } = window
  await page.keyboard.type('Fix the header')
  await page.keyboard.press('Home')
  await page.keyboard.type('/he')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(mentions an agent)').wait()
  expect([await typed(), sent()]).toEqual(['Fix the header', []])
})

test.each(['/clear shows an error', '/model shows the wrong name'])(
  'the message “%s”, which only begins like a command, stays',
  async message => {
    const { page } = window
    await page.keyboard.type(message)
    await page.keyboard.press('Enter')
    await page.locator(`::-p-text(${message.split(' ', 1)[0]} has no use for the words after it)`).wait()
    expect([await typed(), sent()]).toEqual([message, []])
  },
)

test('a chat is deleted only after a question that names what goes, and never by a bare slash', async () => {
  const { page, send } = window
  await page.keyboard.type('/')
  await page.locator('.completions').wait()
  await page.keyboard.press('Enter')
  expect([await page.$$('.completion-current, [role=alertdialog]'), await typed()]).toEqual([[], '/'])

  const task = { id: 't', agentId: 'lead', brief: '', createdAt: 1, updatedAt: 1 }
  send({ type: 'task', task: { ...task, title: 'Menu', status: 'running' } })
  send({ type: 'task', task: { ...task, id: 'u', title: 'Prices', status: 'queued' } })
  // What comes after them shows that they have arrived.
  send({
    type: 'message',
    agentId: 'lead',
    message: message({ kind: 'note', tone: 'info', text: 'Both begun.' }),
  })
  await page.locator('::-p-text(Both begun.)').wait()
  await page.keyboard.type('cl')
  await page.keyboard.press('Enter')
  expect(await answerQuestion(page, 'Cancel')).toBe(
    'Start a fresh conversation with Juno? This deletes your whole chat with Juno for good. It also stops “Menu” and “Prices”.',
  )
  expect(sent()).toEqual([])
  for (const id of ['t', 'u']) send({ type: 'task', task: { ...task, id, title: '', status: 'declined' } })
})

test('commands run in the window, or are completed for the agent', async () => {
  const { page } = window
  await page.keyboard.type('/cl')
  await page.keyboard.press('Tab')
  expect(await typed()).toBe('/clear')
  await page.keyboard.press('Enter')
  await answerQuestion(page, 'Delete the chat')
  await page.locator('::-p-text(Started a fresh conversation with Juno.)').wait()
  await page.keyboard.type('/mod')
  await page.keyboard.press('Enter')
  await page.keyboard.type('opus')
  await page.keyboard.press('Enter')
  await page.keyboard.type('/')
  await page.keyboard.press('ArrowUp') // from the first to the last
  for (let step = 0; step < 4; step++) await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter') // the fourth
  expect(await typed()).toBe('')
  await expect.poll(sent).toEqual([
    { type: 'clear', agentId: 'lead' },
    { type: 'set_model', agentId: 'lead', model: 'opus' },
    { type: 'send', agentId: 'lead', text: '/compact' },
  ])
})

test('a mention offers the team and the files that fit what is typed now', async () => {
  const { page } = window
  await page.keyboard.type('Ask @m')
  await expect.poll(() => searches.has('m')).toBe(true)
  await page.keyboard.type('e')
  await expect.poll(() => searches.has('me')).toBe(true)
  searches.get('me')?.(['docs/menu.md'])
  await page.locator('::-p-text(menu.md)').wait()
  searches.get('m')?.(['main.ts'])
  await page.keyboard.press('Backspace')
  await page.locator('::-p-text(@Mika)').wait()
  expect(await composer()).not.toMatch(/main\.ts|@Juno/)
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await typed()).toBe('Ask @docs/menu.md ')
})

test('a draft waits in its chat, through other chats and a page that loads again', async () => {
  const { page, send, actions } = window
  const open = (name: string): Promise<void> =>
    page.locator(`::-p-xpath(//nav//button[contains(., '${name}')])`).click()
  await page.keyboard.type('Half a thought')
  await open('Mika')
  await page.locator('::-p-aria(Message Mika)').wait()
  expect(await typed()).toBe('')
  // Of two suggestions the last one counts, and what is typed stays above it.
  await page.focus('.composer textarea')
  await page.keyboard.type('For Mika')
  const lines = await page.$$eval('.start-line', all => all.map(({ textContent }) => textContent))
  for (const line of lines.slice(0, 2)) await page.locator(`.start-line ::-p-text(${line})`).click()
  expect([lines.length > 1, await typed()]).toEqual([true, `For Mika\n${lines[1]}`])
  await page.keyboard.down('Control')
  await page.keyboard.press('a')
  await page.keyboard.up('Control')
  await page.keyboard.type('For Mika')
  await page.focus('.composer textarea')
  await page.keyboard.press('Enter')
  await expect.poll(() => actions.length).toBe(1)
  send({ type: 'message', agentId: 'mika', message: message({ kind: 'user', text: 'For Mika' }) })
  await page.locator('.bubble').wait()
  await open('Juno')
  expect(await typed()).toBe('Half a thought')

  // The engine ends before the message gets there.
  await page.focus('.composer textarea')
  await page.keyboard.press('Enter')
  expect(await typed()).toBe('')
  await page.reload()
  await page.waitForSelector('.composer textarea')
  await expect.poll(typed).toBe('Half a thought')
})
