import { mkdirSync, readdirSync, renameSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import { boardOn, face, showBoard } from '../../kit/board'
import { card } from '../../kit/card'
import { atEnd } from '../../kit/cleanup'
import { hold, tool } from '../../kit/model'
import { sharedTeamApp } from '../../kit/sharedApp'
import { typeOver } from '../../kit/typeOver'

const openTeam = sharedTeamApp()

/** A team whose cards work on branches, and whose finished work waits in Review for a person. */
const start = async (cards: readonly BoardCard[] = []) => {
  const settings = { isolation: 'worktree', people: [{ name: 'Robin' }], reviewDefault: 'person:Robin' }
  const opened = await openTeam(cards, { files: { '.halvo/settings.json': JSON.stringify(settings) } })
  await opened.act({ type: 'set_permission_mode', agentId: 'ada', mode: 'acceptEdits' })
  return { ...opened, board: await showBoard(opened.app.page) }
}

const writes = (file: string) => [
  tool('Bash', { command: `touch ${file}` }),
  tool('mcp__workspace__finish_card', { status: 'done' }),
]

test('cards are added in three ways, and a thin one goes from its draft through a question to the project', async () => {
  const { model, project, app, board } = await start()
  const { page } = app
  const drafted = (title: string) =>
    `Title: ${title}\n\n## Problem\nNone.\n\n## Solution\nMake it.\n\n## Done when\nIt is there.`
  model.on(/into a task card[^]*a jingle/, drafted('Radio jingle'))
  model.on(/into a task card[^]*the hours/, drafted('Opening hours page'))
  model.on(
    /\[Plan card\]/,
    tool('mcp__cardplan__plan_card', { outcome: 'no-fit', reason: 'Nobody knows the hours.' }),
  )

  await board.choose('Assignee', 'Ada')
  await board.typeInto('New to-do', 'we need a jingle')
  await board.keys('Enter')
  await board.sees('Radio jingle', '[data-column=todo]')
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('New to-do')

  await board.press('Add a card to Backlog')
  await board.typeInto('Describe your issue', 'nobody finds the hours')
  await board.press('Send')
  await board.sees('Filled in below.')
  await board.press('Add card')
  await board.sees('No one on the team fits this.', '[data-column=backlog]')

  await board.press('Card')
  await board.typeInto('Title', 'Second radio jingle')
  await board.choose('Agent', 'Ada')
  await board.press('Add card')
  await board.sees('update that card instead?')
  await board.press('Keep both')

  const draft = {
    problem: 'Only one.',
    solution: 'Write another.',
    doneWhen: 'There are two.',
    files: ['song.txt'],
    scope: 'project',
  }
  model.on(/into a structured brief/, JSON.stringify(draft))
  model.on(
    /New task from[^]*It rhymes\./,
    tool('mcp__workspace__ask_user', { question: 'Major or minor?', options: ['Major', 'Minor'] }),
    'I wait.',
  )
  model.on(/Their answer: Minor/, ...writes('song.txt'), 'It is in a minor key.')
  await page.locator('.board-card:has(.assignee) .start-button').click()
  await board.sees('Fleshed out from your note', 'dialog')
  await page.locator('.card-panel ::-p-text(Edit)').click()
  await typeOver(page, '.card-panel .field:nth-of-type(3) textarea', 'It rhymes.')
  await page.locator('.card-panel ::-p-text(Start)').click()
  await board.sees('Ada has a question', 'dialog')
  await board.sees('Second radio jingle', '.tray-box')
  await board.press('Minor')
  await board.sees('It is in a minor key.', '.card-result')
  await board.sees('Needs your review', '.inbox')
  await board.press('Approve')
  await board.press('Done')
  await board.sees('Done · merged into main', '[data-column=done]')
  expect(await project.read('song.txt')).toBe('')

  await app.restart()
  const again = boardOn(app.page)
  await again.sees('Second radio jingle', '[data-column=done]')
  await again.sees('Second radio jingle', '.inbox')
  await app.page.locator('.sidebar ::-p-text(Changelog)').click()
  await again.sees('Second radio jingle', '.changelog')
  await again.press('Finished tasks')
  await again.sees('Second radio jingle', '.finished-rows')
})

test('a drop starts a card, stops it and lands it, and deleting a card ends its run', async () => {
  const cards = ['soup', 'fish', 'cake'].map((id, order) =>
    card(id, { order, assignee: 'ada', description: `Cook ${id}.` }),
  )
  const { app, model, project, office, board } = await start(cards)
  const holds = (column: string, ids: readonly string[]) =>
    expect.poll(() => board.cardsIn(column)).toEqual(ids)
  const rests = () =>
    expect.poll(async () => (await office()).agents.find(({ id }) => id === 'ada')?.status).toBe('idle')
  const byKeys = async (id: string, ...keys: readonly KeyInput[]): Promise<void> => {
    await board.focus(id)
    await board.keys('Space', ...keys, 'Space')
  }
  const ways = {
    soup: {
      start: () => board.drag('soup', 'doing'),
      stop: () => board.drag('soup', 'todo'),
      land: () => board.drag('soup', 'done'),
    },
    fish: {
      start: () => byKeys('fish', 'ArrowRight'),
      stop: () => byKeys('fish', 'ArrowLeft'),
      land: () => byKeys('fish', 'ArrowRight', 'End'),
    },
  }

  await board.drag('cake', 'soup')
  await holds('todo', ['cake', 'soup', 'fish'])
  await byKeys('fish', 'Home')
  await holds('todo', ['fish', 'cake', 'soup'])

  const landed: string[] = []
  for (const [id, way] of Object.entries(ways)) {
    const works = hold()
    model.on(new RegExp(`Cook ${id}`), works)
    await way.start()
    await works.reached
    await app.page.waitForSelector(`${face(id)} .spinner`)
    await way.stop()
    await board.sees('Stopped', face(id))
    await board.sees('Stopped mid-run', '.tray')
    await holds('doing', [])
    await rests()

    model.on(new RegExp(`Cook ${id}|[Cc]arry on`), ...writes(`${id}.txt`), 'It is cooked.')
    await way.start()
    await holds('review', [id])
    await rests()
    await way.land()
    landed.push(id)
    await holds('done', landed)
    expect(await project.read(`${id}.txt`)).toBe('')
  }
  expect(await board.focused()).toBe('fish')

  const bakes = hold()
  model.on(/Cook cake/, bakes)
  await board.drag('cake', 'doing')
  await bakes.reached
  await board.press('Card menu: cake')
  await board.press('Delete', 'menuitem')
  await board.press('Delete')
  await holds('doing', [])
  await rests()
})

test.each([
  ['developer', 'worktree'],
  ['simple', 'shared'],
] as const)(
  'a project whose folder is renamed under an agent goes on there in the same window: %s, %s',
  async (view, isolation) => {
    const files = { '.halvo/settings.json': JSON.stringify({ isolation }) }
    const {
      app: started,
      id,
      project,
      model,
      act,
      office,
      cardOf,
    } = await openTeam([card('menu', { assignee: 'ada' })], { view, files })
    const [before, after] = [project.folder, `${project.folder}-renamed`]
    atEnd(async () => {
      await started.page.evaluate(id => app.removeProject(id), id)
      rmSync(after, { recursive: true, force: true })
    })
    await act({ type: 'set_permission_mode', agentId: 'ada', mode: 'bypassPermissions' })
    const held = hold()
    const write = tool('Write', { file_path: join(before, 'old.txt'), content: '' })
    model.on(/menu/, tool('Bash', { command: 'touch one.txt' }), held, write)
    model.on(/interrupted by an app restart/, ...writes('two.txt'))
    await act({ type: 'card_move', id: 'menu', column: 'doing' })
    await held.reached

    renameSync(before, after)
    mkdirSync(before)
    await act({ type: 'card_save', card: { id: 'late', title: 'Late' } })
    held.release()
    await expect.poll(async () => (await cardOf('menu'))?.column).toMatch(/review|done/)
    const { tasks, messages } = await office()
    expect(tasks).toMatchObject([{ id: tasks[0]?.id, agentId: 'ada', status: 'done' }])
    expect(messages.ada).toContainEqual(
      expect.objectContaining({
        text: "Picking up where it left off: the project's folder was renamed mid-turn.",
      }),
    )
    expect(await cardOf('late')).toBeDefined()
    expect(readdirSync(before)).toEqual([])
    const made = isolation === 'shared' ? ['one.txt', 'two.txt'] : []
    expect(readdirSync(after)).toEqual(expect.arrayContaining(['.halvo', ...made]))
    await boardOn(started.page).sees('Ada')
  },
)
