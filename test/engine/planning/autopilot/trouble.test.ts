/** What a run does about cards that fail or ask, by itself and at the person's word. */
import { beforeEach, expect, test, vi } from 'vitest'
import { setAppView } from '../../../../src/main/basics/appView'
import { cardState } from '../../../../src/shared/planning/phaseView'
import { blockerText } from '../../../../src/shared/planning/runWords'
import { needOfCard } from '../../../../src/shared/standing/cardNeeds'
import { taskWord } from '../../../../src/shared/standing/taskWords'
import { atEnd } from '../../../kit/cleanup'
import { type HeldTeam, openHeldTeam, planOf, restart } from '../../../kit/heldTurns'
import { judgeOf } from '../../../kit/stepHook'

/**
 * Without checkpoints a run passes from phase to phase by itself and halts only for trouble. Tests
 * end a turn with false to make it fail, or park it with a reason to make it ask, and then check
 * whether the run tried again, set the card aside, paused or waited with a blocker. Re-checks are
 * answered through the held planners, and decisions through a swapped function. After a restart
 * the variable takes the new team, which the helpers then read.
 */
let team: HeldTeam
beforeEach(async () => {
  team = await openHeldTeam({
    autopilotCheckpoints: 'none',
    escalation: { enabled: false, top: 'opus-high' },
  })
})

const run = () => team.office.state.autopilot
const LOOP = { reason: 'loop', question: 'It goes in circles.' } as const

test('after an error a card gets one more start, a minute later', async () => {
  await team.run([{ a: {} }])
  await team.end('a', 'Error: no disk', false)
  expect([team.working(), team.status(), team.office.timers.has('run retry')]).toEqual([[], 'running', true])
  // The wait is a minute. A failure moved to 59,990 ms ago leaves 10 ms of it, and with the old
  // timer gone the pump can set one for that rest, so the test is quick.
  team.office.changeEntry('a', { failedAt: Date.now() - 59_990 })
  team.office.timers.delete('run retry')
  team.office.pumpAutopilot()
  await vi.waitFor(() => expect(team.working()).toEqual(['a']))
  await team.end('a', 'Error: no disk', false)
  expect(run().blockers).toMatchObject([
    { reason: 'It stopped with an error, even after one more try: no disk' },
  ])
  await team.act({ type: 'task_retry', taskId: team.taskOf('a').id })
  expect(team.working()).toEqual(['a'])
})

test('a card that goes in circles gets one fresh session, and then waits for the person', async () => {
  await team.run([{ a: {} }])
  await team.park('a', LOOP)
  expect([team.working(), team.notesOf('ada').at(-1)]).toEqual([
    ['a'],
    expect.stringContaining('one more go'),
  ])
  // The same trouble a second time finds the fresh session used up, so the card waits as a
  // blocker. An answer from the person starts it again and clears that.
  await team.park('a', LOOP)
  expect(team.blockers()).toEqual(['a failed'])
  await team.act({ type: 'card_answer', id: 'a', answer: 'Carry on' })
  expect([team.working(), team.blockers()]).toEqual([['a'], []])
})

test.each([
  ['developer', ['Autopilot plan ready', 'Autopilot paused: sign in to carry on']],
  ['simple', ['The plan is ready', 'The team stopped: sign in to carry on']],
] as const)(
  'a sign-in that has expired pauses the run once, and costs no card its retry (%s)',
  async (view, notices) => {
    setAppView(view)
    atEnd(() => setAppView('simple'))
    await team.run([{ a: {}, b: { agent: 'ben' } }])
    for (const id of ['a', 'b']) await team.end(id, 'Not logged in · Please run /login', false)
    expect(run().blockers).toMatchObject([
      { reason: 'Not logged in. Nothing starts until you sign in.', unblocks: 2 },
    ])
    expect(team.notices()).toEqual(notices)
    team.office.signedInAgain()
    // The login failed, not the cards, so no retry is counted and each still has its one more
    // start for an error of its own.
    expect([team.status(), team.entryOf('a')?.retries]).toEqual(['running', undefined])
  },
)

