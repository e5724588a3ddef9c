/** The overview and the tasks beside the page. */
import { expect, test } from 'vitest'
import type { ContextCategory } from '../../../src/shared/agents/agents'
import { problemsOf } from '../../kit/accessibility'
import { card } from '../../kit/card'
import { screenOf } from '../../kit/screen'
import { task } from '../../kit/task'
import { agent, lead, openWindow } from '../../kit/window'

const ada = agent({ id: 'ada', name: 'Ada', role: 'Writer' })

test('tasks stand in groups that stay folded, and their cards are stepped through as they are listed', async () => {
  const now = Date.now()
  // Each task is a millisecond older than the one before, so newest first is the same as "Done 0"
  // to "Done 11".
  const finished = Array.from({ length: 12 }, (_, at) =>
    task(`Done ${at}`, 'done', { updatedAt: now - at, costUsd: 12.5, result: '**Baked.** And sold.' }),
  )
  const { page, actions, send } = await openWindow({
    agents: [lead, ada, agent({ id: 'ben', name: 'Ben', role: 'Cook', status: 'needs_you' })],
    tasks: [
      task('Draft', 'proposed', { suggest: 'todo' }),
      task('Soup', 'carded', { updatedAt: now }),
      task('Fish', 'carded'),
      task('Later', 'carded'),
      ...finished,
    ],
    board: [
      card('c-soup', { description: 'Cook.', taskId: 'Soup' }),
      card('c-fish', { description: 'Cook.', taskId: 'Fish', column: 'doing' }),
      card('c-later', { description: 'Cook.', taskId: 'Later', column: 'backlog' }),
      card('c-done', { description: 'Cook.', taskId: 'Done 10', column: 'done', actual: { usd: 0.004 } }),
    ],
  })
  await page.setViewport({ width: 1400, height: 900 })
  const { press, textsOf } = screenOf(page)
  const groups = () => textsOf('.task-board .section-title')
  // A result is drawn as a paragraph with the same class as the title, so paragraphs are left out
  // to get titles alone.
  const rows = () => page.$$eval('.task-line .clip:not(p)', all => all.map(({ textContent }) => textContent))
  const selected = () => textsOf('.task-line-selected .clip')

  await press('Show Tasks (1)')
  // "Soup", "Fish" and "Later" have the same status. What puts them in different groups is the
  // column of their card.
  await expect
    .poll(groups)
    .toEqual(['Needs approval · 1', 'Working · 1', 'To do · 1', 'Backlog · 1', 'Finished · 12'])
  // "Finished" starts out folded, so its twelve tasks are counted in the title but missing here.
  expect(await rows()).toEqual(['Draft', 'Fish', 'Soup', 'Later'])
  await press('Finished · 12')
  // An opened group shows ten lines at first, which leaves 12 − 10 = 2 for this button.
  await press('Show 2 more')
  await press('Backlog · 1')
  expect((await rows()).slice(0, 4)).toEqual(['Draft', 'Fish', 'Soup', 'Done 0'])
  // The parts of a line run together in its text. The cost of 12.5 is rounded to $13, and of the
  // result just the first sentence is shown, without its asterisks.
  expect(await textsOf('.task-line:has(p)')).toContain('Done 0Ajust now$13Baked.')
  // This task has a card with an actual cost of 0.004 dollars. No price is shown, not even the
  // 12.5 of the task itself.
  expect(await textsOf('.task-line:has(p)')).toContain('Done 10Ajust nowBaked.')

  await page.locator('.task-line ::-p-text(Soup)').click()
  await expect.poll(selected).toEqual(['Soup'])
  await page.keyboard.press('ArrowDown')
  // The next card after "Soup" is that of "Done 10": "Done 0" to "Done 9" have no card, and
  // "Later" is in a folded group. The second text is the result, whose paragraph this selector
  // matches as well.
  await expect.poll(selected).toEqual(['Done 10', 'Baked.'])
  await page.keyboard.press('Escape')
  await expect.poll(selected).toEqual([])

  // Empties the list in place, so that the comparison below holds just the four answers.
  actions.length = 0
  // The test sends no reply to these answers, so "Draft" stays a proposal and can be pressed four
  // times.
  for (const choice of ['Run now', 'To do', 'Backlog', 'Dismiss'])
    await page.locator(`.task-line [aria-label="${choice}"]`).click()
  await expect
    .poll(() => actions)
    .toEqual([
      { type: 'task_decision', taskId: 'Draft', approve: true },
      { type: 'task_card', taskId: 'Draft', column: 'todo' },
      { type: 'task_card', taskId: 'Draft', column: 'backlog' },
      { type: 'task_decision', taskId: 'Draft', approve: false },
    ])
  // Its agent asks in its chat, and the work stands still.
  send({ type: 'task', task: task('Fish', 'running', { agentId: 'ben' }) })
  // The task is running, but Ben's status is "needs_you", and that is what its line has to tell.
  await page.waitForSelector('.task-line [aria-label="Waiting on you"]')
  expect(await problemsOf(page)).toEqual([])
  // What was folded and unfolded has to outlast a reload: "Backlog" stays closed, and "Finished"
  // is not in the list because it stays open.
  await page.reload()
  await expect
    .poll(() =>
      page.$$eval('.task-board [aria-expanded=false]', all => all.map(({ textContent }) => textContent)),
    )
    .toEqual(['Backlog · 1'])
})

