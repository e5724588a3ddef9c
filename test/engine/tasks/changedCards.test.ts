/** A card that is deleted, finished by hand, edited or given away while its run isn't over. */
import { expect, test, vi } from 'vitest'
import type { TeamSync } from '../../../src/main/office/board/sharing'
import type { TaskStatus } from '../../../src/shared/tasks/tasks'
import { hold, scriptedModel } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

/** Ada's card "c", while turns are held. */
async function withCard(status: Extract<TaskStatus, 'queued' | 'waiting' | 'input'>): Promise<Team> {
  const team = await openTeam({ held: true })
  const { office } = team
  team.put('first')
  if (status === 'input') {
    await team.work('c')
    office.mustGet('ada').turn = undefined
    office.parkInput(team.taskOf('c').id, { reason: 'asked', question: 'Fish?' })
  } else team.start('c', { blockedBy: status === 'waiting' ? ['first'] : [] })
  await vi.waitFor(() => expect(office.preparing.size).toBe(0))
  expect(team.taskOf('c').status).toBe(status)
  return team
}

const ENDS = {
  deleted: ({ office }: Team) => office.act({ type: 'card_delete', id: 'c' }),
  'deleted by a teammate': ({ office }: Team) => office.applyRemote({ deleteCard: 'c' }),
  'dropped on Done': ({ office }: Team) => office.act({ type: 'card_move', id: 'c', column: 'done' }),
  'marked done': ({ office }: Team) => office.act({ type: 'blocker_done', cardId: 'c' }),
}

test.each([
  ['queued', 'deleted'],
  ['waiting', 'deleted'],
  ['input', 'deleted'],
  ['queued', 'deleted by a teammate'],
  ['queued', 'dropped on Done'],
  ['waiting', 'dropped on Done'],
  ['input', 'dropped on Done'],
  ['queued', 'marked done'],
] as const)('nothing is left of a run that is %s when its card is %s', async (status, how) => {
  const team = await withCard(status)
  const { office } = team
  const { id } = team.taskOf('c')
  ENDS[how](team)
  office.userMoveCard('first', 'done')
  office.act({ type: 'send', agentId: 'ada', text: 'What time is it?' })
  await team.idle()
  const isDeleted = how.startsWith('deleted')
  expect(office.taskById(id)?.status).toBe(isDeleted ? 'failed' : 'declined')
  expect(office.board.get('c')?.column).toBe(isDeleted ? undefined : 'done')
  expect(office.board.get('c')?.needsInput).toBeUndefined()
  expect(team.queueOf('ada')).toEqual(['What time is it?'])
  expect(office.mustGet('ada').info.waiting).toBeUndefined()
  const asks = office.chatOf('ada').list.filter(line => line.kind === 'note' && line.needs)
  expect(asks).toMatchObject(status === 'input' ? [{ needs: { outcome: expect.any(String) } }] : [])
})

test('a running card that is deleted stops, and those that ran with it run alone', async () => {
  const model = await scriptedModel()
  const works = hold()
  model.on(() => true, 'I see.')
  model.on(/Do c\./, 'So.', works)
  const team = await openTeam()
  team.put('rider')
  team.start('c', { runsWith: ['rider'] })
  await works.reached
  const { id } = team.taskOf('c')
  ENDS.deleted(team)
  await vi.waitFor(() => expect(team.office.taskById(id)?.status).toBe('failed'))
  expect(team.office.board.list).toMatchObject([{ id: 'rider', column: 'todo', bundledWith: undefined }])
  await team.idle()
  // There is nothing to try again.
  expect(team.office.state.taskInbox).toEqual([])
})

test('a running card that a person takes over and calls done costs nothing more, and stays done', async () => {
  const model = await scriptedModel()
  const works = hold()
  model.on(() => true, 'I see.')
  model.on(/Do c\./, 'So.', works)
  const team = await openTeam()
  team.start('c')
  await works.reached
  const asked = model.requests.length
  const { id } = team.taskOf('c')
  team.office.act({ type: 'card_save', card: { id: 'c', assignee: 'me' } })
  await vi.waitFor(() => expect(team.office.taskById(id)?.status).toBe('superseded'))
  ENDS['dropped on Done'](team)
  works.release()
  await team.idle()
  expect([model.requests.length, team.cardOf('c').column]).toEqual([asked, 'done'])
})

