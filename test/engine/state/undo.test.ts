import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, test, vi } from 'vitest'
import { loadTeam } from '../../../src/main/agents/loadTeam'
import { setAppView } from '../../../src/main/basics/appView'
import { LARGEST_FILE } from '../../../src/main/files/project/checkpoints'
import { lockIndex } from '../../../src/main/git/checkouts/lock'
import type { TurnRecord } from '../../../src/main/office/agents/liveAgent'
import type { Office } from '../../../src/main/office/office'
import type { UndoLoss } from '../../../src/shared/chat/undo'
import { atEnd, setEnvironment } from '../../kit/cleanup'
import { idle, say } from '../../kit/lead'
import { scriptedModel, tool } from '../../kit/model'
import { openOffice, type OpenedOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'

const opened = async (): Promise<OpenedOffice> =>
  openOffice(await temporaryProject({ files: { 'a.ts': 'before', 'b.ts': 'before' }, git: false }))

type Turn = Pick<TurnRecord, 'id' | 'files' | 'left' | 'staged'>

const turnOf = (id: string): Turn => ({ id, files: new Map() })

/** What a turn does before each of its edits, and then the edit. */
const edit = ({ office }: Pick<OpenedOffice, 'office'>, turn: Turn, file: string): void => {
  office.rememberOriginal(turn, join(office.folder, file))
  mkdirSync(dirname(join(office.folder, file)), { recursive: true })
  writeFileSync(join(office.folder, file), `by ${turn.id}`)
}

const textOf = ({ office }: OpenedOffice, file: string): string | undefined => {
  const path = join(office.folder, file)
  return existsSync(path) ? readFileSync(path, 'utf8') : undefined
}

/** What the person hears that undoing a turn loses. */
const lossesOf = (office: Office, id: string): readonly UndoLoss[] =>
  office.turnOutlook(id)?.losses ?? expect.fail('There is nothing to ask')

/** The files of which undoing a turn would lose something, with what that is. */
const lostFrom = ({ office }: Pick<OpenedOffice, 'office'>, id: string): Readonly<Record<string, string>> =>
  Object.fromEntries(lossesOf(office, id).map(({ path, kind }) => [relative(office.folder, path), kind]))

/** What the person has heard that an undo loses in these files. */
const lossesIn = (office: Office, id: string, ...paths: readonly string[]): readonly UndoLoss[] =>
  lossesOf(office, id).filter(({ path }) => paths.includes(path))

test('undo puts back what a turn changed, once, and tells its agent', async () => {
  const project = await opened()
  const { office, events } = project
  const lead = office.mustGet('lead')
  const turn = turnOf('t1')
  for (const file of ['a.ts', 'a.ts', 'new/c.ts', 'b.ts']) edit(project, turn, file)
  office.recordTurn(lead, turnOf('only looked'))
  office.recordTurn(lead, turn)
  expect(office.state.turns.map(({ id }) => id)).toEqual(['t1'])
  expect(events.slice(-2)).toMatchObject([
    { type: 'message', message: { kind: 'changes', turnId: 't1' } },
    { type: 'work', turns: [{ id: 't1', agentId: 'lead' }] },
  ])

  const again = await project.reopen()
  again.office.act({ type: 'turn_undo', turnId: 't1' })
  expect(['a.ts', 'b.ts', 'new/c.ts'].map(file => textOf(again, file))).toEqual([
    'before',
    'before',
    undefined,
  ])
  expect(again.office.state.turns).toMatchObject([{ undone: true }])
  expect(again.office.state.inbox.get('lead')).toEqual([
    `The user undid your edits to: a.ts, ${join('new', 'c.ts')}, b.ts. Those files are back to how they were before that turn.`,
  ])
  writeFileSync(join(office.folder, 'a.ts'), 'later')
  again.office.undoTurn('t1')
  expect(textOf(again, 'a.ts')).toBe('later')
})

test('what an undo takes back is staged no more, and whatever else was staged still is', async () => {
  const files = { 'a.ts': 'before', 'gone.ts': 'before', 'part.ts': 'before', 'own.ts': 'before' }
  const { folder, git, write } = await temporaryProject({ files })
  const checkout = join(await temporaryFolder(), 'checkout')
  await git('worktree', 'add', '-q', checkout)
  const project = await openOffice({ folder })
  const turn = turnOf('t1')
  await write({ 'own.ts': 'mine', 'part.ts': 'mine' })
  await git('add', 'own.ts', 'part.ts')
  const inCheckout = relative(folder, join(checkout, 'a.ts'))
  const edited = ['a.ts', 'new/b.ts', String.raw`new/back\slash.ts`, 'part.ts', 'gone.ts', inCheckout]
  for (const file of edited) edit(project, turn, file)
  rmSync(join(folder, 'gone.ts'))
  await git('add', 'a.ts', 'new', 'gone.ts')
  await git('-C', checkout, 'add', '.')
  // Older records don't tell what was staged before.
  turn.staged?.clear()
  project.office.recordTurn(project.office.mustGet('lead'), turn)

  expect(project.office.undoTurn('t1')).toHaveLength(edited.length)
  await vi.waitFor(async () => expect(await git('-C', checkout, 'status', '--short')).toBe(''))
  expect(await git('status', '--short', '--', '*.ts')).toBe('M  own.ts\nM  part.ts')
})

test('an undo leaves staged what is the person’s own, whatever drafts of the files were staged since', async () => {
  const files = { 'draft.md': 'before', 'prices.md': 'before', 'landed.md': 'before', 'half.md': 'before' }
  const { folder, git, write } = await temporaryProject({ files })
  const project = await openOffice({ folder })
  const first = turnOf('t1')
  await write({ 'prices.md': 'mine', 'half.md': 'mine' })
  await git('add', 'prices.md', 'half.md')
  await write({ 'half.md': 'mine, and more' })
  for (const file of ['landed.md', 'draft.md', 'new.md', 'prices.md', 'half.md']) edit(project, first, file)
  await git('commit', '-qm', 'Land', 'landed.md')
  await git('add', '.')
  await write({ 'draft.md': 'second draft', 'new.md': 'second draft' })
  project.office.recordTurn(project.office.mustGet('lead'), first)
  const second = turnOf('t2')
  edit(project, second, 'draft.md')
  project.office.recordTurn(project.office.mustGet('lead'), second)

  const staged = (): Promise<string> => git('diff', '--cached', '--name-only', '--', '*.md')
  project.office.undoTurn('t2')
  expect(project.office.undoTurn('t1')).toHaveLength(5)
  await vi.waitFor(async () => {
    expect(await staged()).toBe('half.md\nprices.md')
    expect([await git('show', ':prices.md'), await git('show', ':half.md')]).toEqual([
      'mine',
      'mine, and more',
    ])
  })
  expect(textOf(project, 'half.md')).toBe('mine, and more')
})

test('a draft of a turn that was undone isn’t staged again by undoing a later one', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'a.md': '1\n2\n3\n4\n5\n' } })
  const project = await openOffice({ folder })
  await write({ 'own.md': 'mine' })
  await git('add', 'own.md')
  await write({ 'a.md': '1\n2\nmine\n4\n5\n' })
  const turnWith = async (id: string, texts: Readonly<Record<string, string>>): Promise<void> => {
    const turn = turnOf(id)
    for (const file of Object.keys(texts)) edit(project, turn, file)
    await write(texts)
    await git('add', ...Object.keys(texts))
    project.office.recordTurn(project.office.mustGet('lead'), turn)
  }
  await turnWith('t1', { 'a.md': 'one\n2\nmine\n4\n5\n' })
  await turnWith('t2', { 'a.md': 'one\n2\nmine\n4\nfive\n', 'own.md': 'theirs' })

  expect(project.office.undoTurn('t1')).toHaveLength(1)
  await vi.waitFor(async () => expect(await git('show', ':a.md')).toBe('1\n2\nmine\n4\nfive'))
  expect(project.office.undoTurn('t2')).toHaveLength(2)
  await vi.waitFor(async () => expect(await git('show', ':own.md')).toBe('mine'))
  expect(await git('show', ':a.md')).toBe('1\n2\nmine\n4\n5')
})

