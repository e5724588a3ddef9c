/*
 * Runs an office's agents against a scripted model and checks the chat, the requests, the costs
 * and the kept state after each turn. The usual path is to script the model's replies, send a
 * message, wait until the office is idle, and compare the chat as flat `kind: text` lines. Where a
 * moment inside a turn matters, a held reply stops the model there: the test awaits `reached`,
 * acts, and then calls `release`. Real shell commands, files and process ids show that stopped or
 * crashed work has really ended.
 */
import { rename, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { FRESH } from '../../../src/main/accounts/sessionTotals'
import type { ChatMessage } from '../../../src/shared/chat/chat'
import { idle, say } from '../../kit/lead'
import { failure, hold, onPlan, scriptedModel, tool, usedUp } from '../../kit/model'
import { openOffice, type OpenedOffice, plansOf } from '../../kit/office'
import { temporaryProject, type TemporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'

/** An office whose lead may run every command. */
async function open(project?: TemporaryProject): Promise<OpenedOffice> {
  // Only a caller that has to put files into the project, or read them back, passes one of its
  // own.
  const opened = await openOffice(project ?? (await temporaryProject()))
  const lead = opened.office.mustGet('lead')
  // `info` is replaced by a copy with one field changed. In the mode `default` an edit waits for a
  // permission, as the test about writes shows, and here nobody would give it.
  lead.info = { ...lead.info, permissionMode: 'bypassPermissions' }
  return opened
}

/** The chat as the person reads it. */
const chat = ({ office }: OpenedOffice): readonly string[] =>
  office.chatOf('lead').list.map(message => `${message.kind}: ${wordsOf(message)}`)

/**
 * A message that is no tool call and has no `text` gives an empty string, so its line is just the
 * kind, such as `changes: `.
 */
const wordsOf = (message: ChatMessage): string =>
  message.kind === 'tool' ? message.summary : 'text' in message ? message.text : ''

test('a follow-up goes on with the session, and each turn is charged its own part', async () => {
  const model = await scriptedModel()
  const opened = await open()
  model.replies('Four.')
  model.replies('Eight.')
  say(opened, 'Two and two?')
  await idle(opened)
  // Both values are read after the first turn and before the second, so that the later checks can
  // compare the session and the cost across the two.
  const { sessionId, costUsd } = opened.office.mustGet('lead').info
  // Weeks of cards later, each with a session of its own.
  for (let card = 0; card < 300; card++) opened.office.keepSessionUsage(`card ${card}`, FRESH)
  // The usage kept above for 300 other sessions must not push out the lead's own. It is what tells
  // which part of the session's total has already been charged.
  say(opened, 'Twice that?')
  await idle(opened)

  expect(chat(opened)).toEqual([
    'user: Two and two?',
    'assistant: Four.',
    'user: Twice that?',
    'assistant: Eight.',
  ])
  // The second request carries the first question and its answer besides the new message, which
  // shows that the session went on.
  expect(model.requests[1]?.body.messages.length).toBeGreaterThan(2)
  const { info } = opened.office.mustGet('lead')
  expect(info).toMatchObject({ sessionId, context: { model: expect.any(String) } })
  expect(costUsd).toBeCloseTo(0.006, 9)
  // Each turn adds 0.006. Were the session's whole total charged again on the second turn, this
  // would come to 0.006 + 0.012 = 0.018.
  expect(info.costUsd).toBeCloseTo(0.012, 9)
  expect(opened.events).toContainEqual({
    type: 'attention',
    agentId: 'lead',
    reason: 'finished',
    text: 'Eight.',
    isReply: true,
  })

  say(opened, '/compact')
  await idle(opened)
  // The result of compacting shows as a note, not as an answer of the assistant. Only the last two
  // lines are compared, as the earlier ones were checked above.
  expect(chat(opened).slice(-2)).toEqual(['user: /compact', expect.stringMatching(/^note: .*summar/)])
})

test('an agent shows the tool servers and commands that its last turn found, without those that all have', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({ files: { '.claude/commands/flyer.md': 'Make one.' } })
  // Nothing is expected to listen on this local port, so the connection fails at once and the
  // server must still be listed, with the status `failed`.
  const shop = { type: 'http', url: 'http://127.0.0.1:1/nobody' }
  await writeFile(join(project.folder, '.mcp.json'), JSON.stringify({ mcpServers: { shop } }))
  const opened = await open(project)
  opened.office.act({ type: 'trust_folder', trusted: true })
  model.replies('Hello.')
  say(opened, 'Hello')
  await idle(opened)
  const { connectors, addedCommands } = opened.office.mustGet('lead').info
  // The list is compared whole, so a command that every agent has would make this fail if it were
  // not filtered out.
  expect(addedCommands).toEqual(['flyer'])
  expect(connectors).toMatchObject([{ name: 'shop', status: 'failed' }])
})

test('a message reaches the running turn; a teammate’s waits for its own', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const { office } = opened
  // The first call scripts one turn: the command, then the words that follow its result. The
  // second call is for the turn of the teammate's message. The one-second sleep leaves time to
  // send both messages while the command runs.
  model.replies(tool('Bash', { command: 'sleep 1' }), 'Blue, then.')
  model.replies('Green?')
  say(opened, 'Paint it')
  // The tool's line in the chat proves that the turn is under way. Before that, the next message
  // might not count as one sent into running work.
  await vi.waitFor(() => expect(chat(opened)).toContain('tool: sleep 1'))
  say(opened, 'Make it blue')
  office.sendUserMessage('lead', 'Make it green', { driver: 'ann' })
  const { list } = office.chatOf('lead')
  // The first two entries are the question and the tool call. The person's message is marked as
  // steered into the turn, the teammate's as waiting.
  expect(list.slice(2)).toMatchObject([{ whileWorking: 'steered' }, { whileWorking: 'waiting' }])
  await idle(opened)

  // Three requests: the question, the command's result along with the steered message, and then
  // the teammate's text. The last is compared exactly, so nothing else may have been mixed into
  // it.
  expect(model.requests.map(({ text }) => text)).toEqual([
    expect.stringContaining('Paint it'),
    expect.stringContaining('Make it blue'),
    'Make it green',
  ])
  expect(chat(opened).slice(4)).toEqual(['assistant: Blue, then.', 'assistant: Green?'])
})

