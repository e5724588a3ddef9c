/** Turns on a stand-in, for what the real programs can't be made to do. */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { HOUR } from '../../../../src/shared/basics/durations'
import { acpStandIn, calls, ends, type Move, type Play, says } from '../../../kit/acpStandIn'
import { openAcpTeam, restarted } from '../../../kit/acpTeam'
import { atEnd, setEnvironment } from '../../../kit/cleanup'
import { temporaryFolder } from '../../../kit/project'

async function teamOn(play: Play, options?: Parameters<typeof openAcpTeam>[1]) {
  const program = await acpStandIn(play)
  const team = await openAcpTeam({ runtime: 'custom', command: program.bin }, options)
  team.set({ reviewMode: 'off' })
  const prompts = (): readonly string[] =>
    program.heard('session/prompt').map(sent => JSON.stringify(sent.prompt))
  return { team, program, prompts }
}

const isRunning = (pid: unknown): boolean => {
  try {
    return process.kill(Number(pid), 0)
  } catch {
    return false
  }
}

const costs = (amount: number): Move => ({
  update: { sessionUpdate: 'usage_update', cost: { amount, currency: 'usd' } },
})

test.each([
  [
    { runtime: 'custom', command: 'no-such --acp' },
    "custom isn't installed here. Check the command: no-such --acp",
  ],
  [{ runtime: 'goose' }, "Goose isn't installed here. Install Goose from"],
  [{ runtime: 'grok' }, 'Grok is no longer supported.'],
])('%o says why it has no turn', async (ada, why) => {
  const team = await openAcpTeam(ada)
  setEnvironment({ PATH: await temporaryFolder() })
  await team.talk('Hello?')
  expect(team.notesOf('ada')).toEqual([expect.stringContaining(`Error: ${why}`)])
})

test("a card whose program can't reach its model waits, and goes on where it was", async () => {
  const message = 'Internal error'
  const data = { message: 'Cannot connect to API: ECONNREFUSED: Unable to connect.' }
  const { team, prompts } = await teamOn({
    'session/prompt': [
      [says('I begin.'), { error: { code: -32603, message, data } }],
      [says('Done.'), ends()],
    ],
  })
  team.start('menu')
  await vi.waitFor(() => expect(team.notesOf('ada')).toEqual([expect.stringContaining("doesn't answer")]))
  await team.idle()
  expect(team.taskOf('menu').status).toBe('queued')
  team.office.tryLimitsNow()
  await team.taskIs('menu', 'done')
  expect(prompts()[1]).toContain('continue where you left off')
})

test('news that comes long after the chat has a session of its own, and the chat hears of it', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  atEnd(() => void vi.useRealTimers())
  const turns = ['Hello.', 'Good.', 'The menu.'].map(reply => [says(reply), ends()])
  const { team, program, prompts } = await teamOn({ 'session/prompt': turns })
  await team.talk('Hi.')
  vi.setSystemTime(Date.now() + 2 * HOUR)
  team.office.enqueue(team.office.mustGet('ada'), { prompt: 'The menu is done.', source: 'update' })
  await team.idle()
  await team.talk('What is good?')
  const [chat, news, ...later] = program.heard('session/prompt').map(({ sessionId }) => sessionId)
  expect(news).not.toBe(chat)
  expect(later).toEqual([chat])
  expect(prompts()[2]).toMatch(/The menu is done\.[^]*You: Good\.[^]*What is good\?/)
})

test('a card isn’t done before its agent has heard what the person wrote meanwhile, also over a restart', async () => {
  const seen = join(await temporaryFolder(), 'seen')
  const wait = { ask: 'wait', params: {}, untilFile: seen }
  const { team, program, prompts } = await teamOn({
    initialize: [[{ result: { agentCapabilities: { loadSession: true } } }]],
    'session/prompt': [
      [says('A red sign.'), wait, ends()],
      [says('It is blue now.'), ends()],
      [says('A round table.'), { untilCancelled: true }],
      [says('It is square now.'), ends()],
    ],
  })
  const begin = async (card: string, said: string): Promise<void> => {
    const before = prompts().length
    team.start(card)
    await vi.waitFor(() => expect(prompts()).toHaveLength(before + 1))
    await vi.waitFor(() => expect(team.taskOf(card).turnsUsed).toBe(1))
    team.say(said)
  }
  await begin('sign', 'Make it blue')
  writeFileSync(seen, '')
  await team.taskIs('sign', 'done')
  expect(team.taskOf('sign').result).toBe('A red sign.\n\nIt is blue now.')
  expect(prompts()[1]).toContain('Make it blue')

  await begin('table', 'Make it square')
  const again = await restarted(team)
  await again.taskIs('table', 'done')
  expect(prompts()[3]).toMatch(/Make it square.*You were interrupted/)
  expect(program.heard('session/prompt')).toHaveLength(4)
  expect(again.office.mustGet('ada').queue).toEqual([])
})