test('at an API key’s own monthly limit a run waits for credit, and says so', async () => {
  const text =
    'You have reached your specified API usage limits. You will regain access on 2027-01-01 at 00:00 UTC.'
  await team.run([{ a: {}, b: {} }])
  // The message names a time when access returns, yet the run asks for credit and offers a try
  // instead of waiting for that time. No retry is counted.
  await team.end('a', text, false)
  expect([team.status(), team.working(), team.entryOf('a')?.retries]).toEqual(['paused', [], undefined])
  const [blocker = expect.unreachable()] = run().blockers ?? []
  expect(blockerText(blocker, 'developer')).toEqual({ reason: 'Add credit to carry on.', label: 'Try now' })
})

test.each([
  [
    'Error: Authentication required\nChatGPT is signed out. Sign in again under Connect your AI.',
    'ChatGPT is signed out. These cards wait until you sign in.',
    'Sign in',
  ],
  [
    'Error: Quota exceeded. Check your plan and billing details.',
    'Quota exceeded. Check your plan and billing details. These cards wait until you add credit.',
    'Try now',
  ],
])(
  'a service that only its account can mend holds the agents on it alone: %s',
  async (error, reason, label) => {
    const ben = team.office.mustGet('ben')
    // ben alone moves to the other runtime, so b and d depend on its account while a and c don't.
    ben.config = { ...ben.config, runtime: 'codex', fileRuntime: 'codex' }
    await team.run([{ a: {}, b: { agent: 'ben' }, c: {}, d: { agent: 'ben' } }])
    expect(team.working()).toEqual(['a', 'b'])
    await team.end('b', error, false)
    await team.end('a')
    // A failure at time 1 is long past the minute that an error waits. If b still doesn't start,
    // it is the service's hold that keeps it and not the retry delay.
    team.office.changeEntry('b', { failedAt: 1 })
    team.office.pumpAutopilot()
    await team.settle()
    expect([team.status(), team.working()]).toEqual(['running', ['c']])
    // d never ran, but its agent is on the same service, so it waits under one blocker with b. The
    // run itself stays running, since c can go on.
    expect(run().blockers).toMatchObject([
      { reason, primary: { label }, waiting: [{ cardId: 'b' }, { cardId: 'd' }], ofService: true },
    ])
    team.office.signedInAgain()
    await team.settle()
    expect([team.working(), team.blockers(), team.entryOf('b')?.retries]).toEqual([['b', 'c'], [], undefined])
  },
)

test('a card that waited for its account before it was planned stays with its run while that is paused', async () => {
  team.start('a')
  await team.settle()
  await team.end('a', 'Credit balance is too low', false)
  await team.run([{ a: {}, b: { agent: 'ben' } }])
  await team.act({ type: 'autopilot_pause' })
  // Signing in frees the cards that waited for their account. a has since become part of a paused
  // run, so the pause decides, and it starts only at the resume.
  team.office.signedInAgain()
  await team.settle()
  expect([team.status(), team.working()]).toEqual(['paused', ['b']])
  await team.act({ type: 'autopilot_resume' })
  expect(team.working()).toEqual(['a', 'b'])
})