test('what a teammate sent ahead is dropped with their access, also when their turn is stopped', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const { office } = opened
  const held = hold()
  model.replies(held)
  office.sendUserMessage('lead', 'Paint it', { driver: 'ann' })
  // The turn has to be at the model before the second message is sent, or that one would not be
  // sent ahead of a running turn.
  await held.reached
  office.sendUserMessage('lead', 'Make it green', { driver: 'ann' })
  // The drop comes before the stop. A stop lets waiting messages be answered in a turn of their
  // own, as the next test shows, so the single request below proves that the dropped one was gone.
  office.dropDriven('lead', 'ann')
  office.stop('lead')
  await idle(opened)
  expect(model.requests).toHaveLength(1)
  expect(chat(opened).at(-1)).toBe('note: Stopped.')

  onPlan()
  const working = hold()
  // The same rule where the turn ends by itself: the plan runs out while the model answers. The
  // reset lies 86,400,000 ms ahead, a full day, so it can't come during the test.
  model.replies(tool('Read', { file_path: 'a' }), working, usedUp('seven_day', Date.now() + 86_400_000))
  office.sendUserMessage('lead', 'Paint it all', { driver: 'ann' })
  await working.reached
  office.dropDriven('lead', 'ann')
  working.release()
  await idle(opened)
  expect(chat(opened).at(-1)).toMatch(/^note: Paused until/)
  // Work that a plan cuts short stays queued for later, as a test further down shows. Here the
  // teammate lost access during the turn, so nothing may be left to begin again.
  expect(office.mustGet('lead').queue).toEqual([])
})