test('each way in which a turn ends is told, and charged', async () => {
  const { team, program, prompts } = await teamOn({
    'session/prompt': [
      [
        {
          error: {
            code: -32000,
            message:
              'Who are you?\nWARNING: no aliases\n\u001b[2m2026-12-28T17:38:25Z\u001b[0m ERROR codex: Install bubblewrap.',
          },
        },
      ],
      [
        says('Only this.', 'agent_thought_chunk'),
        { ...says('Of another.'), sessionId: 'x' },
        costs(0.1),
        ends(),
      ],
      [says('Warning: Model metadata for x is missing.\n'), costs(0.25), ends('max_tokens')],
      [says('Half'), costs(0.3), { complain: 'Out of memory', exit: 3 }],
      [says('Back.'), ends()],
    ],
  })
  for (const text of ['One', 'Two', 'Three', 'Four', 'Five']) await team.talk(text)
  expect(team.chat('assistant')).toMatchObject([
    { text: 'Only this.', thought: true },
    { text: 'Half' },
    { text: 'Back.' },
  ])
  expect(team.notesOf('ada')).toEqual([
    'Error: Who are you?\nSign in to it in Terminal first.',
    'Turn ended: max tokens',
    'Error: custom stopped: exit code 3\nOut of memory',
  ])
  const charged = team.events.flatMap(event => (event.type === 'usage' ? event.costUsd.toFixed(2) : []))
  expect(charged).toEqual(['0.10', '0.15', '0.05'])
  // The first prompt was never taken, and the program that died can't load its session.
  expect(prompts().map(text => text.includes('<instructions>'))).toEqual([true, true, false, false, true])
  expect(prompts()[4]).toMatch(/User: Two.*You: Only this\..*You: Half.*Five/)
  expect(program.heard('start')).toHaveLength(2)
})

test('work on a model without a known price isn’t said to be free', async () => {
  const usage = { inputTokens: 5000, outputTokens: 100 }
  const { team } = await teamOn({
    'session/prompt': [[says('Done.'), { result: { stopReason: 'end_turn', usage } }]],
  })
  team.start('menu')
  await team.taskIs('menu', 'done')
  const { office } = team
  const spent = () => [
    team.cardOf('menu').actual?.unpriced,
    team.taskOf('menu').unpriced,
    office.mustGet('ada').info.unpriced,
    office.tokensToday().unpriced,
  ]
  expect(spent()).toEqual([true, true, true, 5100])
  office.resetCosts()
  expect(spent()).toEqual([undefined, undefined, undefined, undefined])
})

test('a program that runs starts anew once the person uses another account', async () => {
  const { team, program, prompts } = await teamOn({
    initialize: [[{ result: { agentCapabilities: { loadSession: true } } }]],
    'session/prompt': [[says('Yes.'), ends()]],
  })
  await team.talk('One')
  team.office.noticePlans({ renewed: ['codex'] })
  await team.talk('Two')
  expect(program.heard('start')).toHaveLength(1)
  team.office.noticePlans({ renewed: ['custom'] })
  await team.talk('Three')
  expect(program.heard('start')).toHaveLength(2)
  expect(program.heard('session/load')).toHaveLength(1)
  expect(prompts().map(text => text.includes('<instructions>'))).toEqual([true, false, false])
})

test.each<[string, Play]>([
  ['never answers', { initialize: [[]] }],
  ['ignores the cancel', { 'session/prompt': [[]] }],
])('Stop ends a program that %s', async (_, play) => {
  const { team, program } = await teamOn(play)
  team.say('Hello?')
  await vi.waitFor(() => expect(program.heard(Object.keys(play).join())).toHaveLength(1))
  team.office.stop('ada')
  await team.idle()
  expect(team.notesOf('ada')).toEqual(['Stopped.'])
  await vi.waitFor(() => expect(isRunning(program.heard('start')[0]?.pid)).toBe(false))
})

test('a task whose session is lost in a restart is told again, and closing leaves no process', async () => {
  const { team, program, prompts } = await teamOn({
    initialize: [[{ result: { agentCapabilities: { loadSession: true } } }]],
    'session/load': [[{ error: { message: 'No such session' } }]],
    'session/prompt': [[says('Begun.')], [says('Done.'), ends()]],
  })
  team.start('menu')
  await vi.waitFor(() => expect(team.taskOf('menu').turnsUsed).toBe(1))
  const again = await restarted(team)
  await again.taskIs('menu', 'done')
  expect(program.heard('session/load')).toMatchObject([{ sessionId: 'session-1' }])
  expect(prompts()[1]).toMatch(/<instructions>.*Do menu\./)
  again.office.dispose()
  await vi.waitFor(() => expect(program.heard('start').filter(({ pid }) => isRunning(pid))).toEqual([]))
})

