/** The tools that every agent gets, called as another program would. */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { REVIEW_READ_TOOLS, REVIEW_REFUSED } from '../../../src/main/office/tools/workspaceServer'
import { cardPreview } from '../../../src/shared/focused/jobs/jobTexts'
import { openHeldTeam } from '../../kit/heldTurns'
import { openTeam, type Team } from '../../kit/team'

const BRIEF = {
  problem: 'No menu.',
  solution: 'Write one.',
  doneWhen: 'It is up.',
  files: [],
  scope: 'project',
}

let team: Team
let ada: Awaited<ReturnType<Team['toolsOf']>>
// A turn is begun for Ada before each test because her tools change nothing between turns.
beforeEach(async () => {
  team = await openTeam({ held: true })
  ada = await team.toolsOf('ada')
  await team.beginTurn('ada')
})

/**
 * For answers that are data. A refusal starts with ✗ and is no JSON, so it fails here at once.
 */
const json = async (name: string, input?: Record<string, unknown>): Promise<unknown> =>
  JSON.parse(await ada.call(name, input))

test('each agent gets its tools, in order and with their marks', async () => {
  // A question mark stands for a tool that only reads, an exclamation mark for one that is always
  // loaded. Joined into one text, the list also fixes the order.
  const marked = (await ada.list()).map(
    ({ name, annotations, _meta: meta }) =>
      `${name}${annotations?.readOnlyHint ? '?' : ''}${meta?.['anthropic/alwaysLoad'] ? '!' : ''}`,
  )
  expect(marked.join(' ')).toBe(
    'board_list?! board_add_card! board_update_card! notes_list? notes_read? notes_search? notes_write! ' +
      'doc_create doc_update doc_list? doc_read? start_checklist! remember! ask_it! changelog_add changelog_read? ' +
      'wait_for! claim_files! ask_user! finish_card! run_checks! view_screenshots?! update_area_note',
  )
  const remote = await openTeam({ runner: () => ({ host: 'box', folder: '/work' }) })
  const names = (await (await remote.toolsOf('lead')).list()).map(({ name }) => name)
  // With a runner on another computer, the tools that follow `finish_card` in the full list are
  // gone: running checks, viewing screenshots and updating the area note.
  expect(names.slice(-2)).toEqual(['ask_user', 'finish_card'])
})

test('a request to IT starts a turn of its own', async () => {
  expect(await ada.call('ask_it', { request: 'Connect the till.' })).toMatch(/^IT has it\./)
  expect(team.queueOf('it')).toEqual([expect.stringMatching(/^Ada asked you to help[^]*Connect the till\./)])
})

test('nothing changes in a review, after Stop, or between turns', async () => {
  const add = (): Promise<string> => ada.call('board_add_card', { title: 'Menu', ...BRIEF })
  const agent = team.office.mustGet('ada')
  team.put('c')
  await team.beginTurn('ada', { reviewCardId: 'c' })
  expect(await add()).toBe(`✗ ${REVIEW_REFUSED}`)
  expect(await ada.call('board_list')).toContain('"id": "c"')
  // Checks that the names in the set are those of real tools. A tool that was renamed in one place
  // would otherwise be refused in reviews without anyone noticing.
  expect((await ada.list()).filter(({ name }) => REVIEW_READ_TOOLS.has(name))).toHaveLength(
    REVIEW_READ_TOOLS.size,
  )
  await team.beginTurn('ada')
  // The signal has fired, but the agent still has its turn, as just after Stop. Further down both
  // are taken away, as between turns. Either one must be enough for a refusal.
  agent.abort?.abort()
  expect(await add()).toMatch(/^✗ Your turn has ended/)
  Object.assign(agent, { turn: undefined, abort: undefined })
  expect(await add()).toMatch(/^✗ Your turn has ended/)
  expect(team.office.board.size).toBe(1)
})

