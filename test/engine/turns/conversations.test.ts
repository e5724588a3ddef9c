/** What an agent's chat and its tasks cost by their length, and what each knows of the other. */
import { afterEach, expect, test, vi } from 'vitest'
import { HOUR, MINUTE } from '../../../src/shared/basics/durations'
import { hold, scriptedModel, usage } from '../../kit/model'
import { plansOf } from '../../kit/office'
import { openTeam, teamOf } from '../../kit/team'

afterEach(() => void vi.useRealTimers())

test('a job that begins later than an hour after the chat has a conversation of its own, and both hear of the other', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  model.on(({ system }) => system.includes("an agent's final report"), '')
  model.on(/Do cold\./, 'Which colour?')
  let team = await openTeam()
  /** All that Ada's latest turn was told, and what of it is new. */
  const heard = async (): Promise<{ readonly all: string; readonly news: string }> => {
    await team.idle()
    const { body, text = '' } = model.requests.findLast(({ system }) => system.includes('Ada')) ?? {}
    return { all: JSON.stringify(body?.messages), news: text }
  }
  const say = (text: string) => {
    team.office.act({ type: 'send', agentId: 'ada', text })
    return heard()
  }
  const run = async (id: string) => {
    team.start(id)
    await vi.waitFor(() => expect(team.taskOf(id).turnsUsed).toBeGreaterThan(0))
    return heard()
  }
  await say('The door is green.')
  expect((await run('warm')).all).toContain('The door is green.')
  vi.setSystemTime(Date.now() + 2 * HOUR)

  const first = await run('cold')
  expect(first.all).not.toContain('Do warm.')
  expect(first.news).toMatch(/Earlier in your chat[^]*User: The door is green\.\n\nYou: Fine\.[^]*Do cold\./)
  expect(first.news.match(/Fine\./g)).toHaveLength(1)
  await team.taskIs('cold', 'input')
  team = teamOf(await team.reopen())
  vi.setSystemTime(Date.now() + 2 * HOUR)
  team.office.answerCard('cold', 'Blue')
  await team.taskIs('cold', 'done')
  expect((await heard()).all).toContain('Do cold.')

  const talk = await say('What now?')
  expect(talk.all).toContain('Do warm.')
  expect(talk.all).not.toContain('Do cold.')
  expect(talk.news).toContain('- “cold” (done): Fine.')
  expect(talk.news).not.toContain('“warm”')
  expect((await say('And now?')).news).toBe('And now?')
})

test('what comes back by itself costs the same each time, and hears once what was said since', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  const { office, idle } = await openTeam()
  const say = async (text: string): Promise<void> => {
    office.act({ type: 'send', agentId: 'ada', text })
    await idle()
  }
  const sizes: number[] = []
  const run = async (): Promise<string> => {
    office.startJob({
      agentId: 'ada',
      title: 'Mail',
      brief: 'Answer it.',
      startedBy: 'rhythm',
      routineId: 'r',
    })
    await vi.waitFor(() => expect(office.state.tasks.list.at(-1)?.status).toBe('done'))
    const asked = model.requests.findLast(({ text }) => text.includes('Answer it.'))
    sizes.push(asked?.body.messages.length ?? 0)
    await idle()
    return asked?.text ?? ''
  }
  await say('Sign as Ann.')
  expect(await run()).toContain('Sign as Ann.')
  expect(await run()).not.toContain('Sign as Ann.')
  await say('Sign as Bob.')
  const last = await run()
  expect(last).toContain('Sign as Bob.')
  expect(last).not.toContain('Sign as Ann.')
  expect(new Set(sizes).size).toBe(1)
})

