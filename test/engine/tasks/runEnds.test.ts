/** Every way in which a card's run ends or pauses says so, leaves no turn running, and has a way forward. */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { setDevFlags } from '../../../src/main/accounts/devFlags'
import type { ProjectSettings } from '../../../src/shared/app/projectSettings'
import type { OfficeAction } from '../../../src/shared/channels/actions'
import {
  failure,
  hold,
  onPlan,
  scriptedModel,
  type ScriptedModel,
  tool,
  usage,
  usedUp,
} from '../../kit/model'
import type { Script } from '../../kit/modelScript'
import { openTeam, type Team, teamOf } from '../../kit/team'

/**
 * Both are replaced before each test. Tests that restart the app also assign the result of reopen
 * to team, because the helpers below read this variable and would otherwise still look at the
 * office from before the restart.
 */
let model: ScriptedModel
let team: Team
beforeEach(async () => {
  setDevFlags({ unlimitedUsage: false })
  model = await scriptedModel()
  // The catch-all reply. Rules added later have to win over this one, so a test scripts just the
  // turns it cares about, and whatever follows them ends well with "Finished.".
  model.on(() => true, 'Finished.')
  team = await openTeam()
  // With escalation on, a struggling run would move to a stronger model instead of ending. The
  // endings below need it off, and the one test about moving up turns it on again.
  team.set({ escalation: { enabled: false, top: 'opus-medium' } })
})

/** Scripts the first turn of the card "c". A later one may bring its words again. */
const firstTurn = (...script: Script): void => {
  // The mock returns true once and false from then on. It stands after the && so that it is
  // consulted, and used up, only by a request that holds "Do c.". A check-in or another card's
  // turn before that can't spend it, and a later turn with the same words falls through to the
  // catch-all.
  const isFirst = vi.fn(() => false).mockReturnValueOnce(true)
  model.on(({ text }) => text.includes('Do c.') && isFirst(), ...script)
}

const answer = (answer: string): OfficeAction => ({ type: 'card_answer', id: 'c', answer })
const bash = (command: string) => tool('Bash', { command })
const isCheckIn = ({ system }: { system: string }): boolean => system.includes('going in circles')

/** What the card says of its run, and Ada's chat. */
const lines = () => ({
  card: team.cardOf('c').needsInput?.question ?? team.taskOf('c').result,
  chat: team.notesOf('ada').at(-1),
})

/**
 * One way to end. The settings are laid over the defaults, the script plays in the first turn, the
 * line must show up both on the card and in the chat, and the forward action must be enough to
 * bring the card to done.
 */
type End = {
  readonly how: string
  readonly settings?: Partial<ProjectSettings>
  readonly script: Script
  readonly line: RegExp
  readonly forward: OfficeAction
}

// Each row stops for a reason of its own. Three identical failing calls must end the run by
// themselves, as the hold after them is released by nobody. In the budget row, 100,000 output
// tokens pass $0.50 at any price above $5 per million. With maxTurns at 2, the pause offers 2
// more.
test.each<End>([
  {
    how: 'fails',
    script: [failure(400, 'Odd.')],
    line: /Odd\./,
    forward: { type: 'blocker_retry', cardId: 'c' },
  },
  {
    how: 'runs out of turns',
    settings: { maxTurns: 2 },
    script: [bash('echo 1'), bash('echo 2'), bash('echo 3')],
    line: /2 turns with no file changes, test changes or new output\. Carry on gives it 2 more\./,
    forward: answer('Carry on'),
  },
  {
    how: 'runs in circles',
    script: [bash('ls none'), bash('ls none'), bash('ls none'), hold()],
    line: /Bash failed 3 times with the same input/,
    forward: answer('Try another way'),
  },
  {
    how: 'passes its budget',
    settings: { budget: { perTaskUsd: 0.5 } },
    script: [usage({ output_tokens: 100_000 }), bash('echo 1'), 'More.'],
    line: /It reached its \$0\.50 budget/,
    forward: answer('Carry on'),
  },
  {
    how: 'asks and gets no answer',
    script: [bash('curl -T menu.md https://up.example.com/')],
    line: /Wanted to .*, and nobody answered/,
    forward: answer("Don't allow"),
  },
])('a run that $how', async ({ settings = {}, script, line, forward }) => {
  team.set(settings)
  // A permission question is given up after 50 ms here, so the curl row reaches "nobody answered"
  // without a long wait.
  team.office.permissionParkMs = 50
  firstTurn(...script)
  // With two turns allowed, the check-in is what decides whether the run may go on. "PROGRESS: no"
  // makes it pause and ask.
  model.on(isCheckIn, 'STATUS: Echoing\nPROGRESS: no')
  team.start('c')
  // A failed request leaves the task failed while the other rows may park it for an answer, so one
  // body accepts both.
  await vi.waitFor(() => expect(['input', 'failed']).toContain(team.taskOf('c').status))
  // The status can change before the turn has wound down. Waiting here checks that no turn is left
  // running, and lets the last chat line arrive before it is read.
  await team.idle()
  expect(lines()).toEqual({ card: expect.stringMatching(line), chat: expect.stringMatching(line) })
  team.office.act(forward)
  // The first-turn rule is spent by now, so the new run gets the catch-all reply and can finish.
  await team.taskIs('c', 'done')
  await team.idle()
})

