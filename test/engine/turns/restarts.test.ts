/** What a quit, or the end of an agent's program, leaves of a turn. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { Offices } from '../../../src/main/app/projects/offices'
import { flushSaves, liveFile } from '../../../src/main/files/store'
import type { LiveState } from '../../../src/main/office/state/projectState'
import { hold, scriptedModel, type ScriptedModel, tool, usage } from '../../kit/model'
import { plansOf } from '../../kit/office'
import { openTeam, type Team, teamOf } from '../../kit/team'

/**
 * `team` is assigned anew with each reopen, and the helpers below read it when they are called. An
 * `office` taken from it earlier still belongs to the closed one.
 */
let model: ScriptedModel
let team: Team
beforeEach(async () => {
  model = await scriptedModel()
  model.on(() => true, 'Finished.')
  team = await openTeam({ files: { 'a.txt': 'before' } })
  team.set({ defaults: { model: 'claude-sonnet-5-5', permissionMode: 'bypassPermissions' } })
})

const bash = (command: string) => tool('Bash', { command })
const pathOf = (file: string): string => join(team.office.folder, file)
/**
 * So large that a lost or doubled answer can't hide in the sums: each one that carries it moves
 * the count by 100,000.
 */
const big = usage({ input_tokens: 100_000 })

test('a card that a quit cuts off in its first turn goes on, and all it had used and done counts', async () => {
  // The card reads a file, changes it and then gets stuck in a command. So the quit finds a turn
  // with finished steps, a changed file and a command still running.
  model.on(
    /Do c\./,
    [big, tool('Read', { file_path: pathOf('a.txt') })],
    [big, tool('Write', { file_path: pathOf('a.txt'), content: 'after' })],
    [big, bash('touch began; sleep 600')],
  )
  team.start('c')
  // The file is made by the command itself, so the quit comes while that runs, after all three
  // large answers.
  await vi.waitFor(() => expect(existsSync(pathOf('began'))).toBe(true))
  const asked = model.requests.length
  model.on(/interrupted by an app restart/, tool('Write', { file_path: pathOf('b.txt'), content: 'new' }))
  team = teamOf(await team.reopen())
  await team.taskIs('c', 'done')
  await team.idle()

  const { office } = team
  expect(model.requests[asked]?.text).toContain('You were interrupted')
  // The agent's session still knows the task, so the first request after the restart doesn't
  // repeat the prompt.
  expect(model.requests[asked]?.text).not.toContain('Do c.')
  // Three answers before the quit and two after it, the Write and the closing words, make 5. The
  // files come from both sides of the quit: `a.txt` from before, `b.txt` from after.
  expect(team.taskOf('c')).toMatchObject({ turnsUsed: 5, changedFiles: ['a.txt', 'b.txt'] })
  // Three large answers are 300,000 tokens and the rest is small. The lower bound fails if one is
  // lost, and the upper one if one is counted twice, which would give over 400,000.
  expect(team.taskOf('c').tokens).toBeGreaterThanOrEqual(302_500)
  expect(team.taskOf('c').tokens).toBeLessThan(310_000)
  expect(office.tokensToday().input).toBeGreaterThan(300_000)
  // The tool line of the command that was cut off must be closed, or the chat would show it as
  // running for ever.
  expect(office.chatOf('ada').list.filter(line => line.kind === 'tool' && !line.done)).toEqual([])
  expect(office.state.commands).toMatchObject([{ ok: false }])

  team = teamOf(await team.reopen())
  await team.idle()
  // Two entries, since the part before the quit and the part after it each list their own changes.
  // Both can still be undone after another restart.
  expect(team.office.chatOf('ada').list.filter(({ kind }) => kind === 'changes')).toHaveLength(2)
  for (const { id } of team.office.state.turns) team.office.undoTurn(id)
  expect(readFileSync(pathOf('a.txt'), 'utf8')).toBe('before')
})

test('what the person stopped just before a quit stays stopped, and what they wrote meanwhile is heard', async () => {
  const [working, talking] = [hold(), hold()]
  model.on(/Do c\./, working)
  model.on(/Paint it/, talking)
  team.start('c', { assignee: 'ben' })
  const { office } = team
  office.act({ type: 'send', agentId: 'ada', text: 'Paint it' })
  await Promise.all([working.reached, talking.reached])
  // Requests from this index on were made after the stops, so the checks below don't see the two
  // held ones.
  const asked = model.requests.length
  for (const agentId of ['ada', 'ben']) office.act({ type: 'stop', agentId })
  // Written after the stop and right before the quit, so it must not be taken for a part of what
  // was stopped.
  office.act({ type: 'send', agentId: 'ada', text: 'Tell me why' })
  team = teamOf(await team.reopen())
  await team.taskIs('c', 'failed')
  await vi.waitFor(() => expect(team.office.lastReply('ada')).toBe('Finished.'))
  await team.idle()
  const prompts = model.requests.slice(asked).map(({ text }) => text)
  expect(prompts).toContainEqual(expect.stringContaining('Tell me why'))
  expect(prompts).not.toContainEqual(expect.stringMatching(/interrupted by an app restart|Do c\.\n/))
  // Each agent has a single note, so the restart didn't add a second “Stopped.” for the same turn.
  expect([team.notesOf('ada'), team.notesOf('ben')]).toEqual([['Stopped.'], ['Stopped.']])
})