const MENU = ['Soup', 'Bread', 'Fish', 'Rice', 'Cake', 'Tea', '']
/** The menu with other lines in the place of some. */
const menu = (instead: Readonly<Record<number, string>> = {}): string =>
  MENU.map((line, at) => instead[at] ?? line).join('\n')

const AGENTS = { 0: 'Soup of the agent’s' }
const OWN = { 2: 'Fish, mine' }
const MORE = { 5: 'Tea, mine' }

type Staging = {
  readonly does: string
  /** What the person has on disk when the turn begins. */
  readonly found?: Readonly<Record<number, string>>
  /** What the agent stages on its way. */
  readonly drafts?: Readonly<Record<number, string>>
  readonly ends?: string
  readonly before?: (project: TemporaryProject) => Promise<unknown>
  readonly since: (project: TemporaryProject) => Promise<unknown>
  /** The lines that the next commit adds and takes away. */
  readonly next: readonly string[]
}

const stage = async ({ git, write }: TemporaryProject, lines: Readonly<Record<number, string>>) => {
  await write({ 'café menu.md': menu(lines) })
  await git('add', 'café menu.md')
}

test.each<Staging>([
  {
    does: 'leaves a commit alone that has replaced what was staged before the turn',
    found: { ...OWN, ...MORE },
    before: project => stage(project, OWN),
    since: ({ git }) => git('commit', '-qam', 'All'),
    next: [],
  },
  {
    does: 'keeps staged what came on top of such a commit',
    found: OWN,
    before: project => stage(project, { 2: 'Fish', 3: 'Rice, mine' }),
    since: async project => {
      await project.git('commit', '-qam', 'All')
      await stage(project, { ...AGENTS, ...OWN, ...MORE })
    },
    next: ['-Tea', '+Tea, mine'],
  },
  {
    does: 'takes the agent’s lines out, and none that were committed since',
    found: { ...OWN, ...MORE },
    before: project => stage(project, OWN),
    since: async project => {
      await stage(project, { ...OWN, ...MORE })
      await project.git('commit', '-qm', 'Mine')
      await stage(project, { ...AGENTS, ...OWN, ...MORE })
    },
    next: [],
  },
  {
    does: 'keeps lines staged that the person picked after the turn',
    found: { ...OWN, ...MORE },
    since: async project => {
      await stage(project, OWN)
      await project.write({ 'café menu.md': menu({ ...AGENTS, ...OWN, ...MORE }) })
    },
    next: ['-Fish', '+Fish, mine'],
  },
  {
    does: 'keeps them also where git changes the line ends',
    found: { ...OWN, ...MORE },
    before: ({ git }) => git('config', 'core.autocrlf', 'true'),
    since: async project => {
      await stage(project, OWN)
      await project.write({ 'café menu.md': menu({ ...AGENTS, ...OWN, ...MORE }) })
    },
    next: ['-Fish', '+Fish, mine'],
  },
  {
    does: 'keeps staged what a list with short names has from before the turn',
    found: { ...OWN, ...MORE },
    before: async project => {
      await project.git('update-index', '--index-version', '4')
      await stage(project, OWN)
    },
    since: project => stage(project, { ...AGENTS, ...OWN }),
    next: ['-Fish', '+Fish, mine'],
  },
  {
    does: 'takes the agent’s lines out before the first commit',
    found: { ...OWN, ...MORE },
    before: async project => {
      await project.git('update-ref', '-d', 'HEAD')
      await stage(project, OWN)
    },
    since: ({ git }) => git('add', '-A'),
    next: menu({ ...OWN, ...MORE })
      .trim()
      .split('\n')
      .map(line => `+${line}`),
  },
  {
    does: 'has a file leave git again that the person had taken out of it',
    before: ({ git }) => git('rm', '-q', '--cached', 'café menu.md'),
    since: ({ git }) => git('add', '-A'),
    next: menu()
      .trim()
      .split('\n')
      .map(line => `-${line}`),
  },
  {
    does: 'keeps the person’s own lines staged that came with the agent’s, and those from before',
    found: { ...OWN, ...MORE },
    before: project => stage(project, OWN),
    since: ({ git }) => git('add', '-A'),
    next: ['-Fish', '+Fish, mine', '-Tea', '+Tea, mine'],
  },
  {
    does: 'stages no empty file where one was only announced',
    before: async ({ git }) => {
      await git('rm', '-q', '--cached', 'café menu.md')
      await git('commit', '-qm', 'Untracked')
      await git('add', '-N', 'café menu.md')
    },
    since: ({ git }) => git('add', '-A'),
    next: menu()
      .trim()
      .split('\n')
      .map(line => `+${line}`),
  },
  {
    does: 'never stages again what the person has replaced since',
    found: { 5: 'SECRET=abc' },
    before: project => stage(project, { 5: 'SECRET=abc' }),
    since: project => stage(project, { ...AGENTS, 5: 'SECRET=env' }),
    next: ['-Tea', '+SECRET=env'],
  },
  {
    does: 'stages none of the person’s lines that they have left out',
    found: { 1: 'SECRET=abc', ...OWN, ...MORE },
    since: async project => {
      await stage(project, { ...AGENTS, ...OWN })
      await project.write({ 'café menu.md': menu({ ...AGENTS, 1: 'SECRET=abc', ...OWN, ...MORE }) })
    },
    next: ['-Fish', '+Fish, mine'],
  },
  {
    does: 'keeps staged what the person has changed on disk once more',
    since: async project => {
      await stage(project, { ...AGENTS, ...MORE })
      await project.write({ 'café menu.md': menu({ ...AGENTS, 5: 'Tea, not yet' }) })
    },
    next: ['-Tea', '+Tea, mine'],
  },
  {
    does: 'takes out a draft that the agent had staged and then dropped',
    found: OWN,
    drafts: { ...AGENTS, 4: 'Draft of the agent’s', ...OWN },
    since: () => Promise.resolve(),
    next: ['-Fish', '+Fish, mine'],
  },
  {
    does: 'takes it out also where the person has written in its place since',
    drafts: { ...AGENTS, 4: 'Draft of the agent’s' },
    since: ({ write }) => write({ 'café menu.md': menu({ ...AGENTS, 4: 'Cake, mine' }) }),
    next: [],
  },
  {
    does: 'takes out what the person had already put back on disk, though not in git',
    found: OWN,
    since: async project => {
      await stage(project, { ...AGENTS, ...MORE })
      await project.write({ 'café menu.md': menu(OWN) })
    },
    next: ['-Tea', '+Tea, mine'],
  },
  {
    does: 'leaves line ends as git has them',
    before: async ({ git, write }) => {
      await write({ 'café menu.md': menu().replaceAll('\n', '\r\n') })
      await git('commit', '-qam', 'Line ends')
      await git('config', 'core.autocrlf', 'true')
    },
    ends: '\r\n',
    since: ({ git }) => git('add', '-A'),
    next: [],
  },
  {
    does: 'lets a file leave git that the person has taken out of it since',
    since: ({ git }) => git('rm', '-q', '--cached', 'café menu.md'),
    next: menu()
      .trim()
      .split('\n')
      .map(line => `-${line}`),
  },
])('an undo $does', async ({ found, drafts, ends = '\n', before, since, next }) => {
  const project = await temporaryProject({ files: { 'café menu.md': menu(), 'old/café menu.md': 'Wine\n' } })
  await before?.(project)
  const withEnds = (lines: Staging['found']): string => menu(lines).replaceAll('\n', ends)
  await project.write({ 'café menu.md': withEnds(found) })
  const { office } = await openOffice({ folder: project.folder })
  const turn = turnOf('t1')
  for (const file of ['café menu.md', 'new.md']) edit({ office }, turn, file)
  if (drafts) await stage(project, drafts)
  await project.write({ 'café menu.md': withEnds({ ...found, ...AGENTS }) })
  office.recordTurn(office.mustGet('lead'), turn)
  await since(project)
  await project.git('add', 'new.md')
  expect(office.undoTurn('t1')).toHaveLength(2)
  await vi.waitFor(async () => expect(await project.git('ls-files', 'new.md')).toBe(''))
  await lockIndex(project.folder, () => Promise.resolve())
  const diff = await project.git('diff', '--cached', '-U0', '--', 'café menu.md')
  expect(diff.match(/^[-+](?![-+]).*/gm) ?? []).toEqual(next)
})