test('Skip it stops the card; what the plan puts after it stays out, and what is only linked to it goes on', async () => {
  const ben = { agent: 'ben' }
  await team.plan([{ a: {}, b: { ...ben, after: ['a'] }, c: ben, d: { blockedBy: ['a'] } }])
  await team.act({ type: 'autopilot_select', cardId: 'd', selected: false }, { type: 'autopilot_run' })
  expect(team.working()).toEqual(['a', 'c'])
  // c gets its link to a while it is at work. Such a link isn't an order of the plan as after is:
  // skipping a drops b, but leaves c running.
  await team.act({ type: 'card_save', card: { id: 'c', blockedBy: ['a'] } })
  await team.fix('a', 'skip')
  expect(team.working()).toEqual(['c'])
  expect(team.cardOf('a')).toMatchObject({ column: 'backlog', blocked: 'Skipped by you.' })
  expect(taskWord(team.taskOf('a'))).toBe('Stopped')
  expect(team.cardOf('b')).toMatchObject({ column: 'backlog', blocked: 'Skipped: needs “a”' })
  expect(team.entryOf('d')).toMatchObject({ skipped: 'Unchecked.' })
  await team.end('c')
  expect(team.status()).toBe('finished')

  // The next run is a new chance for them.
  await team.act({ type: 'autopilot_start', include: ['a', 'b'] })
  // The same two cards come back in a new plan. Their blocked marks from the last run don't hold
  // them: a starts, and b follows when a ends.
  team.office.takePlan(team.office.planner, planOf([{ a: {}, b: { ...ben, after: ['a'] } }]))
  await team.act({ type: 'autopilot_run' })
  await team.end('a')
  expect(team.working()).toEqual(['b'])
})

test('what the person has stopped stays so when a card that it comes after is skipped', async () => {
  await team.run([{ a: {}, b: { agent: 'ben' } }])
  // b is stopped before it is linked to a, so the skip meets a card with a state of its own. It is
  // neither dropped with a nor started, and still waits for the person.
  await team.act({ type: 'stop', agentId: 'ben' }, { type: 'card_save', card: { id: 'b', blockedBy: ['a'] } })
  await team.fix('a', 'skip')
  expect([team.working(), team.blockers()]).toEqual([[], ['b failed']])
})

test('an agent that breaks off hasn’t been stopped, whatever its words begin with', async () => {
  team.start('a')
  await team.settle()
  // Words that begin with “Stopped” mustn't be read as a stop by the person. The turn ended by
  // itself without success, which makes it a failure.
  await team.end('a', 'Stopped after the third file, which is damaged.', false)
  expect(taskWord(team.taskOf('a'))).toBe("Couldn't finish")
  expect(needOfCard(team.cardOf('a'), team.office.snapshot())).toEqual({ kind: 'failed' })
})

test('a card that was skipped is at work like any other once the person hands it to somebody', async () => {
  await team.run([{ a: {}, b: {} }])
  await team.fix('a', 'skip')
  await team.act({ type: 'card_delegate', id: 'a', agentId: 'ben' })
  const entry = team.entryOf('a')
  expect(team.cardOf('a')).toMatchObject({ column: 'doing', assignee: 'ben' })
  expect(team.cardOf('a').blocked).toBeUndefined()
  expect(entry && cardState(entry, team.office.snapshot())).toBe('running')
})

test('an older run’s skipped cards learn which card they were skipped for', async () => {
  await team.run([{ b: {}, c: {}, d: { after: ['c', 'b'] } }])
  // These entries give the reason in words only. d comes after c and b, in that order, so finding
  // b shows that the name is read from the words and not taken from the first card in after.
  team.office.changeEntries(({ cardId }) => ({
    skipped: cardId === 'd' ? 'Skipped: needs “b”' : 'Skipped: no',
  }))
  team.office.linkSkips()
  expect(run().plan.map(({ skippedBy }) => skippedBy)).toEqual([undefined, undefined, 'b'])
})

// A changed approach

const changeApproach = async (): Promise<void> => {
  await team.run([{ a: {}, b: { agent: 'ben' }, c: { after: ['a'] }, d: { agent: 'ben', after: ['b'] } }])
  // Closing words that begin like this set off a re-check for each of the two cards. The one for a
  // holds c, and the one for b holds d.
  for (const id of ['a', 'b']) await team.end(id, 'Approach changed: a list, no table.')
}
const recheckOf = (id: string) => team.planners.find(({ prompt }) => prompt.startsWith(`Report on “${id}”`))
/**
 * A change with a brief is a re-plan that needs the person's word. One with only a why, as in the
 * test below, means that the card still fits.
 */
