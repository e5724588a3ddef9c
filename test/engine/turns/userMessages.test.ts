/** What people send to agents: files, mentions and answers, and how each gets there. */
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { sideCall } from '../../../src/main/accounts/sideCall'
import { setAppView } from '../../../src/main/basics/appView'
import { DATA_FOLDER } from '../../../src/shared/app/brand'
import { type BoardCard, PARK_OPTIONS, type ParkReason } from '../../../src/shared/board/board'
import type { Upload } from '../../../src/shared/chat/chat'
import { withReply } from '../../../src/shared/chat/reply'
import { approvedNote, LONG_REQUEST_NOTE } from '../../../src/shared/chat/turnNotes'
import { aboutNeed } from '../../../src/shared/focused/needs/items'
import { planToChange } from '../../../src/shared/focused/weekPlan'
import { openBusiness } from '../../kit/business'
import { card } from '../../kit/card'
import { idle, say } from '../../kit/lead'
import { hold, type ModelRequest, scriptedModel, tool } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { openTeam } from '../../kit/team'

/** One pixel. */
const PICTURE =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/**
 * Its data really decodes to an image, and its type is one that the model is shown directly, so it
 * should come up in `shown`.
 */
const picture: Upload = { name: 'logo.png', mime: 'image/png', data: PICTURE }
const pdf: Upload = { name: 'menu.pdf', mime: 'application/pdf', data: btoa('%PDF-1.4') }
/**
 * The empty type is deliberate: it stands in the prompt as "(unknown type)", and the file is
 * offered by its path instead of being shown. The content is six bytes long, which the first test
 * expects back as `size: 6`.
 */
const prices: Upload = { name: 'prices.csv', mime: '', data: btoa('soup,7') }

// The view is set for the whole process, not for one office. Without this reset, a test that
// switches to the developer view would change what counts as a long request in the tests after it.
afterEach(() => setAppView('simple'))

/** The pictures and documents that the model was shown last, in order. */
const shown = (request: ModelRequest | undefined): readonly unknown[] => {
  // Content is either plain text or a list of blocks. Plain text, like a missing request, gives an
  // empty list, so a test that expects files fails on the comparison and not with a thrown error.
  const content = request?.body.messages.findLast(({ role }) => role === 'user')?.content
  return typeof content === 'object' ? content.flatMap(block => ('source' in block ? block.source : [])) : []
}

/**
 * The form in which a file's bytes travel inside a request. The data is compared as it was
 * uploaded, so any change to it on the way would show.
 */
const inline = ({ mime, data }: Upload): object => ({ type: 'base64', media_type: mime, data })

test('an agent sees pictures and PDFs, and opens other files where they were saved', async () => {
  const model = await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  // The path is chosen when the file is saved, so the test can't know it beforehand and takes it
  // from the list in the prompt. If the list has another form, this gives an empty path, the Read
  // finds no prices, and the check on 'soup,7' fails.
  const pathIn = ({ text }: ModelRequest): string =>
    /- (\S+prices\.csv) \(unknown type\)/.exec(text)?.[1] ?? ''
  // The first reply is a function because it needs the request it answers. The second comes after
  // the tool's result, which is why 'soup,7' is looked for in the second request.
  model.replies(request => tool('Read', { file_path: pathIn(request) }), 'Soup is 7.')
  say(opened, '', [picture, pdf, prices])
  await idle(opened)

  const [first, second] = model.requests
  expect(shown(first)).toEqual([inline(picture), inline(pdf)])
  expect(first?.text).toContain('(See attached files.)\n\nAttached files (saved on disk):\n- ')
  expect(second?.text).toContain('soup,7')
  // Reopening shows what was kept. The text is still empty there: "(See attached files.)" is put
  // in for the model only and must not turn up as the person's words. The size is that of the six
  // decoded bytes, not of the eight base64 characters.
  const { office } = await opened.reopen()
  expect(office.chatOf('lead').list[0]).toMatchObject({
    text: '',
    attachments: [{ name: 'logo.png' }, { name: 'menu.pdf' }, { name: 'prices.csv', mime: '', size: 6 }],
  })
})

