/** A run whose cards have branches of their own, with real git: reviews at the cap, landings that fail, revisions. */
import { expect, test, vi } from 'vitest'
import { setAppView } from '../../../../src/main/basics/appView'
import type { ProjectSettings } from '../../../../src/shared/app/projectSettings'
import type { AutopilotStatus, BlockerFixKind } from '../../../../src/shared/planning/autopilot'
import { leftoversOf, ON_BRANCHES, REVIEWER_FILES, shell, writeFiles } from '../../../kit/branches'
import { atEnd } from '../../../kit/cleanup'
import { fullCard, limitUsage, planOf, THREE_HIRES } from '../../../kit/heldTurns'
import { hold, scriptedModel, tool } from '../../../kit/model'
import { openOffice } from '../../../kit/office'
import { temporaryProject } from '../../../kit/project'
import { teamOf } from '../../../kit/team'

const DONE = tool('mcp__workspace__finish_card', { status: 'done' })

const write = (file: string, text: string) => tool('Bash', { command: `echo ${text} > ${file}` })

/** Starts a run of a card and one that comes after it, in a project that is on its work branch. */
const startRun = async (settings: Partial<ProjectSettings>, budgetUsd = 10) => {
  const model = await scriptedModel()
  limitUsage()
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const project = await temporaryProject({ files: { ...THREE_HIRES, ...REVIEWER_FILES, 'a.md': 'Bread\n' } })
  await project.git('switch', '-qc', 'dev')
  const team = teamOf(await openOffice(project))
  const { office } = team
  office.ensureAreaNote = () => undefined
  office.editAsk = async () => ''
  team.set({ ...ON_BRANCHES, ...settings })
  const working = hold()
  const plan = planOf([{ a: {}, b: { agent: 'ben', after: ['a'] } }], budgetUsd)
  model.on(/\[Autopilot\] The user wants/, tool('mcp__autopilot__autopilot_plan', plan))
  model.on(/\[Task update\]/, 'Noted.')
  model.on(/New task from/, DONE, 'It is written.')
  model.on(
    /New task from Lead: a\b(?![^]*conflict)/,
    write('a.md', 'Soup'),
    'On it.',
    working,
    DONE,
    'Written.',
  )
  model.on(/Review this finished card/, 'VERDICT: PASS')
  for (const id of ['a', 'b']) office.saveCard(fullCard(id))
  office.act({ type: 'autopilot_start', run: true })
  await working.reached
  const run = () => office.state.autopilot
  return {
    ...team,
    model,
    project,
    working,
    blockers: () => run().blockers?.map(({ id, kind }) => `${id} ${kind}`),
    runIs: (status: AutopilotStatus) =>
      vi.waitFor(() => expect(run().status, team.notesOf('lead').join('\n')).toBe(status)),
    fix: (fix: BlockerFixKind) => office.act({ type: 'autopilot_fix', blockerId: 'card:a', fix }),
    revise: async (doneWhen: string) => {
      office.act({ type: 'card_save', card: { id: 'a', doneWhen } })
      await vi.waitFor(() => expect(team.cardOf('a').revision).toBeDefined())
      office.act({ type: 'card_revision', id: 'a', how: 'revise' })
    },
  }
}

test('no review begins at the cap', async () => {
  const team = await startRun({ reviewMode: 'agent' }, 0.000001)
  const reviews = () => team.model.requests.filter(({ text }) => text.includes('Review this finished card'))
  team.working.release()
  await team.runIs('paused')
  await team.taskIs('a', 'done')
  await vi.waitFor(() => expect(team.office.settling.size).toBe(0))
  await team.idle()
  expect([reviews().length, team.blockers()]).toEqual([0, ['budget budget']])
  team.office.act({ type: 'autopilot_fix', blockerId: 'budget', fix: 'raise-budget', usd: 5 })
  await team.runIs('finished')
  expect([reviews().length, await team.project.git('show', 'dev:a.md')]).toEqual([2, 'Soup'])
})

test('edits in the way of a landing hold the run until they are saved', async () => {
  const team = await startRun({ reviewMode: 'off' })
  const { project } = team
  await writeFiles(project.folder, { 'a.md': 'Mine\n' })
  team.working.release()
  await team.runIs('waiting')
  expect(team.office.state.autopilot.blockers).toMatchObject([
    { kind: 'merge', files: ['a.md'], unblocks: 1 },
  ])
  team.fix('try-again')
  await vi.waitFor(() => expect(team.cardOf('a').landError?.tries).toBe(2))
  await team.runIs('waiting')
  team.fix('save-edits')
  await vi.waitFor(() => expect(team.blockers()).toEqual(['card:a conflict']))
  await team.runIs('waiting')
  await shell(team.office.state.worktrees.get('a')?.path ?? '', 'git rebase -X theirs dev')
  team.fix('try-again')
  await team.runIs('finished')
  expect([await project.git('show', 'dev:a.md'), await leftoversOf(project)]).toEqual(['Soup', []])
})

test('a card that conflicts is revised in its checkout, and again once it has landed', async () => {
  const team = await startRun({ reviewMode: 'off' })
  const { project, model } = team
  await writeFiles(project.folder, { 'a.md': 'Mine\n' })
  await project.git('commit', '-qm', 'Mine', 'a.md')
  team.working.release()
  await team.runIs('waiting')
  expect(team.blockers()).toEqual(['card:a conflict'])
  await shell(team.office.state.worktrees.get('a')?.path ?? '', 'git rebase -X theirs dev')

  const revising = hold()
  model.on(/Revision of[^]*fish/, write('fish.md', 'Fish'), 'On it.', revising, DONE, 'Revised.')
  await team.revise('- fish')
  await revising.reached
  expect([team.office.state.autopilot.status, team.blockers(), team.cardOf('a').needsInput]).toEqual([
    'running',
    [],
    undefined,
  ])
  revising.release()
  await team.runIs('finished')

  model.on(/Revision of[^]*leek/, write('leek.md', 'Leek'), DONE, 'Revised.')
  await team.revise('- leek')
  await vi.waitFor(() => expect(team.cardOf('a').column).toBe('done'))
  const files = await project.git('ls-tree', '--name-only', 'dev')
  expect([files.match(/^\w+\.md$/gm), await leftoversOf(project)]).toEqual([
    ['a.md', 'fish.md', 'leek.md'],
    [],
  ])
})
