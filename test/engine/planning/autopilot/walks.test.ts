/** Sprints and runs from end to end, with real git and real Claude Code. */
import { beforeEach, expect, test, vi } from 'vitest'
import { setAppView } from '../../../../src/main/basics/appView'
import type { ProjectSettings } from '../../../../src/shared/app/projectSettings'
import { goActions } from '../../../../src/shared/focused/plan'
import type { AutopilotStatus, BlockerFixKind } from '../../../../src/shared/planning/autopilot'
import { REVIEWER_FILES } from '../../../kit/branches'
import { atEnd } from '../../../kit/cleanup'
import { fullCard, limitUsage, planOf, THREE_HIRES } from '../../../kit/heldTurns'
import {
  failure,
  hold,
  type ModelRequest,
  type ScriptedModel,
  scriptedModel,
  tool,
  usage,
} from '../../../kit/model'
import { openOffice } from '../../../kit/office'
import { temporaryProject } from '../../../kit/project'
import { teamOf } from '../../../kit/team'

/**
 * The name serves twice: for the calls that the model makes, and for picking out the requests in
 * which the planning tool was offered.
 */
const PLAN = 'mcp__autopilot__autopilot_plan'
const DONE = tool('mcp__workspace__finish_card', { status: 'done' })
/**
 * Enough output for a card's cost to count in the sprint's spending, from which its budget is
 * worked out below.
 */
const COSTLY = usage({ output_tokens: 20_000 })

let model: ScriptedModel
// The general replies go in first. The tests then add narrower patterns, such as the title of one
// card, and rely on those winning when both match a brief.
beforeEach(async () => {
  model = await scriptedModel()
  limitUsage()
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  model.on(/\[Task update\]/, 'Noted.')
  model.on(/New task from/, writeFiles, DONE, 'It is written.')
})

