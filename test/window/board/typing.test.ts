/*
 * Checks that typed text survives each way of leaving an editor, first in a card's dialog and then
 * in the brief of a draft in the chat. `start` gives both tests the same ground: a project with a
 * team and a second one to switch to. The tests type in the page but read the result from the
 * office, so they see what was really saved. Changes from the lead, held rewrites and failing
 * requests come in between, because that is when typed text and stored text could overwrite each
 * other.
 */
import { expect, test } from 'vitest'
import type { BoardCard, CardPatch } from '../../../src/shared/board/board'
import { boardOn, showBoard } from '../../kit/board'
import { failure, hold, tool } from '../../kit/model'
import { temporaryProject } from '../../kit/project'
import { sharedApp } from '../../kit/sharedApp'
import { propose, TEAM_FILES } from '../../kit/team'
import { officeIn } from '../../kit/teamApp'

const openProject = sharedApp()

/** A project with a team, and a second project beside it. */
const start = async () => {
  // The app gets another name here because `app` inside the `evaluate` callbacks means the global
  // of the page.
  const { app: started, model, act, office } = await openProject({ files: TEAM_FILES })
  const { page } = started
  const { folder } = await temporaryProject()
  const otherId = await page.evaluate(
    async other => (await app.createProject({ name: 'Other', folder: other }))?.id ?? '',
    folder,
  )
  return {
    model,
    page,
    act,
    office,
    // Asks the second project directly, to prove that nothing typed for the first one ended up
    // there.
    officeOfOther: () => officeIn(started, otherId).office(),
    // Sends without going through the chat box, so neither the focus nor the typed text in the
    // page is touched.
    say: (text: string) => act({ type: 'send', agentId: 'lead', text }),
    toTab: async (place: '1' | '2'): Promise<void> => {
      await page.keyboard.down('Control')
      await page.keyboard.press(place)
      // Without this, the keys typed next would still be pressed together with Control.
      await page.keyboard.up('Control')
    },
  }
}

test("nothing typed into a card's dialog is lost, however it is left, and nothing else is sent", async () => {
  const { model, page, act, office, officeOfOther, say, toTab } = await start()
  const save = (card: CardPatch) => act({ type: 'card_save', card })
  // Polls the stored card, as a save arrives some time after the key or click that caused it.
  const becomes = (fields: Partial<BoardCard>) =>
    expect.poll(async () => (await office()).board.find(({ id }) => id === 'menu')).toMatchObject(fields)
  await save({ id: 'cook', title: 'Find a cook', description: 'Ask around.' })
  // The tie between the two cards gives the dialog a link to the other card, which is one more way
  // to leave it.
  await save({ id: 'menu', title: 'Menu', blockedBy: ['cook'] })
  const board = await showBoard(page)

  await board.open('menu')
  // Typed without choosing a box: a card with no description opens with the cursor in it.
  await page.keyboard.type('Soup first.')
  await board.keys('Escape')
  await becomes({ description: 'Soup first.' })

  await board.open('menu')
  await board.typeInto('Done when', 'It is hot.')
  // A click beside the dialog closes it, and must save just as Escape does.
  await page.mouse.click(8, 300)
  await board.closed()
  await becomes({ doneWhen: 'It is hot.' })

  await board.open('menu')
  await board.typeInto('Estimate ($)', '2.5')
  await board.typeInto('Estimate (minutes)', '40')
  // Leaves for the other card. The two boxes are saved together in one `estimate`.
  await board.press('Find a cook')
  await board.sees('Ask around.', 'dialog')
  await becomes({ estimate: { usd: 2.5, minutes: 40 } })

  await page.locator('.card-pairs ::-p-text(Menu)').click()
  // The spaces around the title are cut off when it is saved.
  await board.typeInto('Title', ' Lunch menu ')
  await toTab('2')
  await becomes({ title: 'Lunch menu' })
  // The switch itself triggers the save, so it must go to the project that the card belongs to and
  // not to the one just opened.
  expect((await officeOfOther()).board).toEqual([])
  await toTab('1')

  await board.open('menu')
  await board.press('Edit')
  await board.typeInto('Description', 'Soup, then fish.')
  // The page goes away without the dialog being closed. The text must be back when the card is
  // opened again.
  await page.reload()
  await board.open('menu')
  expect(await board.valueOf('Description')).toBe('Soup, then fish.')

  // The lead edits meanwhile. A box that is only passed through follows, and sends nothing back.
  model.on(
    /Rename it/,
    tool('mcp__workspace__board_update_card', { id: 'menu', title: 'Dinner menu' }),
    'Renamed.',
  )
  await page.focus('.card-title')
  await say('Rename it')
  await save({ id: 'menu', doneWhen: 'It is served.', estimate: { usd: 9 } })
  await expect.poll(() => board.valueOf('Title')).toBe('Dinner menu')
  // Goes into each box and out again without typing. Sending back what a box held before would
  // undo the changes just made, such as 2.5 over the new 9.
  for (const box of ['Done when', 'Estimate ($)', 'Estimate (minutes)']) await board.press(box, 'textbox')
  await board.press('Done')
  await becomes({
    title: 'Dinner menu',
    description: 'Soup, then fish.',
    doneWhen: 'It is served.',
    estimate: { usd: 9 },
  })

  const writes = hold()
  model.on(/Instruction: Shorter/, writes, 'Soup.')
  model.on(/Instruction: Longer/, failure(400))
  await board.open('menu')
  await board.press('Edit')
  await board.typeInto('Describe a change', 'Shorter')
  await board.keys('Enter')
  await writes.reached
  // Typed while the rewrite is still under way. The rewrite replaces it, but Undo must bring back
  // this text and not the one from before the request.
  await board.typeInto('Description', 'Typed meanwhile.')
  writes.release()
  await expect.poll(() => board.valueOf('Description')).toBe('Soup.')
  await board.press('Undo')
  // Undo puts the cursor back into the box for the change, so this lands there. When the request
  // fails, both texts stay for another try.
  await page.keyboard.type('Longer')
  await board.keys('Enter')
  await board.sees('The request failed')
  expect([await board.valueOf('Description'), await board.valueOf('Describe a change')]).toEqual([
    'Typed meanwhile.',
    'Longer',
  ])

  // Deleted while the dialog is open with unsaved text. That text must neither bring the card back
  // nor stay in the browser's storage.
  await act({ type: 'card_delete', id: 'menu' })
  await board.closed()
  expect((await office()).board.map(({ id }) => id)).toEqual(['cook'])
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain('Typed meanwhile')
})