test('what is outside input gets a refusal: wrong shapes, another project’s ids, paths that lead out', async () => {
  const other = await openTeam()
  const { id } = other.office.saveNote({ title: 'Theirs', body: 'Secret' })
  other.put('theirs')
  const answers = await Promise.all([
    ada.call('board_update_card', { id: 7 }),
    ada.call('wait_for', { cardIds: [], reason: '' }),
    ada.call('board_update_card', { id: 'theirs', title: 'Mine' }),
    ada.call('changelog_add', { title: 'A', body: 'B', cardId: 'theirs' }),
    ada.call('notes_read', { id }),
    ada.call('doc_update', { id, body: '' }),
    ada.call('doc_read', { id: '../agents/lead' }),
  ])
  // Keeps the answers that are not refusals, so a failure shows what got through.
  expect(answers.filter(answer => !answer.startsWith('✗ '))).toEqual([])
  // An id that no note has is not used as a file name: the note is saved under a fresh id of eight
  // characters.
  expect(await ada.call('notes_write', { id: '../../out', title: 'A', body: 'B' })).toMatch(
    /^Saved team note \w{8}\.$/,
  )
  expect(await ada.call('run_checks', { files: ['../x.ts', 'a.ts$(touch out)'] })).toContain('Left out')
  // `out` would be there if a shell had run the second file name, and `out.md` if the note's id
  // had been taken as a path.
  expect(['out', 'out.md'].filter(file => existsSync(join(team.office.folder, file)))).toEqual([])
})

test('of a long board, the open cards and the latest of those in Done fit into one answer', async () => {
  // Each tenth card is open, which makes 100 in To do and 900 in Done. The highest order in Done
  // belongs to c999, so that is the one that must not be left out.
  for (let at = 0; at < 1000; at++) team.put(`c${at}`, { column: at % 10 ? 'done' : 'todo', order: at })
  const [, todo, , , done] = (await json('board_list')) as readonly { readonly cards: readonly unknown[] }[]
  expect((await ada.call('board_list')).length).toBeLessThan(80_000)
  expect(todo?.cards).toHaveLength(100)
  expect(done?.cards.at(-1)).toMatchObject({ id: 'c999' })
  // The number left out and the cards shown have to add up to 900.
  expect(done).toMatchObject({
    leftOut: `${900 - (done?.cards.length ?? 0)} more are too many for one list. Filter to see them.`,
  })
})

test('the board is listed by column, and a card that is there already isn’t added again', async () => {
  // Without a filter the five columns come back even when they are empty. With one, the answer is
  // a plain list of cards, and a null filter counts as left out.
  expect(await json('board_list')).toHaveLength(5)
  expect(await json('board_list', { column: 'done', text: null })).toEqual([])
  const add = (more: object = {}): Promise<string> =>
    ada.call('board_add_card', { title: 'Write the lunch prices', ...BRIEF, context: 'In French.', ...more })
  await add({ assignee: 'ben', size: 'small' })
  const id = team.office.board.list[0]?.id
  // An id goes before the column: the card is in To do and is found all the same. The answer is
  // then the card itself, with its full brief.
  expect(await json('board_list', { id, column: 'done' })).toMatchObject({
    assignee: 'ben',
    brief: expect.stringContaining('## Context\n\nIn French.'),
  })
  expect(await add({ title: 'Lunch price' })).toMatch(
    /^Not added: it looks like card \w+ “Write the lunch prices” \(todo\)/,
  )
  expect(await add({ newCard: true, waitFor: [id] })).toMatch(/, blocked by “Write the lunch prices”\.$/)
  // A blocker that doesn't exist doesn't stop the card. It is added without it and the answer says
  // so, while an unknown assignee below means no card at all. That is why three cards are there in
  // the end.
  expect(await add({ newCard: true, waitFor: ['none'] })).toMatch(/but not its Blocked by: No card none\.$/)
  expect(await add({ assignee: 'lead' })).toMatch(/^✗ No specialist with id "lead"/)
  expect(await add({ assignee: 'person:Zoe' })).toBe('✗ No person “Zoe” on this project.')
  expect(team.office.board.size).toBe(3)
})