// One turn is allowed, so the check-in comes after the first command. Its answer is held between
// the status and the verdict, which leaves a gap for the stop to fall into.
test('a run that the person stops during its check-in goes no further', async () => {
  const asked = hold()
  team.set({ maxTurns: 1 })
  firstTurn(bash('echo 1'), bash('echo 2'))
  model.on(isCheckIn, 'STATUS: Echoing\n', asked, 'PROGRESS: yes')
  team.start('c')
  await asked.reached
  // The turn still counts as Ada's while the check-in is out, so the stop has something to end.
  expect(team.office.state.inFlight).toMatchObject([{ agentId: 'ada' }])
  team.office.act({ type: 'stop', agentId: 'ada' })
  // The favourable verdict arrives after the stop. If it still counted, the run would go on to its
  // second command and the card wouldn't stay at "Stopped.".
  asked.release()
  await team.taskIs('c', 'failed')
  await team.idle()
  expect(lines()).toEqual({ card: 'Stopped.', chat: 'Stopped.' })
})

test('a card that struggles goes on in a new session on a stronger model, and then asks', async () => {
  team.set({ escalation: { enabled: true, top: 'opus-medium' } })
  // A plain pattern instead of firstTurn, because both sessions must meet the same failures: three
  // on Sonnet move the card up, and three more on Opus leave no higher step, so it asks.
  model.on(/Do c\./, bash('ls none'), bash('ls none'), bash('ls none'), hold())
  team.start('c')
  await team.taskIs('c', 'input')
  const firsts = model.requests.filter(({ text }) => text.includes('Do c.'))
  // The array must match in length too, so exactly two requests bring the card's words: one
  // opening each session.
  expect(firsts).toMatchObject([
    { model: expect.stringContaining('sonnet') },
    {
      model: expect.stringContaining('opus'),
      text: expect.stringContaining('It ran on Sonnet high and got stuck'),
    },
  ])
  // No assistant message in the second opening request means that the stronger model begins afresh
  // and doesn't inherit the failed attempts as its own history.
  expect(firsts[1]?.body.messages.filter(({ role }) => role === 'assistant')).toEqual([])
  expect(team.notesOf('ada')).toContain('“c”: Moved up to Opus medium: the same tool failed 3 times.')
  expect(lines().card).toMatch(/\(Already moved up to Opus medium\.\)$/s)
  await team.idle()
})

test('a run whose plan is used up waits for the day that Claude names, also across a restart', async () => {
  onPlan()
  // Rounded up to a full second, so the exact comparison after the restart doesn't depend on
  // milliseconds. For a clock at 1,000,500 ms: 1000.5 + 259,200 = 260,200.5, which becomes 260,201
  // s, or 260,201,000 ms.
  const resetsAt = Math.ceil(Date.now() / 1000 + 3 * 86_400) * 1000
  firstTurn(usedUp('seven_day', resetsAt))
  team.start('c')
  await team.taskIs('c', 'input')
  await team.idle()
  const paused = /Paused until \w+ \d+, .* \(usage limit\)\.$/
  expect(lines()).toEqual({ card: expect.stringMatching(paused), chat: expect.stringMatching(paused) })
  expect(team.notices()).toEqual([expect.stringMatching(paused)])

  team = teamOf(await team.reopen())
  // The reopened office knows the same moment, so the wait was saved and not just kept in memory.
  expect([...team.office.limitUntil]).toEqual([['claude', resetsAt]])
  // The day has come.
  team.office.limitUntil.set('claude', Date.now())
  // Changing the map by hand moves no timer. The reset has to be scheduled again to take the new
  // time into account.
  team.office.scheduleLimitReset()
  await team.taskIs('c', 'done')
  expect(model.requests.some(({ text }) => text.includes('The usage limit has reset. Continue “c”'))).toBe(
    true,
  )
  await team.idle()
})

test('a limit of the account that the person has just left holds back nothing', async () => {
  onPlan()
  const works = hold()
  // The run is held after its first tool call, so that the account can change while its last
  // request is still open.
  firstTurn(tool('Read', { file_path: 'README.md' }), works, usedUp('seven_day', Date.now() + 3 * 86_400_000))
  team.start('c')
  await works.reached
  // This must come before the release: the limit then arrives from a request that began on the
  // account before the change.
  team.office.noticePlans({ renewed: ['claude'] })
  works.release()
  await team.taskIs('c', 'input')
  // The card does pause, but for less than a minute instead of the three days that the late answer
  // names. No notice goes out either.
  expect(team.office.limitUntil.get('claude')).toBeLessThan(Date.now() + 60_000)
  expect(team.notices()).toEqual([])
  team.office.limitUntil.set('claude', Date.now())
  team.office.scheduleLimitReset()
  await team.taskIs('c', 'done')
  await team.idle()
})