const NEW_BRIEF = { cardId: 'a', changes: [{ cardId: 'c', brief: 'Sort the list.', why: 'No table' }] }

test('each re-check holds its own cards, and answers only for those', async () => {
  await changeApproach()
  expect([team.working(), team.status()]).toEqual([[], 'running'])
  expect(team.office.takeRecheck(recheckOf('b')?.planning, { cardId: 'a' }).isError).toBe(true)
  // This re-check ends without an accepted answer, which leaves d as planned, so d starts. c still
  // waits, because the re-check for a hasn't answered.
  recheckOf('b')?.end()
  await team.settle()
  expect(team.working()).toEqual(['d'])
  const reply = team.office.takeRecheck(recheckOf('a')?.planning, {
    cardId: 'a',
    changes: [{ cardId: 'c', why: 'Fine' }],
  })
  await team.settle()
  expect([reply.text, team.working()]).toEqual(['They still fit; it runs as planned.', ['c', 'd']])
})

test.each([true, false, undefined])('a re-plan waits for the person’s word: %s', async approve => {
  await changeApproach()
  team.office.takeRecheck(recheckOf('a')?.planning, NEW_BRIEF)
  recheckOf('a')?.end()
  await team.settle()
  // The other re-check is still at its cards.
  expect([team.working(), team.status()]).toEqual([[], 'running'])
  // With the second re-check over, d can run. Only when d has ended too does the run change from
  // running to waiting, as the re-plan of c is all that is left.
  recheckOf('b')?.end()
  await team.settle()
  await team.end('d')
  expect([team.status(), team.notesOf('lead').at(-1)]).toEqual([
    'waiting',
    'Autopilot is waiting on you (1): c.',
  ])
  expect(run().blockers).toMatchObject([{ kind: 'replan', waiting: [{ cardId: 'c' }] }])
  const proposalId = run().proposalId ?? ''
  // Stopping the run while a proposal is open counts as declining it, so undefined ends like
  // false, and c starts only with true.
  await team.act(
    approve === undefined ? { type: 'autopilot_stop' } : { type: 'proposal_decision', proposalId, approve },
  )
  expect(team.office.state.proposals).toMatchObject([{ status: approve ? 'approved' : 'declined' }])
  expect([run().proposalId, team.blockers(), team.working()]).toEqual([undefined, [], approve ? ['c'] : []])
  if (approve) expect(team.taskOf('c').brief).toMatch(/^Sort the list\.\n\n## Done when\n\n- c stands/)
})

test('what the person writes on a card meanwhile stays beside its re-plan', async () => {
  await changeApproach()
  // Written after the re-check began, so the new brief takes no account of it. Approving has to
  // put that brief after the person's words, not in their place.
  await team.act({ type: 'card_save', card: { id: 'c', solution: 'In blue.' } })
  team.office.takeRecheck(recheckOf('a')?.planning, NEW_BRIEF)
  recheckOf('a')?.end()
  await team.settle()
  await team.act({ type: 'proposal_decision', proposalId: run().proposalId ?? '', approve: true })
  expect(team.taskOf('c').brief).toMatch(/In blue\.[^]*Sort the list\./)
})

// Decide for me

const decide = (ask: (prompt: string) => Promise<string>): void => {
  team.office.act({ type: 'autopilot_needs', mode: 'decide' })
  team.office.decideAsk = ask
}
const answered = (): Promise<void> =>
  vi.waitFor(() => expect(team.working()).toEqual(['a'])).then(team.settle)

test('the recommended option is taken once, without a model and without a notice', async () => {
  decide(() => expect.unreachable())
  await team.run([{ a: {} }, { b: { agent: 'ben' } }])
  // The same question comes twice and is answered both times, but only one decision is on record.
  // The mark “(recommended)” picks the option and is cut from the answer.
  for (let asked = 0; asked < 2; asked++) {
    await team.park('a', { reason: 'asked', question: 'Soup?', options: ['Pea', 'Leek (recommended)'] })
    await answered()
    expect(team.begun.at(-1)?.prompt).toContain('Their answer: Leek')
  }
  expect(run().decisions).toMatchObject([{ answer: 'Leek', by: 'recommended' }])
  expect(team.notices()).toEqual(['The plan is ready'])
})

test('a question that waits already is decided too, once the person asks for that and after a restart', async () => {
  const soup = { reason: 'asked', question: 'Soup?', options: ['Pea', 'Leek (recommended)'] } as const
  await team.run([{ a: {} }])
  await team.park('a', soup)
  expect(team.status()).toBe('waiting')
  decide(() => expect.unreachable())
  await answered()
  // A search that never answers leaves the second question open until the restart, so it is the
  // new team that has to decide it.
  team.office.findAnswer = () => new Promise(() => undefined)
  await team.park('a', { ...soup, question: 'Bread?', manager: 'passed' })
  team = await restart(team)
  await answered()
  expect(run().decisions).toMatchObject([{ question: 'Soup?' }, { question: 'Bread?' }])
})

test.each([
  ['a permission', 'permission', '', 'it needs a permission only you can give'],
  ['no usable answer', 'asked', 'I can’t say.', "it asked something that couldn't be decided for you"],
  [
    'an answer that closes the card',
    'unfinished',
    '{"answer": "Stop, unfinished"}',
    "it asked something that couldn't be decided for you",
  ],
] as const)(
  '%s sets a card aside with those after it, until it is tried again',
  async (_, reason, reply, why) => {
    decide(async () => reply)
    await team.run([{ a: {}, b: { after: ['a'] }, c: { after: ['b'] } }])
    await team.park('a', { reason, question: 'May I?' })
    await vi.waitFor(() => expect(team.status()).toBe('waiting'))
    expect(run().blockers).toMatchObject([{ reason: `It was set aside: ${why}.`, unblocks: 2 }])
    await team.fix('a', 'try-again')
    expect([team.working(), team.office.board.idsIn('todo')]).toEqual([['a'], ['b', 'c']])
  },
)

test('the person’s answer counts over one that is still being decided', async () => {
  let fail = (): void => undefined
  // Keeping reject lets the test fail the decision when it likes, here after the person has
  // answered. Were the late failure still heeded, it would set aside a card that is at work.
  decide(() => new Promise((_, reject) => (fail = reject)))
  await team.run([{ a: {} }, { b: { agent: 'ben' } }])
  await team.park('a')
  expect([team.status(), team.working(), team.blockers()]).toEqual(['running', [], []])
  await team.act({ type: 'card_answer', id: 'a', answer: 'Pea' })
  fail()
  await team.settle()
  expect([team.working(), team.entryOf('a')?.skipped]).toEqual([['a'], undefined])
})

test('a decision that is undone stops its card, which starts anew with the person’s answer; one that is kept is a fact', async () => {
  decide(async () => 'Well: {"answer": "Pea", "why": "cheap"} it is.')
  await team.run([{ a: {} }])
  for (const question of ['Soup?', 'Bread?']) {
    await team.park('a', { reason: 'asked', question })
    await answered()
  }
  const [soup = '', bread = ''] = run().decisions?.map(({ id }) => id) ?? []
  const undo = { type: 'autopilot_decision_undo', id: soup, answer: 'Leek' } as const
  // Sent twice on purpose: a second undo of the same decision must not add a second answer to the
  // brief. “Bread?” isn't touched and stays among the card's answers.
  await team.act(undo, undo)
  const { brief } = team.taskOf('a')
  expect(brief.match(/## Your answer\n\nSoup\?\n\nLeek \(instead of “Pea”/g)).toHaveLength(1)
  expect([team.working(), team.cardOf('a').ownerAnswers]).toMatchObject([
    ['a'],
    [{ question: 'Bread?', answer: 'Pea' }],
  ])

  await team.end('a')
  // By now the run is in history, and its decisions can still be kept. Keeping one twice writes
  // one line of facts, and keeping one that was undone writes none.
  await team.act(...[bread, bread, soup].map(id => ({ type: 'autopilot_decision_keep', id }) as const))
  expect(team.office.projectFacts()).toBe('- Bread? → Pea\n')
  expect(run().history?.[0]?.decisions).toMatchObject([{ undone: true }, { kept: true }])
})

test('what the person does on the board counts for the run: a card set aside is started, another put in Review', async () => {
  await team.act({ type: 'autopilot_needs', mode: 'decide' })
  await team.run([{ a: {}, b: { after: ['a'] } }])
  await team.park('a', { reason: 'permission', question: 'May I?' })
  await team.act({ type: 'card_move', id: 'a', column: 'doing' })
  await team.act({ type: 'card_move', id: 'a', column: 'review' })
  expect([team.status(), team.blockers(), team.cardOf('b').column]).toEqual(['running', [], 'todo'])
  await team.act({ type: 'card_move', id: 'b', column: 'review' })
  await team.end('a')
  expect(team.blockers()).toEqual(['b review'])
  await team.fix('b', 'approve')
  expect(team.status()).toBe('finished')
})

test('a kill right after a task has ended costs neither its review nor the cards that ran in it', async () => {
  const small = { difficulty: 'light', files: ['menu/all.md'] } as const
  await team.run([{ a: small, b: small }])
  team.office.state.tasks.put({ ...team.taskOf('a'), status: 'done', result: 'Both are done.' })
  // The task is stored as done while its agent still counts as in flight, as a kill between the
  // two would leave it. One task carried both light cards, so after the restart both must be done
  // with no turn begun.
  team.office.markInFlight('ada')
  team = await restart(team)
  expect([team.status(), team.begun, team.office.board.idsIn('done').toSorted()]).toEqual([
    'finished',
    [],
    ['a', 'b'],
  ])
})

// Steps that need the person

test.each(['developer', 'simple'] as const)(
  'a run’s card waits for nobody with ordinary steps, and shows at once what it waits with (%s)',
  async view => {
    setAppView(view)
    atEnd(() => setAppView('simple'))
    await team.run([{ a: {} }])
    const { office } = team
    const agent = team.agentAt('a')
    expect(office.handsOff(agent)).toBe(true)
    const judge = judgeOf(office, agent, agent.turn?.taskId, agent.turn?.cwd)
    const verdicts = (...commands: readonly string[]) =>
      Promise.all(commands.map(command => judge('Bash', { command })))
    expect(await verdicts('npx vitest run', 'git commit -am Soup')).toEqual(['runs', 'runs'])
    expect(await verdicts('git push', 'echo a > .git/hooks/post-commit')).toEqual(['ask', 'ask'])
    // The Focused view asks about the folder instead.
    if (view === 'developer') expect(await verdicts('cat /var/mail/ann')).toEqual(['ask'])

    const input = { command: 'git push' }
    // Not awaited here, because the promise settles only with the person's decision further down,
    // and the test would hang.
    const answer = office.askPermission(agent, 'Bash', input, { signal: new AbortController().signal })
    await vi.waitFor(() => expect(team.blockers()).toHaveLength(1))
    expect(run().blockers).toMatchObject([
      {
        cardId: 'a',
        askerId: agent.info.id,
        reason: `${agent.info.name} waits for your answer in its chat.`,
      },
    ])
    const { id = '' } = office.snapshot().permissions[0] ?? {}
    office.act({ type: 'permission_decision', id, allow: true })
    expect([await answer, team.blockers()]).toEqual([true, []])

    // Outside a run, the person has the say over each command in the Advanced view.
    const ben = office.mustGet('ben')
    expect(office.handsOff(ben)).toBe(view === 'simple')
  },
)
