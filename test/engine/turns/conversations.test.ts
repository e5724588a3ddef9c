/** What an agent's chat and its tasks cost by their length, and what each knows of the other. */
import { expect, test, vi } from 'vitest'
import { hold, scriptedModel } from '../../kit/model'
import { openTeam, teamOf } from '../../kit/team'

test('a task has a conversation of its own to its last turn, and the chat and it hear of one another', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  // Requests for a report have a system prompt of their own. This later rule keeps them from
  // getting “Fine.”, which would mix with the replies that the test counts.
  model.on(({ system }) => system.includes("an agent's final report"), '')
  model.on(/Do signs\./, 'Which colour?')
  model.on(/Blue/, 'Painted.\n\nThey hang outside.')
  let team = await openTeam()
  /** All that Ada's latest turn was told, and what of it is new. */
  const heard = async (): Promise<{ readonly all: string; readonly news: string }> => {
    // The team must be idle first, or the latest request could still be on its way. `findLast`
    // goes by Ada's name in the system prompt, because other agents and helper requests use the
    // same model.
    await team.idle()
    const { body, text = '' } = model.requests.findLast(({ system }) => system.includes('Ada')) ?? {}
    // `all` is JSON, in which a line break is the two characters \n, while `news` is plain text.
    // Patterns that span lines therefore go against `news`.
    return { all: JSON.stringify(body?.messages), news: text }
  }
  const say = (text: string) => {
    team.office.act({ type: 'send', agentId: 'ada', text })
    return heard()
  }
  await say('The door is green.')
  team.start('signs')
  await team.taskIs('signs', 'input')
  const { news } = await heard()
  // `[^]*` also matches line breaks, which a dot would not. The order counts: first what was said
  // in the chat, then the task.
  expect(news).toMatch(/Earlier in your chat[^]*User: The door is green\.\n\nYou: Fine\.[^]*Do signs\./)
  // One “Fine.” means that the chat's exchange is told to the task once and not repeated.
  expect(news.match(/Fine\./g)).toHaveLength(1)
  // The restart comes between the question and its answer, so the task can know “Do signs.”
  // afterwards just by going on in its saved conversation.
  team = teamOf(await team.reopen())
  team.office.answerCard('signs', 'Blue')
  await team.taskIs('signs', 'done')
  expect((await heard()).all).toContain('Do signs.')

  const talk = await say('What now?')
  expect(talk.all).toContain('The door is green.')
  // The chat hears the outcome of the task in one entry, and not the prompt that the task ran on.
  expect(talk.all).not.toContain('Do signs.')
  expect(talk.news).toContain('- “signs” (done): Painted.\n\nThey hang outside.')
  // Strict equality shows that the news of the task was used up by the turn before: this one gets
  // the person's words and nothing else.
  expect((await say('And now?')).news).toBe('And now?')

  /** Says something and ends that before Ada has read it. */
  const endUnread = async (type: 'stop' | 'clear', text: string): Promise<void> => {
    team.office.act({ type: 'send', agentId: 'ada', text })
    // Asking every millisecond catches the short time in which Ada works but hasn't read the
    // message. At a slower pace the scripted reply could be there first.
    await vi.waitFor(() => expect(team.office.mustGet('ada').info.status).toBe('working'), { interval: 1 })
    team.office.act({ type, agentId: 'ada' })
    await team.idle()
  }
  await endUnread('stop', 'Write the menu for Saturday.')
  // Here the dot is wanted, as it doesn't cross lines: the note on the stopped message is a single
  // line, and the new message follows after a blank one.
  expect((await say('No, for Sunday.')).news).toMatch(
    /stopped you.*menu for Saturday\.\)\n\nNo, for Sunday\.$/,
  )
  expect((await say('And now?')).news).toBe('And now?')
  // A stopped message would be retold with the next one, as the lines above show. The clear that
  // follows drops this memory too, so neither Monday nor Tuesday comes up again.
  await endUnread('stop', 'Write the one for Monday.')
  await endUnread('clear', 'No, for Tuesday.')
  expect((await say('Good morning.')).all).not.toMatch(/Monday|Tuesday/)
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
    // Each run is the same job with the same `routineId`, so differences between the requests come
    // from what was said in the chat.
    office.startJob({
      agentId: 'ada',
      title: 'Mail',
      brief: 'Answer it.',
      startedBy: 'rhythm',
      routineId: 'r',
    })
    await vi.waitFor(() => expect(office.state.tasks.list.at(-1)?.status).toBe('done'))
    const asked = model.requests.findLast(({ text }) => text.includes('Answer it.'))
    // The number of messages in the request stands for its cost. It would grow from run to run if
    // a run carried on the conversation of the one before.
    sizes.push(asked?.body.messages.length ?? 0)
    await idle()
    return asked?.text ?? ''
  }
  await say('Sign as Ann.')
  // Traced over three runs: the first hears of Ann, the second of nothing new, the third of Bob
  // alone. Each remark is told once, to the next run after it.
  expect(await run()).toContain('Sign as Ann.')
  expect(await run()).not.toContain('Sign as Ann.')
  await say('Sign as Bob.')
  const last = await run()
  expect(last).toContain('Sign as Bob.')
  expect(last).not.toContain('Sign as Ann.')
  // A set with one element means that the three sizes are equal, although the chat has grown
  // between the runs.
  expect(new Set(sizes).size).toBe(1)
})