test('a change that is asked for once a teammate has approved the job is passed on as one, and the owner is told', async () => {
  const model = await scriptedModel()
  model.on(/./, 'Right away.')
  const opened = await openOffice(await temporaryProject(), { isShared: () => true })
  // The card starts in review, so the first request for a change comes before any approval. The
  // same words are sent again once it is done, which leaves the column as the one difference
  // between the two turns.
  opened.office.board.put(card('menu', { title: 'Menu', taskId: 'theirs', column: 'review' }))
  say(opened, `${aboutNeed('Menu')}Make it hotter.`)
  await idle(opened)
  expect(model.requests.at(-1)?.text).not.toContain('was approved')
  opened.office.moveCard('menu', 'done')
  say(opened, `${aboutNeed('Menu')}Make it hotter.`)
  await idle(opened)
  // The model gets the note with its prompt, while the owner reads about the approval in the chat.
  // Both are checked, as either could be lost without the other.
  expect(model.requests.at(-1)?.text).toContain(approvedNote('Menu', undefined))
  expect(opened.office.chatOf('lead').list).toContainEqual(
    expect.objectContaining({ text: expect.stringContaining('“Menu” was approved meanwhile.') }),
  )
})

test('files go into the running turn, and those that wait outlast a restart', async () => {
  const model = await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  const held = hold()
  // The hold stops the turn after its tool call and before its last words, so the picture is sent
  // while the agent is surely at work.
  model.replies(tool('Read', { file_path: 'README.md' }), held, 'It is blue.')
  model.replies('Blue.')
  say(opened, 'Paint it')
  await held.reached
  say(opened, 'Like this', [picture])
  // 'steered' means that the message joined the running turn. The picture has to be in the last
  // request as well, since a steered message could arrive with its text alone.
  expect(opened.office.chatOf('lead').list.at(-1)).toMatchObject({ whileWorking: 'steered' })
  held.release()
  await idle(opened)
  expect(shown(model.requests.at(-1))).toEqual([inline(picture)])

  setAppView('developer')
  // Holding the office keeps the next message in the queue, so there is something left to restore
  // when the office is reopened.
  opened.office.held = true
  say(opened, '- Paint it red\n- Sell it today\n- Tell the press', [picture])
  // This has to be set before the reopening, because the new office starts on the waiting message
  // by itself.
  model.replies('Red.')
  const again = await opened.reopen()
  await vi.waitFor(
    () => expect(again.office.chatOf('lead').list.at(-1)).toMatchObject({ text: 'Red.' }),
    15_000,
  )
  const last = model.requests.at(-1)
  expect(shown(last)).toEqual([inline(picture)])
  // Three list items in the developer view make a long request. The note that says so comes after
  // the list of files, and it has to survive the restart together with the picture.
  expect(last?.text).toContain(`logo.png (image/png)\n${LONG_REQUEST_NOTE}`)
})

test('what a message only quotes isn’t planned as new work', async () => {
  setAppView('developer')
  const { office } = await openOffice(await temporaryProject())
  const things = ['Write the menu', 'Call the printer', 'Post the photo']
  // Asks the office directly, without a turn. The three lines are planned when they are the
  // person's own, and the cases below put the same lines into a quote and into a plan that is to
  // be changed, where just the short sentence after them is new.
  const isPlanned = (text: string): boolean => office.isToBePlanned(office.mustGet('lead'), text)
  expect(isPlanned(things.join('\n'))).toBe(true)
  expect(isPlanned(withReply({ text: things.join('\n') }, 'Yes, do that.'))).toBe(false)
  expect(isPlanned(`${planToChange('The plan', things)}The menu comes last.`)).toBe(false)
})