test('Stop ends a command at once, and what the agent had not read is answered', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject()
  const opened = await open(project)
  // `$$` is the shell's own process id. It is written to a file so that the test can watch that
  // process, and the sleep is far longer than the test, so only the stop can end it.
  const command = 'echo $$ > shell; sleep 600'
  model.replies(tool('Bash', { command }), 'Never said.')
  model.replies('Blue.')
  say(opened, 'Paint it')
  // A file that is still empty reads as the number 0, which is falsy, so the promise rejects and
  // `waitFor` tries again until the id is there.
  const shell = await vi.waitFor(async () => Number(await project.read('shell')) || Promise.reject())
  say(opened, 'Make it blue')
  opened.office.act({ type: 'stop', agentId: 'lead' })
  // Signal 0 ends nothing. It only asks whether the process exists, and `process.kill` throws once
  // it doesn't.
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  await idle(opened)

  expect(chat(opened)).toEqual([
    'user: Paint it',
    `tool: ${command}`,
    'user: Make it blue',
    'note: Stopped.',
    'assistant: Blue.',
  ])
  // `Never said.` would follow the command's result. No request brings that result, so it is
  // missing here and in the chat, and the unread message arrives as the whole text of a turn of
  // its own.
  expect(model.requests.map(({ text }) => text)).toEqual([
    expect.stringContaining('Paint it'),
    'Make it blue',
  ])
  // The stopped turn had already made a request, and its cost must not be lost with it.
  expect(opened.office.mustGet('lead').info.costUsd).toBeGreaterThan(0)
})