test('what a quit cut off comes before what the person asks until all projects are open, and not at all once they stop it', async () => {
  const working = [hold(), hold(), hold(), hold()] as const
  const [tidying, painting, c, d] = working
  model.on(/Tidy up/, tidying)
  model.on(/Paint it/, painting)
  model.on(/Do c\./, c)
  model.on(/Do d\./, d)
  team.office.act({ type: 'send', agentId: 'lead', text: 'Tidy up' })
  team.office.act({ type: 'send', agentId: 'ada', text: 'Paint it' })
  team.start('c', { assignee: 'ben' })
  await Promise.all([tidying.reached, painting.reached, c.reached])
  team.start('d', { assignee: 'ben' })
  team.start('e', { assignee: 'ben' })
  // Ben works on “c”, so “d” and “e” wait in his queue. The quit thus finds him with both a
  // cut-off turn and queued work.
  await vi.waitFor(() => expect(team.queueOf('ben')).toHaveLength(2))

  const asked = model.requests.length
  const projects = new Offices()
  // `settled` stays open until `settle()` is called. Between the reopen and that call the person
  // can act while the cut-off turns still wait.
  projects.openLater(new Map())
  team = teamOf(await team.reopen({ settled: projects.settled }))
  const { office } = team
  // The lead hears of this talk again with its next report.
  tidying.release()
  // Ada is shown as working although nothing has been asked for her yet, so the person can see the
  // waiting turn and stop it.
  expect(office.snapshot().agents).toContainEqual(expect.objectContaining({ id: 'ada', status: 'working' }))
  // These four actions each touch a different kind of waiting work: a new message behind a cut-off
  // turn, a stopped turn, the deleted card of a cut-off turn, and a task removed from the queue.
  office.act({ type: 'send', agentId: 'lead', text: 'And the attic' })
  office.act({ type: 'stop', agentId: 'ada' })
  office.act({ type: 'card_delete', id: 'c' })
  office.act({ type: 'task_remove', taskId: team.taskOf('d').id })
  projects.settle()
  await team.taskIs('e', 'done')
  await team.idle()

  const prompts = model.requests.slice(asked).map(({ text }) => text)
  // Gives the positions of the matching prompts, so the same helper serves to count them and to
  // compare their order.
  const told = (words: RegExp): readonly number[] =>
    prompts.flatMap((text, at) => (words.test(text) ? at : []))
  // Of the three turns that were cut off, just the lead's goes on: Ada's was stopped and the card
  // of “c” deleted.
  expect(told(/interrupted by an app restart/)).toHaveLength(1)
  // `Infinity` makes the check fail if there is no resumed turn, where a default of 0 might let it
  // pass.
  expect(told(/And the attic/)[0]).toBeGreaterThan(told(/interrupted by an app restart/)[0] ?? Infinity)
  expect(told(/Do [cd]\./)).toEqual([])
  expect(team.notesOf('ada')).toEqual(['Stopped.'])
})

/** Has both hires ask the person for a soup. */
const askBoth = async (): Promise<void> => {
  const options = ['Pea', 'Leek'].map(label => ({ label, description: 'A soup' }))
  const question = { question: 'Which soup?', header: 'Soup', options, multiSelect: false }
  for (const id of ['ada', 'ben']) {
    // Each agent gets a rule of its own, so that both stop at the question and neither uses up the
    // other's answer.
    model.on(new RegExp(`Cook for ${id}`), tool('AskUserQuestion', { questions: [question] }))
    team.office.act({ type: 'send', agentId: id, text: `Cook for ${id}` })
  }
  await vi.waitFor(() => expect(team.office.permissions.size).toBe(2))
}