test('an undo of many files starts git a few times only, also where one of them is deleted meanwhile', async () => {
  const names = Array.from({ length: 30 }, (_, at) => `${at + 10}.md`)
  const all = (lines: Staging['found']): Record<string, string> =>
    Object.fromEntries(names.map(name => [name, `${name}\n${menu(lines)}`]))
  const { folder, git, write } = await temporaryProject({ files: all({}) })
  await write(all(OWN))
  const { office } = await openOffice({ folder })
  const turn = turnOf('t1')
  for (const name of names) edit({ office }, turn, name)
  await write(all({ ...OWN, ...AGENTS }))
  office.recordTurn(office.mustGet('lead'), turn)
  await git('add', ...names)
  const trace = join(await temporaryFolder(), 'trace')
  setEnvironment({ GIT_TRACE2_EVENT: trace })

  expect(office.undoTurn('t1')).toHaveLength(30)
  rmSync(join(folder, '20.md'))
  await vi.waitFor(async () => {
    const diff = await git('diff', '--cached', '-U0', '--', '*.md')
    const lines = diff.match(/^[-+](?![-+]).*/gm)
    expect(lines).toEqual(names.flatMap(() => ['-Fish', '+Fish, mine']))
  })
  const starts = readFileSync(trace, 'utf8').match(
    /"event":"start".*"(?:cat-file|check-attr|hash-object|fast-import)"/g,
  )
  expect(starts?.length).toBeLessThan(names.length)
})

test('an undo takes out a staged photo of the agent’s that the person has replaced by the old one', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'shop.png': 'A\0' } })
  const project = await openOffice({ folder })
  const turn = turnOf('t1')
  edit(project, turn, 'shop.png')
  await write({ 'shop.png': 'B\0' })
  project.office.recordTurn(project.office.mustGet('lead'), turn)
  await git('add', 'shop.png')
  await write({ 'shop.png': 'A\0' })
  expect(
    project.office.undoTurn('t1', lossesIn(project.office, 't1', join(folder, 'shop.png'))),
  ).toHaveLength(1)
  await vi.waitFor(async () => expect(await git('diff', '--cached', '--name-only')).toBe(''))
})

test('what the person commits while git still follows an undo stays committed', async () => {
  const { folder, git, write, commit } = await temporaryProject({ files: { 'a.ts': 'a\nb\nc\nd\ne\n' } })
  const project = await openOffice({ folder })
  const turn = turnOf('t1')
  project.office.rememberOriginal(turn, join(folder, 'a.ts'))
  await write({ 'a.ts': 'AGENT\nb\nc\nd\ne\n' })
  project.office.recordTurn(project.office.mustGet('lead'), turn)
  await write({ 'a.ts': 'AGENT\nb\nmine\nd\ne\n' })
  await git('add', 'a.ts')
  // Git takes a while to say how it would store a text.
  await write({ '.git/info/attributes': '*.ts filter=slow' })
  await git('config', 'filter.slow.clean', 'touch .git/asked; sleep 1; cat')
  expect(project.office.undoTurn('t1')).toHaveLength(1)
  await vi.waitFor(() => expect(existsSync(join(folder, '.git/asked'))).toBe(true))
  await write({ '.git/info/attributes': '' })
  await commit('Mine', { 'a.ts': 'a\nb\nmine\nd\nlater\n' })
  await lockIndex(folder, () => Promise.resolve())
  expect(await git('diff', '--cached')).toBe('')
})

test('an undo goes on in git once nobody else uses it, and says what may be committed until then', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'menu.md': menu() } })
  const project = await openOffice({ folder })
  const { office } = project
  const turn = turnOf('t1')
  edit(project, turn, 'menu.md')
  await write({ 'menu.md': menu(AGENTS) })
  office.recordTurn(office.mustGet('lead'), turn)
  await git('add', 'menu.md')
  // As while the message of a commit is being written.
  const lock = join(folder, '.git', 'index.lock')
  writeFileSync(lock, '')
  expect(office.undoTurn('t1')).toHaveLength(1)
  await vi.waitFor(() =>
    expect(office.chatOf('lead').list.at(-1)).toMatchObject({
      kind: 'note',
      text: expect.stringContaining('it may still bring what you undid in menu.md.'),
    }),
  )
  rmSync(lock)
  await vi.waitFor(async () => expect(await git('diff', '--cached')).toBe(''))
})

type Solved = {
  readonly amid: string
  readonly begin: (git: TemporaryProject['git']) => Promise<unknown>
  /** What the agent makes of the file in conflict. */
  readonly solution: string
}

test.each<Solved>([
  { amid: 'a merge', begin: git => git('merge', 'theirs'), solution: 'Both\n' },
  { amid: 'a merge that keeps this side', begin: git => git('merge', 'theirs'), solution: 'Ours\n' },
  { amid: 'a rebase', begin: git => git('rebase', 'theirs'), solution: 'Both\n' },
])(
  'undoing a solution amid $amid brings the conflict back, and other files lose only what was undone',
  async each => {
    const files = { 'menu.md': 'Old\n', 'other.md': menu(), 'theirs.md': menu() }
    const { folder, git, write } = await temporaryProject({ files })
    await git('checkout', '-qb', 'theirs')
    await write({ 'menu.md': 'Theirs\n', 'theirs.md': menu(MORE) })
    await git('commit', '-qam', 'Theirs')
    await git('checkout', '-q', '-')
    await write({ 'menu.md': 'Ours\n' })
    await git('commit', '-qam', 'Ours')
    await each.begin(git).catch(() => undefined)
    const inConflict = readFileSync(join(folder, 'menu.md'), 'utf8')
    expect(inConflict).toContain('<<<<<<<')
    const project = await openOffice({ folder })
    const turn = turnOf('t1')
    for (const file of ['menu.md', 'other.md', 'theirs.md']) edit(project, turn, file)
    await write({
      'menu.md': each.solution,
      'other.md': menu(AGENTS),
      'theirs.md': menu({ ...AGENTS, ...MORE }),
    })
    project.office.recordTurn(project.office.mustGet('lead'), turn)
    await git('add', ...Object.keys(files))
    expect(project.office.undoTurn('t1')).toHaveLength(3)

    await vi.waitFor(async () => expect(await git('diff', '--name-only', '--diff-filter=U')).toBe('menu.md'))
    expect(readFileSync(join(folder, 'menu.md'), 'utf8')).toBe(inConflict)
    expect(await git('show', ':other.md')).toBe(menu().trim())
    expect(await git('show', ':theirs.md')).toBe(menu(MORE).trim())
    await expect(git('commit', '-qm', 'Undone')).rejects.toThrow()
  },
)

