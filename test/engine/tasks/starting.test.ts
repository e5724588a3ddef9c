/** Cards that the person hands to agents, and drags to where they want them. */
import { beforeEach, expect, test, vi } from 'vitest'
import type { BoardCard } from '../../../src/shared/board/board'
import type { Task } from '../../../src/shared/tasks/tasks'
import { card } from '../../kit/card'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'

let opened: OpenedOffice
beforeEach(async () => {
  opened = await openOffice(await temporaryProject())
  opened.office.held = true // Turns are queued, and none runs.
})

/**
 * Writes straight to the board, so a card can be set up in any state without setting off what
 * saving it through the office would.
 */
const put = (id: string, patch: Partial<BoardCard> = {}): void => opened.office.board.put(card(id, patch))
const found = (id = 'c'): BoardCard | undefined => opened.office.board.get(id)
const taskOf = (id = 'c'): Task | undefined => opened.office.taskById(found(id)?.taskId)
/**
 * The prompts that wait for the lead, who does all the cards here. Since turns are held, this
 * shows exactly what was handed over.
 */
const queued = (): readonly string[] => opened.office.mustGet('lead').queue.map(({ prompt }) => prompt)

test('a card handed to an agent starts once, with all that is known of it', async () => {
  const { office } = opened
  const note = office.saveNote({ title: 'Prices', body: 'Soup: 5' })
  const ownerAnswers = [{ question: 'Fish?', answer: 'No' }]
  // touchMisses names a file that the card doesn't list yet. The start is expected to add it to
  // the card's files.
  put('c', {
    description: 'The menu',
    doneWhen: 'It is up',
    noteIds: [note.id],
    ownerAnswers,
    touchMisses: ['a.md'],
  })
  // The second call must find the card started already. One prompt in the queue further down shows
  // that it adds nothing.
  office.delegateCard('c', 'lead')
  office.delegateCard('c', 'lead')
  expect(found()).toMatchObject({ column: 'doing', assignee: 'lead', files: ['a.md'] })
  const brief = taskOf()?.brief ?? ''
  // The person reads the brief too, and none of what is for agents only.
  expect(brief).toBe('The menu\n\n## Done when\n\nIt is up\n\n## Note: Prices\n\nSoup: 5')
  // Nobody is asked for their Go once more.
  const seen = opened.events.flatMap(event => (event.type === 'task' ? event.task.status : []))
  expect(seen).not.toContain('proposed')
  await vi.waitFor(() => expect(queued()).toEqual([expect.stringContaining(brief)]))
  // The prompt holds more than the brief: the note on cards running beside it and the owner's
  // earlier answers are for the agent.
  expect(queued()[0]).toMatch(/Other cards may run beside this one.*\n- Asked: Fish\?/s)

  // An edit leaves the rest of the brief alone.
  office.saveCard({ id: 'c', description: 'The $& menu' })
  // A function gives its result literally. As a plain string, "$&" would stand for the matched
  // text, and "The $& menu" would turn into "The The menu menu". The office has to keep the same
  // characters when it edits the brief.
  const edited = brief.replace('The menu', () => 'The $& menu')
  expect(taskOf()?.brief).toBe(edited)
  // The turn was queued before the edit, so its prompt has to change as well, without a second one
  // being added.
  expect(queued()).toEqual([expect.stringContaining(edited)])
})

test('a job that comes back names its documents, which may have grown with each round', async () => {
  const { office } = opened
  put('c', { description: 'The menu', column: 'review' })
  office.delegateCard('c', 'lead', { reason: 'send-back' })
  const first = taskOf() ?? expect.unreachable()
  // 2,000 lines of five characters make a note of 10,000, linked from the note's side by cardIds.
  // The next brief must stay short, so the agent gets the title and id to look it up.
  const { id } = office.saveNote({ title: 'Menu', body: 'Soup\n'.repeat(2000), cardIds: ['c'] })
  // The first run has to be over, or handing the card over again would find a task that is still
  // open.
  office.updateTask(first, { status: 'done', turnsUsed: 3 })
  office.delegateCard('c', 'lead', { reason: 'send-back' })
  const again = taskOf() ?? expect.unreachable()
  expect(again.id).not.toBe(first.id)
  expect(again.brief).toBe('The menu')
  expect(again.forAgent).toContain(`- “Menu” (id ${id})`)
})

