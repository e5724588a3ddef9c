/** The whole road of cards, with real Claude Code: from the person's wish to the lead's answer. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { hold, type ModelRequest, scriptedModel, tool } from '../../kit/model'
import { openTeam, propose } from '../../kit/team'

test('the lead proposes, the person decides, the hires work side by side, and the lead reports', async () => {
  const model = await scriptedModel()
  const team = await openTeam()
  const { office } = team
  const write = (file: string) => tool('Write', { file_path: join(office.folder, file), content: 'Soup' })
  const done = tool('mcp__workspace__finish_card', { status: 'done' })
  // A hold stops a scripted turn at its place: reached tells that the turn got there, release lets
  // it go on.
  const [adaWorks, benWorks] = [hold(), hold()]
  model.on(
    /We need a menu and a poster/,
    [
      propose('ada', 'Menu', 'menu.md'),
      propose('ben', 'Poster', 'poster.md'),
      propose('ben', 'Jingle', 'song.txt'),
    ],
    'Three drafts are waiting for you.',
  )
  model.on(
    /New task from Lead: Menu/,
    'Starting.',
    adaWorks,
    tool('mcp__workspace__ask_user', { question: 'Soup or fish?', options: ['Soup', 'Fish'] }),
  )
  model.on(/Their answer: Soup/, write('menu.md'), done, 'The menu has soup.')
  // The pattern needs "In blue.", so this answer comes only if the person's change to the draft
  // reaches Ben. His hold is never released, which keeps him at work until he is stopped.
  model.on(/New task from Lead: Poster[^]*In blue\./, 'Starting.', benWorks, 'Never said.')
  model.on(/Poster[^]*From the earlier run/, write('poster.md'), done, 'The poster is blue.')
  // The lead answers with the updates it finds in the request, joined by semicolons, so its chat
  // shows which news reached it and in which turn.
  model.on(/\[Task update\]/, ({ text }: ModelRequest) =>
    Array.from(text.matchAll(/\[Task update\] (.*) \(id/g), ([, update]) => update).join('; '),
  )

  office.act({ type: 'send', agentId: 'lead', text: 'We need a menu and a poster.' })
  await vi.waitFor(() => expect(office.lastReply('lead')).toBe('Three drafts are waiting for you.'))
  expect(model.requests[0]?.tools).toEqual(
    expect.arrayContaining(['mcp__office__propose_task', 'mcp__workspace__board_list']),
  )
  const [menu = '', poster = '', jingle = ''] = office.state.tasks.list.map(({ id }) => id)
  // Proposals are drafts in the task list; no card exists before the person decides.
  expect(office.board.size).toBe(0)

  office.act({ type: 'task_decision', taskId: menu, approve: true })
  office.act({ type: 'task_draft', taskId: poster, draft: { solution: 'In blue.' } })
  office.act({ type: 'task_decision', taskId: poster, approve: true })
  office.act({ type: 'task_decision', taskId: jingle, approve: false })
  // Two approvals make two cards, and the declined Jingle makes none.
  const [menuCard = '', posterCard = '', ...others] = office.board.list.map(({ id }) => id)
  expect(others).toEqual([])
  // Both hires must reach their holds before either is released. If one waited for the other to
  // finish, this would never resolve.
  await Promise.all([adaWorks.reached, benWorks.reached])

  adaWorks.release()
  office.act({ type: 'stop', agentId: 'ben' })
  await Promise.all([team.taskIs(menuCard, 'input'), team.taskIs(posterCard, 'failed')])
  expect(team.cardOf(menuCard).needsInput).toMatchObject({
    question: 'Soup or fish?',
    options: ['Soup', 'Fish'],
  })
  // A stopped run fails the task but puts its card back in To do, where it can be tried again.
  expect(team.cardOf(posterCard).column).toBe('todo')

  // A plain chat message to Ada serves as the answer to her open question.
  office.act({ type: 'send', agentId: 'ada', text: 'Soup' })
  // The retry names the task, not the card, and the same card is then expected to end as done.
  office.act({ type: 'task_retry', taskId: poster })
  await Promise.all([team.taskIs(menuCard, 'done'), team.taskIs(posterCard, 'done')])
  await team.idle()
  expect(office.board.list.map(({ column }) => column)).toEqual(['done', 'done'])
  expect(['menu.md', 'poster.md'].filter(file => existsSync(join(office.folder, file)))).toHaveLength(2)
  // Three messages are the first answer plus two turns for three updates, so one turn must carry
  // two of them.
  const said = office
    .chatOf('lead')
    .list.flatMap(message => (message.kind === 'assistant' ? message.text : []))
  // What the person stopped is no reason for a turn of its own: the lead hears of it with the next one.
  expect(said).toHaveLength(3)
  // Each report is read apart from the chat, behind the news before it.
  expect([...new Set(said.slice(1).join('; ').split('; '))].toSorted()).toEqual([
    'Ada finished the task "Menu"',
    'Ben failed the task "Poster"',
    'Ben finished the task "Poster"',
  ])
  // Searches every request sent to the model, since the wording of the news isn't shown in the
  // lead's answers.
  const heard = (news: RegExp): boolean => model.requests.some(({ text }) => news.test(text))
  expect(heard(/The user declined the task "Jingle"\./)).toBe(true)
  expect(heard(/failed the task "Poster".*\n\nThe user stopped it\./)).toBe(true)
})

test('a card waits for another in the middle of its work, and goes on with what that one left', async () => {
  const model = await scriptedModel()
  const team = await openTeam()
  const benWorks = hold()
  // The note's body must turn up in the prompt that wakes the waiting card, next to Ben's report.
  const note = { title: 'Trap', body: 'Prices are in cents.' }
  // Ben is held before he finishes, so that the prices card is still open when the other one asks
  // to wait for it.
  model.on(
    /Do prices\./,
    'So.',
    benWorks,
    tool('mcp__workspace__finish_card', { status: 'done', note }),
    'Priced.',
  )
  model.on(/Do menu\./, tool('mcp__workspace__wait_for', { cardIds: ['prices'], reason: 'The prices' }))
  model.on(/prices is done\. Pick up[^]*Their report:\nPriced\.[^]*Prices are in cents\./, 'Written.')
  model.on(/\[Task update\]/, 'Good.')
  // With a person as reviewer, the finished task leaves its card short of Done, which is the state
  // the wait has to see through.
  team.start('prices', { assignee: 'ben', reviewer: 'person:Robin' })
  team.start('menu')
  await team.taskIs('menu', 'waiting')
  benWorks.release()
  await team.taskIs('prices', 'done')
  // Letting the team come to rest first gives a wrong early wake-up the time to show itself.
  await team.idle()
  // Work in Review isn't done yet.
  expect(team.cardOf('menu')).toMatchObject({ column: 'doing', waiting: { label: 'Waiting on Ben: prices' } })
  // The person's move to Done is what ends the wait and starts the menu card's second turn.
  team.office.act({ type: 'card_move', id: 'prices', column: 'done' })
  await team.taskIs('menu', 'done')
  expect(team.taskOf('menu').result).toBe('Written.')
  await team.idle()
})