test('an undo takes out what was edited through a linked folder', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'packages/ui/i.js': menu() } })
  mkdirSync(join(folder, 'node_modules/@shop'), { recursive: true })
  symlinkSync(join(folder, 'packages/ui'), join(folder, 'node_modules/@shop/ui'), 'junction')
  await write({ 'packages/ui/i.js': menu(OWN) })
  await git('add', 'packages')
  const project = await openOffice({ folder })
  const turn = turnOf('t1')
  for (const file of ['i.js', 'new.js']) edit(project, turn, join('node_modules/@shop/ui', file))
  await write({ 'packages/ui/i.js': menu({ ...AGENTS, ...OWN }) })
  project.office.recordTurn(project.office.mustGet('lead'), turn)
  await git('add', 'packages')
  expect(project.office.undoTurn('t1')).toHaveLength(2)
  await vi.waitFor(async () => expect(await git('show', ':packages/ui/i.js')).toBe(menu(OWN).trim()))
  expect(await git('ls-files', 'packages')).toBe('packages/ui/i.js')
})

test('a turn that still runs finds nothing staged any more of one that is undone meanwhile', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'menu.md': menu() } })
  const project = await openOffice({ folder })
  const { office } = project
  const [lead, other] = [...office.agents.values()]
  if (!lead || !other) expect.fail('A team of one')
  const [first, running] = [turnOf('t1'), turnOf('t2')]
  edit(project, first, 'menu.md')
  await write({ 'menu.md': menu(AGENTS) })
  await git('add', 'menu.md')
  office.recordTurn(lead, first)
  Object.assign(other, { turn: running })
  edit(project, running, 'menu.md')
  await write({ 'menu.md': menu({ ...AGENTS, ...MORE }) })
  office.noteEdit(running, join(folder, 'menu.md'))
  expect(office.undoTurn('t1')).toHaveLength(1)
  await vi.waitFor(async () => expect(await git('diff', '--cached')).toBe(''))
  other.turn = undefined
  await git('add', 'menu.md')
  office.recordTurn(other, running)
  expect(office.undoTurn('t2')).toHaveLength(1)
  await vi.waitFor(async () => expect(await git('diff', '--cached')).toBe(''))
})

test('a photo, a menu and a spreadsheet that commands changed come back, and what they only read isn’t listed', async () => {
  const files = { 'Shop photo.png': 'A\0', 'new.png': 'B\0', 'menu.pdf': 'C\0', 'Prices.xlsx': 'D\0' }
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject())
  const { office } = project
  for (const [file, text] of Object.entries(files)) writeFileSync(join(office.folder, file), text)
  const script = "require('fs').writeFileSync('Prices.xlsx', 'E\\0')"
  model.replies(
    tool('Bash', { command: "cp new.png 'Shop photo.png' && rm menu.pdf && cat Prices.xlsx" }),
    tool('Write', { file_path: join(office.folder, 'raise.cjs'), content: script }),
    tool('Bash', { command: 'node raise.cjs' }),
    'Done.',
  )
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'Prices.xlsx')).toBe('E\0')
  const [turn] = office.state.turns
  expect(turn?.files.map(({ path }) => path.slice(office.folder.length + 1)).toSorted()).toEqual([
    'Prices.xlsx',
    'Shop photo.png',
    'menu.pdf',
    'raise.cjs',
  ])
  office.undoTurn(turn?.id ?? '')
  expect(Object.keys(files).map(file => textOf(project, file))).toEqual(Object.values(files))
})

test('a folder that a command deleted comes back with all in it', async () => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const files = { 'Skripte/Häufigkeit.R': 'x <- 1', 'Skripte/Bilder/Käfer.png': 'A\0', 'Arbeit.docx': 'B\0' }
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files, git: false }))
  model.replies(tool('Bash', { command: 'rm -rf Skripte' }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  expect(existsSync(join(project.office.folder, 'Skripte'))).toBe(false)
  project.office.undoTurn(project.office.state.turns[0]?.id ?? '')
  expect(Object.keys(files).map(file => textOf(project, file))).toEqual(Object.values(files))
})

test.each([
  [
    'by name',
    'mkdir -p Old && mv menu.pdf Old && mv notes.md plan.md && sed -i.tmp s/Tea/Cocoa/ plan.md && rm plan.md.tmp',
  ],
  ['in a loop', 'for file in *; do mv "$file" "2026 $file"; done'],
  ['by git', 'git init -q && git add . && git mv menu.pdf carte.pdf && git mv notes.md plan.md'],
  ['twice', 'mv menu.pdf a.pdf', 'mv a.pdf b.pdf'],
])('a file that commands rename %s has only its old name after undo', async (_, ...commands) => {
  const files = { 'menu.pdf': 'A\0', 'notes.md': 'Tea\n' }
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files, git: false }))
  const { office } = project
  model.replies(...commands.map(command => tool('Bash', { command })), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'menu.pdf')).toBeUndefined()
  office.undoTurn(office.state.turns[0]?.id ?? '')
  expect(readdirSync(office.folder).filter(name => /^[^.]+\./.test(name))).toEqual(Object.keys(files))
  expect(Object.keys(files).map(file => textOf(project, file))).toEqual(Object.values(files))
})

test.each([
  ['git rm -q notes.md menu.pdf', undefined],
  ['git rm -qr .', undefined],
  ['git restore notes.md && git checkout -q -- menu.pdf', 'Tea\n'],
])('what “%s” took away or put back comes back with undo', async (command, after) => {
  const project = await openOffice(
    await temporaryProject({ files: { 'notes.md': 'Tea\n', 'menu.pdf': 'A\0' } }),
  )
  const { office } = project
  const model = await scriptedModel()
  const edited = after === undefined ? 'Tea\n' : 'Cocoa\n'
  writeFileSync(join(office.folder, 'notes.md'), edited)
  model.replies(tool('Bash', { command }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  expect(textOf(project, 'notes.md')).toBe(after)
  office.undoTurn(office.state.turns[0]?.id ?? '')
  expect(['notes.md', 'menu.pdf'].map(file => textOf(project, file))).toEqual([edited, 'A\0'])
})

test('a renamed file stays where it is while the old one can’t come back, or has the person’s edits', async () => {
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files: { 'notes.md': 'Tea\n' }, git: false }))
  const { office } = project
  model.replies(tool('Bash', { command: 'mv notes.md plan.md' }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  const id = office.state.turns[0]?.id ?? ''
  vi.spyOn(console, 'error').mockReturnValue()
  mkdirSync(join(office.folder, 'notes.md', 'in the way'), { recursive: true })
  expect(office.undoTurn(id)).toEqual([])
  expect(textOf(project, 'plan.md')).toBe('Tea\n')

  rmSync(join(office.folder, 'notes.md'), { recursive: true })
  writeFileSync(join(office.folder, 'plan.md'), 'Tea\nCocoa\n')
  expect(lostFrom(project, id)).toEqual({ 'plan.md': 'made' })
  expect(office.undoTurn(id)).toEqual([])
  expect(textOf(project, 'plan.md')).toBe('Tea\nCocoa\n')
})

test.each(['simple', 'developer'] as const)(
  'in the %s view, nothing that no copy can be kept of is deleted without asking',
  async view => {
    setAppView(view)
    atEnd(() => setAppView('simple'))
    const model = await scriptedModel()
    const project = await openOffice(await temporaryProject({ git: false }))
    const { office } = project
    const film = join(office.folder, 'Field film.mp4')
    writeFileSync(film, Buffer.alloc(LARGEST_FILE + 1))
    symlinkSync(film, join(office.folder, 'link'))
    model.replies(
      tool('Bash', { command: 'rm link' }),
      tool('Bash', { command: "rm 'Field film.mp4'" }),
      'Done.',
    )
    say(project, 'Make room')
    await vi.waitFor(() => expect(office.permissions.size).toBe(1))
    expect(existsSync(film)).toBe(true)
    expect([...office.permissions.values()][0]?.request).toMatchObject({ losesFiles: ['Field film.mp4'] })
    for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow: true })
    await idle(project)
    expect(existsSync(film)).toBe(false)
  },
)