test('a card waits for those it comes after until they are done, or it is dropped into Doing', async () => {
  const { office } = opened
  office.setSettings({ ...office.settings, parallel: 'manual' })
  put('first')
  put('c', { blockedBy: ['first'] })
  put('d', { blockedBy: ['first'] })
  office.delegateCard('c', 'lead')
  office.delegateCard('d', 'lead')
  expect(found()).toMatchObject({ column: 'todo', waiting: { label: 'Waiting on first', kind: 'after' } })
  // Dropping the card into Doing starts it anyway: it no longer waits, although “first” isn't
  // done. “d” stays behind to show the usual way.
  office.userMoveCard('c', 'doing')
  expect(found()?.column).toBe('doing')
  expect(found()?.waiting).toBeUndefined()
  expect(taskOf()?.status).toBe('queued')
  // Finishing “first” releases “d” without anybody touching it.
  office.userMoveCard('first', 'done')
  await vi.waitFor(() => expect(taskOf('d')?.status).toBe('queued'))
})

test('a card dragged out of Doing stops, also while its start is prepared', async () => {
  const { office } = opened
  put('c', { assignee: 'lead' })
  office.userMoveCard('c', 'doing')
  // There is no await after the drop into Doing, so this move comes while the start is still being
  // prepared.
  office.userMoveCard('c', 'backlog')
  // The preparation has to run out before the queue is read. Otherwise an empty queue might just
  // mean that the prompt hadn't come yet.
  await vi.waitFor(() => expect(office.preparing.size).toBe(0))
  expect(queued()).toEqual([])
  expect(found()?.column).toBe('backlog')
  expect(taskOf()).toMatchObject({ status: 'failed', result: 'Stopped: moved back off Doing.' })
})

