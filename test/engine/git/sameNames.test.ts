/** Two people share a business by git, and each has hired a Zoe. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { checkoutBranch } from '../../../src/main/git/branches'
import { gitSync } from '../../../src/main/git/remote'
import { areaNoteId, writeAreaNote } from '../../../src/main/files/project/areaNotes'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'

const ZOE = '.halvo/agents/zoe.md'
const [HERS, HIS] = [1_735_500_000_000, 1_735_500_000_001]
const zoeOf = (hiredAt: number, text: string): string =>
  `---\nname: Zoe\nrole: Baker\nhiredAt: ${hiredAt}\n---\n${text}\n`
const [HER_FILE, HIS_FILE] = [zoeOf(HERS, 'Bake rye.'), zoeOf(HIS, 'Bake spelt.')]
const BESIDE = `.halvo/agents/zoe-${HIS}.md`
const NOTE = '.halvo/area-notes/zoe.md'
const HER_NOTE_BESIDE = `.halvo/area-notes/zoe-${HERS}.md`
const [HER_NOTE, HIS_NOTE] = ['Shelf: rye\n', 'Shelf: spelt\n']

/** Both have the first commit, and know the repository on the server. */
const twoClones = async (team: Readonly<Record<string, string>> = {}) => {
  const files = { '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n', ...team }
  const [ana, ben] = [await temporaryProject({ files }), await temporaryProject({ files })]
  const origin = await temporaryFolder()
  await ana.git('clone', '--quiet', '--bare', '.', origin)
  for (const { git } of [ana, ben]) {
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    await git('reset', '--quiet', '--hard', 'origin/main')
    await git('branch', '--quiet', '--set-upstream-to', 'origin/main')
  }
  return { ana, ben }
}

const openBoth = async () => {
  const { ana, ben } = await twoClones()
  const open = async (project: TemporaryProject, file: string, note: string) => {
    const opened = await openOffice(project)
    await project.write({ [ZOE]: file })
    await vi.waitFor(() => expect(opened.office.agents.has('zoe')).toBe(true))
    writeAreaNote(opened.office.dataDir, 'zoe', note)
    return opened
  }
  const hers = await open(ana, HER_FILE, HER_NOTE)
  const his = await open(ben, HIS_FILE, HIS_NOTE)
  his.office.saveCard({ id: 'bread', title: 'Bread', assignee: 'zoe' })
  return { ana, ben, hers, his }
}

type Opened = Awaited<ReturnType<typeof openBoth>>['his']

/** What each Zoe is told of her work, and what she has noted of it. */
const baking = ({ office }: Opened) =>
  Object.fromEntries(
    [...office.agents.values()].flatMap(({ config, hasLeft }) =>
      config.name === 'Zoe' && !hasLeft
        ? [
            [
              config.id,
              office
                .systemPromptFor(config)
                .match(/(?:Bake|Shelf:) \w+/g)
                ?.join(', '),
            ],
          ]
        : [],
    ),
  )
const said = ({ office }: Opened) =>
  office.chatOf(office.leadId).list.map(message => ('text' in message ? message.text : ''))

const [RYE, SPELT] = ['Bake rye, Shelf: rye', 'Bake spelt, Shelf: spelt']
const HIS_TEAM = { zoe: SPELT, [`zoe-${HERS}`]: RYE }
const HER_TEAM = { zoe: RYE, [`zoe-${HIS}`]: SPELT }