test('a report costs nothing of its lead’s chat, and both hear of the other', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  model.on(({ system }) => system.includes("an agent's final report"), '')
  model.on(/\[Task update\]/, 'Good. The second one is the best.')
  const reading = hold()
  // This rule comes after the general one for task updates and wins over it for “signs”, so the
  // lead's reading of that report can be held while the person writes.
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
    // `find` takes the first request that names the finished task, which is the one where the lead
    // reads the report. Later requests may quote it.
    return model.requests.find(({ text }) => text.includes(`finished the task "${id}"`))
  }
  await say('The door is green.')
  const first = await report('doors')
  expect(first?.text).toMatch(/Earlier in this chat[^]*User: The door is green\.\n\nYou: Fine\.[^]*"doors"/)
  // Not awaited yet, since the report can't end before `reading` is released below. Awaiting it
  // here would block the test for good.
  const signs = report('signs')
  await reading.reached
  team.office.act({ type: 'send', agentId: 'lead', text: 'Hang them up.' })
  reading.release()
  const second = await signs
  // The second report knows of the first one and of the lead's answer to it, in that order,
  // although each is read in a conversation of its own.
  expect(second?.text).toMatch(/"doors"[^]*You: Good\.[^]*"signs"/)
  // A request without any assistant message carries no earlier conversation, which is what keeps
  // the reports from paying for the chat.
  for (const asked of [first, second])
    expect(asked?.body.messages.every(({ role }) => role !== 'assistant')).toBe(true)

  // Written while the lead read that, it waits for the chat, which knows what it is about.
  const talk = model.requests.find(({ text }) => text.includes('Hang them up.'))
  expect(talk?.text).toMatch(/"doors"[^]*You: Good\.[^]*"signs"[^]*Hang them up\.$/)
  // The chat's own conversation already holds this line, so it isn't told again as news.
  expect(talk?.text).not.toContain('The door is green.')
  expect((await say('Which one do you mean?'))?.text).toBe('Which one do you mean?')
})

test('after a quit a reply goes on in the chat, and news apart from it', async () => {
  const model = await scriptedModel()
  model.on(() => true, 'Fine.')
  model.on(({ system }) => system.includes("an agent's final report"), '')
  // Neither rule has a reply after its hold, and the holds are never released, so a quit is sure
  // to find these turns unfinished.
  const [painting, reading] = [hold(), hold()]
  model.on(/Paint it/, painting)
  model.on(/finished the task "signs"/, reading)
  // Registered last so that it wins: the resumed request names the finished task as well, and
  // would otherwise run into the `reading` hold again.
  model.on(/You were interrupted|What now/, 'Fine.')
  let team = await openTeam()
  const goOn = async () => {
    // The number of requests so far is also the index of the first one after the restart, which is
    // read below.
    const before = model.requests.length
    team = teamOf(await team.reopen())
    await vi.waitFor(() => expect(model.requests.length).toBeGreaterThan(before))
    await team.idle()
    const { body, text = '' } = model.requests[before] ?? {}
    expect(text).toContain('You were interrupted')
    // An assistant message in the request shows that the turn goes on in a conversation with a
    // past. Without one it started from nothing.
    return { text, hasTalk: body?.messages.some(({ role }) => role === 'assistant') }
  }
  const say = (text: string): void => team.office.act({ type: 'send', agentId: 'lead', text })
  say('The door is green.')
  await team.idle()
  say('Paint it')
  await painting.reached
  expect(await goOn()).toMatchObject({ hasTalk: true })

  team.start('signs')
  await reading.reached
  expect(await goOn()).toEqual({ text: expect.stringContaining('finished the task "signs"'), hasTalk: false })
  say('What now?')
  await team.idle()
  const talk = model.requests.at(-1)
  // The chat hears of the report with the next message, and still has “Paint it” from before both
  // restarts.
  expect(talk?.text).toContain('finished the task "signs"')
  expect(JSON.stringify(talk?.body.messages)).toContain('Paint it')
})
