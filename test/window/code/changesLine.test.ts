/** The line under a turn that names the files it changed. */
import { expect, test } from 'vitest'
import type { Note } from '../../../src/shared/documents/notes'
import { answerQuestion } from '../../kit/question'
import { emptySnapshot } from '../../kit/snapshot'
import { type Answers, lead, message, openWindow } from '../../kit/window'

/** Opens a chat with a turn that has changed these files. */
const openAfterTurn = (
  paths: readonly string[],
  view: 'simple' | 'developer',
  answers: Answers = {},
  notes: readonly Note[] = [],
) => {
  // The message holds no files of its own. It points by its turnId to the turn with the id t, and
  // the paths come from there.
  const office = {
    ...emptySnapshot,
    agents: [lead],
    notes,
    turns: [{ id: 't', agentId: 'lead', at: 1, files: paths.map(path => ({ path, existed: true })) }],
    messages: { lead: [message({ kind: 'changes', turnId: 't' })] },
  }
  // The project's folder lies within the home folder, so a path can be in the project, elsewhere
  // in the home folder or in neither.
  const snapshot = {
    projects: [{ id: 'p', name: 'Shop', folder: '/home/lena/shop' }],
    offices: { p: office },
    version: '1',
    homeFolder: '/home/lena',
  }
  // The caller's answers come last, so they can replace the snapshot as well as add to it.
  return openWindow(office, { view, answers: { 'app:snapshot': () => snapshot, ...answers } })
}

test('a turn’s change to a file elsewhere in the home folder is named and undone, but not one to a program’s own', async () => {
  const thesis = '/home/lena/Cloud/Thesis.docx'
  const { page, actions } = await openAfterTurn([thesis, '/home/lena/.cache/notes'], 'simple')
  const line = await page.waitForSelector('.changes-line')
  // The list must match exactly: the file below the hidden .cache folder is left out, though the
  // turn changed it too.
  expect(await line?.$$eval('.changes-file', all => all.map(({ textContent }) => textContent))).toEqual([
    'Thesis.docx',
  ])
  await page.locator('.changes-line ::-p-text(Undo)').click()
  expect(await answerQuestion(page, 'Undo')).toContain('Any later edits to them are lost too.')
  // The undo names the turn and not the files shown on the line.
  await expect.poll(() => actions).toContainEqual({ type: 'turn_undo', turnId: 't' })
})

test('a developer reads what a turn changed in a document, of which git may know nothing', async () => {
  const body = 'Open from 10.'
  const file = '.halvo/notes/hours.md'
  // The turn holds the full path, while the answer about its files gives the same file relative to
  // the project.
  const { page } = await openAfterTurn(
    [`/home/lena/shop/${file}`],
    'developer',
    {
      'turn:files': () => [{ path: file, status: 'M', insertions: 1, deletions: 1 }],
      'git:versions': () => ({ original: 'Open from 9.', modified: body, binary: false }),
    },
    [{ id: 'hours', title: 'Hours', body, cardIds: [], createdAt: 1, updatedAt: 1 }],
  )
  await page.locator('.changes-line ::-p-text(Review)').click()
  // The old text is in no note, so it can only come from the answer with the two versions. The
  // pattern has \s for each blank because that also matches the non-breaking spaces an editor may
  // draw.
  await page.waitForFunction(() =>
    /Open\sfrom\s9\./.test(document.querySelector('dialog')?.textContent ?? ''),
  )
})
