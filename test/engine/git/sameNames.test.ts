/** Two people share a business by git, and each has hired a Zoe. */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { checkoutBranch } from '../../../src/main/git/branches'
import { gitSync } from '../../../src/main/git/remote'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, type TemporaryProject } from '../../kit/project'

const ZOE = '.halvo/agents/zoe.md'
const [HERS, HIS] = [1_735_500_000_000, 1_735_500_000_001]
const zoeOf = (hiredAt: number, text: string): string =>
  `---\nname: Zoe\nrole: Baker\nhiredAt: ${hiredAt}\n---\n${text}\n`
const [HER_FILE, HIS_FILE] = [zoeOf(HERS, 'Bake rye.'), zoeOf(HIS, 'Bake spelt.')]
const BESIDE = `.halvo/agents/zoe-${HIS}.md`

/** Both have the first commit, and know the repository on the server. */
const openBoth = async () => {
  const files = { '.halvo/agents/lead.md': '---\nname: Sam\norchestrator: true\n---\n' }
  const [ana, ben] = [await temporaryProject({ files }), await temporaryProject({ files })]
  const origin = await temporaryFolder()
  await ana.git('clone', '--quiet', '--bare', '.', origin)
  for (const { git } of [ana, ben]) {
    await git('remote', 'add', 'origin', origin)
    await git('fetch', '--quiet')
    await git('reset', '--quiet', '--hard', 'origin/main')
    await git('branch', '--quiet', '--set-upstream-to', 'origin/main')
  }
  const open = async (project: TemporaryProject, file: string) => {
    const opened = await openOffice(project)
    await project.write({ [ZOE]: file })
    await vi.waitFor(() => expect(opened.office.agents.has('zoe')).toBe(true))
    return opened
  }
  const hers = await open(ana, HER_FILE)
  const his = await open(ben, HIS_FILE)
  his.office.saveCard({ id: 'bread', title: 'Bread', assignee: 'zoe' })
  return { ana, ben, hers, his }
}

type Opened = Awaited<ReturnType<typeof openBoth>>['his']

const baking = ({ office }: Opened) =>
  Object.fromEntries(
    [...office.agents.values()].flatMap(({ config, hasLeft }) =>
      config.name === 'Zoe' && !hasLeft ? [[config.id, /Bake \w+/.exec(config.prompt)?.[0]]] : [],
    ),
  )
const said = ({ office }: Opened) =>
  office.chatOf(office.leadId).list.map(message => ('text' in message ? message.text : ''))

const HIS_TEAM = { zoe: 'Bake spelt', [`zoe-${HERS}`]: 'Bake rye' }
const HER_TEAM = { zoe: 'Bake rye', [`zoe-${HIS}`]: 'Bake spelt' }

test.each(['a sync', 'a switch', 'a reset in the terminal', 'a reset while the project is closed'])(
  'a hire that was never committed stays on the team when %s brings another of its name',
  async way => {
    const { ana, ben, hers, ...opened } = await openBoth()
    let { his } = opened
    await ana.commit('Zoe', { [ZOE]: HER_FILE })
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
    await vi.waitFor(() => expect(baking(his)).toEqual(HIS_TEAM))
    expect([await ben.read(ZOE), await ben.read(BESIDE)]).toEqual([HER_FILE, HIS_FILE])
    await vi.waitFor(() => expect(said(his)).toEqual([expect.stringContaining('Another Zoe has joined')]))
    expect(his.office.board.get('bread')?.assignee).toBe('zoe')
    const again = await his.reopen()
    expect(baking(again)).toEqual(HIS_TEAM)

    // Then she gets his, too.
    if (way !== 'a sync') return
    await ben.commit('His Zoe', { [BESIDE]: HIS_FILE })
    await gitSync(ben.folder)
    await gitSync(ana.folder)
    await vi.waitFor(() => expect(baking(hers)).toEqual(HER_TEAM))
    expect(said(hers)).toEqual([])
  },
)

test.each(['--ours', '--theirs'])(
  'both hires stay when both were committed, and a merge ends with %s',
  async side => {
    const { ana, ben, hers, his } = await openBoth()
    await ana.commit('Zoe', { [ZOE]: HER_FILE })
    await ana.git('push', '--quiet')
    await ben.commit('Zoe', { [ZOE]: HIS_FILE })
    await pause(800)
    await expect(ben.git('pull', '--quiet', '--no-rebase')).rejects.toThrow()
    await pause(800)
    await ben.git('checkout', side, ZOE)
    if (side === '--theirs') await vi.waitFor(() => expect(baking(his)).toEqual(HIS_TEAM))
    await ben.git('add', '.halvo/agents')
    await ben.git('commit', '--quiet', '--message', 'Merge')
    await gitSync(ben.folder)
    await gitSync(ana.folder)
    await vi.waitFor(() => expect(baking(hers)).toEqual(HER_TEAM))
    expect((await readdir(join(ana.folder, '.halvo/agents'))).filter(name => name.startsWith('zoe'))).toEqual(
      [`zoe-${side === '--ours' ? HERS : HIS}.md`, 'zoe.md'],
    )
  },
)