const menu = { id: 'menu', title: 'Summer menu', body: '', cardIds: [], createdAt: 1, updatedAt: 1 }

const used = (id: string, tokens: number, kind: ContextCategory['kind'] = 'used'): ContextCategory => ({
  id,
  name: id,
  tokens,
  color: '',
  kind,
})

test('the overview tells what the project is, costs and holds, and commits all changes', async () => {
  const git = {
    branch: 'main',
    changedFiles: 9,
    untracked: 1,
    insertions: 1214,
    deletions: 38,
    lastCommit: 'Add soup',
  }
  // Turned on near the end, so that the same question to the app first succeeds and then fails.
  let isBroken = false
  const asked: unknown[][] = []
  // Answers to the commits in the order they are made: the first is thrown as an error, the second
  // is returned.
  const commits = [new Error('A hook said no.'), '[main 1] Add fish\n 9 files changed']
  const { page, send } = await openWindow(
    {
      agents: [
        {
          ...lead,
          context: {
            model: 'claude-opus-4-5',
            totalTokens: 1_500_000,
            maxTokens: 2_000_000,
            percentage: 74.6,
            at: Date.now(),
            categories: [
              used('messages', 1_000_000),
              used('skills', 0),
              used('later', 999, 'deferred'),
              used('Free', 500_000, 'free'),
            ],
          },
          connectors: [
            { name: 'shop', status: 'connected' },
            { name: 'mail', status: 'failed', error: 'No answer' },
          ],
        },
        { ...ada, status: 'needs_you' },
      ],
      tasks: [task('Bake', 'running', { updatedAt: Date.now() }), task('Fry', 'failed')],
      olderTasks: { old: ['ada', 'done'] },
      notes: [menu],
      outputs: ['stillpoint/src/a.ts', 'stillpoint/.halvo/notes/menu.md', 'stillpoint-2/b.ts'].map(path => ({
        path: `/home/lena/${path}`,
        agentId: 'ada',
        tool: 'Write',
        at: 1,
      })),
      dailyBudget: 5,
      teamBudget: { person: 12.5, personCap: 47.5, project: 20 },
    },
    {
      answers: {
        'project:env': () => {
          if (isBroken) throw new Error('No git')
          return { folder: '/home/lena/stillpoint', git }
        },
        'git:commit': (...args) => {
          asked.push(args)
          const answer = commits.shift()
          if (answer instanceof Error) throw answer
          return answer
        },
        'path:open': (...args) => void asked.push(args),
      },
    },
  )
  await page.setViewport({ width: 1400, height: 1100 })
  const { press, sees, textsOf } = screenOf(page)
  const rows = () => textsOf('.overview .pane-row')
  // The Git row depends on an answer from the app, so it is waited for before the rest is read in
  // one go.
  await expect.poll(rows).toContain('+1,214−38 9 files')
  // Other rows may be there too. `stillpoint-2` begins like the project's folder but lies outside
  // it, so its file keeps the full path. The note's file goes by the note's title. "2 finished"
  // counts the failed "Fry" and the older task that is done.
  expect(await rows()).toEqual(
    expect.arrayContaining([
      'Add soupLast commit',
      'Opus 4.5Juno',
      '$0.00 todayof a $5.00 cap',
      '$12.50 you this monthof $47.50',
      'a.tssrcA',
      'Summer menuA',
      'b.ts/home/lena/stillpoint-2A',
      'Adaneeds you',
      'Bakejust now',
      '2 finished',
    ]),
  )
  // 74.6 is rounded to 75%, while the parts are worked out from the tokens: 1,000,000 of 2,000,000
  // is 50.0%. "skills" holds nothing and is left out, and "later" waits behind the button for
  // deferred tools.
  expect(await textsOf('.context-use > p, .context-use li')).toEqual([
    '75% used1.5M / 2M',
    'messages1M50.0%',
    'Free500k25.0%',
    'Updated just now',
  ])
  await press('Show deferred tools')
  await sees('later')
  await press('Connectors')
  await sees('mail')
  expect(await problemsOf(page)).toEqual([])

  await press('Commit changes')
  // Typed without a click, so opening the form must put the focus in its field. The spaces around
  // the words are cut off before they are sent.
  await page.keyboard.type('  Add fish ')
  await page.keyboard.press('Enter')
  await sees('A hook said no.')
  // After a failure the form stays open with its words, which is why the same message is expected
  // twice below. It closes once a commit succeeds.
  await press('Commit')
  await sees('[main 1] Add fish')
  expect(await textsOf('.overview form')).toEqual([])
  expect(asked).toEqual([
    ['p', 'Add fish'],
    ['p', 'Add fish'],
  ])
  isBroken = true
  // A newly written file makes the overview ask about the project again. This time the answer
  // fails, and the Git part has to say so in words instead of keeping the old numbers.
  send({
    type: 'output',
    output: { path: '/home/lena/stillpoint/c.ts', agentId: 'ada', tool: 'Write', at: 2 },
  })
  await sees('Initialize Git above to track changes.')
})