test('a failed request is told once, with its reason, and the next message is answered', async () => {
  const model = await scriptedModel()
  const opened = await open()
  for (const status of [400, 404, 429, 529] as const)
    model.replies(failure(status, 'Odd.'), failure(status, 'Odd.'))
  model.replies('I am back.')
  // Each message waits for the one before it to be over. Sent together, they would be steered into
  // one turn and not meet one failure each.
  for (const text of ['1', '2', '3', '4', '5']) {
    say(opened, text)
    await idle(opened)
  }
  // Five messages leave exactly five lines: four notes and one answer. A failure told twice, or
  // shown as an answer as well, would make the list longer.
  expect(chat(opened).filter(line => !line.startsWith('user: '))).toEqual([
    'note: API Error: 400 Odd.',
    expect.stringMatching(/^note: There's an issue with the selected model/),
    "note: Anthropic's rate limit stopped this turn after 5 tries. Wait a minute or two, then ask again.",
    "note: Anthropic's servers are overloaded right now, and 5 tries didn't get through. Ask again in a few minutes.",
    'assistant: I am back.',
  ])
  // Events of other types become an empty array, which `flatMap` drops. The first attention has to
  // carry the same words as the note in the chat.
  const told = opened.events.flatMap(event => (event.type === 'attention' ? event.text : []))
  expect([told[0], told.at(-1)]).toEqual(['API Error: 400 Odd.', 'I am back.'])
})

test('a message whose plan runs out is answered once the plan is back, also after a restart', async () => {
  const model = await scriptedModel()
  onPlan()
  let opened = await open()
  model.replies(tool('Bash', { command: 'echo soup' }), usedUp('seven_day', Date.now() + 86_400_000))
  say(opened, 'Cook')
  await idle(opened)
  expect(chat(opened)).toEqual([
    'user: Cook',
    'tool: echo soup',
    expect.stringMatching(/^note: Paused until/),
  ])
  // The turn is only paused, so nobody may be told that it has finished.
  expect(opened.events).not.toContainEqual(expect.objectContaining({ reason: 'finished' }))

  // Nothing is said again after this. The answer below comes to the message that the first office
  // left waiting, and the later checks read the reopened office.
  opened = await opened.reopen()
  model.replies('Soup.')
  await idle(opened)
  expect(chat(opened).at(-1)).toBe('assistant: Soup.')
  // `[^]*` also matches line breaks. The request names the original message and then asks to go
  // on, so that the command that already ran isn't simply begun anew.
  expect(model.requests.at(-1)?.text).toMatch(/Cook[^]*go on from there/)
  expect(opened.office.mustGet('lead').queue).toEqual([])
})

test('what the person added to work whose plan runs out goes along to the next plan', async () => {
  const model = await scriptedModel()
  onPlan()
  const team = await openTeam({ plans: plansOf(() => [{ runtime: 'claude' }, { runtime: 'codex' }]) })
  const { office } = team
  // Index 0 belongs to ada, who has a chat message, and index 1 to ben, who has a card. `asked`
  // marks the time before the person adds something, `heard` the time after it.
  const asked = [hold(), hold()] as const
  const heard = [hold(), hold()] as const
  const look = tool('Read', { file_path: 'README.md' })
  const out = usedUp('seven_day', Date.now() + 86_400_000)
  // The second read gives the running turn a point at which it can take in the added message. The
  // plan runs out only after that, so the message is already part of the work and no longer waits
  // by itself.
  model.on(/Paint it/, look, asked[0], look, heard[0], out)
  model.on(/Do c\./, look, asked[1], look, heard[1], out)
  office.act({ type: 'send', agentId: 'ada', text: 'Paint it' })
  team.start('c', { assignee: 'ben' })
  await Promise.all(asked.map(({ reached }) => reached))
  for (const agentId of ['ada', 'ben']) office.act({ type: 'send', agentId, text: 'In blue' })
  for (const held of asked) held.release()
  await Promise.all(heard.map(({ reached }) => reached))
  // The office is held before the model goes on. Otherwise the work that comes back to the queue
  // could begin on the other plan before the checks below look at it.
  office.held = true
  for (const held of heard) held.release()
  await team.idle()
  for (const agentId of ['ada', 'ben']) {
    const agent = office.mustGet(agentId)
    // An empty queue fails the test here with a clear error instead of passing `undefined` on.
    office.routeTurn(agent, agent.queue[0] ?? expect.unreachable())
    expect(agent.routed?.runtime).toBe('codex')
    // One entry, not two: the original work and the added words stand in a single prompt, in the
    // order in which they were given.
    expect(team.queueOf(agentId)).toEqual([expect.stringMatching(/(Paint it|Do c\.)[^]*In blue/)])
  }
})

test('a card isn’t done when the plan runs out on what the person added after its reply', async () => {
  const model = await scriptedModel()
  onPlan()
  const team = await openTeam({ plans: plansOf(() => [{ runtime: 'claude' }, { runtime: 'codex' }]) })
  const { office } = team
  const [replying, out] = [hold(), hold()]
  // The agent reports its card as done, but its turn goes on after that. The added message arrives
  // in the gap between this report and the end of the turn.
  const done = tool('mcp__workspace__finish_card', { status: 'done' })
  model.on(/Do menu\./, done, replying, 'There is soup.')
  model.on(
    /And never nuts/,
    tool('Read', { file_path: 'README.md' }),
    out,
    usedUp('seven_day', Date.now() + 86_400_000),
  )
  team.start('menu')
  await replying.reached
  office.sendUserMessage('ada', 'And never nuts')
  replying.release()
  await out.reached
  office.held = true
  out.release()
  await team.idle()
  // The report of `done` came before `And never nuts`, which nobody has answered yet. Taking the
  // card as done here would lose that request.
  expect(team.taskOf('menu').status).toBe('queued')
  const agent = office.mustGet('ada')
  office.routeTurn(agent, agent.queue[0] ?? expect.unreachable())
  expect(team.queueOf('ada')).toEqual([expect.stringMatching(/There is soup\.[^]*And never nuts/)])
})

test('an agent whose program dies says so, is charged, and goes on with its next message', async () => {
  const model = await scriptedModel()
  const opened = await open()
  // `$PPID` is the parent of the shell, which is the Claude Code process itself. SIGKILL can't be
  // caught, so the program gets no chance to report a result or a cost.
  model.replies(['Let me see.', tool('Bash', { command: 'kill -9 $PPID' })])
  model.replies('I am back.')
  say(opened, 'Hello?')
  await idle(opened)
  // Read before the next message, so that the amount covers only the turn that died.
  const { costUsd } = opened.office.mustGet('lead').info
  say(opened, 'Are you there?')
  await idle(opened)
  expect(chat(opened).slice(1)).toEqual([
    'assistant: Let me see.',
    'tool: kill -9 $PPID',
    'note: Error: Claude Code process terminated by signal SIGKILL',
    'user: Are you there?',
    'assistant: I am back.',
  ])
  // No result ever came for this command. It must be closed as failed all the same, or it would
  // look as if it still ran.
  expect(opened.office.chatOf('lead').list[2]).toMatchObject({ done: true, isError: true })
  expect(costUsd).toBeGreaterThan(0)
})

test('a long answer arrives whole, and word by word before that', async () => {
  const model = await scriptedModel()
  const opened = await open()
  // 22 characters, 10,000 times, less the last space: 219,999 characters.
  const text = 'All work and no play. '.repeat(10_000).trim()
  model.replies(text)
  say(opened, 'Tell me everything')
  await idle(opened)
  const deltas = opened.events.flatMap(event => (event.type === 'delta' ? event.text : []))
  expect(chat(opened)).toEqual(['user: Tell me everything', `assistant: ${text}`])
  expect(deltas.length).toBeGreaterThan(100)
  // Joined in order, the pieces have to give the exact text, so none may be lost, doubled or
  // swapped.
  expect(deltas.join('')).toBe(text)
})

test('an agent whose session is gone starts a new one', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const { office } = opened
  // It has the form of a real id, but no session was ever begun under it, so resuming it must
  // fail.
  const sessionId = '11111111-2222-4333-8444-555555555555'
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, sessionId }
  model.replies('Here I am.')
  say(opened, 'Hello?')
  await idle(opened)
  expect(chat(opened)).toEqual(['user: Hello?', 'assistant: Here I am.'])
  // The lookahead refuses an id that begins with 1111. A missing id fails too, since `toMatch`
  // needs a string.
  expect(office.state.agents.get('lead')?.sessionId).toMatch(/^(?!1111)/)
})