test('what a command changed elsewhere in the home folder is listed, shown and undone as well', async () => {
  const home = await temporaryFolder()
  setEnvironment({ HOME: home, USERPROFILE: home })
  const [script, thesis, hidden] = [join(home, 'count.R'), join(home, 'Thesis.docx'), join(home, '.settings')]
  for (const file of [script, thesis, hidden]) writeFileSync(file, 'old')
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ git: false }))
  const { office } = project
  const command = `echo new > '${script}' && echo new > '${hidden}' && rm '${thesis}'`
  model.replies(tool('Bash', { command }), 'Done.')
  say(project, 'Tidy up')
  await idle(project)
  const id = office.state.turns[0]?.id ?? ''
  expect(new Set(office.turnFiles(id).map(({ path }) => path))).toEqual(new Set([script, thesis]))
  expect(await office.turnVersions(id, script)).toMatchObject({ original: 'old', modified: 'new\n' })
  office.undoTurn(id)
  expect([script, thesis].map(file => readFileSync(file, 'utf8'))).toEqual(['old', 'old'])
})

test('what a turn changed is told apart from all else in its files, which git may never have seen', async () => {
  const project = await openOffice(await temporaryProject())
  const { office } = project
  const [list, menu] = ['Price list.csv', 'menu.md'].map(file => join(office.folder, file))
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.60\nSencha,3.90\nRooibos,3.40\n')
  const turn = turnOf('t1')
  for (const path of [list, menu]) office.rememberOriginal(turn, path ?? '')
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.80\n')
  writeFileSync(menu ?? '', 'Earl Grey\n')
  office.recordTurn(office.mustGet('lead'), turn)
  writeFileSync(list ?? '', 'Tea,Cup\nEarl Grey,3.80\nMatcha,5.50\n')

  expect(office.turnFiles('t1')).toEqual([
    { path: 'Price list.csv', status: 'M', insertions: 1, deletions: 3 },
    { path: 'menu.md', status: 'A', insertions: 1, deletions: 0 },
  ])
  expect(await office.turnVersions('t1', 'Price list.csv')).toEqual({
    original: 'Tea,Cup\nEarl Grey,3.60\nSencha,3.90\nRooibos,3.40\n',
    modified: 'Tea,Cup\nEarl Grey,3.80\n',
    binary: false,
  })
})

test('undo finds a turn’s files in the folder that the project’s was renamed to', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['a.ts', 'new.ts']) edit(project, turn, file)
  office.recordTurn(office.mustGet('lead'), turn)
  const folder = `${office.folder}-renamed`
  atEnd(() => rmSync(folder, { recursive: true, force: true }))
  renameSync(office.folder, folder)
  const again = await project.reopen({ folder, loadRoster: how => loadTeam(folder, 'Project', how).agents })
  again.office.undoTurn('t1')
  expect(['a.ts', 'new.ts'].map(file => textOf(again, file))).toEqual(['before', undefined])
  expect(existsSync(office.folder)).toBe(false)
})

test('what another agent wrote in the same file since stays, and where it can’t, nothing is undone', async () => {
  const project = await opened()
  const { office } = project
  const file = join(office.folder, 'a.ts')
  const lines = ['one', 'two', 'three', 'four', 'five']
  const write = (...changed: readonly string[]): void => writeFileSync(file, `${changed.join('\n')}\n`)
  write(...lines)
  const turn = (id: string, ...changed: readonly string[]): void => {
    const record = turnOf(id)
    office.rememberOriginal(record, file)
    write(...changed)
    office.recordTurn(office.mustGet('lead'), record)
  }
  turn('first', 'ONE', ...lines.slice(1))
  turn('second', 'ONE', 'two', 'three', 'four', 'FIVE')
  office.undoTurn('first')
  expect(textOf(project, 'a.ts')).toBe('one\ntwo\nthree\nfour\nFIVE\n')

  turn('third', 'one', 'two', 'three', 'four', 'FIVE!')
  const notes = (): readonly string[] =>
    office.chatOf('lead').list.flatMap(line => (line.kind === 'note' ? line.text : []))
  const { name } = office.mustGet('lead').info
  const refusal = `Nothing was undone: ${name} changed a.ts after it, and would lose that. Undo that first.`
  expect(await office.beforeUndo('second')).toBeUndefined()
  expect(notes()).toEqual([refusal])
  expect(office.undoTurn('second')).toEqual([])
  expect(notes()).toEqual([refusal, refusal])
  expect(textOf(project, 'a.ts')).toBe('one\ntwo\nthree\nfour\nFIVE!\n')
})

test('what was written by hand in the same file since stays, or is lost only once the person gives it up', async () => {
  const project = await opened()
  const { office } = project
  const file = join(office.folder, 'a.ts')
  const made = join(office.folder, 'made.ts')
  const write = (text: string): void => writeFileSync(file, text)
  const turn = (id: string, text: string): void => {
    const record = turnOf(id)
    office.rememberOriginal(record, file)
    write(text)
    office.recordTurn(office.mustGet('lead'), record)
  }
  write('one\n\ntwo\n\nthree\n\nfour\n')
  turn('first', 'ONE\n\ntwo\n\nthree\n\nfour\n')
  write('ONE\n\nmine\n\nthree\n\nfour\n')
  turn('second', 'ONE\n\nmine\n\nTHREE\n\nfour\n')
  write('ONE\n\nmine\n\nTHREE\n\nmine too\n')
  expect(['first', 'second'].flatMap(id => lossesOf(office, id))).toEqual([])
  const again = await project.reopen()
  again.office.undoTurn('first')
  expect(textOf(again, 'a.ts')).toBe('one\n\nmine\n\nTHREE\n\nmine too\n')
  again.office.undoTurn('second')
  expect(textOf(again, 'a.ts')).toBe('one\n\nmine\n\nthree\n\nmine too\n')

  const third = turnOf('third')
  edit(again, third, 'made.ts')
  edit(again, third, 'b.ts')
  again.office.recordTurn(again.office.mustGet('lead'), third)
  writeFileSync(made, 'by third and me')
  expect(lostFrom(again, 'third')).toEqual({ 'made.ts': 'made' })
  expect(again.office.undoTurn('third')).toEqual([])
  expect(again.office.chatOf('lead').list.at(-1)).toMatchObject({
    text: "Nothing was undone: you haven't agreed yet to what that loses. made.ts will be deleted, with what was written there since. Press Undo again to decide.",
  })
  again.office.act({ type: 'turn_undo', turnId: 'third', giveUp: lossesIn(again.office, 'third', made) })
  expect(['made.ts', 'b.ts'].map(name => textOf(again, name))).toEqual([undefined, 'before'])
})

test('a document that is open loses what the turn wrote into it, and keeps what was written since', async () => {
  const { office } = await opened()
  const { id } = office.saveNote({ title: 'Handbuch', body: 'eins\n\nzwei\n\ndrei' })
  const file = office.docFile(id)
  const turn = turnOf('t1')
  office.rememberOriginal(turn, file)
  writeFileSync(file, readFileSync(file, 'utf8').replace('eins', 'EINS'))
  office.noteEdit(turn, file)
  office.recordTurn(office.mustGet('lead'), turn)
  office.takeInNotes()
  office.saveNote({ id, body: 'EINS\n\nzwei\n\ndrei und vier' })
  office.undoTurn('t1')
  office.readChangedFiles(new Set(['notes']))
  expect(office.notes[0]?.body.trim()).toBe('eins\n\nzwei\n\ndrei und vier')
})