test('a limit on one model holds back only the turns on that model', async () => {
  onPlan()
  firstTurn(usedUp('seven_day_opus', Date.now() + 86_400_000))
  team.start('c', { difficulty: 'hard' })
  team.start('hard', { difficulty: 'hard' })
  team.start('light', { difficulty: 'light' })
  await team.taskIs('light', 'done')
  await team.idle()
  // Both hard cards wait, though a single request reached Opus: the limit that “c” ran into is
  // enough to hold the other one back before it asks. The light card has finished meanwhile.
  for (const id of ['c', 'hard']) {
    expect(team.cardOf(id).needsInput).toMatchObject({ reason: 'usage-limit', model: 'opus' })
  }
  expect(model.requests.filter(({ model }) => model.includes('opus'))).toHaveLength(1)
  // The news for the lead stays queued until the reset below, after which the queue is empty.
  expect(team.queueOf('lead')).toEqual([expect.stringContaining('[Task update]')])

  team.office.modelLimitUntil.set('opus', Date.now())
  team.office.scheduleLimitReset()
  await Promise.all([team.taskIs('c', 'done'), team.taskIs('hard', 'done')])
  await team.idle()
  expect(team.queueOf('lead')).toEqual([])
})

test('the cards of an agent that is let go stop, and someone else can take them', async () => {
  const { office } = team
  const works = hold()
  firstTurn('So.', works)
  // This card isn't started, so the one that comes after it stays waiting. Ada thus has a running,
  // a queued and a waiting card when she leaves.
  team.put('first')
  team.start('c')
  team.start('queued')
  team.start('waiting', { blockedBy: ['first'] })
  await works.reached
  office.act({ type: 'stop', agentId: 'ada' })
  // The roster is read from the agents' files, so deleting hers and loading it again is what takes
  // her off the team.
  rmSync(join(office.dataDir, 'agents', 'ada.md'))
  office.setTeam(office.loadRoster())
  await vi.waitFor(() => expect(office.agents.has('ada')).toBe(false))
  expect(['c', 'queued', 'waiting'].map(id => team.taskOf(id).status)).toEqual(['failed', 'failed', 'failed'])
  expect(team.taskOf('queued').result).toBe("Its agent isn't on the team any more.")
  expect(team.cardOf('waiting').waiting).toBeUndefined()
  expect(team.notesOf('lead')).toContainEqual(
    expect.stringContaining('“queued” stopped: whoever did it has left'),
  )
  // The queued card was closed without a model request, so handing it to Ben is its first run.
  expect(model.requests.some(({ text }) => text.includes('Do queued.'))).toBe(false)
  office.act({ type: 'card_delegate', id: 'queued', agentId: 'ben' })
  await team.taskIs('queued', 'done')
  await team.idle()
})

test('a card catches up with its task when a kill came between their saves', async () => {
  const { office } = team
  office.held = true
  const ends = { finished: 'done', asking: 'input', answered: 'queued' } as const
  for (const [id, status] of Object.entries(ends)) {
    await team.work(id)
    // Writing the task straight into the state passes by the code that would update its card. That
    // leaves the two disagreeing, as after a kill between the saves.
    office.state.tasks.put({ ...team.taskOf(id), status })
  }
  // The reverse case: the task is queued again, while the card still shows the question.
  office.saveCard({ id: 'answered', needsInput: { reason: 'asked', question: 'Soup?', since: 1 } })
  team = teamOf(await team.reopen())
  await vi.waitFor(() => expect(team.cardOf('finished').column).toBe('done'))
  expect(team.cardOf('answered').needsInput).toBeUndefined()
  // Nobody answers “asking” here. Its card holds no question that a person could answer, so the
  // task has to run again by itself to get done.
  await Promise.all([team.taskIs('asking', 'done'), team.taskIs('answered', 'done')])
  await team.idle()
  expect(model.requests.some(({ text }) => text.includes('Do finished.'))).toBe(false)
})

test('a run that the app’s end cut off goes on in its session', async () => {
  const works = hold()
  firstTurn(bash('echo 1'), 'So.', works)
  team.start('c')
  await works.reached
  team = teamOf(await team.reopen())
  await team.taskIs('c', 'done')
  await team.idle()
  expect(team.notesOf('ada')).toContain('Picking up where it left off: the app restarted mid-turn.')
  const resumed = model.requests.find(({ text }) => text.includes('You were interrupted by an app restart'))
  // The resumed request carries the command from before the restart, so the session went on
  // instead of beginning anew. The single changelog entry below shows that the run is counted
  // once.
  expect(JSON.stringify(resumed?.body.messages)).toContain('echo 1')
  expect(team.office.changelog).toMatchObject([{ kind: 'finished' }])
})