test.each(['a sync', 'a switch', 'a reset in the terminal', 'a reset while the project is closed'])(
  'a hire that was never committed stays on the team when %s brings another of its name',
  async way => {
    const { ana, ben, hers, ...opened } = await openBoth()
    let { his } = opened
    // Hers may have noted nothing yet.
    const hasNoted = way === 'a sync' || way.endsWith('closed')
    const team = { ...HIS_TEAM, ...(!hasNoted && { [`zoe-${HERS}`]: 'Bake rye' }) }
    await ana.commit('Zoe', { [ZOE]: HER_FILE, ...(hasNoted && { [NOTE]: HER_NOTE }) })
    await ana.git('push', '--quiet', 'origin', 'main', 'main:hers')
    await pause(800)

    if (way === 'a sync') await gitSync(ben.folder)
    else await ben.git('fetch', '--quiet')
    if (way === 'a switch') {
      await ben.git('branch', '--quiet', 'hers', 'origin/hers')
      await checkoutBranch(ben.folder, 'hers', 'commit')
    }
    if (way.endsWith('closed')) his.office.quit()
    if (way.startsWith('a reset')) await ben.git('reset', '--quiet', '--hard', 'origin/main')
    if (way.endsWith('closed')) his = await his.reopen()
    await vi.waitFor(() => expect(baking(his)).toEqual(team))
    expect([await ben.read(ZOE), await ben.read(BESIDE)]).toEqual([HER_FILE, HIS_FILE])
    await vi.waitFor(() =>
      expect(said(his)).toEqual([expect.stringMatching(/^Another Zoe.* Yours .* now has/)]),
    )
    expect(his.office.board.get('bread')?.assignee).toBe('zoe')
    const again = await his.reopen()
    expect(baking(again)).toEqual(team)

    // Then she gets his, too.
    if (way !== 'a sync') return
    await ben.git('add', '.halvo')
    await ben.git('commit', '--quiet', '--message', 'His Zoe')
    await gitSync(ben.folder)
    await gitSync(ana.folder)
    await vi.waitFor(() => expect(baking(hers)).toEqual(HER_TEAM))
    expect(said(hers)).toEqual([])
  },
)

test.each([
  ['--ours', 'a sync', {}],
  ['--ours', 'a sync with both', { [`.halvo/agents/zoe-${HERS}.md`]: HER_FILE, [HER_NOTE_BESIDE]: HER_NOTE }],
  ['--ours', 'a reset to both', { [`.halvo/agents/zoe-${HERS}.md`]: HER_FILE, [HER_NOTE_BESIDE]: HER_NOTE }],
  ['--theirs', 'a sync', {}],
])(
  'both hires stay when both were committed, a merge ends with %s, and %s comes while one notes something',
  async (side, way, beside) => {
    const { ana, ben, hers, his } = await openBoth()
    await ana.commit('Zoe', { [ZOE]: HER_FILE, [NOTE]: HER_NOTE })
    await ana.git('push', '--quiet')
    await ben.commit('Zoe', { [ZOE]: HIS_FILE, [NOTE]: HIS_NOTE })
    await pause(800)
    await expect(ben.git('pull', '--quiet', '--no-rebase')).rejects.toThrow()
    await pause(800)
    for (const path of [NOTE, ZOE]) {
      await ben.git('checkout', side, path)
      await pause(800)
    }
    if (side === '--theirs') await vi.waitFor(() => expect(baking(his)).toEqual(HIS_TEAM))
    await ben.write(beside)
    await ben.git('add', '.halvo')
    await ben.git('commit', '--quiet', '--message', 'Merge')
    await gitSync(ben.folder)
    writeAreaNote(hers.office.dataDir, 'zoe', `${HER_NOTE}Yeast: fridge`)
    await pause(800)
    if (way.startsWith('a sync')) await gitSync(ana.folder)
    else {
      await ana.git('fetch', '--quiet')
      await ana.git('reset', '--quiet', '--hard', 'origin/main')
    }
    await vi.waitFor(() => expect(baking(hers)).toEqual(HER_TEAM))
    const hersNow = side === '--ours' ? HER_NOTE_BESIDE : NOTE
    await vi.waitFor(async () => expect(await ana.read(hersNow)).toBe(`${HER_NOTE}Yeast: fridge\n`))
    expect((await readdir(join(ana.folder, '.halvo/agents'))).filter(name => name.startsWith('zoe'))).toEqual(
      [`zoe-${side === '--ours' ? HERS : HIS}.md`, 'zoe.md'],
    )
  },
)

