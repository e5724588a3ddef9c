/** A plan that is used up, and an API key that the person connects meanwhile. */
import { beforeEach, expect, test, vi } from 'vitest'
import { saveConfig } from '../../../src/main/accounts/connection'
import type { TurnResult } from '../../../src/main/office/agents/liveAgent'
import { setUserDataFolder } from '../../../src/shell/folders'
import { atEnd } from '../../kit/cleanup'
import { plansOf } from '../../kit/office'
import { temporaryFolder } from '../../kit/project'
import { openTeam, type Team } from '../../kit/team'

const HOUR = 3_600_000

let team: Team
let ran: string[]

// Sets up three things that wait for a used-up plan: a card stopped at work, a card queued for Ben
// and a question to the lead. The office is held until they are in place, so none of them runs
// early.
beforeEach(async () => {
  setUserDataFolder(await temporaryFolder())
  // The tests change the connection, so it is put back to the plan afterwards.
  atEnd(() => saveConfig({ method: 'claude' }))
  team = await openTeam({ held: true, plans: plansOf() })
  const { office } = team
  ran = []
  // No model is called. Prompts are noted, except updates and checks of finished cards, which
  // would blur the lists that haveRun compares. The verdict in the answer lets such a check pass.
  office.attempt = async (_agent, { prompt, source, reviewCardId }): Promise<TurnResult> => {
    if (source !== 'update' && !reviewCardId) ran.push(prompt)
    return { ok: true, text: 'Done.\nVERDICT: PASS' }
  }
  await team.work('stopped')
  // The limit ends an hour from now, so it can't run out by itself during a test.
  office.hitUsageLimit(Date.now() + HOUR)
  office.parkInput(team.taskOf('stopped').id, office.limitPark())
  office.mustGet('ada').turn = undefined
  team.start('queued', { assignee: 'ben' })
  await vi.waitFor(() => expect(team.queueOf('ben')).toHaveLength(1))
  office.sendUserMessage('lead', 'What is the time?')
  office.held = false
})

/** As the app does once another connection is in force. */
const connect = (method: 'claude' | 'apiKey'): void => {
  // The connection is saved first, so that it is in force when the office looks at its plans
  // again.
  saveConfig({ method })
  team.office.noticePlans({ renewed: ['claude'] })
}
/**
 * Turns of different agents may end in either order, so both lists are sorted. As the whole lists
 * are compared, a prompt that ran twice fails too.
 */
const haveRun = (...prompts: readonly string[]): Promise<void> =>
  vi.waitFor(() => expect(ran.toSorted()).toEqual(prompts.toSorted()))
const goOn = (title: string): string => `The usage limit has reset. Continue “${title}” where you left off.`

test('what waits for a limit is counted, and stays for the plan when the person says so', async () => {
  const { office } = team
  expect(office.countAtLimit()).toBe(3)
  // The choice has to be made before the key is connected. The next two calls then try to wake the
  // queues and sprints, and still nothing may run.
  office.leaveForPlan()
  connect('apiKey')
  office.wakeQueues()
  office.pumpSprints()
  await team.idle()
  expect(ran).toEqual([])
  // The queued card has moved to 'input' as well, which lets the person answer it below.
  expect([team.taskOf('stopped').status, team.taskOf('queued').status]).toEqual(['input', 'input'])
  expect(team.notesOf('lead').at(-1)).toBe(
    'This waits for your Claude plan. Write again to have it answered now.',
  )

  // The urgent one starts by the person's word, and so does what they ask.
  office.answerCard('queued', 'Carry on')
  // Writing to the lead again also releases the earlier question, so both are answered, while the
  // stopped card stays where it is.
  office.sendUserMessage('lead', 'Are you there?')
  await haveRun('What is the time?', 'Are you there?', goOn('queued'))
  expect(team.taskOf('stopped').status).toBe('input')

  // Back on the plan the stopped card goes on by itself. The list is never emptied, so it still
  // holds the three earlier prompts.
  connect('claude')
  await haveRun('What is the time?', 'Are you there?', goOn('queued'), goOn('stopped'))
})

test('what waits for a limit starts at once on a key when the person says so', async () => {
  // This is the opposite choice, also made before the key is connected: the three waiting things
  // start with no further word.
  team.office.takeUpLeft()
  connect('apiKey')
  await vi.waitFor(() => expect(ran).toHaveLength(3))
})