// To do keeps the run as failed, while Backlog marks it superseded. Either way the next run hears
// the open question.
test.each([
  ['todo', 'failed', 'Stopped: moved back off Doing.'],
  ['backlog', 'superseded', 'Superseded: the card was moved to Backlog.'],
] as const)(
  'a card with a question that is dragged to %s ends its run, and the next one hears that nobody answered',
  (column, status, result) => {
    const { office } = opened
    put('c', { description: 'The menu', assignee: 'lead' })
    office.userMoveCard('c', 'doing')
    const { id = '' } = taskOf() ?? {}
    office.showTask('lead', id)
    // A turn used marks the run as one that took place, so there is something to tell the next one
    // about.
    office.updateTask(taskOf() ?? expect.unreachable(), { turnsUsed: 1 })
    office.addMessage('lead', { kind: 'assistant', text: 'The soup is in.' })
    office.parkInput(id, { reason: 'asked', question: 'Fish?' })
    office.userMoveCard('c', column)
    expect(office.taskById(id)).toMatchObject({ status, result })
    expect(found()?.needsInput).toBeUndefined()
    office.userMoveCard('c', 'doing')
    expect(taskOf()).toMatchObject({ status: 'queued' })
    const { brief = '', forAgent } = taskOf() ?? {}
    // Counts the matches, since the question must come into the brief once and not pile up.
    expect(brief.match(/## Open question from the earlier run\n\nFish\?/g)).toHaveLength(1)
    expect(forAgent).toContain('An earlier run of this card stopped: Fish? ')
    expect(forAgent).toContain('The last that its agent said:\n\nThe soup is in.')
    expect(forAgent).toContain('It asked the user: Fish?\n  Nobody answered.')
    // What was kept of the earlier run is handed to the new task and then cleared, so it isn't
    // told again.
    expect(found()?.earlierRun).toBeUndefined()
  },
)

test('a card that is taken up again hears nothing that its agent said of another one', async () => {
  const { office } = opened
  const menu = { path: '/menu', branch: 'menu', base: 'main', sessions: {}, setup: '' }
  for (const id of ['c', 'menu', 'sign']) {
    put(id, { assignee: 'lead' })
    office.userMoveCard(id, 'doing')
  }
  // Only “menu” gets a worktree of its own, so the lead's messages are spread over cards that
  // share one chat.
  office.state.worktrees.set('menu', menu)
  const begin = (id: string) => office.updateTask(taskOf(id) ?? expect.unreachable(), { turnsUsed: 1 })
  begin('menu')
  // wtCard says which card a message belongs to. The later message is about “c”, so taking simply
  // the last one would give “menu” the wrong words.
  office.addMessage('lead', { kind: 'assistant', text: 'The menu is up.', wtCard: 'menu' })
  office.addMessage('lead', { kind: 'assistant', text: 'The shop is open.', wtCard: 'c' })
  const saidOn = (id: string) => office.lastSaidOn(taskOf(id) ?? expect.unreachable())
  // “sign” has used no turn, so nothing in the chat can be its own and the answer is undefined.
  expect([saidOn('menu'), saidOn('sign')]).toEqual(['The menu is up.', undefined])
})

test('a card that the person drags off Doing and back has not failed, however often they do', () => {
  const { office } = opened
  put('c', { assignee: 'lead' })
  // Seven rounds are more than the six bad runs that block a card, so counting the person's own
  // stops as failures would show up here.
  for (let time = 0; time < 7; time++) {
    office.userMoveCard('c', 'doing')
    office.userMoveCard('c', 'todo')
  }
  office.userMoveCard('c', 'doing')
  expect(found()?.blocked).toBeUndefined()
  expect(taskOf()?.status).toBe('queued')
})

test('a card whose runs keep failing is blocked until the person clears that', () => {
  const { office } = opened
  put('c', { assignee: 'lead' })
  for (let run = 0; run < 6; run++) office.noteBadRun('c', `run ${run}`)
  // This refused start is what puts the block on the card. The person's drag after it clears the
  // block and starts a run.
  expect(office.startCard(card('c', { assignee: 'lead' }))).toBe(false)
  expect(found()?.blocked).toMatch(/^Its run failed 6 times in a row/)
  office.userMoveCard('c', 'doing')
  expect(found()?.blocked).toBeUndefined()
  expect(taskOf()?.status).toBe('queued')
})

test('cards that run in another one’s task are done with it, or go back to run alone', async () => {
  const { office } = opened
  // Puts both cards back as new before handing over “c”, so each of the three parts below begins
  // with “d” bundled and no task left from the part before.
  const bundle = (): void => {
    put('c', { runsWith: ['d'] })
    put('d', { taskId: undefined })
    office.delegateCard('c', 'lead')
    expect(found('d')).toMatchObject({ column: 'doing', bundledWith: 'c' })
  }
  bundle()
  expect(taskOf()?.brief).toContain('## d\n\n')
  // The report's line on `d` becomes that card's own note: "- `d`: Painted it." ends up as "Done ·
  // ran with “c”: Painted it.".
  office.settleBundle(found() ?? card('c'), true, 'All done.\n- `d`: Painted it.')
  expect(found('d')).toMatchObject({ column: 'done', doneNote: 'Done · ran with “c”: Painted it.' })
  bundle()
  // Stopping the card that carries the task lets go of the other one too, which could otherwise
  // stay in Doing with no run behind it.
  office.userMoveCard('c', 'todo')
  expect(found('d')?.column).toBe('todo')
  expect(found('d')?.bundledWith).toBeUndefined()

  bundle()
  office.act({ type: 'card_save', card: { id: 'd', assignee: 'me' } })
  await vi.waitFor(() => expect(found('d')?.bundledWith).toBeUndefined())
  // The task is already handed over, so its brief has to tell the agent to leave “d” out.
  expect(taskOf()?.brief).toContain('The user does “d” themselves now. Leave it out.')
  // “d” has left the bundle, so finishing “c” must not mark the person's own work as done.
  office.settleBundle(found() ?? card('c'), true)
  expect(found('d')).toMatchObject({ column: 'doing', assignee: 'me' })
})