test('a push goes on without its pane, and says so when it fails out of sight', async () => {
  // Keeps the function that fails each push. The promise stays open until the test calls it, so
  // the pane can be closed and opened while the push is under way.
  const pushes: ((why: Error) => void)[] = []
  const { page } = await openWindow(
    {},
    {
      answers: {
        'git:status': () => ({
          repo: true,
          below: '',
          branch: 'main',
          upstream: 'origin/main',
          ahead: 1,
          behind: 0,
          staged: [],
          changes: [],
          hasCommits: true,
        }),
        'git:fetch': () => undefined,
        'git:branchInfo': () => ({ branches: [], base: 'main', hasRemote: false, ghReady: false }),
        'git:push': () => new Promise((_, fail) => pushes.push(fail)),
      },
    },
  )
  const { press, sees, textsOf } = screenOf(page)
  await press('Show Changes')
  await press('Push ↑1')
  await sees('Pushing…')
  await press('Hide Changes')
  // The pane is opened anew and still has to know about the push, so that must be kept outside the
  // pane.
  await press('Show Changes')
  await sees('Pushing…')
  await press('Hide Changes')
  // Fails while the pane is hidden, so the message has to appear elsewhere in the window.
  pushes[0]?.(new Error('The gate is shut.'))
  await sees('Pushing failed: The gate is shut.')
  await press('Show Changes')
  await sees('Push ↑1')
  // Opening the pane again didn't start a second push, and the notice is gone once the pane is in
  // sight.
  expect([pushes.length, await textsOf('.status-line')]).toEqual([1, []])
})

test('the overview tells of edits that were left on a branch, and a card goes back for its failed checks', async () => {
  // Also works as the switch for the left edits: the repository reports them until an entry shows
  // that they were brought back.
  const asked: string[] = []
  const path = '/home/lena/.halvo/worktrees/menu'
  // The two kinds of distance have different numbers so that they can't be mixed up: `dev` is 1
  // behind its upstream, but 3 behind `main`.
  const repo = {
    git: true,
    repo: 'stillpoint',
    current: 'main',
    base: 'main',
    branches: [{ name: 'dev', remote: false, current: false, ahead: 2, behind: 1, upstream: 'origin/dev' }],
    dirty: 0,
    hasCommits: true,
    work: { branch: 'dev', exists: true, ahead: 2, behind: 3 },
    canPr: false,
  }
  const { page, actions } = await openWindow(
    {
      agents: [lead, ada],
      board: [card('menu', { column: 'review', taskId: 'menu', prUrl: 'https://x.test/pull/7' })],
      tasks: [task('menu', 'done')],
      worktrees: { menu: { path, branch: 'halvo/menu', base: 'dev', sessions: {}, setup: '' } },
    },
    {
      answers: {
        'git:repoState': () => ({ ...repo, ...(asked.length === 0 && { leftEdits: 'c0ffee' }) }),
        'git:bringBackEdits': (_, stash) => void asked.push(stash),
        'pr:feedback': () => ({
          number: 7,
          url: 'https://x.test/pull/7',
          checks: [{ name: 'tests', state: 'fail' }],
          reviews: [],
          comments: [],
        }),
      },
    },
  )
  const { press, sees, textsOf } = screenOf(page)
  // "2 ahead of main, 3 behind" comes from `work`, while "1 more" on `origin/dev` is the `behind`
  // of the branch itself.
  await sees('dev · 2 ahead of main, 3 behind · origin/dev has 1 more')
  await sees('dev 2 ahead · edits left here')
  await press('Bring them back')
  // The row goes after the state has been asked for again, so this is polled rather than read
  // once.
  await expect.poll(() => textsOf('.pane-row')).not.toContainEqual(expect.stringContaining('You left edits'))
  expect(asked).toEqual(['c0ffee'])

  // Opens the card through the window's own event, without going by way of the board.
  await page.evaluate(() => dispatchEvent(new CustomEvent('app:open-card', { detail: { cardId: 'menu' } })))
  await press('Send 1 failing check')
  // Looks at the last action alone. The failed check goes back as a comment on the card, under a
  // heading with the check's name.
  await expect
    .poll(() => actions.at(-1))
    .toMatchObject({ type: 'card_comment', id: 'menu', text: expect.stringContaining('### tests') })
})
