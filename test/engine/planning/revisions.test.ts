/** The person edits a finished card, and decides what becomes of the new work in that. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { FieldsOf } from '../../../src/shared/channels/actions'
import { scriptedModel, type ScriptedModel } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

let model: ScriptedModel
let team: Team
beforeEach(async () => {
  model = await scriptedModel()
  // This answers every request, the judge's too, with a sentence that is no JSON.
  model.on(() => true, 'Wrote the menu.')
  team = await openTeam()
  team.start('menu', {
    description: '## Problem\n\nNo menu.\n\n## Solution\n\nWrite it.',
    problem: 'No menu.',
    solution: 'Write it.',
  })
  await team.taskIs('menu', 'done')
  await team.idle()
})

const edit = (solution: string) => team.office.act({ type: 'card_save', card: { id: 'menu', solution } })
const decide = (how: FieldsOf<'card_revision'>['how']) =>
  team.office.act({ type: 'card_revision', id: 'menu', how })
/**
 * Edits are judged in the background. A test has to wait for this before it looks at the offers,
 * or it sees the state before the verdict.
 */
const judged = () => vi.waitFor(() => expect(team.office.editsInCheck.size).toBe(0))
/**
 * One entry for each card message in the lead's chat: how it was resolved, or "open" while the
 * person has yet to decide.
 */
const offers = () =>
  team.office
    .chatOf('lead')
    .list.flatMap(message => (message.kind === 'card' ? (message.resolved ?? 'open') : []))
/**
 * The last request with these words, as JSON. Line breaks are escaped in it, so the `.*` of the
 * patterns below can reach across messages.
 */
const askedWith = (words: string) =>
  JSON.stringify(model.requests.findLast(({ text }) => text.includes(words))?.body.messages)

test('it is revised in its own session while that is warm, and later in a new one', async () => {
  const first = team.taskOf('menu').id
  // The judge's answer is no JSON, so the person is asked.
  edit('Write it, with prices.')
  await judged()
  expect([offers(), team.taskOf('menu').status]).toEqual([['open'], 'done'])
  decide('revise')
  // The second decision finds no revision to decide on and changes nothing: the card stays with
  // its first task.
  decide('revise')
  expect(team.cardOf('menu')).toMatchObject({ column: 'doing', taskId: first, revision: undefined })
  await team.taskIs('menu', 'done')
  expect(askedWith('[Revision of “menu”')).toMatch(/Wrote the menu\..*with prices/)

  // 3,660,000 ms are 61 minutes, which is long enough for the session to count as cold.
  team.office.updateTask({ id: first }, { finishedAt: Date.now() - 3_660_000 })
  team.office.userMoveCard('menu', 'done')
  edit('Write it, with prices and photos.')
  await judged()
  decide('revise')
  expect(team.taskOf('menu').id).not.toBe(first)
  await team.taskIs('menu', 'done')
  expect(askedWith('[Revision] “menu”')).toMatch(/and photos.*Its report/)
  // The new session gets the report, but not the conversation with the first revision in it.
  expect(askedWith('[Revision] “menu”')).not.toContain('[Revision of')
  expect(offers()).toEqual(['revised', 'revised'])
})

test('edits add up until they are decided, and one that is taken back asks nothing', async () => {
  const { office } = team
  office.editAsk = vi.fn(async () => '{"verdict": "work", "why": "More."}')
  // A new title and a space at the end are no new work, so the judge isn't even asked.
  office.act({ type: 'card_save', card: { id: 'menu', title: 'Menu', solution: 'Write it. ' } })
  expect(office.editAsk).not.toHaveBeenCalled()

  edit('Write it.\nAdd prices.')
  await judged()
  edit('Write it.')
  await judged()
  expect([offers(), team.cardOf('menu').revision]).toEqual([['dismissed'], undefined])

  edit('Write it.\nAdd prices.')
  await judged()
  // The second edit comes before the first is judged. Together they leave one open offer, and the
  // one for the prices alone is dismissed.
  edit('Write it.\nAdd prices.\nAdd photos.')
  edit('Write it.\nAdd prices.\nAdd photos.\nPrint it.')
  await judged()
  expect(offers()).toEqual(['dismissed', 'dismissed', 'open'])
  // The review belongs to the earlier result, so queueing the card again has to clear it.
  office.saveCard({ id: 'menu', review: { verdict: 'running', by: 'ben', notes: '', at: 1 } })
  decide('queue')
  // The change is counted from "Write it.", the last solution that was carried out, so all three
  // additions are listed and not just the latest.
  expect(team.cardOf('menu')).toMatchObject({
    column: 'todo',
    taskId: undefined,
    review: undefined,
    problem: 'No menu.',
    description: expect.stringMatching(
      /## Change to make[^]*Added:\n- Add prices\.\n- Add photos\.\n- Print it\.$/,
    ),
    earlierRun: expect.stringContaining('Wrote the menu.'),
  })
})

test('a late verdict or decision changes nothing on a card that lands, runs again or is gone', async () => {
  const { office } = team
  office.editAsk = async () => ''
  edit('Write it, with prices.')
  await judged()
  const { taskId } = team.cardOf('menu')
  // While the card's work is being merged, a decision has to leave its finished task alone.
  office.saveCard({ id: 'menu', merging: true })
  decide('revise')
  expect(team.taskOf('menu').status).toBe('done')
  office.saveCard({ id: 'menu', merging: undefined })
  // With turns held, the message leaves the card at work. The decision that follows may neither
  // queue it nor use up its revision.
  office.held = true
  office.messageTask(taskId ?? '', 'Also drinks.')
  decide('queue')
  expect(team.cardOf('menu')).toMatchObject({ column: 'doing', taskId, revision: expect.anything() })

  office.updateTask(team.taskOf('menu'), { status: 'done' })
  edit('Write it, with photos.')
  // The card goes while its edit is still being judged, and the verdict must not bring it back.
  office.deleteCard('menu')
  await judged()
  expect(office.board.size).toBe(0)
})