test('a text brings no file along that it only names, from wherever it is', async () => {
  const model = await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  // The file has to exist where `~` leads. Otherwise its words could never reach the model, and
  // the last check would pass for the wrong reason.
  const file = join(process.env.HOME ?? '', 'wishes.txt')
  await writeFile(file, 'A red bicycle')
  const held = hold()
  model.replies(held, 'Done.')
  for (const reply of ['Done.', 'Done.', 'Done.']) model.replies(reply)
  // Four ways lead to the model, and each carries a mention of the file: a message that starts a
  // turn, one sent into a running turn, a question from the team's chat and a side call. The
  // second uses the full path in quotes, the others the short form.
  say(opened, 'An issue says: see @~/wishes.txt for more')
  await held.reached
  say(opened, `And @"${file}"`)
  held.release()
  await idle(opened)
  const asked = { channelId: 'c', channelName: 'everyone', from: 'Ben', context: '' }
  opened.office.act({ type: 'chat_ask', agentId: 'lead', text: 'What is in @~/wishes.txt ?', ...asked })
  // Waits for the request first, because the office may still count as idle just after `act`,
  // before the turn has begun.
  await vi.waitFor(() => expect(model.requests.at(-1)?.text).toContain('What is in'))
  await idle(opened)
  await sideCall('brief', 'You write briefs.', 'Say it as @~/wishes.txt does')

  // Joins the bodies of all requests, so one search covers the four ways, wherever in a request
  // the text may stand.
  const told = JSON.stringify(model.requests.map(({ body }) => body))
  // Shows that each text did arrive. Without this, the check below would also pass if a message
  // had never been sent.
  for (const words of ['see @~/wishes.txt', 'And @', 'in @~/wishes.txt', 'as @~/wishes.txt']) {
    expect(told).toContain(words)
  }
  expect(told).not.toContain('red bicycle')
})

test('what the person writes while an agent answers the team’s chat is answered apart from that', async () => {
  const model = await scriptedModel()
  const project = await temporaryProject()
  const opened = await openOffice(project)
  const held = hold()
  // The reply names a file by its full path. What is posted to the team has just `hours.md`, so
  // the folder on the person's machine stays out of the shared chat.
  model.replies(held, `We open at noon, says ${project.folder}/hours.md.`)
  model.replies('Your rent is 900.')
  const asked = { channelId: 'c', channelName: 'everyone', from: 'Ben', context: '' }
  opened.office.act({ type: 'chat_ask', agentId: 'lead', text: 'When do we open?', ...asked })
  await held.reached
  // Sent while the answer to the team is still being written. If it were steered into that turn,
  // the reply about the rent would be posted to everyone.
  say(opened, 'What is my rent?')
  held.release()
  await expect
    .poll(() => opened.office.chatOf('lead').list.at(-1))
    .toMatchObject({ text: 'Your rent is 900.' })
  await idle(opened)
  // Collects everything posted to the team. The exact comparison with one text proves both that
  // the question was answered and that the rent stayed in the person's own chat.
  const posted = opened.events.flatMap(event => (event.type === 'chat_reply' ? event.text : []))
  expect(posted).toEqual(['We open at noon, says hours.md.'])
})

// Each row gives the view, whether the manager is alone, and whether a plan is expected. Just one
// pairing goes without: the simple view with a manager who has no team yet.
test.each([
  ['simple', true, false],
  ['simple', false, true],
  ['developer', true, true],
] as const)(
  'in the %s view, with a manager who is alone: %s, a long message gets a plan: %s',
  async (view, isNew, planned) => {
    const { office } = await openBusiness({ held: true, isNew })
    setAppView(view)
    const text = 'I sell bread.\nMake a flyer.\nMore bookings.'
    office.act({ type: 'send', agentId: 'lead', text })
    // The comments on a pull request are all to be dealt with on its branch.
    office.act({ type: 'send', agentId: 'lead', text, newTopic: true, noPlan: true })
    // The office is held, so both messages are still queued and can be read. A plan shows as an
    // `appNote` on the message. The second has the same text but `noPlan`, so it gets none in any
    // row.
    expect(office.mustGet('lead').queue.map(({ appNote }) => Boolean(appNote))).toEqual([planned, false])
  },
)

test('a message goes without a file that can’t be saved, and says so', async () => {
  const project = await temporaryProject()
  const opened = await openOffice(project)
  // A plain file takes the place of the uploads folder, so nothing can be saved inside it. The
  // folder has to go first, since a file can't be written over it, and `force` covers the case
  // that it isn't there.
  await rm(join(project.folder, DATA_FOLDER, 'uploads'), { recursive: true, force: true })
  await project.write({ [`${DATA_FOLDER}/uploads`]: 'in the way' })
  vi.spyOn(console, 'error').mockReturnValue()
  opened.office.held = true
  say(opened, 'Read this', [pdf])
  // With its file lost and no text, nothing is left of this message. So the chat shows one message
  // and two notes, and the queue holds just 'Read this'.
  say(opened, '', [pdf])
  const lost = {
    kind: 'note',
    text: expect.stringMatching(/^“menu\.pdf” couldn't be saved \(\w+\), so .+ didn't get it\.$/),
  }
  expect(opened.office.chatOf('lead').list).toMatchObject([{ text: 'Read this' }, lost, lost])
  expect(opened.office.mustGet('lead').queue).toMatchObject([{ prompt: 'Read this' }])
})