test('an older Claude Code tells only in words that a session is gone', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject()
  const opened = await open(project)
  const { office } = opened
  const older = join(project.folder, 'claude')
  const script = '#!/bin/sh\necho "No conversation found with session ID: old" >&2\nexit 1\n'
  await writeFile(older, script, { mode: 0o700 })
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, sessionId: 'old' }
  // Bound, because the method is replaced on the next line and the original is then called apart
  // from its object.
  const optionsOf = office.turnOptions.bind(office)
  office.turnOptions = async (...turn) => {
    const options = await optionsOf(...turn)
    // Only a turn that resumes a session gets the script that fails. The second try has no
    // `resume`, gets the usual program, and so can answer.
    return options.resume ? { ...options, pathToClaudeCodeExecutable: older } : options
  }
  model.replies('Here I am.')
  say(opened, 'Hello?')
  await idle(opened)
  expect(chat(opened)).toEqual(['user: Hello?', 'assistant: Here I am.'])
})

test('Stop counts while the agent still gets ready', async () => {
  const model = await scriptedModel()
  const opened = await open()
  say(opened, 'Hello?')
  // The status turns to `working` before any request goes out, and the stop has to land in that
  // stretch. The empty list of requests at the end proves that it did.
  await vi.waitFor(() => expect(opened.office.mustGet('lead').info.status).toBe('working'))
  opened.office.act({ type: 'stop', agentId: 'lead' })
  await idle(opened)
  expect(chat(opened)).toEqual(['user: Hello?', 'note: Stopped.'])
  expect(model.requests).toEqual([])
})

test('a turn waits for its background commands, and then says what became of them', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const done = vi.fn()
  const item = { prompt: 'Run the tests', source: 'user' } as const
  // The callback is found by the item object itself, so the same object has to be enqueued below,
  // and the callback set before that.
  opened.office.turnDone.set(item, done)
  model.replies(tool('Bash', { command: 'sleep 1', run_in_background: true }), 'They run.')
  model.replies('They pass.')
  opened.office.enqueue(opened.office.mustGet('lead'), item)
  await idle(opened)
  expect(chat(opened)).toEqual(['tool: sleep 1', 'assistant: They run.', 'assistant: They pass.'])
  // Called once, with both answers joined by an empty line. Had the turn ended while the command
  // still ran, the text would be `They run.` alone.
  expect(done).toHaveBeenCalledExactlyOnceWith({ ok: true, text: 'They run.\n\nThey pass.' })
})

test('what a crash left running is ended when the project opens again', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject()
  const crashed = await open(project)
  const command = 'echo $$ > shell; sleep 600'
  model.replies(tool('Bash', { command }))
  model.replies('I went on.')
  say(crashed, 'Tidy up')
  const shell = await vi.waitFor(async () => Number(await project.read('shell')) || Promise.reject())
  // The flag is set directly, without closing the office in an orderly way, so the shell goes on
  // running as it would after a crash.
  crashed.office.disposed = true

  // It opens with the state file of the crashed office, which is where it can learn what was
  // running and what was left to do.
  const again = await openOffice(project, { stateFile: join(crashed.userData, 'state.json') })
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  await idle(again)
  expect(chat(again).at(-1)).toBe('assistant: I went on.')
  expect(model.requests).toHaveLength(2)
})