test('what was written by hand while a turn ran isn’t the turn’s', async () => {
  const project = await opened()
  const { office } = project
  const file = join(office.folder, 'a.ts')
  const turn = turnOf('t1')
  const replace = (line: string, by: string): void =>
    writeFileSync(file, readFileSync(file, 'utf8').replace(line, by))
  const agentReplaces = (line: string, by: string): void => {
    office.rememberOriginal(turn, file)
    replace(line, by)
    office.noteEdit(turn, file)
  }
  writeFileSync(file, 'one\n\ntwo\n\nthree\n\nfour\n\nfive\n\nsix\n')
  agentReplaces('one', 'ONE')
  replace('two', 'mine')
  agentReplaces('three', 'THREE')
  replace('four', 'mine')
  agentReplaces('ONE', 'ONE!')
  replace('five', 'mine')
  replace('six', 'mine')
  office.recordTurn(office.mustGet('lead'), turn)
  office.undoTurn('t1')
  expect(textOf(project, 'a.ts')).toBe('one\n\nmine\n\nthree\n\nmine\n\nmine\n\nmine\n')
})

test('a file that a turn made isn’t deleted unasked once others have written in it', async () => {
  const project = await opened()
  const { office } = project
  const [recipe, plan] = ['recipe.md', 'plan.md'].map(name => join(office.folder, name))
  const turn = turnOf('t1')
  for (const file of ['recipe.md', 'plan.md', 'table.md']) {
    edit(project, turn, file)
    office.noteEdit(turn, join(office.folder, file))
  }
  writeFileSync(plan ?? '', 'by t1 and me')
  office.rememberOriginal(turn, plan ?? '')
  office.noteFailedEdit(turn, plan ?? '')
  writeFileSync(recipe ?? '', 'by t1 and me')
  office.recordTurn(office.mustGet('lead'), turn)

  const again = await project.reopen()
  expect(lostFrom(again, 't1')).toEqual({ 'recipe.md': 'made', 'plan.md': 'made' })
  expect(again.office.undoTurn('t1')).toEqual([])
  expect(textOf(again, 'recipe.md')).toBe('by t1 and me')
  expect(again.office.undoTurn('t1', lossesIn(again.office, 't1', recipe ?? '', plan ?? ''))).toHaveLength(3)
  expect(textOf(again, 'recipe.md')).toBeUndefined()
})

test('undo asks first where others’ corrections can’t be told from what the turn wrote around them', async () => {
  const project = await opened()
  const { office } = project
  const files = ['a.ts', 'b.ts'].map(name => join(office.folder, name))
  const turn = turnOf('t1')
  for (const file of files) {
    writeFileSync(file, 'one\n\ntwo\n\nthree\n')
    office.rememberOriginal(turn, file)
    writeFileSync(file, 'ONE\n\ntwo\n\nthree\n')
    office.noteEdit(turn, file)
    writeFileSync(file, 'One, mine\n\ntwo, mine\n\nthree\n')
  }
  const [edited = '', other = ''] = files
  office.rememberOriginal(turn, edited)
  writeFileSync(edited, 'One, mine\n\ntwo, mine\n\nTHREE\n')
  office.noteEdit(turn, edited)
  office.recordTurn(office.mustGet('lead'), turn)

  expect(lostFrom(project, 't1')).toEqual({ 'a.ts': 'mixed', 'b.ts': 'some' })
  expect(office.undoTurn('t1', lossesIn(office, 't1', edited))).toEqual([])
  expect(textOf(project, 'b.ts')).toBe('One, mine\n\ntwo, mine\n\nthree\n')
  expect(office.undoTurn('t1', lossesIn(office, 't1', edited, other))).toEqual(files)
  for (const file of ['a.ts', 'b.ts']) expect(textOf(project, file)).toBe('one\n\ntwo, mine\n\nthree\n')
})

const RECIPE = 'Flour\n\nEggs\n\nSalt\n'

/** The lead is about to work on the person's recipe. */
const openRecipe = async () => {
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files: { 'recipe.md': RECIPE }, git: false }))
  const { office } = project
  return { model, project, office, recipe: join(office.folder, 'recipe.md') }
}

test.each([
  ['refuse', false],
  ['allow', true],
])('what the person writes around an edit that they %s isn’t the turn’s', async (_, allow) => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const { model, project, office, recipe } = await openRecipe()
  office.act({ type: 'set_permission_mode', agentId: 'lead', mode: 'default' })
  const change = (from: string, to: string) =>
    tool('Edit', { file_path: recipe, old_string: from, new_string: to })
  const answer = async (allow: boolean): Promise<void> => {
    await vi.waitFor(() => expect(office.permissions.size).toBe(1))
    for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow })
  }
  const edits = [change('Flour', 'Spelt'), change('Spelt', 'Rye')]
  model.replies(tool('Read', { file_path: recipe }), ...edits, () => {
    writeFileSync(recipe, readFileSync(recipe, 'utf8').replace('Eggs', 'Eggs, mine'))
    return 'Done.'
  })
  say(project, 'Improve the recipe')
  await answer(true)
  await vi.waitFor(() => expect(textOf(project, 'recipe.md')).toContain('Spelt'))
  await vi.waitFor(() => expect(office.permissions.size).toBe(1))
  writeFileSync(recipe, 'Spelt\n\nEggs\n\nSalt, mine\n')
  await answer(allow)
  await idle(project)
  office.undoTurn(office.state.turns[0]?.id ?? '')
  expect(textOf(project, 'recipe.md')).toBe('Flour\n\nEggs, mine\n\nSalt, mine\n')
})

test.each([
  ['waits for their yes', true],
  ['waits until they refuse it', false],
])('what the person writes while a command %s isn’t the turn’s', async (_, allow) => {
  setAppView('developer')
  atEnd(() => setAppView('simple'))
  const { model, project, office, recipe } = await openRecipe()
  const made = join(office.folder, 'made.md')
  model.replies(
    tool('Read', { file_path: recipe }),
    tool('Edit', { file_path: recipe, old_string: 'Flour', new_string: 'Spelt' }),
    tool('Write', { file_path: made, content: 'By the agent\n' }),
    () => {
      office.act({ type: 'set_permission_mode', agentId: 'lead', mode: 'default' })
      return tool('Bash', { command: 'touch ran' })
    },
    'Done.',
  )
  say(project, 'Improve the recipe')
  await vi.waitFor(() => expect(office.permissions.size).toBe(1))
  writeFileSync(recipe, readFileSync(recipe, 'utf8').replace('Eggs', 'Eggs, mine'))
  writeFileSync(made, 'By the agent\nAnd me\n')
  for (const id of office.permissions.keys()) office.act({ type: 'permission_decision', id, allow })
  await idle(project)
  const id = office.state.turns[0]?.id ?? ''
  expect(lostFrom(project, id)).toEqual({ 'made.md': 'made' })
  office.undoTurn(id, lossesIn(office, id, made))
  expect(textOf(project, 'recipe.md')).toBe('Flour\n\nEggs, mine\n\nSalt\n')
})

/** However busy the computer is, a command takes no longer than this from now on. */
const stopClock = (aheadMs = 0): void => {
  const now = Date.now() + aheadMs
  const clock = vi.spyOn(Date, 'now').mockReturnValue(now)
  atEnd(() => clock.mockRestore())
}