test('a card with a draft’s title closes that draft', async () => {
  const { office } = team
  const { id } = office.createTask({ agentId: 'ben', title: 'Menu', brief: 'Write it.' })
  team.put('first')
  // Spaces and capitals aside, this is the title of the draft, which is enough to find it without
  // `fromTaskId`.
  const input = { title: ' menu', ...BRIEF, assignee: 'ben', column: 'backlog', waitFor: ['first'] }
  expect(await ada.call('board_add_card', input)).toContain(`from draft ${id}; the draft is closed.`)
  // The card is found by the draft's id, so whoever knew the draft can follow the work to its
  // card.
  expect(office.cardForTask(id)).toMatchObject({
    column: 'backlog',
    problem: 'No menu.',
    blockedBy: ['first'],
  })
  expect(office.state.inbox.get('lead')).toEqual([expect.stringMatching(/^Ada added "Menu" to Backlog/)])

  // The person may want somebody else for it than the lead did.
  const draft = office.createTask({ agentId: 'ada', title: 'Wine list', brief: 'Write it.', size: 'small' })
  const changed = { assignee: 'ben', difficulty: 'hard', stakes: 'high', context: 'In French.' }
  await ada.call('board_add_card', { title: 'Wine list', ...BRIEF, ...changed, fromTaskId: draft.id })
  const card = office.cardForTask(draft.id)
  // What the call gives wins over the draft. It gives no size, so that is still the draft's.
  expect(card).toMatchObject({ assignee: 'ben', difficulty: 'hard', stakes: 'high', size: 'small' })
  expect(card?.description).toContain('In French.')
})

// The three cases end alike, with the card in To do, the person as its assignee and no task. They
// differ in the column that is asked for: Done is refused, and the rest of the change is made
// anyway.
test.each([
  [{}, 'Updated.'],
  [{ column: 'todo' }, 'Updated.'],
  [{ column: 'done' }, /^Updated, but not moved: the user does “menu” themselves/],
])('a card that the lead gives to the person stops its agent at once, with %o', async (more, answer) => {
  const held = await openHeldTeam()
  held.start('menu')
  await held.settle()
  const [lead, ben] = [await held.toolsOf('lead'), await held.toolsOf('ben')]
  for (const id of ['lead', 'ben']) await held.beginTurn(id)
  const change = { id: 'menu', assignee: 'me', ...more }
  // Two changes that must not stop the work: Ben can't hand on his own running card, and the lead
  // can't give it to an agent. `working` still lists the card after both.
  expect(await ben.call('board_update_card', change)).toMatch(/^✗ “menu” is running/)
  expect(await lead.call('board_update_card', { ...change, assignee: 'ben' })).toMatch(/^✗ “menu” is running/)
  expect(held.working()).toEqual(['menu'])
  expect(await lead.call('board_update_card', change)).toMatch(answer)
  await vi.waitFor(() => expect(held.working()).toEqual([]))
  expect(held.cardOf('menu')).toMatchObject({ assignee: 'me', column: 'todo', taskId: undefined })
})