test('a question in a chat outlasts quits without a turn, and its answer has the agent go on', async () => {
  await askBoth()
  const asked = model.requests.length
  const nobodyWorks = () => vi.waitFor(() => expect(team.office.idle()).toBe(true))
  // Twice, because a question that has been restored once must also be saved again for the next
  // quit.
  for (let quits = 0; quits < 2; quits++) {
    team = teamOf(await team.reopen())
    await nobodyWorks()
    team.office.act({ type: 'send', agentId: 'lead', text: `Hello ${quits}` })
    await nobodyWorks()
  }
  const { office } = team
  const { agents, permissions } = office.snapshot()
  expect(new Set(permissions.map(({ agentId }) => agentId))).toEqual(new Set(['ada', 'ben']))
  expect(agents.flatMap(({ id, status }) => (status === 'needs_you' ? id : []))).toEqual(['ada', 'ben'])
  // The two extra requests are the lead's “Hello 0” and “Hello 1”. The agents with open questions
  // made none, so a quit costs them no turn.
  expect(model.requests).toHaveLength(asked + 2)

  const ofAda = permissions.find(({ agentId }) => agentId === 'ada')
  // The answer is stored under the text of the question, and Ada hears it as “Which soup? Leek”.
  const answers = { 'Which soup?': 'Leek' }
  office.act({ type: 'permission_decision', id: ofAda?.id ?? '', allow: true, answers })
  // Ben gets a message and no answer. His question is settled by that too, as the counts below
  // show.
  office.act({ type: 'send', agentId: 'ben', text: 'Never mind' })
  await team.idle()
  const heard = model.requests
    .slice(asked + 2)
    .map(({ text }) => /Which soup\? Leek|Never mind/.exec(text)?.[0])
  expect(heard).toHaveLength(2)
  // The two agents work side by side, so the order of their requests isn't fixed.
  expect(heard).toEqual(expect.arrayContaining(['Never mind', 'Which soup? Leek']))
  expect([office.permissions.size, office.state.keptQuestions]).toEqual([0, []])
})

test('a question in a chat is there again after a day with an older version, unless the chat went on', async () => {
  await askBoth()
  team = teamOf(await team.reopen())
  const { office } = team
  await vi.waitFor(() => expect(office.idle()).toBe(true))

  // That version writes the live file with what it knows, and shows neither.
  office.addMessage('ben', { kind: 'user', text: 'Leek, please' })
  // The order is needed: the state is handed over for saving, written out, and the office closed,
  // before the file is read and changed. A later save would overwrite the change.
  office.persist()
  flushSaves()
  office.quit()
  const live = liveFile(office.stateFile)
  // Takes `keptQuestions` out and keeps the other fields, so the file looks as if nobody had known
  // of the questions.
  const { keptQuestions: _, ...known }: LiveState = JSON.parse(readFileSync(live, 'utf8'))
  writeFileSync(live, JSON.stringify(known))

  team = teamOf(await team.reopen())
  // Ada's question is found again without `keptQuestions`. Ben's stays away, because his chat has
  // a message after it.
  expect(team.office.snapshot().permissions).toMatchObject([{ agentId: 'ada' }])
})

test('a turn that goes on after a quit can be stopped while the plans are still being read', async () => {
  const [painting, c] = [hold(), hold()]
  model.on(/Paint it/, painting)
  model.on(/Do c\./, c)
  team.office.act({ type: 'send', agentId: 'ada', text: 'Paint it' })
  team.start('c', { assignee: 'ben' })
  await Promise.all([painting.reached, c.reached])

  const asked = model.requests.length
  const plansRead = new Offices()
  plansRead.openLater(new Map())
  // The refresh hangs until `plansRead.settle()`, which holds both resumed turns at the point
  // where they need the plans.
  const refresh = vi.fn(() => plansRead.settled)
  team = teamOf(await team.reopen({ plans: { ...plansOf(), refresh } }))
  // Two calls for two cut-off turns, Ada's and Ben's. Not until then are both at the place where
  // the stop has to reach them.
  await vi.waitFor(() => expect(refresh).toHaveBeenCalledTimes(2))
  const { office } = team
  // Sent before the stop this time. The stop ends the resumed turn, but the message is still
  // answered.
  office.act({ type: 'send', agentId: 'ada', text: 'Tell me why' })
  for (const agentId of ['ada', 'ben']) office.act({ type: 'stop', agentId })
  // Already true while the plans are still out, so the stop doesn't have to wait for them.
  expect(team.taskOf('c')).toMatchObject({ status: 'failed', result: 'Stopped.' })
  plansRead.settle()
  await vi.waitFor(() => expect(office.lastReply('ada')).toBe('Finished.'))
  await team.idle()
  // One request in all: neither of the stopped turns asked the model again once the plans were
  // there.
  expect(model.requests.slice(asked).map(({ text }) => text)).toEqual([
    expect.stringContaining('Tell me why'),
  ])
})

