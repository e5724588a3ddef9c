/** Budgets that are used up, or lowered, while turns run. The model's calls cost 20 cents each. */
import { beforeEach, expect, test, vi } from 'vitest'
import { limitUsage } from '../../kit/heldTurns'
import { hold, scriptedModel, type ScriptedModel, tool, usage } from '../../kit/model'
import { openTeam, type Team } from '../../kit/team'

const call = [usage({ input_tokens: 100_000 }), tool('Bash', { command: 'echo 1' })] as const
const PAUSED = /^Paused: /

let model: ScriptedModel
let team: Team
beforeEach(async () => {
  limitUsage()
  model = await scriptedModel()
  // Answers whatever the patterns of the single tests don't match.
  model.on(() => true, 'Fine.')
  team = await openTeam()
  team.set({ defaults: { model: 'claude-sonnet-5-5', permissionMode: 'bypassPermissions' } })
})

/**
 * A budget per task of 0 sets no limit for the single card.
 */
const budget = (dailyUsd: number, perTaskUsd = 0): void => team.set({ budget: { dailyUsd, perTaskUsd } })
const say = (agentId: string, text: string): void => team.office.act({ type: 'send', agentId, text })
const told = (): number => team.notesOf('lead').filter(text => PAUSED.test(text)).length

test('one question spends no more than the day has, and is gone on with once there is more', async () => {
  budget(0.5)
  model.on(/Tidy up/, call, call, call, call, call, call)
  say('lead', 'Tidy up')
  await team.idle()
  // After two calls 0.40 is spent, which is still below 0.50, so a third is made and brings it to
  // 0.60. There it stops, with replies left over.
  expect(team.office.spendToday()).toBeCloseTo(0.6, 1)
  expect(team.notesOf('lead')).toEqual([expect.stringMatching(PAUSED)])
  const asked = model.requests.length
  // Nobody writes to the lead again: the higher budget alone makes it go on.
  budget(5)
  await vi.waitFor(() => expect(team.office.lastReply('lead')).toBe('Done.'))
  // The first request after the pause tells the model to look at what is done, so that it doesn't
  // start over.
  expect(model.requests[asked]?.text).toContain('See what is done already')
})

test.each([
  ['reads', call],
  ['writes', [usage({ output_tokens: 20_000 }), tool('Bash', { command: 'echo 1' })] as const],
])('what %s at once shares the day, and cards go on once there is more', async (_, call) => {
  budget(0.9)
  // Nine calls cost about 1.80 for each card, far more than the shared 0.90, so both are sure to
  // be stopped.
  const many = Array.from({ length: 9 }, () => call)
  model.on(/Do c\./, ...many)
  model.on(/Do d\./, ...many)
  team.start('c')
  team.start('d', { assignee: 'ben' })
  await Promise.all([team.taskIs('c', 'input'), team.taskIs('d', 'input')])
  await team.idle()
  // Each has the one call that was under way.
  expect(team.office.spendToday()).toBeLessThan(0.9 + 2 * 0.21)
  expect(team.cardOf('c').needsInput?.question).toMatch(PAUSED)
  // Two cards have stopped, but the lead is told just once.
  expect(told()).toBe(1)
  expect(team.notices()).toEqual(['Done for today'])
  budget(50)
  await Promise.all([team.taskIs('c', 'done'), team.taskIs('d', 'done')])
})

test('a budget that is lowered holds for the turns that run, and one that is raised, too', async () => {
  budget(0.5)
  const [first, second] = [hold(), hold()]
  model.on(/Do c\./, call, first, ...call, call, call, 'Done.')
  team.start('c')
  // One call is paid and the next is under way, so the budget changes in the middle of a turn.
  await first.reached
  budget(50)
  first.release()
  await team.taskIs('c', 'done')

  model.on(/Do d\./, call, second, ...call, call, call)
  team.start('d')
  await second.reached
  const asked = model.requests.length
  budget(0.1)
  second.release()
  await team.taskIs('d', 'input')
  // The held request is in `asked` already. After it, at most one more may go out.
  expect(model.requests.length - asked).toBeLessThan(2)
})

test('a card that has used up its own budget with the day’s waits for the person, and not for the day', async () => {
  budget(0.5, 0.5)
  model.on(/Do c\./, call, call, call, call, call)
  team.start('c')
  await team.taskIs('c', 'input')
  await team.idle()
  // Three calls make 0.60 and pass both budgets. The card names its own, as more money for the day
  // wouldn't help it.
  expect(team.cardOf('c').needsInput?.question).toMatch(/^It reached its \$0\.50 budget/)
  const asked = model.requests.length
  budget(50, 0.5)
  await team.idle()
  // Raising the day's budget sets nothing off here: the card goes on only with the person's
  // answer.
  expect(model.requests).toHaveLength(asked)
  team.office.answerCard('c', 'Retry')
  await team.taskIs('c', 'done')
})

test('a last word that passes a budget is a reply like any other', async () => {
  // The single call costs 0.20 and passes both limits, but it already holds the whole answer, so
  // nothing is left to pause.
  budget(0.05, 0.1)
  model.on(/Tidy up/, [usage({ input_tokens: 100_000 }), 'Tidy.'])
  say('ada', 'Tidy up')
  await team.idle()
  expect(team.notesOf('ada')).toEqual([])
  budget(50, 0.1)
  model.on(/Do c\./, [usage({ input_tokens: 100_000 }), 'Written.'])
  team.start('c')
  await team.taskIs('c', 'done')
  expect(team.taskOf('c').result).toBe('Written.')
})

test('a turn that was cut off once its card’s budget was used up isn’t taken up by itself', async () => {
  budget(50, 0.5)
  team.start('c')
  // The state after a cut-off turn: 0.60 spent of 0.50, with one turn used. The card has to stop
  // before the model is asked at all.
  team.office.updateTask(team.taskOf('c'), { costUsd: 0.6, turnsUsed: 1 })
  await team.taskIs('c', 'input')
  expect(team.cardOf('c').needsInput?.question).toMatch(/^It reached its \$0\.50 budget/)
  expect(model.requests).toHaveLength(0)
  team.office.answerCard('c', 'Carry on')
  await team.taskIs('c', 'done')
})