test('a report that comes later than an hour after the chat costs none of that, and both hear of the other', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  model.on(({ system }) => system.includes("an agent's final report"), '')
  model.on(/\[Task update\]/, 'Good. The second one is the best.')
  const reading = hold()
  model.on(/finished the task "signs"/, reading, 'Good. The second one is the best.')
  model.on(/mean\?/, 'The blue one.')
  const team = await openTeam()
  const say = async (text: string) => {
    team.office.act({ type: 'send', agentId: 'lead', text })
    await team.idle()
    return model.requests.at(-1)
  }
  const report = async (id: string) => {
    team.start(id)
    await team.taskIs(id, 'done')
    await team.idle()
    return model.requests.findLast(({ text }) => text.includes(`finished the task "${id}"`))
  }
  await say('The door is green.')
  const warm = await report('warm')
  expect(JSON.stringify(warm?.body.messages)).toContain('The door is green.')
  vi.setSystemTime(Date.now() + 2 * HOUR)

  const first = await report('doors')
  expect(first?.text).toMatch(/Earlier in this chat[^]*User: The door is green\.\n\nYou: Fine\.[^]*"doors"/)
  const signs = report('signs')
  await reading.reached
  team.office.act({ type: 'send', agentId: 'lead', text: 'Hang them up.' })
  reading.release()
  const second = await signs
  expect(second?.text).toMatch(/"doors"[^]*You: Good\.[^]*"signs"/)
  expect(JSON.stringify([first?.body.messages, second?.body.messages])).not.toContain('warm')

  const talk = await say('Which one do you mean?')
  expect(JSON.stringify(talk?.body.messages)).toContain('warm')
  expect(talk?.text).toMatch(
    /"doors"[^]*You: Good\.[^]*"signs"[^]*User: Hang them up\.[^]*Which one do you mean\?/,
  )
  expect(talk?.text).not.toContain('The door is green.')
  expect((await say('And who did it?'))?.text).toBe('And who did it?')
})

test.each([
  { cache: 'five minutes', of: { ephemeral_5m_input_tokens: 9000 }, isApart: true },
  { cache: 'an hour', of: { ephemeral_1h_input_tokens: 9000 }, isApart: false },
])(
  'a report ten minutes after a chat that the service remembers for $cache costs no more of that than it has to',
  async ({ of, isApart }) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const model = await scriptedModel()
    const written = { ephemeral_5m_input_tokens: 0, ephemeral_1h_input_tokens: 0, ...of }
    model.on(() => true, usage({ cache_creation_input_tokens: 9000, cache_creation: written }), 'Fine.')
    model.on(({ system }) => system.includes("an agent's final report"), '')
    const team = await openTeam()
    team.office.act({ type: 'send', agentId: 'lead', text: 'The door is green.' })
    await team.idle()
    vi.setSystemTime(Date.now() + 10 * MINUTE)
    team.start('signs')
    await team.taskIs('signs', 'done')
    await team.idle()
    const report = model.requests.findLast(({ text }) => text.includes('finished the task "signs"'))
    expect(report?.body.messages.some(({ role }) => role === 'assistant')).toBe(!isApart)
  },
)

test('a report after a switch of account costs the new one nothing of the chat, which the person goes on with', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  model.on(({ system }) => system.includes("an agent's final report"), '')
  let account = 'ann@example.com'
  const team = await openTeam({ plans: { ...plansOf(), account: () => account } })
  const say = async (text: string) => {
    team.office.act({ type: 'send', agentId: 'lead', text })
    await team.idle()
    return JSON.stringify(model.requests.at(-1)?.body.messages)
  }
  const report = async (id: string) => {
    team.start(id)
    await team.taskIs(id, 'done')
    await team.idle()
    const asked = model.requests.findLast(({ text }) => text.includes(`finished the task "${id}"`))
    return JSON.stringify(asked?.body.messages)
  }
  await say('The door is green.')
  await report('doors')
  expect(await report('lamps')).toContain('doors')

  account = 'ben@example.com'
  const apart = await report('signs')
  expect(apart).toContain('User: The door is green.')
  expect(apart).not.toContain('doors')
  expect(await say('And now?')).toMatch(/doors[^]*signs/)
  // The new account has paid for the chat by now.
  expect(await report('walls')).toContain('doors')
})
