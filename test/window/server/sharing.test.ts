/*
 * Runs two signed-in people on a team server with a database and checks that a project shared by
 * one reads the same for the other. Edits are made through either app, and `agree` then polls both
 * offices until `seenBy` finds no difference between them. The same walk goes on through a cut
 * connection, a restart and an unshare, so each stage starts from the board the last one left. A
 * second, smaller test gives a single window scripted answers and looks only at the banner shown
 * to someone outside the team.
 */
import { expect, it } from 'vitest'
import type { Project } from '../../../src/shared/app/projects'
import { card } from '../../kit/card'
import { hasKeyring } from '../../kit/keyring'
import { startFor, type Teammate } from '../../kit/teammates'
import { emptySnapshot } from '../../kit/snapshot'
import { newPerson, newTeam, teamServer } from '../../kit/teamServer'
import { lead, openWindow } from '../../kit/window'

const projectOf = ({ app }: Teammate): Promise<Project | undefined> =>
  app.page.evaluate(async () => (await globalThis.app.getSnapshot()).projects[0])

/** What the two should see alike. */
const seenBy = async ({ office }: Teammate): Promise<readonly string[]> => {
  // Each item becomes one string, so two offices can be compared line by line. Individual notes
  // are left out because they are not meant to match, and bodies are trimmed so that blank space
  // at their ends doesn't count.
  const { board, notes, sprints } = await office()
  return [
    ...board.map(({ id, title, column }) => `${id}: ${title}, ${column}`),
    ...notes.flatMap(({ title, body, individual }) => (individual ? [] : `${title}: ${body.trim()}`)),
    ...sprints.map(({ id, goal, status }) => `${id}: ${goal}, ${status}`),
  ]
}

const agree = (one: Teammate, other: Teammate): Promise<void> =>
  expect
    .poll(async () => {
      // The difference is taken both ways, so a line that only one side has keeps the poll going.
      // A timeout then prints just the lines that differ, not two boards of 1200 cards. Neither
      // order nor a repeated line counts as a difference.
      const [here, there] = [await seenBy(one), await seenBy(other)]
      return [...here.filter(line => !there.includes(line)), ...there.filter(line => !here.includes(line))]
    })
    .toEqual([])