test('a standing job has a session of its own, and the chat keeps that which it had', async () => {
  const { team, program } = await teamOn({ 'session/prompt': [[says('Done.'), ends()]] })
  await team.talk('One')
  team.office.startJob({
    agentId: 'ada',
    title: 'Mail',
    brief: 'Answer.',
    startedBy: 'rhythm',
    routineId: 'r',
  })
  await vi.waitFor(() => expect(team.office.state.tasks.list.at(-1)?.status).toBe('done'))
  await team.talk('Two')
  const [one, job, two] = program.heard('session/prompt').map(({ sessionId }) => sessionId)
  expect(two).toBe(one)
  expect(job).not.toBe(one)
})

test('what a program had begun on is said again when it can’t go on with its session after a restart', async () => {
  const { team, prompts } = await teamOn({ 'session/prompt': [[says('Begun.')], [says('Done.'), ends()]] })
  team.say('Paint the door')
  await vi.waitFor(() => expect(team.office.state.inFlight).toMatchObject([{ unheard: undefined }]))
  const again = await restarted(team)
  await vi.waitFor(() => expect(again.replies()).toEqual(['Done.']))
  expect(prompts()[1]).toMatch(/<instructions>.*User: Paint the door.*You were interrupted/)
  await again.idle()
})

test('an agent’s work goes on once it is given another program than the one that is used up', async () => {
  const out = "You've hit your usage limit, resets 5pm"
  const seen = join(await temporaryFolder(), 'seen')
  const wait = { ask: 'wait', params: {}, untilFile: seen }
  const { team, program } = await teamOn({
    'session/prompt': [
      [says(out), ends('refusal')],
      [says('Soup.'), ends()],
    ],
  })
  const goose = await acpStandIn(
    {
      'session/prompt': [
        [says('Bread.'), ends()],
        [says('Let me see.'), wait, says(out), ends('refusal')],
      ],
    },
    'goose',
  )
  setEnvironment({ ACP_BIN_DIRS: join(goose.bin, '..') })
  const { office } = team
  const giveAda = (fields: string): void => {
    writeFileSync(join(office.dataDir, 'agents', 'ada.md'), `---\nname: Ada\n${fields}\n---\n`)
    office.setTeam(office.loadRoster())
  }
  team.start('bread')
  await team.taskIs('bread', 'input')
  giveAda('runtime: goose')
  await team.taskIs('bread', 'done')

  office.tryLimitsNow()
  team.start('soup')
  await vi.waitFor(() => expect(goose.heard('answer')).toHaveLength(1))
  giveAda(`runtime: custom\ncommand: ${program.bin}`)
  writeFileSync(seen, '')
  await team.taskIs('soup', 'done')
  expect([...office.limitUntil.keys()]).toEqual(['goose'])
  await team.idle()
})

test('a card whose program neither says nor does anything has failed', async () => {
  const { team } = await teamOn({ 'session/prompt': [[ends()]] })
  team.start('menu')
  await team.taskIs('menu', 'failed')
  expect(team.notesOf('ada')).toContain('The model gave an empty answer.')
})

test('finished calls count as turns, and a card that has used them stops', async () => {
  const ran = (toolCallId: string): readonly Move[] => [
    calls({ toolCallId, kind: 'execute', title: `make ${toolCallId}` }),
    calls({ toolCallId, status: 'in_progress' }, 'tool_call_update'),
    calls({ toolCallId, status: 'completed' }, 'tool_call_update'),
  ]
  const { team } = await teamOn({
    'session/prompt': [[...ran('a'), ...ran('b'), { untilCancelled: true }, ends('cancelled')]],
  })
  team.set({ maxTurns: 2 })
  const parked = vi.spyOn(team.office, 'parkAfterTurn').mockResolvedValue()
  team.start('menu')
  await vi.waitFor(() => expect(parked).toHaveBeenCalled())
  expect(parked.mock.calls[0]?.[2].question).toBe('It used its 2 turns. Carry on gives it 2 more.')
  expect(team.office.state.commands.map(({ command }) => command)).toEqual(['make a', 'make b'])
})