test.each([
  ['goes back with them', 0, {}],
  ['is asked about after a long one, when others may have written as well', 6000, { 'recipe.md': 'mixed' }],
])('what a program did to a turn’s files %s', async (_, longerMs, asked) => {
  const { model, project, office, recipe } = await openRecipe()
  const format = `const fs = require('fs'); fs.writeFileSync('recipe.md', fs.readFileSync('recipe.md', 'utf8').replaceAll('\\n\\n', '\\n- '))`
  model.replies(
    tool('Read', { file_path: recipe }),
    tool('Edit', { file_path: recipe, old_string: 'Eggs', new_string: 'Milk' }),
    tool('Bash', { command: `touch begun; until [ -e go ]; do sleep 0.1; done; node -e "${format}"` }),
    'Done.',
  )
  say(project, 'Improve the recipe')
  await vi.waitFor(() => expect(textOf(project, 'begun')).toBe(''))
  stopClock(longerMs)
  writeFileSync(join(office.folder, 'go'), '')
  await idle(project)
  expect(textOf(project, 'recipe.md')).toBe('Flour\n- Milk\n- Salt\n')
  const id = office.state.turns[0]?.id ?? ''
  expect(lostFrom(project, id)).toEqual(asked)
  office.undoTurn(id, lossesIn(office, id, recipe))
  expect(textOf(project, 'recipe.md')).toBe(RECIPE)
})

/** What it changes is in two of the files' places. The other two it only reads and stages. */
const CHANGES_OTHERS =
  'until [ -e go ]; do sleep 0.1; done; ls sign.md | xargs chmod u+w; touch "menus/**/*.new"; cat recipe.md; git add plan.md'

test.each([
  ['can’t have changed stays theirs', 'until [ -e go ]; do sleep 0.1; done', {}],
  [
    'doesn’t name to change them is asked about',
    CHANGES_OTHERS,
    { 'recipe.md': 'mixed', 'plan.md': 'mixed' },
  ],
])('what others save in files that a short command %s', async (_, command, asked) => {
  const names = ['recipe.md', 'plan.md', 'sign.md', 'menus/tea.md']
  const files = Object.fromEntries(names.map(name => [name, RECIPE]))
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ files }))
  const { office } = project
  const paths = names.map(name => join(office.folder, name))
  model.replies(
    ...paths.map(path => tool('Read', { file_path: path })),
    ...paths.map(path => tool('Edit', { file_path: path, old_string: 'Eggs', new_string: 'Milk' })),
    tool('Bash', { command }),
    'Done.',
  )
  say(project, 'Improve the recipes')
  await vi.waitFor(() => expect(office.mustGet('lead').turn?.atStake?.size).toBe(1))
  stopClock()
  for (const path of paths) writeFileSync(path, `${readFileSync(path, 'utf8')}\nButter, mine\n`)
  writeFileSync(join(office.folder, 'go'), '')
  await idle(project)
  const id = office.state.turns[0]?.id ?? ''
  expect(lostFrom(project, id)).toEqual(asked)
  office.undoTurn(id)
  expect(textOf(project, 'recipe.md')).toContain('Butter, mine')
})

test('what the app saves for others while a command runs isn’t the turn’s, and all that the command did is', async () => {
  const { model, project, office, recipe } = await openRecipe()
  const earlier = turnOf('earlier')
  writeFileSync(recipe, `Bread\n\n${RECIPE}`)
  office.rememberOriginal(earlier, recipe)
  writeFileSync(recipe, `Cake\n\n${RECIPE}`)
  office.recordTurn(office.mustGet('lead'), earlier)
  const { id: noteId } = office.saveNote({ title: 'Hours', body: 'Open\n\nfrom 9' })
  const note = office.docFile(noteId)
  const replacing = (line: string, by: string): string =>
    `sed -i.old s/${line}/${by}/ recipe.md && rm recipe.md.old`
  model.replies(
    tool('Read', { file_path: recipe }),
    tool('Edit', { file_path: recipe, old_string: 'Eggs', new_string: 'Milk' }),
    () => {
      const { turn } = office.mustGet('lead')
      if (turn) office.rememberOriginal(turn, note)
      writeFileSync(note, readFileSync(note, 'utf8').replace('from 9', 'from 10'))
      if (turn) office.noteEdit(turn, note)
      return tool('Bash', {
        command: `${replacing('Salt', 'Pepper')}; touch begun; until [ -e go ]; do sleep 0.1; done; ${replacing('Flour', 'Rye')}`,
      })
    },
    'Done.',
  )
  say(project, 'Improve the recipe')
  await vi.waitFor(() => expect(textOf(project, 'begun')).toBe(''))
  await office.saveFile('recipe.md', `${textOf(project, 'recipe.md')}\nButter, mine\n`)
  office.saveNote({ id: noteId, body: 'Open, mine\n\nfrom 10' })
  expect(office.undoTurn('earlier')).toHaveLength(1)
  writeFileSync(join(office.folder, 'go'), '')
  await idle(project)
  expect(textOf(project, 'recipe.md')).toBe('Bread\n\nRye\n\nMilk\n\nPepper\n\nButter, mine\n')
  const id = office.state.turns.at(-1)?.id ?? ''
  expect(lostFrom(project, id)).toEqual({})
  office.undoTurn(id)
  expect(textOf(project, 'recipe.md')).toBe(`Bread\n\n${RECIPE}\nButter, mine\n`)
  expect(readFileSync(note, 'utf8')).toMatch(/Open, mine\n\nfrom 9\n$/)
})

test('undo asks also where a file that others wrote in was moved by the turn, before or after that', async () => {
  const model = await scriptedModel()
  const project = await openOffice(await temporaryProject({ git: false }))
  const { office } = project
  const [late, a, b, c] = ['late.md', 'a.md', 'b.md', 'c.md'].map(name => join(office.folder, name))
  const writing = (file: string | undefined) => tool('Write', { file_path: file, content: 'Flour\n' })
  model.replies(
    writing(a),
    writing(b),
    writing(c),
    () => {
      writeFileSync(a ?? '', 'Flour\nButter, mine\n')
      return tool('Bash', { command: 'mv a.md early.md && mv b.md late.md && mv c.md own.md' })
    },
    () => {
      writeFileSync(late ?? '', 'Flour\nButter, mine\n')
      return 'Done.'
    },
  )
  say(project, 'Write three recipes')
  await idle(project)
  expect(lostFrom(project, office.state.turns[0]?.id ?? '')).toEqual({
    'early.md': 'made',
    'late.md': 'made',
  })
})

test('what is written in a file after a quit has cut off the turn that made it isn’t the turn’s', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  Object.assign(office.mustGet('lead'), { turn })
  edit(project, turn, 'recipe.md')
  office.noteEdit(turn, join(office.folder, 'recipe.md'))
  // These are being changed at that moment, and the person writes in one of them later.
  for (const file of ['a.ts', 'b.ts']) edit(project, turn, file)
  office.persist()
  writeFileSync(join(office.folder, 'recipe.md'), 'by t1 and me')
  const later = Date.now() / 1000 + 60
  utimesSync(join(office.folder, 'a.ts'), later, later)
  const again = await project.reopen()
  expect(lostFrom(again, 't1')).toEqual({ 'recipe.md': 'made', 'a.ts': 'mixed' })
})

test('a turn that still runs keeps its copies when another one ends', async () => {
  const project = await opened()
  const { office } = project
  const lead = office.mustGet('lead')
  const running = turnOf('running')
  const reviewer = [...office.agents.values()].find(agent => agent !== lead) ?? expect.fail('A team of one')
  Object.assign(reviewer, { turn: running })
  edit(project, running, 'a.ts')
  for (let at = 0; at < 101; at++) {
    const turn = turnOf(`t${at}`)
    edit(project, turn, 'b.ts')
    office.recordTurn(lead, turn)
  }
  expect(office.state.turns).toHaveLength(100)
  expect(readdirSync(office.checkpointDir)).toHaveLength(101)
  expect(existsSync(join(office.checkpointDir, 't0'))).toBe(false)
  reviewer.turn = undefined
  office.recordTurn(reviewer, running)
  office.undoTurn('running')
  expect(textOf(project, 'a.ts')).toBe('before')
})

