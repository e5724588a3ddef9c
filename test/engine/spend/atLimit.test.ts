/** A plan that is used up, and an API key that the person connects meanwhile. */
import { beforeEach, expect, test, vi } from 'vitest'
import { saveConfig } from '../../../src/main/accounts/connection'
import type { TurnResult } from '../../../src/main/office/agents/liveAgent'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { plansOf } from '../../kit/office'
import { temporaryFolder } from '../../kit/project'
import { openTeam, type Team, teamOf } from '../../kit/team'

const HOUR = 3_600_000

let team: Team
let ran: string[]

const listen = (): void => {
  // Takes the place of the model and notes each prompt. Updates and reviews of cards are left out,
  // so that `ran` counts only the work that had been waiting.
  team.office.attempt = async (_agent, { prompt, source, reviewCardId }): Promise<TurnResult> => {
    if (source !== 'update' && !reviewCardId) ran.push(prompt)
    return { ok: true, text: 'Done.\nVERDICT: PASS' }
  }
}

// Leaves three things waiting: a card parked at the limit, a task in ben's queue and a message to
// the lead.
beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  atEnd(() => saveConfig({ method: 'claude' }))
  team = await openTeam({ held: true, plans: plansOf() })
  const { office } = team
  ran = []
  listen()
  await team.work('stopped')
  office.hitUsageLimit(Date.now() + HOUR)
  office.parkInput(team.taskOf('stopped').id, office.limitPark())
  office.mustGet('ada').turn = undefined
  team.start('queued', { assignee: 'ben' })
  // The task must be in the queue before the hold is lifted, or it wouldn't be among what waits.
  await vi.waitFor(() => expect(team.queueOf('ben')).toHaveLength(1))
  office.sendUserMessage('lead', 'What is the time?')
  office.held = false
})

/** As the app does once another connection is in force. */
const connect = (method: 'claude' | 'apiKey'): void => {
  // Saved first, so that the office finds the new connection when it looks at what waits.
  saveConfig({ method })
  team.office.noticePlans({ renewed: ['claude'] })
}

test('what waits for a limit is counted, and starts at once on a key', async () => {
  expect(team.office.countAtLimit()).toBe(3)
  connect('apiKey')
  await vi.waitFor(() => expect(ran).toHaveLength(3))
})

test('what an earlier version left waiting for the plan starts on a key only when the person says so', async () => {
  const { office } = team
  const left = { reason: 'usage-limit', question: 'Waits.', since: 1, plan: 'claude', forPlan: true } as const
  office.saveCard({ id: 'stopped', needsInput: left })
  for (const agent of office.agents.values())
    agent.queue = agent.queue.map(item => ({ ...item, forPlan: true }))
  office.updateTask(team.taskOf('queued'), { turnsUsed: 1 })
  const entry = { cardId: 'later', sprintId: '', tag: 'auto', agentId: 'ada' } as const
  // `resumeAt` is long past, so it isn't the time that keeps the run from going on.
  const account = { reason: 'Out.', at: 1, resumeAt: 2, forPlan: true }
  team.put('later', { assignee: 'ada' })
  office.saveRun({ status: 'running', plan: [entry], account })
  saveConfig({ method: 'apiKey' })
  team = teamOf(await team.reopen())
  // Reopening gives a new office, whose `attempt` has to be replaced again.
  listen()
  team.office.noticePlans({ renewed: ['claude'] })
  team.office.pumpSprints()
  await team.idle()
  // Nothing has started by itself, and the run that was saved as running is paused.
  expect([ran, team.office.state.autopilot.status]).toEqual([[], 'paused'])
  expect(team.cardOf('stopped').needsInput).toBeUndefined()
  team.office.startCard(team.cardOf('stopped'), { now: true })
  // Only the card that the person started runs; the queued work and the run stay where they are.
  await vi.waitFor(() => expect(ran).toHaveLength(1))
})
