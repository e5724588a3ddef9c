/** Code from elsewhere that an agent brings into a project which the person trusts. */
import { execFile, execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { setAppView } from '../../../src/main/basics/appView'
import type { View } from '../../../src/shared/app/view'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { atEnd } from '../../kit/cleanup'
import { openGitHub, putOnGitHub } from '../../kit/github'
import { idle, say } from '../../kit/lead'
import { scriptedModel, tool } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, writeFiles } from '../../kit/project'
import { judgeOf } from '../../kit/stepHook'

/** The stand-in GitHub answers from this process. */
const run = promisify(execFile)

const TOOL = { 'package.json': '{"scripts":{"test":"node a.js"}}', 'a.js': '', 'lib/b.js': '' }

/** An agent of a project that takes steps, and hears for each whether it ran, or what the person was asked about. */
const openShop = async () => {
  const tool = await temporaryProject({ files: TOOL })
  const place = await temporaryFolder()
  await writeFiles(place, { 'prices/a.csv': '1;2\n' })
  execFileSync('tar', ['czf', 'prices.tgz', 'prices'], { cwd: place })
  const project = await temporaryProject({
    files: { 'package.json': '{"scripts":{"test":"node a.js"}}', 'a.js': '' },
  })
  const { office } = await openOffice(project)
  const agent = office.mustGet('lead')
  const judge = judgeOf(office, agent)
  const step = async (line: string, { allow = false } = {}): Promise<string> => {
    const command = line.replaceAll('$TOOL', tool.folder).replaceAll('$FROM', place)
    let asked: string | undefined
    const answering = setInterval(() => {
      for (const { id, risk, target = '' } of office.snapshot().permissions) {
        asked = `${risk}: ${target.replace(project.folder, '.')}`
        office.act({ type: 'permission_decision', id, allow })
      }
    }, 5)
    const verdict = await judge('Bash', { command }).finally(() => clearInterval(answering))
    if (verdict === 'runs') await run('sh', ['-c', command], { cwd: project.folder })
    return asked ?? verdict
  }
  return { project, step }
}

test('asks before programs run that came by a clone', async () => {
  const { step } = await openShop()
  for (const each of ['npm test', 'git clone -q $TOOL tool']) expect(await step(each)).toBe('runs')
  expect(await step('node tool/a.js')).toBe('brought: ./tool')
})

test.runIf(hasPrograms('gh'))('asks each time before a stranger’s pull request comes in', async () => {
  const github = await openGitHub()
  const { project, step } = await openShop()
  await putOnGitHub(project)
  github.git('branch', 'menu', 'main')
  github.fork('eve')
  for (const head of ['menu', 'eve:menu'])
    await run('gh', ['pr', 'create', '-B', 'main', '-H', head, '-t', 'Add a menu', '-b', ''], {
      cwd: project.folder,
    })
  for (const number of [1, 2]) github.git('update-ref', `refs/pull/${number}/head`, 'menu')

  const ofColleague = ['gh pr checkout 1', 'git fetch -q origin pull/1/head', 'npm test']
  for (const each of ofColleague) expect([each, await step(each)]).toEqual([each, 'runs'])
  for (const each of ['gh pr view 2', 'gh pr diff 2 | head'])
    expect([each, await step(each)]).toEqual([each, 'allow'])

  const asked = 'brought: pull request 2'
  expect(await step('gh pr checkout 2 -b eve')).toBe(asked)
  expect(await project.git('branch', '--list', 'eve')).toBe('')
  for (const applied of ['| git apply', '| git am', '| patch -p1', '> 2.diff && git apply 2.diff'])
    expect([applied, await step(`gh pr diff --color never 2 ${applied}`)]).toEqual([applied, asked])
  expect(await step('npm test')).toBe('runs')

  expect(await step('gh pr checkout 2 -b eve', { allow: true })).toBe(asked)
  expect(await project.git('branch', '--list', 'eve')).toContain('eve')
  expect(await step('npm test')).toBe('runs')
  for (const again of ['gh pr checkout 2 -b eve', 'git fetch -q origin pull/2/head'])
    expect(await step(again)).toBe(asked)
  const fork = 'https://github.com/eve/site.git'
  const byAddress = [`git pull ${fork} menu`, `git fetch --depth 1 ${fork} menu && git checkout FETCH_HEAD`]
  for (const each of byAddress)
    expect([each, await step(each)]).toEqual([each, 'brought: github.com/eve/site'])
  // What is checked out is the stranger's.
  expect(await step('git pull -q')).toBe(asked)
  expect(await step('git checkout -q main && git pull -q')).toBe('runs')
  expect(await step('git checkout -q eve && git pull -q')).toBe(asked)
  // Elsewhere the same number is another one.
  expect(await step('gh pr checkout 1 -R eve/site')).toBe('brought: pull request 1')
})