it.runIf(hasKeyring)('two people share a board, its notes and its sprints', async () => {
  const { sql } = await teamServer()
  const [first, second] = [await newPerson('Ana'), await newPerson('Ben')]
  const team = await newTeam(first, second)
  const cards = Array.from({ length: 1200 }, (_, at) => card(`card${at}`, { order: at, updatedAt: at + 1 }))
  const sprint = { id: 's', goal: 'Open', status: 'planning', createdAt: 1, cardIds: [], burndown: [] }
  const [ana, ben] = await Promise.all([
    startFor(first, undefined, {
      files: {
        '.halvo/board.json': JSON.stringify({ cards }),
        '.halvo/sprints.json': JSON.stringify({ sprints: [sprint] }),
      },
    }),
    startFor(second),
  ])

  // Her own backup becomes the team's.
  await ana.act({ type: 'note_save', note: { title: 'Private', body: 'Secret', individual: true } })
  await ana.act({ type: 'note_save', note: { title: 'Recipe', body: 'Flour' } })
  // PostgreSQL counts in bigint; the cast to int lets the result arrive as a plain number, which
  // `toBe` needs.
  const count = async (id = '') =>
    (await sql('select count(*)::int from cards where project_id = $1', id))[0]?.count
  await expect.poll(async () => count((await projectOf(ana))?.backup?.remoteId)).toBe(1200)
  // The id has to be read before sharing, since the backup is gone from the project afterwards.
  // The share then carries this same id.
  const remoteId = (await projectOf(ana))?.backup?.remoteId ?? ''
  // The function runs inside the page and can't see the variables of the test, so the team goes in
  // as an argument.
  await ana.app.page.evaluate(team => app.shareProject('project', team), team)
  expect(await projectOf(ana)).toMatchObject({
    share: { teamId: team, remoteId, teamName: 'Harbour Bakery' },
  })
  expect((await projectOf(ana))?.backup).toBeUndefined()

  const [found] = await ben.app.page.evaluate(team => app.teamProjects(team), team)
  expect(found).toMatchObject({ id: remoteId, name: 'Project', sharedBy: 'Ana' })
  // Ben has a card before he joins, and joining must keep it: 1200 of hers and 1 of his make 1201.
  await ben.act({ type: 'card_save', card: { title: 'His own' } })
  await ben.app.page.evaluate((team, id) => app.shareProject('project', team, id), team, remoteId)
  await agree(ana, ben)
  expect((await ben.office()).board).toHaveLength(1201)

  await ana.act({ type: 'card_save', card: { id: 'card1', title: 'Hers' } })
  await ben.act({ type: 'card_move', id: 'card2', column: 'done' })
  await ben.act({ type: 'card_delete', id: 'card3' })
  await ben.act({ type: 'sprint_save', sprint: { id: 's', goal: 'Open on Monday' } })
  const recipe = (await ben.office()).notes.find(({ title }) => title === 'Recipe')?.id ?? ''
  await ben.act({ type: 'note_save', note: { id: recipe, body: 'Rye' } })
  // Waiting for the new text itself matters: `agree` would also pass if both sides had fallen back
  // to the old one.
  await expect.poll(async () => (await ana.office()).notes.some(({ body }) => body === 'Rye')).toBe(true)
  await agree(ana, ben)
  expect(await ana.cardOf('card3')).toBeUndefined()

  // Only Ben is cut off. Ana's edit goes on to the server while his three wait on his side, and
  // both directions have to catch up afterwards.
  ben.wire.set('cut')
  await ana.act({ type: 'card_save', card: { id: 'card4', title: 'While he was away' } })
  await ben.act({ type: 'card_save', card: { id: 'card5', title: 'Written away' } })
  await ben.act({ type: 'card_save', card: { title: 'Made away' } })
  await ben.act({ type: 'note_save', note: { title: 'Noted away', body: 'x' } })
  ben.wire.set('up')
  await expect.poll(() => ben.cardOf('card4')).toMatchObject({ title: 'While he was away' })
  await agree(ana, ben)
  expect(await ana.cardOf('Made away')).toBeDefined()

  ben.wire.set('cut')
  await ben.act({ type: 'card_save', card: { id: 'card6', title: 'Written before the end' } })
  // Restarting while still cut off means the edit to card6 can't live in memory alone; it has to
  // be sent by the next run.
  await ben.app.restart()
  await ana.act({ type: 'card_save', card: { id: 'card7', title: 'After the end' } })
  ben.wire.set('up')
  await expect.poll(() => ana.cardOf('card6')).toMatchObject({ title: 'Written before the end' })
  await agree(ana, ben)

  await ben.app.page.evaluate(() => app.unshareProject('project'))
  await ben.act({ type: 'card_save', card: { id: 'card8', title: 'Only his' } })
  await expect.poll(async () => (await projectOf(ben))?.backup?.remoteId).not.toBe(remoteId)
  // 1200 cards, plus "His own" and "Made away", minus the deleted card3, make 1201. Leaving the
  // share takes the whole board along into a backup with an id of its own.
  expect(await count((await projectOf(ben))?.backup?.remoteId)).toBe(1201)
  await ana.act({ type: 'card_save', card: { id: 'card9', title: 'Only hers' } })
  // Both later edits stay where they were made, so each side still shows the other's card under
  // its first title.
  expect([(await ana.cardOf('card8'))?.title, (await ben.cardOf('card9'))?.title]).toEqual(['card8', 'card9'])
  const notes = await sql('select title from notes where project_id = $1 order by title', remoteId)
  // The shared project holds both people's common notes, while Ana's individual note never got
  // there.
  expect(notes).toEqual([{ title: 'Noted away' }, { title: 'Recipe' }])
})

it('tells whoever has left the team that their board reaches nobody', async () => {
  const office = { ...emptySnapshot, agents: [lead], myReviews: { people: [] } }
  const share = { teamId: 'bakery', remoteId: 'r', teamName: 'Bakery' }
  const projects = [{ id: 'p', name: 'Shop', folder: '/shop', share }]
  // Signed in, but with no team that matches the project's `share.teamId`: this is the state that
  // brings up the banner.
  const state = { server: 'http://s.test', signedIn: true, userId: 'ana', teams: [] }
  const { page, tell } = await openWindow(office, {
    answers: {
      'app:snapshot': () => ({ projects, offices: { p: office }, version: '1' }),
      'team:state': () => state,
    },
  })
  await page.locator('.place::-p-text(Board)').click()
  await page.waitForSelector(".board > .banner::-p-text(You aren't in Bakery)")
  // The pushed event alone must remove the banner; the page isn't reloaded.
  tell('team:changed', { ...state, teams: [{ id: 'bakery', name: 'Bakery', plan: 'free', role: 'member' }] })
  await page.waitForSelector('.board:not(:has(> .banner))')
})