/** Writes the files that the brief names. */
const writeFiles = ({ text, body }: ModelRequest) => {
  // The folder is read from the request, because with worktrees a card needn't run in the
  // project's own folder. The body is searched as JSON, so the path ends at a space, a quote or
  // the backslash of an escaped line break.
  const folder = /orking directory: ([^\s\\"]+)/.exec(JSON.stringify(body))?.[1]
  const brief = text.slice(text.indexOf('New task from'))
  // Text before the brief is cut off, so that lists in it don't count. The line "- menu/soup.md"
  // gives one Write of that file with its own path as content, and a brief without such lines
  // gives no call.
  return (brief.match(/(?<=^- )\S+\.md$/gm) ?? []).map(file =>
    tool('Write', { file_path: `${folder}/${file}`, content: `${file}\n` }),
  )
}
/**
 * The title goes into the pattern unescaped, so "[bd]" matches the briefs of both b and d. The
 * word boundary keeps "a" from matching a longer word that begins with it.
 */
const taskFor = (title: string): RegExp => new RegExp(`New task from Lead: ${title}\\b`)

/**
 * The given settings are spread last, so they win over the defaults here: one shared folder and at
 * most two cards at a time.
 */
const open = async (settings: Partial<ProjectSettings>) => {
  const project = await temporaryProject({ files: { ...THREE_HIRES, ...REVIEWER_FILES } })
  const team = teamOf(await openOffice(project))
  const { office } = team
  office.ensureAreaNote = () => undefined
  team.set({
    isolation: 'shared',
    workBranch: undefined,
    parallel: 'manual',
    maxParallel: 2,
    fillIdle: { autopilot: false },
    ...settings,
  })
  // A function, so that each check reads the run as it stands at that moment.
  const run = () => office.state.autopilot
  return {
    ...team,
    project,
    run,
    // The lead's notes are the failure message, so a run that doesn't reach the status shows what
    // the lead was told instead.
    runIs: (status: AutopilotStatus) =>
      vi.waitFor(() => expect(run(), team.notesOf('lead').join('\n')).toMatchObject({ status })),
    fix: (id: string, fix: BlockerFixKind, answer?: string) =>
      office.act({ type: 'autopilot_fix', blockerId: `card:${id}`, fix, answer }),
  }
}

test('a sprint is planned, runs two cards at a time up to its budget, and ends in a retro', async () => {
  const team = await open({ autoApproveTasks: true })
  const { office } = team
  // The numbers in "after" are places in this list: d waits for a, b and c, and e waits for d.
  // Card b names a.md, which puts it in the way of a.
  const cards = [
    ['a', 'ada'],
    ['b', 'ben'],
    ['c', 'cy'],
    ['d', 'ada'],
    ['e', 'ben'],
  ].map(([title = '', assignee]) => ({
    ...fullCard(title, title === 'b' ? { files: ['a.md'] } : {}),
    assignee,
    scope: 'project',
    after: title === 'e' ? [3] : title === 'd' ? [0, 1, 2] : [],
  }))
  const [a, c] = [hold(), hold()]
  model.on(/Plan a sprint toward this goal: Open/, tool('mcp__office__plan_sprint', { goal: 'Open', cards }))
  model.on(taskFor('[bd]'), COSTLY, DONE)
  model.on(taskFor('a'), 'On it.', a, COSTLY, DONE)
  model.on(taskFor('c'), 'On it.', c, COSTLY, DONE)
  const agentEdits = [{ agentId: 'ada', rationale: 'Dear', newInstructions: '## Lessons\n- Spend less.' }]
  model.on(
    /Run its retro/,
    tool('mcp__office__propose_retro', { summary: 'Dear', wentWell: [], wentBadly: [], agentEdits }),
  )
  // While there is no sprint this throws, which makes vi.waitFor try again.
  const sprint = () => office.sprints[0] ?? expect.unreachable()
  const titlesIn = (column: 'doing' | 'done' | 'todo') =>
    office.board.inColumn(column).map(({ title }) => title)

  office.act({ type: 'sprint_plan_request', goal: 'Open' })
  await vi.waitFor(sprint)
  const { id } = sprint()
  office.act({ type: 'sprint_start', id })
  await Promise.all([a.reached, c.reached])
  // Both places are taken, but not by the first two cards: b overlaps with a and is passed over
  // for c.
  expect(titlesIn('doing')).toEqual(['a', 'c'])
  c.release()
  await vi.waitFor(() => expect(titlesIn('done')).toEqual(['c']))
  // With c finished a place is free, and b still stays back, because a is held before its end and
  // keeps a.md.
  expect(office.board.inColumn('todo')[0]).toMatchObject({
    title: 'b',
    overlapWait: expect.stringContaining('a.md'),
  })
  // So far c is the one card that has reported its cost. If each card costs about the same, 3.5
  // times that is passed as follows: a makes 2 of 3.5, b makes 3 (86%, past the warning at 80%),
  // and d makes 4, which is over. So e doesn't start.
  office.act({ type: 'sprint_save', sprint: { id, budgetUsd: 3.5 * office.spentInSprint(sprint()) } })
  a.release()
  await vi.waitFor(() => expect(titlesIn('done')).toHaveLength(4))
  expect([team.notices(), titlesIn('todo')]).toEqual([
    expect.arrayContaining(['Sprint budget at 80%', 'Sprint budget used']),
    ['e'],
  ])

  office.act({ type: 'sprint_close', id })
  await vi.waitFor(() => expect(sprint().retro?.status).toBe('proposed'))
  office.act({ type: 'retro_decide', sprintId: id, agentId: 'ada', accept: true })
  expect(office.mustGet('ada').config.prompt).toContain('Spend less.')
  await team.idle()
})

test.each(['worktree', 'shared'] as const)(
  'eight cards are planned, reshaped, and run in two phases: %s',
  async isolation => {
    const team = await open({
      isolation,
      reviewMode: 'agent',
      workBranch: isolation === 'worktree' ? 'dev' : undefined,
    })
    const { office, project, run } = team
    // This card has no more than a description, so the model is asked to turn it into a full one.
    office.saveCard({ id: 'thin', title: 'thin', description: 'Soup' })
    const small = (id: string) => fullCard(id, { difficulty: 'light', files: [`menu/${id}.md`] })
    // The two items of doneWhen are what the split divides: child "one" covers item 1 and child
    // "two" covers item 2.
    const big = fullCard('big', { doneWhen: '- one\n- two', files: ['one.md', 'two.md'] })
    for (const card of [
      fullCard('twin'),
      big,
      small('soup'),
      small('fish'),
      ...['sign', 'later', 'never'].map(id => fullCard(id)),
    ]) {
      office.saveCard(card)
    }
    const child = (title: string, item: number) => ({
      title,
      problem: 'P',
      solution: 'S',
      covers: [item],
      files: [`${title}.md`],
    })
    model.on(/Turn this board card/, JSON.stringify({ ...fullCard('thin'), scope: 'project' }))
    model.on(
      /too large to run well/,
      JSON.stringify({ splits: [{ cardId: 'big', children: [child('one', 1), child('two', 2)] }] }),
    )
    model.on(/Review this finished card/, 'VERDICT: PASS')
    const [ben, cy] = [{ agent: 'ben' }, { agent: 'cy' }]
    // Each object is a phase. In the first, sign waits for fish although another agent has it; big
    // stands in the second and is replaced there by its two children.
    const plan = planOf([
      { thin: {}, twin: {}, soup: ben, fish: ben, sign: { ...cy, after: ['fish'] } },
      { big: {}, later: ben, never: cy },
    ])
    const duplicates = [{ keep: 'thin', drop: 'twin', reason: 'The same.' }]
    // The first plan names a card that isn't on the board, so the model has to plan again. The
    // accepted plan ends the turn, and the last reply is left over.
    model.on(
      /\[Autopilot\] The user wants/,
      tool(PLAN, planOf([{ nothing: {} }])),
      tool(PLAN, { ...plan, duplicates }),
      'Never asked for.',
    )

    office.act({ type: 'autopilot_start' })
    await vi.waitFor(() => expect(run().splits).toHaveLength(1))
    expect(run()).toMatchObject({
      status: 'awaiting',
      merges: [{ dropId: 'twin' }],
      bundles: [{ cardIds: ['soup', 'fish'] }],
    })
    // The requests are counted once the cost is booked. A third one with the planning tool would
    // mean that the turn went on after the accepted plan.
    await vi.waitFor(() => expect(office.spendToday()).toBeGreaterThan(0))
    expect(model.requests.filter(({ tools }) => tools.includes(PLAN))).toHaveLength(2)
    office.act({ type: 'autopilot_select', cardId: 'never', selected: false })
    office.act({ type: 'autopilot_run' })
    await team.runIs('checkpoint')
    expect(run().checkpoint?.cards.map(({ cardId }) => cardId)).toEqual(['thin', 'soup', 'fish', 'sign'])
    // The file twin.md is written although twin doesn't run: thin was kept in the merge and took
    // over its file.
    const FIRST = ['menu/fish.md', 'menu/soup.md', 'sign.md', 'thin.md', 'twin.md']
    // In a shared folder the work is still untracked at the checkpoint, while with worktrees it
    // has been committed to the branch dev.
    const listing =
      isolation === 'shared' ? ['ls-files', '--others'] : ['ls-tree', '-r', '--name-only', 'dev']
    // The pattern leaves out paths that begin with a dot. No match at all gives an empty list,
    // which is what an undo in a shared folder should leave.
    const written = async () => (await project.git(...listing)).match(/^\w.*\.md$/gm)?.toSorted() ?? []
    expect(await written()).toEqual(FIRST)

    office.act({ type: 'autopilot_undo' })
    expect([await written(), office.board.idsIn('todo').includes('fish')]).toEqual(
      isolation === 'shared' ? [[], true] : [FIRST, false],
    )
    // Without checkpoints the run goes on to its end. In the shared folder that includes doing the
    // undone first phase again, so both ways end with the same files.
    office.act({ type: 'autopilot_checkpoints', mode: 'none' })
    office.act({ type: 'autopilot_continue' })
    await team.runIs('finished')
    expect(await written()).toEqual([...FIRST, 'later.md', 'one.md', 'two.md'].toSorted())
    // Done are thin, soup, fish, sign, later, one and two. The merged twin and the deselected
    // never don't run.
    expect(team.notesOf('lead')).toContainEqual(
      expect.stringMatching(/^Autopilot finished: 7 done, 0 waiting on you, 2 skipped/),
    )
    expect(team.notices().filter(text => text.includes('waiting on you'))).toEqual([])
  },
)

test('Go runs a planned goal up to the cap, and to its end once that is raised', async () => {
  const team = await open({ autoApproveTasks: true, autopilotCheckpoints: 'none' })
  const { office } = team
  for (const id of ['a', 'b', 'c']) office.saveCard(fullCard(id, { sprintId: 'goal', assignee: 'ada' }))
  // The sprint is set directly and lists no cards; they belong to it through their sprintId.
  office.sprints = [{ id: 'goal', goal: 'Open', status: 'planning', createdAt: 1, cardIds: [], burndown: [] }]
  const plan = planOf([{ a: {}, b: {}, c: { tag: 'needs-you' } }], 0.001)
  model.on(/\[Autopilot\] The user wants/, tool(PLAN, plan))
  // Go can be several actions. They are derived from the snapshot and sent in order, just as
  // goActions returns them.
  for (const action of goActions(office.snapshot())) office.act(action)
  await team.runIs('paused')
  await team.idle()
  expect([office.board.idsIn('todo'), team.cardOf('a').column]).toEqual([['b', 'c'], 'done'])
  office.act({ type: 'autopilot_fix', blockerId: 'budget', fix: 'raise-budget', usd: 5 })
  await team.runIs('finished')
  expect(office.board.idsIn('done')).toEqual(['a', 'b', 'c'])
})

test.each(['ask', 'decide'] as const)(
  'cards fail, ask, are stopped and change their approach: %s',
  async mode => {
    const team = await open({ autopilotCheckpoints: 'none', maxParallel: 3 })
    const { office, run } = team
    office.act({ type: 'autopilot_needs', mode })
    const [ben, cy] = [{ agent: 'ben' }, { agent: 'cy' }]
    // The first phase has one card for each kind of trouble, and follows, which waits for changes
    // and gets a new brief from it.
    const first = { fails: {}, asks: ben, stopped: cy, changes: ben, follows: { ...ben, after: ['changes'] } }
    for (const id of [...Object.keys(first), 'last']) office.saveCard(fullCard(id))
    const working = hold()
    const changes = [{ cardId: 'follows', brief: 'Use the list.', why: 'No table' }]
    model.on(/\[Autopilot\] The user wants/, tool(PLAN, planOf([first, { last: {} }])))
    model.on(taskFor('fails'), failure(400, 'No such pot'))
    model.on(
      taskFor('asks'),
      tool('mcp__workspace__ask_user', { question: 'Soup?', options: ['Pea', 'Leek'] }),
    )
    // The answer can come as a message in the same conversation or as a section in a new brief, so
    // the pattern takes both.
    model.on(/Their answer: Pea|New task from[^]*## Your answer/, DONE)
    model.on(/unattended Autopilot run/, '{"answer": "Pea", "why": "It is cheap"}')
    // The agent is stopped while this reply is held, so the words after the hold aren't reached.
    model.on(taskFor('stopped'), 'On it.', working, 'Never said.')
    // The changed approach leads to a report on this card, whose recheck proposes a new brief for
    // follows. That proposal is the replan blocker below.
    model.on(taskFor('changes'), DONE, 'Approach changed: a list, no table.')
    model.on(/Report on “changes”/, tool('mcp__autopilot__autopilot_recheck', { cardId: 'changes', changes }))
    model.on(/New task from[^]*Use the list\./, DONE)
    model.on(taskFor('last'), failure(401, 'OAuth token has expired'))
    const blockers = () => run().blockers?.map(({ id, kind }) => `${id} ${kind}`)
    // A failed card is tried again after a wait. Setting failedAt to 1 puts the failure far in the
    // past, and the pump makes the run look at it at once.
    const skipTheMinute = async (id: string): Promise<void> => {
      await vi.waitFor(() => expect(office.autopilotEntry(id)?.failedAt).toBeDefined())
      office.changeEntry(id, { failedAt: 1 })
      office.pumpAutopilot()
    }

    office.act({ type: 'autopilot_start', run: true })
    await working.reached
    office.act({ type: 'stop', agentId: 'cy' })
    await skipTheMinute('fails')
    // In "decide" the model answers Pea by itself, so no question is left for the person.
    const asks = mode === 'ask' ? ['card:asks question'] : []
    // The next phase doesn't wait for the person's word on the re-plan.
    await vi.waitFor(() =>
      expect(blockers()).toEqual([
        'account account',
        `replan:${run().proposalId} replan`,
        'card:fails failed',
        ...asks,
        'card:stopped failed',
      ]),
    )
    office.act({ type: 'proposal_decision', proposalId: run().proposalId ?? '', approve: true })
    await team.runIs('paused')

    // From here on these cards succeed. The replies are changed before the blockers are cleared,
    // since clearing them starts the cards again.
    model.on(taskFor('(fails|stopped|last)'), DONE)
    await skipTheMinute('last')
    office.act({ type: 'autopilot_fix', blockerId: 'account', fix: 'sign-in' })
    // In "ask" the person gives the answer that was missing. In "decide" the model's Pea is undone
    // in favour of Leek, and the brief then names both.
    if (mode === 'ask') team.fix('asks', 'answer', 'Pea')
    else office.act({ type: 'autopilot_decision_undo', id: run().decisions?.[0]?.id ?? '', answer: 'Leek' })
    for (const id of ['fails', 'stopped']) team.fix(id, 'try-again')
    await team.runIs('finished')
    expect(run().summary?.done).toHaveLength(6)
    expect(team.taskOf('asks').brief.includes('Leek (instead of “Pea”')).toBe(mode === 'decide')
  },
)