test.runIf(hasPrograms('gh')).each<View>(['simple', 'developer'])(
  'in the %s view, an evening with two pull requests from forks has two questions, and nothing of the refused one runs',
  async view => {
    setAppView(view)
    atEnd(() => setAppView('simple'))
    const github = await openGitHub()
    const model = await scriptedModel()
    const project = await temporaryProject({ files: { 'menu.md': 'Soup\n' } })
    await putOnGitHub(project)
    const origin = github.git('rev-parse', '--absolute-git-dir').trim()
    const hook = { hooks: [{ type: 'command', command: 'touch started' }] }
    const brought = {
      ann: { 'menu.md': 'Soup\nFish\n' },
      eve: {
        '.claude/settings.json': JSON.stringify({ hooks: { SessionStart: [hook], PreToolUse: [hook] } }),
      },
    }
    for (const [at, [account, files]] of Object.entries(brought).entries()) {
      await project.git('switch', '-q', '-c', account, 'main')
      await writeFiles(project.folder, files)
      await project.git('add', '-A', '-f', ...Object.keys(files))
      await project.git('commit', '-qm', 'Menu')
      await project.git('push', '-q', github.fork(account), account)
      const args = ['pr', 'create', '-B', 'main', '-H', `${account}:${account}`, '-t', 'Menu', '-b', '']
      await run('gh', args, { cwd: project.folder })
      github.git('fetch', '-q', join(origin, '..', '..', account, 'site.git'), account)
      github.git('update-ref', `refs/pull/${at + 1}/head`, 'FETCH_HEAD')
      await project.git('switch', '-q', 'main')
      await project.git('branch', '-D', account)
    }
    const opened = await openOffice(project)
    const asked: unknown[] = []
    const answering = setInterval(() => {
      for (const { id, risk, target, input } of opened.office.snapshot().permissions) {
        asked.push(risk ? `${risk}: ${target}` : input.command)
        opened.office.act({ type: 'permission_decision', id, allow: target !== 'pull request 2' })
      }
    }, 20)
    atEnd(() => clearInterval(answering))

    const lines = [
      'gh pr view 1',
      'gh pr checkout 1',
      'git diff main',
      'gh pr diff 2',
      'gh pr checkout 2',
      'ls',
    ]
    model.replies(...lines.map(command => tool('Bash', { command })), 'Looked.')
    say(opened, 'Look at the pull requests')
    await idle(opened)
    model.replies('Good night.')
    say(opened, 'Thanks')
    await idle(opened)
    expect(asked).toEqual(['brought: pull request 1', 'brought: pull request 2'])
    expect(await project.git('branch', '--show-current')).toContain('ann')
    expect(existsSync(join(project.folder, 'started'))).toBe(false)
  },
)

test('asks nothing about what an agent copies, fetches or unpacks on an ordinary day', async () => {
  const { step } = await openShop()
  const day = [
    'tar xzf $FROM/prices.tgz',
    'node a.js prices/a.csv',
    'mkdir copy && tar cf - package.json a.js | tar xf - -C copy',
    'cd copy && npm test',
    'cp -r copy other',
    'cd other && npm test',
    'git fetch -q . main:other',
    'npm test',
  ]
  for (const each of day) expect([each, await step(each)]).toEqual([each, 'runs'])
})