test.each([
  ['both have noted something', [ZOE, NOTE], 'Bake rye, Shelf: rye'],
  ['only one’s own has', [ZOE], 'Bake rye'],
])('a teammate’s hire gives way to one’s own after a conflict where %s', async (_, paths, hersNow) => {
  const { ana, ben, his } = await openBoth()
  for (const { git } of [ana, ben]) {
    await git('add', ...paths)
    await git('commit', '--quiet', '--message', 'Zoe')
  }
  await ana.git('push', '--quiet')
  await expect(ben.git('pull', '--quiet', '--no-rebase')).rejects.toThrow()
  await pause(800)
  await ben.git('checkout', '--ours', ...paths)
  await ben.git('commit', '--quiet', '--all', '--message', 'Merge')
  const news = `Another Zoe has joined the team, who was hired separately and has the file .halvo/agents/zoe-${HERS}.md. Yours is still here too, with the same cards and chat.`
  await vi.waitFor(() => expect(said(his)).toEqual([news]), 10_000)
  await vi.waitFor(() => expect(baking(his)).toEqual({ zoe: SPELT, [`zoe-${HERS}`]: hersNow }), 10_000)
})

test('a hire that both have keeps one note, with what was written on either computer', async () => {
  const { ana, ben } = await twoClones({ [ZOE]: HER_FILE })
  const opened = [await openOffice(ana), await openOffice(ben)]
  const write = (...texts: readonly string[]): void => {
    for (const [at, { office }] of opened.entries()) {
      const { config } = office.mustGet('zoe')
      writeAreaNote(office.dataDir, areaNoteId(office.dataDir, config), texts[at] ?? '')
    }
  }
  const sync = async ({ folder, git }: TemporaryProject): Promise<void> => {
    await git('add', '.halvo/area-notes')
    await git('commit', '--quiet', '--message', 'Note')
    await gitSync(folder)
  }
  const both = async (): Promise<readonly string[]> => {
    await pause(800)
    await sync(ana)
    await gitSync(ben.folder)
    await pause(800)
    const joined = await ben.read(NOTE)
    await sync(ben)
    await gitSync(ana.folder)
    await pause(800)
    expect(await ana.read(NOTE)).toBe(joined)
    return joined.trim().split('\n')
  }

  write('Oven: left\nYeast: fridge', 'Oven: left\nFlour: cellar')
  expect(await both()).toEqual(['Oven: left', 'Yeast: fridge', 'Flour: cellar'])
  write('Oven: left\nYeast: fridge\nFlour: cellar\nSalt: shelf', 'Oven: right\nYeast: fridge\nFlour: cellar')
  expect(await both()).toEqual(['Oven: right', 'Yeast: fridge', 'Flour: cellar', 'Salt: shelf'])
})

test('what an agent has noted never holds up a switch, and comes along', async () => {
  const { folder, git, read, write, commit } = await temporaryProject({ files: { 'menu.txt': 'Soup\n' } })
  await git('branch', 'older')
  await commit('Zoe', { [ZOE]: HER_FILE, [NOTE]: 'Oven: left\nYeast: fridge\n' })
  await write({ [NOTE]: 'Oven: right\nYeast: fridge\n', 'menu.txt': 'Stew\n' })
  await checkoutBranch(folder, 'older', 'commit')
  await write({ [NOTE]: `${await read(NOTE)}Salt: shelf\n` })
  await checkoutBranch(folder, 'main')
  expect(await read(NOTE)).toBe('Oven: right\nYeast: fridge\nSalt: shelf\n')
})

test('a sync leaves what an agent has noted where a teammate has emptied the note', async () => {
  const { ana, ben } = await twoClones({ [ZOE]: HER_FILE, [NOTE]: HER_NOTE })
  await ana.git('rm', '--quiet', NOTE)
  await ana.git('commit', '--quiet', '--message', 'Empty')
  await ana.git('push', '--quiet')
  await ben.write({ [NOTE]: `${HER_NOTE}Yeast: fridge\n` })
  await gitSync(ben.folder)
  expect(await ben.read(NOTE)).toBe(`${HER_NOTE}Yeast: fridge\n`)
})
