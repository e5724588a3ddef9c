/** A project whose folder was copied has documents with the same ids as the other. */
import { expect, test } from 'vitest'
import type { Note, SharedDoc } from '../../../src/shared/documents/notes'
import { screenOf } from '../../kit/screen'
import { openWindow } from '../../kit/window'

/**
 * Both projects of the first test get this same note, so its id can't tell them apart. The
 * numbered line under "Questions for you" becomes a box to answer in.
 */
const menu: Note = {
  id: 'menu',
  title: 'What the summer menu could be, and what it would cost us in a week',
  body: '## Questions for you\n\n1. Which day?\n',
  cardIds: [],
  createdAt: 1,
  updatedAt: 1,
  ownerId: 'lead',
  kind: 'document',
}

test('an answer that isn’t sent yet shows in its own business alone', async () => {
  const { page } = await openWindow(
    {},
    { view: 'simple', projects: { Bakery: { notes: [menu] }, Copy: { notes: [menu] } } },
  )
  const { type } = screenOf(page)
  // Walks from the list of businesses to the document and gives back what its answer box holds. It
  // has to start from that list, so `leave` is called between two visits.
  const answer = async (business: string): Promise<string> => {
    await page.locator(`.business-card ::-p-text(${business})`).click()
    await page.locator('.sidebar ::-p-text(Finished work)').click()
    await page.locator('.finished-doc > button').click()
    const box = await page.waitForSelector('.doc-questions textarea')
    return (await box?.evaluate(({ value }) => value)) ?? ''
  }
  const leave = (): Promise<void> => page.locator('::-p-text(Your businesses)').click()
  expect(await answer('Bakery')).toBe('')
  await type('Your answer to: Which day?', 'Monday')
  await leave()
  // The same document and the same question, but in the other project: the draft "Monday" must not
  // show here, and must still be there in the first one afterwards.
  expect(await answer('Copy')).toBe('')
  await leave()
  expect(await answer('Bakery')).toBe('Monday')
})

test('a shared document’s links open its own project’s files, and its tools stay in one row', async () => {
  const asked: unknown[][] = []
  // It has the id of the person's own note, so a link that is looked up by document alone would
  // open the wrong project's file.
  const theirs: SharedDoc = {
    ...menu,
    body: 'See [the readme](./README.md).',
    projectId: 'copy',
    projectName: 'Copy',
    folder: '/home/lena/copy',
    readOnly: true,
  }
  const { page } = await openWindow(
    { notes: [menu] },
    {
      answers: {
        'docs:shared': () => [theirs],
        'documents:list': () => ({ files: [] }),
        'documents:storage': () => null,
        'file:read': (...file) => {
          asked.push(file)
          return { path: 'README.md', content: 'Their own words.', mtime: 1 }
        },
        'docs:export': (...document) => {
          asked.push(document)
          return null
        },
      },
    },
  )
  const { press, sees, named } = screenOf(page)
  await page.locator('.sidebar ::-p-text(Documents)').click()
  await page.locator('[aria-label="Shared with you"] .doc-row').click()
  await press('the readme')
  await sees('Their own words.')
  // `splice(0)` also empties the list, so the check of the export below sees only later calls. The
  // first value is the project asked for.
  expect(asked.splice(0)).toEqual([['copy', './README.md']])
  await page.keyboard.press('Escape')

  await page.locator('.docs-list > .doc-row').click()
  await page.setViewport({ width: 1024, height: 700 })
  await press('More for this document')
  await named('Export PDF', 'menuitem').click()
  // The own document is exported under its own project, `p`, not `copy`. The calls are flattened,
  // so only the presence of the three values counts.
  await expect.poll(() => asked.flat()).toEqual(expect.arrayContaining(['p', 'menu', 'pdf']))
  // At this width the tools have little room. A row that wrapped onto a second line would be
  // higher than the limit.
  const heights = await page.$$eval('.note-tools, .text-tools', all => all.map(row => row.clientHeight))
  expect(Math.max(...heights)).toBeLessThan(42)
})