test('work on a card that the person moved off Doing just before a quit doesn’t go on', async () => {
  const working = hold()
  model.on(/Do c\./, working)
  team.start('c')
  await working.reached
  const asked = model.requests.length
  // The reopen follows at once, so the move has to be saved and to count against going on, even if
  // the running turn hadn't ended yet.
  team.office.userMoveCard('c', 'todo')
  team = teamOf(await team.reopen())
  await team.taskIs('c', 'failed')
  await team.idle()
  // Its lead hears of that with its next turn.
  expect(model.requests.slice(asked)).toEqual([])
  expect(team.cardOf('c').column).toBe('todo')
})

test('what an agent has read in its turn isn’t said again after a quit', async () => {
  const [before, after] = [hold(), hold()]
  const look = tool('Read', { file_path: pathOf('a.txt') })
  // The two holds mark points in one turn: at `before` the new message can't have been read yet,
  // and by `after` it has gone along with the result of the second Read.
  model.on(/Paint it/, look, before, look, after)
  team.office.act({ type: 'send', agentId: 'ada', text: 'Paint it' })
  await before.reached
  team.office.act({ type: 'send', agentId: 'ada', text: 'Mail it to Bob' })
  // Forces a save while the message is still unread, so the disk lists it as waiting. Reading it
  // must change that record, or the restart would bring it back.
  flushSaves()
  before.release()
  await after.reached
  const asked = model.requests.length
  expect(model.requests.at(-1)?.text).toContain('Mail it to Bob')
  team = teamOf(await team.reopen())
  await vi.waitFor(() => expect(team.office.lastReply('ada')).toBe('Finished.'))
  await team.idle()
  // The full list holds a single request, the resumed turn, so “Mail it to Bob” wasn't sent again
  // as a message of its own.
  expect(model.requests.slice(asked).map(({ text }) => text)).toEqual([
    expect.stringContaining('You were interrupted'),
  ])
})

test('a turn that was to fix what the checks found still does after a quit', async () => {
  const second = hold()
  model.on(/Do c\./, bash('touch broken'))
  model.on(/Do d\./, bash('echo 1'), second)
  // The check passes if `broken` is missing or `fixed` exists. Card “c” makes `broken`, so it
  // fails until a later turn makes `fixed`.
  team.set({ checks: { command: 'test ! -f broken -o -f fixed', auto: true, maxFixes: 2 } })
  team.start('c')
  team.start('d')
  // The quit comes while “d” is in the middle of its turn, after “c” has had its first turn and
  // left `broken` behind.
  await second.reached
  const asked = model.requests.length
  model.on(/interrupted by an app restart/, bash('touch fixed'))
  team = teamOf(await team.reopen())
  await team.taskIs('c', 'done')
  await team.idle()
  const prompts = model.requests.slice(asked).map(({ text }) => text)
  // The reason for the turn has to survive the quit: the agent hears again what the checks found,
  // and not the card's first prompt.
  expect(prompts).toContainEqual(expect.stringContaining("The project's checks failed"))
  expect(prompts).not.toContainEqual(expect.stringContaining('Do c.'))
})

// Each row is spread into the arguments and gathered again by `...signals`, so the last case ends
// three runs in a row.
test.each([['SIGTERM'], ['SIGKILL'], ['SIGTERM', 'SIGKILL', 'SIGTERM']])(
  'runs that are ended by signals are charged once: %s',
  async (...signals) => {
    const { office } = team
    const costOf = async (text: string): Promise<number> => {
      // The agent's cost is a running total, so the cost of one message is the difference between
      // before and after.
      const before = office.mustGet('ada').info.costUsd
      office.act({ type: 'send', agentId: 'ada', text })
      await team.idle()
      return office.mustGet('ada').info.costUsd - before
    }
    model.on(/Large/, [big, 'Yes.'])
    model.on(/Long/, [big, bash('sleep 5')])
    // Its cost is not used. It gets the first run out of the way, so the measured ones start from
    // a chat that already exists.
    await costOf('Hello.')
    const large = await costOf('Large.')
    const small = await costOf('Small.')
    let cost = 0
    for (const signal of signals) {
      // Not awaited here, because the run has to be ended from outside while it is under way.
      const run = costOf('Long.')
      // The tool line shows that the large answer has arrived and its command runs, so there is a
      // cost to charge when the signal comes.
      await vi.waitFor(() => expect(office.chatOf('ada').list.at(-1)?.kind).toBe('tool'))
      process.kill(office.state.inFlight[0]?.pid ?? expect.unreachable(), signal)
      cost += await run
    }
    // The two runs after the signals would show a charge that came late or twice.
    cost += await costOf('Small.')
    cost += await costOf('Large.')
    // Each ended run should cost as much as one large answer. With three signals that is 3 large,
    // then 1 small and 1 more large: 4 × large + small, to within half a cent.
    expect(cost).toBeCloseTo((signals.length + 1) * large + small, 2)
  },
)
