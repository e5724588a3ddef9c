/** Where on the model ladder cards start, how they climb, and what the cost log keeps of that. */
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { flushCostLog, openCostLog, recordsAfter } from '../../../src/main/accounts/costLog'
import type { BoardCard } from '../../../src/shared/board/board'
import type { WorkspaceRules } from '../../../src/shared/server/teamServer'
import { openTeam, type Team } from '../../kit/team'

let team: Team
beforeEach(async () => {
  // The tests call the office directly and read the result in the next statement, so what a card
  // does follows from these calls alone.
  team = await openTeam({ held: true })
})

/** Starts a card, and gives the step that its first turn would run on. */
const begin = (id: string, fields: Partial<BoardCard> = {}): string | undefined => {
  team.start(id, fields)
  // beginTask is called by hand with the card's own task, so the step is already settled when the
  // return below reads it.
  team.office.beginTask(team.office.mustGet('ada'), {
    prompt: '',
    source: 'task',
    taskId: team.taskOf(id).id,
  })
  // It is undefined when the office picked no step for the card, as for an agent with a model of
  // its own.
  return team.taskOf(id).escalation?.rung
}

/** Has a card get stuck until it asks the person, and gives the steps that it climbed to. */
const climb = (id: string): readonly string[] => {
  // A park for 'loop' either moves the card up one step or, with no step left, leaves it in
  // 'input'. The loop relies on that: a park that did neither would never end it.
  while (team.taskOf(id).status !== 'input') {
    team.office.parkInput(team.taskOf(id).id, { reason: 'loop', question: 'Stuck.' })
  }
  // Moves hold labels such as "Sonnet high", while begin gives ids such as "sonnet-high". That is
  // why the lists below mix both spellings.
  return team.taskOf(id).escalation?.moves.map(({ label }) => label) ?? []
}

test('a card starts by its difficulty, and climbs at most twice and no higher than the project’s top', () => {
  // The light card climbs twice from sonnet-medium, the standard one has a single step up to Opus
  // medium, and the hard one already starts there and can't climb.
  const steps = (['light', 'standard', 'hard'] as const).map(id => [
    begin(id, { difficulty: id }),
    ...climb(id),
  ])
  expect(steps).toEqual([
    ['sonnet-medium', 'Sonnet high', 'Opus medium'],
    ['sonnet-high', 'Opus medium'],
    ['opus-medium'],
  ])
  // The top now lies above Opus medium, where two moves take a light card, so it is the limit of
  // two moves that ends this climb.
  team.set({ escalation: { enabled: true, top: 'opus-high' } })
  begin('c', { difficulty: 'light' })
  expect(climb('c')).toHaveLength(2)

  // No model makes a budget larger.
  begin('dear', { difficulty: 'light' })
  // One park is enough here: a light card has room to climb, but the reason 'budget' sends it
  // straight to the person with no move made.
  team.office.parkInput(team.taskOf('dear').id, {
    reason: 'budget',
    question: 'It reached its $5.00 budget.',
  })
  expect(team.taskOf('dear')).toMatchObject({ status: 'input', escalation: { moves: [] } })
})

test('an agent’s own model, and the team’s rules, come first', () => {
  const { office } = team
  // With sonnet alone allowed, the hard card gets no step, as its usual start is on Opus. The
  // standard one starts as before but can't move up to Opus, so climb adds nothing.
  office.state.teamRules = { allowedModels: ['sonnet'] } as unknown as WorkspaceRules
  expect([begin('hard', { difficulty: 'hard' }), begin('standard'), ...climb('standard')]).toEqual([
    undefined,
    'sonnet-high',
  ])
  office.state.teamRules = undefined
  const ada = office.mustGet('ada')
  // No step is picked by difficulty when the agent has its own model, yet a stuck card still
  // climbs from there: Sonnet high goes to Opus medium.
  ada.info = { ...ada.info, model: 'sonnet', effort: 'high' }
  expect([begin('own'), ...climb('own')]).toEqual([undefined, 'Opus medium'])
  // Even when told to learn from this card, which had no starting step, the office records no
  // outcome.
  office.learnFrom(team.taskOf('own'))
  expect(office.state.outcomes).toEqual([])
})

test('cards that keep climbing raise their agent’s start, until the person resets it', async () => {
  const { office } = team
  const folder = join(team.userData, 'usage')
  // The log has to be open before the cards run, as their records are read back from this folder
  // at the end.
  await openCostLog(folder)
  for (const id of ['a', 'b', 'c']) {
    begin(id)
    // A single park moves the card from Sonnet high to Opus medium. The climb helper would go on
    // until the card asks the person, and then it couldn't finish as a success.
    office.parkInput(team.taskOf(id).id, { reason: 'loop', question: 'Stuck.' })
    office.endTask(team.taskOf(id).id, { ok: true, text: 'Done.' })
  }
  const reason = 'Starts standard cards on Opus medium (3 of last 3 escalated)'
  expect(office.mustGet('ada').info.startShifts).toEqual([{ difficulty: 'standard', reason }])
  // The pass rate is 0 although the three tasks ended well, since they had to move up first.
  expect(office.snapshot().modelTable).toMatchObject([{ agentId: 'ada', cards: 3, passRate: 0 }])
  expect(begin('d')).toBe('opus-medium')
  office.act({ type: 'start_shift_reset', agentId: 'ada' })
  expect(begin('e')).toBe('sonnet-high')

  // recordsAfter reads the folder, so the records still held back must be written out first.
  flushCostLog()
  // Card a leaves its move and then its end. Both records name the step it started on and the one
  // it ended on.
  const steps = { cardId: 'a', agent: 'Ada', startStep: 'Sonnet high', finalStep: 'Opus medium' }
  expect(recordsAfter(folder, 0).slice(0, 2)).toMatchObject([
    { ...steps, how: 'moved-up', reason: 'loop' },
    { ...steps, how: 'finished' },
  ])
})
