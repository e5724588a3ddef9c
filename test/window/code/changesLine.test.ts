/** The line under a turn that names the files it changed. */
import { expect, test } from 'vitest'
import { answerQuestion } from '../../kit/question'
import { emptySnapshot } from '../../kit/snapshot'
import { lead, message, openWindow } from '../../kit/window'

test('a turn’s change to a file elsewhere in the home folder is named and undone, but not one to a program’s own', async () => {
  const files = ['Cloud/Thesis.docx', '.cache/notes'].map(file => ({
    path: `/home/lena/${file}`,
    existed: true,
  }))
  const office = {
    ...emptySnapshot,
    agents: [lead],
    turns: [{ id: 't', agentId: 'lead', at: 1, files }],
    messages: { lead: [message({ kind: 'changes', turnId: 't' })] },
  }
  const { page, actions } = await openWindow(office, {
    view: 'simple',
    answers: {
      'app:snapshot': () => ({
        projects: [{ id: 'p', name: 'Stillpoint', folder: '/home/lena/stillpoint' }],
        offices: { p: office },
        version: '1',
        homeFolder: '/home/lena',
      }),
      'turn:lost-with-undo': () => [],
    },
  })
  const line = await page.waitForSelector('.changes-line')
  expect(await line?.$$eval('.changes-file', all => all.map(({ textContent }) => textContent))).toEqual([
    'Thesis.docx',
  ])
  await page.locator('.changes-line ::-p-text(Undo)').click()
  await answerQuestion(page, 'Undo')
  await expect.poll(() => actions).toContainEqual({ type: 'turn_undo', turnId: 't', giveUp: [] })
})

test('a developer reads what a turn changed in a document, of which git may know nothing', async () => {
  const body = 'Open from 10.'
  const note = { id: 'hours', title: 'Hours', body, cardIds: [], createdAt: 1, updatedAt: 1 }
  const office = {
    ...emptySnapshot,
    agents: [lead],
    notes: [note],
    turns: [
      { id: 't', agentId: 'lead', at: 1, files: [{ path: '/shop/.halvo/notes/hours.md', existed: true }] },
    ],
    messages: { lead: [message({ kind: 'changes', turnId: 't' })] },
  }
  const { page } = await openWindow(office, {
    view: 'developer',
    answers: {
      'app:snapshot': () => ({
        projects: [{ id: 'p', name: 'Shop', folder: '/shop' }],
        offices: { p: office },
        version: '1',
      }),
      'turn:files': () => [{ path: '.halvo/notes/hours.md', status: 'M', insertions: 1, deletions: 1 }],
      'git:versions': () => ({ original: 'Open from 9.', modified: body, binary: false }),
    },
  })
  await page.locator('.changes-line ::-p-text(Review)').click()
  await page.waitForFunction(() =>
    /Open\sfrom\s9\./.test(document.querySelector('dialog')?.textContent ?? ''),
  )
})