test('undo follows a file that the person has renamed, and brings back one that they deleted', async () => {
  const { folder, git, write } = await temporaryProject({ files: { 'menu.md': menu(), 'gone.md': menu() } })
  const project = await openOffice({ folder })
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['menu.md', 'gone.md']) edit(project, turn, file)
  await write({ 'menu.md': menu(AGENTS), 'gone.md': menu(MORE) })
  office.recordTurn(office.mustGet('lead'), turn)
  await git('mv', 'menu.md', 'carte.md')
  await git('add', 'carte.md')
  rmSync(join(folder, 'gone.md'))
  expect(lostFrom(project, 't1')).toEqual({ 'gone.md': 'gone' })
  expect(office.undoTurn('t1', lossesIn(office, 't1', join(folder, 'gone.md')))).toHaveLength(2)
  expect(['menu.md', 'carte.md', 'gone.md'].map(file => textOf(project, file))).toEqual([
    undefined,
    menu(),
    menu(),
  ])
  await vi.waitFor(async () =>
    expect(await git('diff', '--cached', '--name-status', '-M')).toBe('R100\tmenu.md\tcarte.md'),
  )
})

const FARM = Array.from({ length: 6000 }, (_, at) => `Row ${at}`)
const farm = (instead: Readonly<Record<number, string>>): string =>
  FARM.map((row, at) => instead[at] ?? row).join('\n')

test('undo says what becomes of later edits: lost where they touch its lines, or all of them', async () => {
  const { folder, git, write } = await temporaryProject({
    files: {
      'far.md': farm({}),
      'near.md': menu(),
      'gone.md': menu(),
      'latin.md': menu(),
      'moved.md': menu(),
    },
  })
  const project = await openOffice({ folder })
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['far.md', 'near.md', 'gone.md', 'latin.md', 'moved.md', 'made.md'])
    edit(project, turn, file)
  await write({ 'far.md': farm({ 10: 'By the agent' }), 'near.md': menu(AGENTS), 'moved.md': menu(AGENTS) })
  rmSync(join(folder, 'gone.md'))
  office.recordTurn(office.mustGet('lead'), turn)
  await write({
    'far.md': farm({ 10: 'By the agent', 1000: 'Mine', 4000: 'Mine' }),
    'near.md': menu({ 0: 'Soup of mine', ...MORE }),
    'gone.md': 'New, mine',
  })
  writeFileSync(join(folder, 'latin.md'), Buffer.from('Café', 'latin1'))
  await git('mv', 'moved.md', 'carte.md')
  await write({ 'carte.md': menu({ ...AGENTS, ...OWN }) })
  renameSync(join(folder, 'made.md'), join(folder, 'kept.md'))
  const lost = {
    'near.md': 'some',
    'gone.md': 'all',
    'latin.md': 'all',
    'moved.md': 'gone',
    'made.md': 'away',
  }
  expect(lostFrom(project, 't1')).toEqual(lost)

  expect(office.undoTurn('t1')).toEqual([])
  expect(textOf(project, 'moved.md')).toBeUndefined()
  const heard = lossesOf(office, 't1')
  // While the question is open, the person writes on.
  await write({ 'near.md': menu({ 0: 'Soup\nof mine', ...MORE }) })
  expect(office.undoTurn('t1', heard)).toEqual([])
  expect(office.undoTurn('t1', lossesOf(office, 't1'))).toHaveLength(6)
  expect(textOf(project, 'far.md')).toBe(farm({ 1000: 'Mine', 4000: 'Mine' }))
  expect(textOf(project, 'near.md')).toBe(menu(MORE))
  expect(textOf(project, 'carte.md')).toBe(menu({ ...AGENTS, ...OWN }))
  expect(textOf(project, 'kept.md')).toBe('by t1')
})

test('lines of a turn’s that were moved stay there, and the person hears of it first', async () => {
  const project = await opened()
  const { office } = project
  const sum = 'sum() {\n  return price + tax\n}\n'
  const rest = 'one\ntwo\nthree\nfour\nfive\n'
  const write = (texts: Readonly<Record<string, string>>): void => {
    for (const [name, text] of Object.entries(texts)) writeFileSync(join(office.folder, name), text)
  }
  write({ 'within.ts': rest, 'cut.ts': rest, 'changed.ts': sum.replace('tax', 'tip') + rest })
  const turn = turnOf('t1')
  for (const name of ['within.ts', 'cut.ts', 'changed.ts']) edit(project, turn, name)
  write({ 'within.ts': sum + rest, 'cut.ts': sum + rest, 'changed.ts': sum + rest })
  office.recordTurn(office.mustGet('lead'), turn)
  const later = { 'within.ts': rest + sum, 'cut.ts': rest, 'changed.ts': rest + sum }
  write(later)

  expect(lostFrom(project, 't1')).toEqual({ 'within.ts': 'cut', 'cut.ts': 'cut', 'changed.ts': 'cut' })
  office.undoTurn('t1', lossesOf(office, 't1'))
  expect(Object.keys(later).map(name => textOf(project, name))).toEqual(Object.values(later))
  expect(office.state.inbox.get('lead')?.at(-1)).toMatch(
    /What had been moved elsewhere by then may still be there\.$/,
  )
})

test('a photo that the person has renamed is undone in its new place', async () => {
  const project = await opened()
  const { office } = project
  const [photo, renamed] = ['photo.png', 'Shop.png'].map(name => join(office.folder, name))
  writeFileSync(photo ?? '', 'old\0')
  const turn = turnOf('t1')
  office.rememberOriginal(turn, photo ?? '')
  writeFileSync(photo ?? '', 'new\0')
  office.recordTurn(office.mustGet('lead'), turn)
  renameSync(photo ?? '', renamed ?? '')
  expect(office.undoTurn('t1')).toHaveLength(1)
  expect(['photo.png', 'Shop.png'].map(file => textOf(project, file))).toEqual([undefined, 'old\0'])
})

test('an undo that can put nothing back says so, and can be tried again', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  edit(project, turn, 'a.ts')
  office.recordTurn(office.mustGet('lead'), turn)
  vi.spyOn(console, 'error').mockReturnValue()
  rmSync(office.checkpointDir, { recursive: true })
  office.undoTurn('t1')
  expect(office.state.turns[0]?.undone).toBeUndefined()
  expect(office.state.inbox.get('lead')).toBeUndefined()
  expect(office.chatOf('lead').list.at(-1)).toMatchObject({ kind: 'note', tone: 'error' })
})

test('a file that something is in the way of can be put back later', async () => {
  const project = await opened()
  const { office } = project
  const turn = turnOf('t1')
  for (const file of ['a.ts', 'b.ts']) edit(project, turn, file)
  office.recordTurn(office.mustGet('lead'), turn)
  vi.spyOn(console, 'error').mockReturnValue()
  const blocked = join(office.folder, 'b.ts')
  rmSync(blocked)
  mkdirSync(join(blocked, 'in the way'), { recursive: true })
  office.undoTurn('t1', lossesIn(office, 't1', blocked))
  expect(textOf(project, 'a.ts')).toBe('before')
  expect(office.state.turns).toEqual([expect.not.objectContaining({ undone: true })])
  expect(office.chatOf('lead').list.at(-1)).toMatchObject({
    text: expect.stringContaining("b.ts couldn't be put back."),
  })
  rmSync(blocked, { recursive: true })
  office.undoTurn('t1', lossesIn(office, 't1', blocked))
  expect(textOf(project, 'b.ts')).toBe('before')
  expect(office.state.turns).toMatchObject([{ undone: true }])
})