test('no agent approves its own work, or moves a card from under its task', async () => {
  const { office } = team
  const lead = await team.toolsOf('lead')
  await team.beginTurn('lead')
  // Each card is brought into one situation: running, waiting for an answer, finished, and
  // finished but moved back to To do. Cards with an assignee but no run follow below, for the
  // rules that depend on whose they are.
  for (const id of ['running', 'parked', 'mine', 'sent back']) team.start(id)
  team.start('invoices', { sensitive: true })
  office.parkInput(team.taskOf('parked').id, { reason: 'asked', question: 'Soup?' })
  for (const id of ['mine', 'sent back', 'invoices']) office.updateTask(team.taskOf(id), { status: 'done' })
  office.moveCard('sent back', 'todo')
  team.put('unrun', { assignee: 'ada' })
  team.put('bens', { assignee: 'ben' })
  team.put('theirs', { assignee: 'me' })

  // The cases run in this order on the same board. Being sent back to To do doesn't make a
  // finished card one that its agent may close, while “unrun” never had a task, so there is no
  // result to approve. The lead may close “mine” but not the sensitive “invoices”.
  const cases = [
    [ada, { id: 'running', column: 'todo' }, /^✗ “running” is running; it moves by itself/],
    [ada, { id: 'running', assignee: 'ben' }, /^✗ “running” is running; reassign it/],
    [ada, { id: 'parked', column: 'todo' }, /^✗ “parked” is waiting/],
    [ada, { id: 'bens', column: 'doing' }, /^✗ Only its own agent/],
    [ada, { id: 'bens', column: 'done' }, /^✗ Only its own agent/],
    [lead, { id: 'theirs', column: 'done' }, /^✗ the user does “theirs” themselves/],
    [ada, { id: 'mine', column: 'done' }, /^✗ .* can't approve your own/],
    [ada, { id: 'sent back', column: 'done' }, /^✗ .* can't approve your own/],
    [lead, { id: 'invoices', column: 'done' }, /^✗ .* only the user can move it/],
    [ada, { id: 'unrun', column: 'done' }, /^Updated/],
    [lead, { id: 'mine', column: 'done' }, /^Updated/],
  ] as const
  for (const [tools, input, answer] of cases)
    expect(await tools.call('board_update_card', input)).toMatch(answer)
  expect(office.board.list.filter(({ column }) => column === 'done').map(({ id }) => id)).toEqual([
    'mine',
    'unrun',
  ])

  // The lead could close “mine” from Review a moment ago. With focused reviews on, it can't do the
  // same for this card, whatever trust its agent has.
  office.reviewsFocused = () => true
  office.setTrustMode('ada', 'always')
  office.moveCard('sent back', 'review')
  expect(await lead.call('board_update_card', { id: 'sent back', column: 'done' })).toMatch(
    /^✗ .* only they can move it/,
  )
  // With nobody else to do them, the owner has the manager do these in their conversation.
  team.put('open')
  team.start('left', { assignee: 'ben' })
  office.updateTask(team.taskOf('left'), { status: 'failed' })
  const close = (id: string): Promise<string> => lead.call('board_update_card', { id, column: 'done' })
  expect([await close('open'), await close('left')]).toEqual(['Updated.', expect.stringMatching(/^✗ Only/)])
  // As long as Ben is there, his failed card is his to close. Once the assignee is someone the
  // team doesn't have, the lead may do it.
  office.saveCard({ id: 'left', assignee: 'gone' })
  expect(await close('left')).toBe('Updated.')
})

test('notes go to the card at hand or to the team, and scratchpads stay the person’s', async () => {
  const { office } = team
  const write = (more: object = {}): Promise<string> =>
    ada.call('notes_write', { title: 'Trap', body: 'Cents', ...more })
  // A scratchpad is treated as if it didn't exist. Reading or writing it gives the answer for an
  // unknown id, and a search for a word in it finds nothing, so its presence isn't given away.
  const { id } = office.saveNote({ title: 'Diary', body: 'Cents', individual: true })
  expect(await write({ id })).toBe(`✗ No note ${id}.`)
  expect(await ada.call('doc_read', { id })).toBe(`✗ No doc ${id}.`)
  expect(await ada.call('notes_search', { query: 'cents' })).toBe('No notes match “cents”.')
  await write()
  expect(await json('notes_list')).toMatchObject([{ title: 'Trap', cards: [] }])
  // From here on a card is at hand, so the same call writes to that card and no longer to the
  // team. The second write gives the note's id and replaces its text, which leaves one note.
  await team.work('c')
  await write()
  await write({ id: team.cardOf('c').workNotes?.[0]?.id, body: 'Euros' })
  expect(team.cardOf('c').workNotes).toMatchObject([{ body: 'Euros', by: 'ada' }])
})

test('documents belong to their card or chat, and reach other projects only where this one shares', async () => {
  const { office, events } = team
  const create = (more: object = {}): Promise<string> =>
    ada.call('doc_create', { title: 'Plan', body: 'Soup', ...more })
  expect(await create({ share: 'workspace' })).toMatch(/^✗ This project keeps its docs private/)
  expect(await create()).toMatch(/kept in this project/)
  expect(events.filter(({ type }) => type === 'doc_opened')).toHaveLength(1)
  // The setting changes the default: the next document is shared without being asked to. The one
  // made before stays in the project, as the other project's list shows further down.
  team.set({ docSharing: 'workspace' })
  await team.work('c')
  expect(await create()).toMatch(/shared with the workspace/)
  const id = office.notes[0]?.id
  expect(office.notes).toMatchObject([
    { source: { kind: 'card' }, cardIds: ['c'] },
    { source: { kind: 'chat' } },
  ])
  // A lead hears of a finished card by its task's id.
  await create({ title: 'Report', cardIds: [office.board.get('c')?.taskId] })
  expect(office.board.get('c')?.noteIds).toEqual([id, office.notes[0]?.id])
  // Taken away again so that “Plan” is the one shared document that the other project can list.
  office.deleteNote(office.notes[0]?.id ?? '')

  const other = await openTeam()
  await other.beginTurn('ben')
  const ben = await other.toolsOf('ben')
  expect(JSON.parse(await ben.call('doc_list'))).toMatchObject([{ id, project: 'Project', readOnly: true }])
  expect(await ben.call('doc_read', { id })).toBe('# Plan\n\n(From Project, read-only.)\n\nSoup')
  expect(await ben.call('doc_update', { id, body: 'Fish' })).toMatch(/^✗ Doc \w+ belongs to Project/)
  await ada.call('doc_update', { id, share: 'project' })
  // Once sharing ends, the other project gets the same answer as for a document that never was.
  expect(await ben.call('doc_read', { id })).toBe(`✗ No doc ${id}.`)
})

test.for([false, true])(
  'an agent that replaces a whole document with a part of it can be undone, with what the person has written since (shared: %s)',
  async isShared => {
    const { office } = team
    // The answer is fixed for the whole test, so that undo is tried for a shared document and for
    // one that isn't.
    vi.spyOn(office, 'isShared').mockReturnValue(isShared)
    const body = ['# Handbuch', 'Kapitel 1', 'Kapitel 2', 'Kapitel 3'].join('\n\n')
    const { id } = office.saveNote({ title: 'Handbuch', body, kind: 'document', ownerId: 'ada' })
    // People write such a title without the quotes that it needs there.
    const [file, title] = [office.docFile(id), 'Handbuch: Küche']
    writeFileSync(file, readFileSync(file, 'utf8').replace('title: Handbuch', `title: ${title}`))
    // Runs one turn of Ada's with the given calls and returns the function that undoes it and
    // checks the outcome. The turn is kept in a variable, as the agent loses it before it is
    // recorded and its id is needed for the undo.
    const undoing = async (...calls: readonly (readonly [string, Record<string, unknown>])[]) => {
      await team.beginTurn('ada')
      const agent = office.mustGet('ada')
      const { turn } = agent
      await ada.call('doc_read', { id })
      for (const [tool, input] of calls) expect(await ada.call(tool, { id, ...input })).not.toContain('✗')
      agent.turn = undefined
      if (turn) office.recordTurn(agent, turn)
      return async (): Promise<void> => {
        office.undoTurn(turn?.id ?? '')
        // Has the office read the notes from their files again, so the check covers what is on
        // disk and not just what is in memory.
        office.readChangedFiles(new Set(['notes']))
        const found = (): unknown =>
          office.notes.flatMap(note => (note.id === id ? [note.title, note.body.trim()] : []))
        await vi.waitFor(() => expect(found()).toEqual([title, body]))
      }
    }
    const undoAll = await undoing(['doc_update', { body: 'Kapitel 2, kurz', title: 'Kapitel 2' }])
    await undoAll()

    // Two tools change the same document in one turn: “Kapitel 1” becomes “Eins” and then
    // “Erstes”. One undo has to go back past both.
    const undoPart = await undoing(
      ['doc_update', { body: body.replace('Kapitel 1', 'Eins') }],
      ['notes_write', { title, body: body.replace('Kapitel 1', 'Erstes') }],
    )
    // The person edits after the turn. The undo restores the body from before it, so “Kapitel 3,
    // von mir” goes as well, but `individual` is no text of the document and stays.
    office.saveNote({
      id,
      body: body.replace('Kapitel 1', 'Erstes').replace('Kapitel 3', 'Kapitel 3, von mir'),
      individual: true,
    })
    await undoPart()
    expect(office.notes).toMatchObject([{ individual: true }])
  },
)

test('a document that a job rewrites is what its owner reads before they approve the job', async () => {
  const { office } = team
  await team.work('monday')
  await ada.call('doc_create', { title: 'Order list', body: '4 chains' })
  const docId = office.notes[0]?.id
  await team.work('nextMonday')
  await ada.call('doc_update', { id: docId, body: '9 chains' })
  // Taken after the update, so the preview sees the document as the second job left it. The
  // document was made for “monday”, and its text still stands for “nextMonday” because that card
  // worked on it last.
  const { board, state, notes } = office
  const preview = cardPreview({ board: board.list, tasks: state.tasks, notes }, 'nextMonday')
  expect(preview).toEqual({ text: '9 chains', docId, docTitle: 'Order list' })
  expect(notes[0]?.cardIds).toEqual(['nextMonday', 'monday'])
})

test('what others wrote since an agent read a text stands beside what it writes', async () => {
  const { office } = team
  await ada.call('doc_create', { title: 'Plan', body: 'Soup' })
  const id = office.notes[0]?.id
  const menu = (...lines: readonly string[]): string => lines.join('\n\n')
  expect(await ada.call('doc_update', { id, body: menu('Bread', 'Stew', 'Fish') })).toBe(`Updated doc ${id}.`)
  // The agent last knew “Fish”, and the person makes it “Fish from the lake”. The agent then
  // changes the bread and sends “Fish” unchanged, so its update brings the new bread and leaves
  // the lake in place.
  office.saveNote({ id, body: menu('Bread', 'Stew', 'Fish from the lake') })
  const update = { id, body: menu('Brown bread', 'Stew', 'Fish') }
  expect(await ada.call('doc_update', update)).toMatch(/^Updated doc \w+\. Others had/)
  expect(office.notes[0]?.body).toBe(menu('Brown bread', 'Stew', 'Fish from the lake'))
  office.saveNote({ id, body: menu('Brown bread', 'Stew', 'Fish from the sea') })
  // It hasn't read what stands beside its words, so it doesn't take that out either.
  const write = { id, title: 'Menu', body: menu('White bread', 'Stew', 'Fish') }
  expect(await ada.call('notes_write', write)).toMatch(/^Saved note \w+\. Others had/)
  const body = menu('White bread', 'Stew', 'Fish from the sea')
  expect(office.notes[0]).toMatchObject({ title: 'Menu', body })
  office.saveNote({ id, title: 'Lunch' })
  // “Menu” is the title that the agent knows, not a wish to rename, so “Lunch” stays and the
  // answer tells it. Having been told, it gives “Menu” once more below, and now that counts as a
  // rename.
  expect(await ada.call('notes_write', { id, title: 'Menu', body })).toMatch(/renamed it.* “Lunch”/)
  expect(office.notes[0]?.title).toBe('Lunch')
  await ada.call('doc_update', { id, title: 'Menu' })
  expect(office.notes[0]?.title).toBe('Menu')

  // What it wrote before a restart was changed since.
  const old = office.saveNote({ title: 'Prices', body: '$4' }, 'ada')
  office.saveNote({ id: old.id, body: '$4, on Sundays $5' })
  expect(await ada.call('doc_update', { id: old.id, body: '$6' })).toMatch(/was changed since/)
})

test('an agent says how its card ended, and what it isn’t sure of', async () => {
  const note = { title: 'Left', body: 'Desserts' }
  expect(await ada.call('finish_card', { status: 'done' })).toMatch(/^✗ finish_card is for a task/)
  await team.work('c')
  expect(await ada.call('finish_card', { status: 'needs_input', note })).toMatch(/^✗/)
  expect(await ada.call('finish_card', { status: 'done', sure: false, note })).toMatch(
    /Saved work note \w+\.$/,
  )
  expect(team.cardOf('c')).toMatchObject({ unsure: 'part of it', workNotes: [note] })
  // After a question to the person, the card is no longer the agent's to finish. The call leaves
  // the card as it was, without the new `stakes` or a second note.
  await ada.call('ask_user', { question: 'Soup?' })
  expect(await ada.call('finish_card', { status: 'done', stakes: 'low', note })).toMatch(/changed nothing/)
  expect(team.cardOf('c')).toMatchObject({ unsure: 'part of it', workNotes: [note] })
  expect(team.cardOf('c').stakes).toBeUndefined()
})

test('the changelog is read newest first, and an area note reaches the agent’s instructions', async () => {
  await team.work('c')
  // One after the other, so that “Three” is the newest entry. With a limit of two, “One” drops
  // out.
  for (const title of ['One', 'Two', 'Three'])
    await ada.call('changelog_add', { title, body: `Body ${title}` })
  // The card may also be named by its task's id.
  expect(await ada.call('changelog_read', { cardId: team.taskOf('c').id, limit: 2 })).toMatch(
    /^### Note: c \(Ada, [\d-]+\)\nBody Three\n\n.*\nBody Two$/,
  )
  expect(await ada.call('changelog_read', { agentId: 'ben' })).toBe('Nothing in the changelog for that yet.')

  expect(await ada.call('update_area_note', { content: 'soup '.repeat(601) })).toMatch(/^✗ That's 601 words/)
  // The marks of a heading don't count as a word, so this has exactly 600 words and is accepted,
  // where 601 were refused. In the instructions the heading is set one level deeper, from `##` to
  // `###`.
  expect(await ada.call('update_area_note', { content: `## ${'soup '.repeat(600)}` })).toMatch(
    /^Area note saved/,
  )
  expect(team.office.systemPromptFor(team.office.mustGet('ada').config)).toContain('### soup soup')
})