test('only a line to the agent that asked answers a card, and no command does', async () => {
  const team = await withCard('input')
  const say = (agentId: string, text: string): void => team.office.act({ type: 'send', agentId, text })
  team.office.saveCard({ id: 'c', assignee: 'ben' })
  say('ben', 'Hello, Ben.')
  say('ada', '/compact')
  expect(team.taskOf('c').status).toBe('input')
  say('ada', 'No fish.')
  expect(team.cardOf('c').ownerAnswers).toMatchObject([{ question: 'Fish?', answer: 'No fish.' }])
})

test.each([
  ['waiting', /New task from Lead: c\n\nIn GREEN/],
  ['input', /It now says:\n\nIn GREEN\n\n[^]*Their answer: No/],
] as const)('an edit of a card whose task is %s reaches its agent', async (status, prompt) => {
  const model = await scriptedModel()
  model.on(() => true, 'Finished.')
  const team = await withCard(status)
  const { office } = team
  office.saveCard({ id: 'c', description: 'In BLUE' })
  office.saveCard({ id: 'c', description: 'In GREEN' })
  office.userMoveCard('first', 'done')
  office.answerCard('c', 'No')
  office.holdTurns(false)
  await team.taskIs('c', 'done')
  expect(model.requests[0]?.text).toMatch(prompt)
  expect(model.requests[0]?.text).not.toMatch(/Do c\.|In BLUE/)
  await team.idle()
})

test('a teammate gives a card to another agent here before its first turn, and work that has begun to nobody', async () => {
  const team = await openTeam({ held: true, isShared: () => true })
  const { office } = team
  const sent: unknown[] = []
  const push: TeamSync['push'] = async ({ cards = [] }) => {
    sent.push(...cards.map(({ assignee }) => assignee))
  }
  office.setSync({ userId: 'ben', stop: () => undefined, push })
  const give = (id: string, assignee: string): void =>
    office.applyRemote({ cards: [{ ...team.cardOf(id), assignee, updatedAt: Date.now() + 1 }] })
  team.start('queued')
  give('queued', 'ben')
  await vi.waitFor(() => expect(team.taskOf('queued').agentId).toBe('ben'))

  await team.work('begun')
  for (const assignee of ['ben', 'mia@1000', 'person:Ana']) {
    sent.length = 0
    give('begun', assignee)
    expect(team.cardOf('begun').assignee).toBe('ada')
    await vi.waitFor(() => expect(sent).toContain('ada'))
  }
  office.updateTask(team.taskOf('begun'), { status: 'done' })
  give('begun', 'mia@1000')
  expect(team.cardOf('begun').assignee).toBe('ada')
})

test.each([
  ['waiting', 'me', 'todo'],
  ['queued', 'me', 'todo'],
  ['waiting', 'person:Ana', 'todo'],
  ['waiting', 'mia@1000', 'todo'],
  ['queued', 'mia@1000', 'todo'],
  ['waiting', '', 'todo'],
  ['queued', '', 'todo'],
] as const)(
  'an agent begins nothing that is %s once the card is for “%s”',
  async (status, assignee, column) => {
    const team = await openTeam({ held: true, isShared: () => true })
    const { office } = team
    office.setSync({ userId: 'ben', stop: () => undefined, push: async () => undefined })
    team.put('first')
    team.start('c', { blockedBy: status === 'waiting' ? ['first'] : [] })
    await vi.waitFor(() => expect(office.preparing.size).toBe(0))
    const { id } = team.taskOf('c')
    expect(office.taskById(id)?.status).toBe(status)
    office.act({ type: 'card_save', card: { id: 'c', assignee } })
    await vi.waitFor(() => expect(office.taskById(id)?.status).toBe('superseded'))
    office.userMoveCard('first', 'done')
    await team.idle()
    expect(team.queueOf('ada')).toEqual([])
    expect(office.mustGet('ada').info.waiting).toBeUndefined()
    expect(team.cardOf('c')).toMatchObject({ column, assignee })
    expect(team.cardOf('c').earlierRun).toBeUndefined()

    // Given back, it starts as any other card does.
    office.act({ type: 'card_save', card: { id: 'c', assignee: 'ada' } })
    team.start('c')
    await vi.waitFor(() => expect(team.queueOf('ada')).toHaveLength(1))
  },
)