test("a draft's brief is edited in the chat, and its agent gets what was typed last", async () => {
  const { model, page, office, say, toTab } = await start()
  const chat = boardOn(page)
  // The draft is the only task in this project, so the first entry is enough.
  const becomes = (text: string) => expect.poll(async () => (await office()).tasks[0]?.brief).toContain(text)
  model.on(/We need a menu/, propose('ada', 'Lunch menu', 'menu.md'), 'It waits for you.')
  await say('We need a menu')
  await chat.sees('It waits for you.')
  await page.locator('.card-row-main').click()

  await chat.press('Edit brief')
  await chat.typeInto('Problem', 'Guests are hungry.')
  await chat.typeInto('Touches', 'soup.md')
  await chat.keys('Escape')
  await becomes('Guests are hungry.')
  // A file typed under Touches becomes a list item in the brief, hence the dash.
  await becomes('- soup.md')

  await chat.press('Edit brief')
  await chat.typeInto('Solution', 'Cook soup.')
  await toTab('2')
  await becomes('Cook soup.')
  await toTab('1')

  await chat.press('Edit brief')
  await chat.typeInto('Done when', 'It is hot.')
  await chat.typeInto('Touches', 'fish.md')
  await page.reload()
  // Read without pressing Edit brief again: after the reload the editor is still open with its
  // text.
  expect(await chat.valueOf('Done when')).toBe('It is hot.')
  await becomes('- fish.md')

  // The last heading is not the expected "Done when", so the rewrite is turned down. The request
  // was made all the same, and its cost must be on record.
  model.on(/Instruction: Shorter/, '## Problem\nHunger.\n## Solution\nSoup.\n## Ready when\nHot.')
  await chat.typeInto('Describe a change', 'Shorter')
  await chat.keys('Enter')
  await chat.sees('The rewrite lost a section')
  const paid = await page.evaluate(id => app.costRecords(id), (await office()).projectId)
  expect(paid.records.map(({ what }) => what)).toContain('rewrite')

  // A section that no longer fits is emptied, and the others count all the same.
  await chat.typeInto('Done when', '')
  await chat.keys('Escape')
  await chat.press('Edit brief')
  expect(await chat.valueOf('Done when')).toBe('')
  // An emptied and a changed box, neither of them saved yet, when Run now is pressed.
  await chat.typeInto('Problem', '')
  await chat.typeInto('Solution', 'Cook fish.')
  const works = hold()
  // The part in brackets forbids each older text anywhere after the opening words, and "Cook fish"
  // must be there. `reached` therefore comes only if the agent got the last version and nothing
  // left over.
  model.on(/New task from(?![^]*(?:hungry|Cook soup|It is hot))[^]*Cook fish/, works)
  await chat.press('Run now')
  await works.reached
  expect(await page.$('.brief-lost')).toBeNull()
})