test('an edit that is told only afterwards is undone if its diff is the whole file', async () => {
  const edited = (path: string, oldText: string, newText: string, whole: string): readonly Move[] => [
    { write: path, text: whole },
    calls({ toolCallId: path, kind: 'edit', locations: [{ path }] }),
    calls(
      { toolCallId: path, status: 'completed', content: [{ type: 'diff', path, oldText, newText }] },
      'tool_call_update',
    ),
  ]
  const { team } = await teamOn(
    {
      'session/prompt': [
        [...edited('a.txt', 'a\nb', 'a\nB', 'a\nB'), ...edited('b.txt', 'b', 'B', 'a\nB'), ends()],
      ],
    },
    { files: { 'a.txt': 'a\nb', 'b.txt': 'a\nb' } },
  )
  await team.talk('Edit.')
  team.office.undoTurn(team.chat('changes')[0]?.turnId ?? '')
  const texts = ['a.txt', 'b.txt'].map(name => readFileSync(join(team.office.folder, name), 'utf8'))
  expect(texts).toEqual(['a\nb', 'a\nB'])
})

test('a plan that refuses every model is told of, and each is tried once', async () => {
  const availableModels = ['a', 'b', 'c'].map(modelId => ({ modelId }))
  const { team, program } = await teamOn({
    'session/new': [[{ result: { sessionId: 's', models: { currentModelId: 'a', availableModels } } }]],
    'session/set_model': [[{ error: { message: 'No.' } }], [{ result: {} }]],
    'session/prompt': [[says('model_not_found'), ends()]],
  })
  await team.talk('Hello?')
  expect(program.heard('session/set_model').map(({ modelId }) => modelId)).toEqual(['b', 'c'])
  expect(program.heard('session/prompt')).toHaveLength(2)
  expect(team.replies()).toEqual([])
  expect(team.notesOf('ada')).toEqual([expect.stringMatching(/couldn't take this job on your plan\.$/)])
})

test('without a name an agent is back on its program’s own model, and a wrong name is told', async () => {
  const availableModels = ['usual', 'dear'].map(modelId => ({ modelId, name: modelId }))
  const { team, program } = await teamOn({
    'session/new': [[{ result: { sessionId: 's', models: { currentModelId: 'usual', availableModels } } }]],
    'session/set_model': [[{ result: {} }]],
    'session/prompt': [[says('Hello.'), ends()]],
  })
  for (const model of ['dear', undefined, 'daer', 'daer']) {
    team.office.setModel('ada', model)
    await team.talk('Hello?')
  }
  expect(program.heard('session/set_model').map(({ modelId }) => modelId)).toEqual(['dear', 'usual'])
  const told = team.notesOf('ada').filter(text => text.includes('offers no model'))
  expect(told).toEqual([expect.stringMatching(/“daer”, so Ada works on usual\.$/)])
})

test('a session is put on a model that the team allows, or does nothing', async () => {
  const availableModels = ['large', 'small'].map(modelId => ({ modelId }))
  const { team, program } = await teamOn({
    'session/new': [[{ result: { sessionId: 's', models: { currentModelId: 'large', availableModels } } }]],
    'session/set_model': [[{ result: {} }]],
    'session/prompt': [[says('Hello.'), ends()]],
  })
  const allow = (...allowedModels: readonly string[]): void =>
    team.office.setWorkspaceRules({
      teamId: 'bakery',
      denyRules: [],
      maxPermissionMode: 'bypassPermissions',
      allowedModels,
      requireChecks: false,
      allowCodrive: true,
    })
  allow('sonnet', 'Small')
  await team.talk('Hello?')
  expect(program.heard('session/set_model').map(({ modelId }) => modelId)).toEqual(['small'])
  allow('sonnet')
  await team.talk('Hello?')
  expect(program.heard('session/prompt')).toHaveLength(1)
  expect(team.notesOf('ada')).toEqual([expect.stringContaining("Your team's rules allow none of the models")])
})

test("a folder that brings a program's settings starts none until it is trusted", async () => {
  const program = await acpStandIn({ 'session/prompt': [[ends()]] }, 'gemini')
  setEnvironment({ ACP_BIN_DIRS: join(program.bin, '..') })
  const team = await openAcpTeam(
    { runtime: 'gemini' },
    { files: { '.gemini/settings.json': '{}' }, trusted: false },
  )
  await team.talk('Hello?')
  expect(team.notesOf('ada').at(-1)).toContain('once you trust the folder')
  expect(program.heard('start')).toEqual([])

  team.office.act({ type: 'trust_folder', trusted: true })
  await team.talk('Hello?')
  expect(program.heard('start')[0]?.env).toHaveProperty('GEMINI_CLI_TRUST_WORKSPACE', 'true')
})