test('the person’s words answer the card that asked last, and nothing else does', async () => {
  const { office } = await openOffice(await temporaryProject())
  office.held = true
  const answers: string[] = []
  // Records answers instead of carrying them out. The cards therefore stay parked after an answer,
  // and the later steps rely on that: 'new' is still asking when the next messages are sent.
  office.answerCard = (id, answer) => void answers.push(`${id}: ${answer}`)
  // Puts a stopped task and its card in place directly. `since` decides which card asked last, so
  // the order of the calls doesn't matter.
  const park = (id: string, reason: ParkReason, since: number, question = 'Which?'): void => {
    const parked: BoardCard = {
      ...card(id),
      assignee: 'lead',
      taskId: id,
      needsInput: { reason, question, since, options: PARK_OPTIONS },
    }
    office.state.tasks.put({
      id,
      agentId: 'lead',
      title: id,
      brief: '',
      status: 'input',
      createdAt: 1,
      updatedAt: 1,
    })
    office.board.put(parked)
  }
  // These three have the highest `since` of all, yet a greeting must not be taken as an answer to
  // any of them. They stay parked, so they also test every later message.
  park('limit', 'usage-limit', 9)
  park('branch', 'branch', 8)
  park('day', 'budget', 7, "Paused: today's $5 budget is used.")
  office.sendUserMessage('lead', 'Hi')
  expect(answers).toEqual([])

  // Whatever they ask of a card that the app has stopped, only its buttons have it go on.
  park('job', 'budget', 2, 'It reached its $5.00 budget. Retry gives it another $5.00.')
  park('prices', 'review', 2, 'The checker sent it back 3 times.')
  // The question is queued as a message. 'Carry on' is the label of a button, and it reaches
  // 'prices', although 'job' stopped at the same time and the three above later.
  for (const text of ['Why did that cost so much?', 'Carry on']) office.sendUserMessage('lead', text)
  expect(answers).toEqual(['prices: Carry on'])
  park('old', 'asked', 1)
  park('new', 'asked', 3)
  // Goes to 'new', which asked at 3, and not to 'old' at 1 or to the stops at 7 to 9, which aren't
  // questions from the agent.
  office.sendUserMessage('lead', 'The red one')
  // This and the next three messages each differ from a plain one in a single way: someone else
  // wrote it, it brings a file, it asks for an explanation, or it opens a new topic. Each is
  // enough to keep it from being an answer.
  office.sendUserMessage('lead', 'The green one', { driver: 'ann' })
  office.sendUserMessage('lead', 'This one', { uploads: [picture] })
  office.sendUserMessage('lead', '> Which?', { clarify: true })
  office.act({ type: 'send', agentId: 'lead', text: 'Why this line?', newTopic: true })
  expect(answers).toEqual(['prices: Carry on', 'new: The red one'])
  // The six are 'Hi', the question about the cost, and the four messages above. 'Carry on' and
  // 'The red one' went to cards and so never entered the queue.
  expect(office.mustGet('lead').queue).toHaveLength(6)

  const { id } = office.addMessage('lead', { kind: 'note', text: 'Which?', needs: { taskId: 'old' } })
  // A reply that quotes a note goes to the card the note belongs to, here 'old', even though 'new'
  // asked later. The quote is taken off, so the card gets just 'The blue one'.
  const reply = `> [Note](#msg-${id}):\n> Which?\n\nThe blue one`
  office.sendUserMessage('lead', reply)
  expect(answers.at(-1)).toBe('old: The blue one')
  // What they add to it later isn't for the card that still asks.
  office.board.delete('old')
  // With its card gone, the same reply becomes the seventh message in the queue. It must not fall
  // through to 'new', whose question it doesn't answer.
  office.sendUserMessage('lead', reply)
  expect(office.mustGet('lead').queue).toHaveLength(7)

  office.act({ type: 'clear', agentId: 'lead' })
  // After a clear, the person starts afresh: the answers stay at three, and the seven earlier
  // messages are gone from the queue.
  office.sendUserMessage('lead', 'Write a poem')
  expect(answers).toHaveLength(3)
  expect(office.mustGet('lead').queue).toMatchObject([{ prompt: 'Write a poem' }])
})

