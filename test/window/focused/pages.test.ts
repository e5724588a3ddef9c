/** The Focused view's pages on its tools and its checker. */
import { expect, test } from 'vitest'
import type { Snapshot } from '../../../src/shared/channels/officeEvents'
import { storageKey } from '../../../src/window/app/state/local'
import { problemsOf } from '../../kit/accessibility'
import { screenOf } from '../../kit/screen'
import { agent, lead, openWindow } from '../../kit/window'
import { job } from './needsOffice'

const it = agent({ id: 'it', name: 'IT', role: 'Connects tools', builtIn: true })
const checker = agent({ id: 'reviewer', name: 'Priya', role: 'Reviewer', builtIn: true })
const ada = agent({ id: 'ada', name: 'Ada', role: 'Writer' })

const openPage = async (
  place: 'tools' | 'checker',
  office: Partial<Snapshot>,
  answers: Parameters<typeof openWindow>[1] = {},
) => {
  const window = await openWindow(
    { agents: [lead, it, checker, ada], ...office },
    { view: 'simple', ...answers },
  )
  const places = JSON.stringify({ p: place })
  await window.page.evaluate((key, value) => localStorage.setItem(key, value), storageKey('views'), places)
  await window.page.reload()
  return { ...window, ...screenOf(window.page) }
}

test('a tool that IT connects shows as soon as its turn has ended', async () => {
  const tools = [{ id: 'gmail', name: 'Gmail' }]
  const connected: (typeof tools)[number][] = []
  const { page, sees, press, send, textsOf } = await openPage(
    'tools',
    {},
    { answers: { 'project:tools': () => connected } },
  )
  await sees('Read your email and draft replies for you to send')
  expect(await problemsOf(page)).toEqual([])

  send({ type: 'agent', agent: { ...it, status: 'working' } })
  connected.push(...tools)
  send({ type: 'agent', agent: { ...it, lastActiveAt: Date.now() } })
  await expect.poll(() => textsOf('.tool')).toEqual(['GmailConnected by ITConnected'])

  await press('Connect something')
  await page.locator('.composer textarea:focus').wait()
  await page.keyboard.type('my calendar')
  expect(await page.$eval('.composer textarea', box => box.value)).toBe("I'd like to connect: my calendar")
})

test('the owner changes what the checker looks for, and sees what it sent back', async () => {
  const lesson = (id: string, text: string) =>
    ({ id, text, at: 1, from: 'You sent work back', level: 'business' }) as const
  const review = { verdict: 'fail', by: 'reviewer', at: 5, notes: '- **No** date' } as const
  const { page, actions, press, type, sees, textsOf } = await openPage('checker', {
    businessLessons: [lesson('a', 'No prices'), lesson('b', 'Say it kindly')],
    board: [
      job('poster', 'Poster', { column: 'doing', review }),
      job('letter', 'Letter', { column: 'done', review: { ...review, verdict: 'pass' } }),
    ],
  })
  await sees('Checked 2 jobs')
  expect(await textsOf('.checked-job-text')).toEqual([
    "PosterAda's work ·  Sent back: No dateThen: Ada is fixing it",
    "LetterAda's work ·  Passed",
  ])
  expect(await problemsOf(page)).toEqual([])

  await press('Change')
  await type('Change this line', '  No prices in letters ')
  await page.keyboard.press('Enter')
  await press('Remove')
  await type('Add something for Priya to look for', 'A date')
  await press('Add')
  await expect
    .poll(() => actions)
    .toEqual([
      { type: 'lesson_edit', lessonId: 'a', text: 'No prices in letters' },
      { type: 'lesson_edit', lessonId: 'a', text: '' },
      { type: 'lesson_add', text: 'A date', from: "Added on Priya's page" },
    ])

  await page.locator('.checked-job button').click()
  await page.locator('[aria-label="Job: Poster"]').wait()
})