test('a turn says so when the project’s folder is gone', async () => {
  await scriptedModel()
  const opened = await open()
  const { folder } = opened.office
  await rename(folder, `${folder}-moved`)
  say(opened, 'Hello?')
  await idle(opened)
  // The folder goes back before the check, so it is in its place again even if the check fails.
  await rename(`${folder}-moved`, folder)
  expect(chat(opened).at(-1)).toContain(`note: The folder ${folder} isn't there.`)
})

test('a chat that is cleared during a turn stays empty', async () => {
  const model = await scriptedModel()
  const opened = await open()
  const works = hold()
  model.replies('So far', works)
  model.replies('Hello.')
  say(opened, 'Tidy up')
  await works.reached
  // `works` is never released, so the clearing itself has to end the running turn. If it didn't,
  // the office would not become idle.
  opened.office.act({ type: 'clear', agentId: 'lead' })
  say(opened, 'Hello?')
  await idle(opened)
  expect(chat(opened)).toEqual(['user: Hello?', 'assistant: Hello.'])
  // An empty chat isn't enough: the model must not be sent the old message either, so the next
  // turn can't go on with the old session.
  expect(JSON.stringify(model.requests.at(-1)?.body.messages)).not.toContain('Tidy up')
})

test('only a write that happened counts as a change', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject({ files: { 'a.txt': 'before' } })
  // Opened without the helper above, because here the edit has to stop and ask for permission.
  const opened = await openOffice(project)
  const { office } = opened
  const lead = office.mustGet('lead')
  lead.info = { ...lead.info, permissionMode: 'default' }
  const file_path = join(office.folder, 'a.txt')
  // One round: the agent reads the file and asks to edit it, the file is written by hand while the
  // question is open, and then the question is decided.
  const edit = async (allow: boolean, meanwhile: string): Promise<void> => {
    model.replies(
      tool('Read', { file_path }),
      tool('Edit', { file_path, old_string: 'before', new_string: 'after' }),
    )
    say(opened, 'Edit it')
    const id = await vi.waitFor(() => [...office.permissions.keys()][0] ?? expect.unreachable())
    await writeFile(file_path, meanwhile)
    office.decidePermission(id, { allow })
    await idle(opened)
  }
  await edit(false, 'before, by hand')
  // This edit fails by itself, as the file doesn't hold the text to replace. Neither it nor the
  // refused one may leave a turn or an output behind, though the file did change by hand.
  model.replies(tool('Edit', { file_path, old_string: 'not in it', new_string: 'after' }))
  say(opened, 'Edit it')
  await idle(opened)
  expect(office.state).toMatchObject({ turns: [], outputs: [] })
  expect(chat(opened)).not.toContain('changes: ')

  await edit(true, 'before, by hand')
  expect(office.state).toMatchObject({
    turns: [{ files: [{ path: file_path }] }],
    outputs: [{ path: file_path }],
  })
  office.undoTurn(office.state.turns[0]?.id ?? '')
  // The edit made `after, by hand` of `before, by hand`. Undo has to bring back what stood there
  // just before the write, not the `before` with which the project began.
  expect(await project.read('a.txt')).toBe('before, by hand')
})

test('the model that shows under the message field is that of the next message, whatever a card ran on', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  const { office, start, taskIs, idle: isIdle } = await openTeam()
  // A function, so that each call reads the present `info` and not the one from the start.
  const shown = () => office.mustGet('ada').info.appliedModel
  office.act({ type: 'send', agentId: 'ada', text: 'Hello?' })
  await isIdle()
  const ofChat = shown()
  start('c', { difficulty: 'light' })
  await taskIs('c', 'done')
  await isIdle()
  const used = new Set(
    model.requests.filter(({ system }) => system.includes('Ada')).map(asked => asked.model),
  )
  // Two models prove that the card really ran on another one than the chat. Without that, the last
  // check would hold even if a card did change what is shown.
  expect(used.size).toBe(2)
  expect(shown()).toBe(ofChat)
})