test('an agent that waits for an answer to its question reads what the person writes in the chat', async () => {
  const model = await scriptedModel()
  const opened = await openOffice(await temporaryProject())
  const options = ['Red', 'Blue'].map(label => ({ label, description: 'A colour' }))
  const question = { question: 'Which colour?', header: 'Colour', options, multiSelect: false }
  model.replies(tool('AskUserQuestion', { questions: [question] }), 'Green it is.')
  say(opened, 'Paint it')
  // An open question is kept among the permissions. The message has to wait for it, or it would
  // merely be steered into the turn.
  await vi.waitFor(() => expect(opened.office.permissions.size).toBe(1))
  // Fits neither option. The words themselves must reach the agent, the same turn goes on with
  // them, and the question is closed.
  say(opened, 'Neither, make it green')
  await idle(opened)
  expect(opened.office.lastReply('lead')).toBe('Green it is.')
  expect(model.requests.at(-1)?.text).toContain('Neither, make it green')
  expect(opened.office.permissions.size).toBe(0)
})

test('what isn’t meant as an answer leaves a card its question', async () => {
  const model = await scriptedModel()
  const team = await openTeam()
  const { office } = team
  const options = ['Red', 'Blue'].map(label => ({ label, description: 'A colour' }))
  const question = { question: 'Which colour?', header: 'Colour', options, multiSelect: false }
  // Answers whatever the narrower patterns below don't match.
  model.on(/./, 'Noted.')
  model.on(/Do door/, tool('AskUserQuestion', { questions: [question] }), 'Painted.')
  model.on(/Why this line/, 'Because.')
  model.on(/What is blue/, 'A colour.')
  team.start('door')
  await vi.waitFor(() => expect(office.permissions.size).toBe(1))

  // A new topic waits in the queue, and the question stays open for a real answer.
  office.act({ type: 'send', agentId: 'ada', text: 'Why this line?', newTopic: true })
  expect(office.permissions.size).toBe(1)
  expect(team.queueOf('ada')).toEqual(['Why this line?'])
  // Nor is it one to ask first what something means. The agent has to be free for that.
  office.act({ type: 'send', agentId: 'ada', text: 'What is blue?', clarify: true })
  await team.taskIs('door', 'input')
  expect(team.cardOf('door').needsInput).toMatchObject({
    question: 'Had a question for you, and you wanted something explained first.',
    options: ['Back to To do', 'Stop, unfinished'],
    pending: { input: { questions: [question] } },
  })
  await team.idle()
  const said = office
    .chatOf('ada')
    .list.flatMap(message => (message.kind === 'assistant' ? message.text : []))
  // `[^]*` also spans line breaks. The order matters: the new topic was sent first and is answered
  // first.
  expect(said.join()).toMatch(/Because\.[^]*A colour\./)
})

test('mentions name agents, and files of the project that exist', async () => {
  const project = await temporaryProject({ files: { 'docs/menu.md': '', 'my.md': '' } })
  const { office } = await openOffice(project)
  const lead = office.mustGet('lead')
  // The name has a space, which a mention leaves out.
  lead.info = { ...lead.info, name: 'Maya Lind' }
  const files = 'Files mentioned (read them as needed):'
  // Each pair has a message and what is added to it. Names and ids match in any case, and naming
  // an agent twice lists it twice. Punctuation after a path is dropped, folders count as well, and
  // files come before agents. Paths outside the project, missing files, an @ inside a word and
  // slash commands add nothing.
  const cases: readonly (readonly [string, string])[] = [
    ['Ask @mayalind, or @LEAD.', 'Agents mentioned: Maya Lind (id `lead`), Maya Lind (id `lead`)'],
    [
      '(@none.md) @my.md: and @docs/menu.md!',
      `${files}\n- ${project.folder}/my.md\n- ${project.folder}/docs/menu.md`,
    ],
    ['@MayaLind @docs', `${files}\n- ${project.folder}/docs\n\nAgents mentioned: Maya Lind (id \`lead\`)`],
    ['@../ @/etc/passwd @none.md @... a@my.md @', ''],
    ['/review @my.md', ''],
  ]
  for (const [text, named] of cases) {
    // The filter drops an empty addition, so such a message must come back unchanged, with no
    // blank lines at its end.
    expect(office.expandMentions(text)).toBe([text, named].filter(Boolean).join('\n\n'))
  }
})
