/** Programs that an agent brings into a project which the person trusts. */
import { execFile, execFileSync } from 'node:child_process'
import { chmodSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { runShell } from '../../../src/main/runtimes/runShell'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { openGitHub, putOnGitHub } from '../../kit/github'
import { openOffice } from '../../kit/office'
import { temporaryFolder, temporaryProject, writeFiles } from '../../kit/project'
import { judgeOf } from '../../kit/stepHook'

/** The stand-in GitHub answers from this process. */
const run = promisify(execFile)

const TOOL = { 'package.json': '{"scripts":{"test":"node a.js"}}', 'a.js': '', 'lib/b.js': '' }
/** Git takes no submodule from a folder otherwise. */
const FROM_FOLDERS = {
  GIT_CONFIG_COUNT: '1',
  GIT_CONFIG_KEY_0: 'protocol.file.allow',
  GIT_CONFIG_VALUE_0: 'always',
}

/** An agent of a project that takes steps, and hears for each whether it ran, or what the person was asked about. */
const openShop = async () => {
  const tool = await temporaryProject({ files: TOOL })
  const place = await temporaryFolder()
  await writeFiles(place, {
    'tool/package.json': '{}',
    'tool/run': '#!/bin/sh\n',
    'prices/a.csv': '1;2\n',
    'loose/setup.js': '',
  })
  chmodSync(join(place, 'tool/run'), 0o755)
  execFileSync('tar', ['czf', 'tool.tgz', 'tool'], { cwd: place })
  rmSync(join(place, 'tool'), { recursive: true })
  execFileSync('tar', ['czf', 'prices.tgz', 'prices'], { cwd: place })
  execFileSync('tar', ['czf', 'loose.tgz', '-C', 'loose', 'setup.js'], { cwd: place })
  const project = await temporaryProject({
    files: { 'package.json': '{"scripts":{"test":"node a.js"}}', 'a.js': '' },
  })
  const { office } = await openOffice(project)
  const agent = office.mustGet('lead')
  const judge = judgeOf(office, agent)
  const env = { ...process.env, ...FROM_FOLDERS }
  const step = async (line: string): Promise<string> => {
    const command = line.replaceAll('$TOOL', tool.folder).replaceAll('$FROM', place)
    let asked: string | undefined
    const answering = setInterval(() => {
      for (const { id, risk, target = '' } of office.snapshot().permissions) {
        asked = `${risk}: ${target.replace(project.folder, '.').replace(place, '$FROM')}`
        office.act({ type: 'permission_decision', id, allow: false })
      }
    }, 5)
    const verdict = await judge('Bash', { command }).finally(() => clearInterval(answering))
    if (verdict === 'runs') await run('sh', ['-c', command], { cwd: project.folder, env })
    office.endStep(agent, 'call', { isError: verdict !== 'runs', output: '' })
    return asked ?? verdict
  }
  return { project, office, step }
}

test.each<[how: string, brings: readonly string[], runs: string, asks: string]>([
  ['a clone', ['git clone -q $TOOL tool'], 'node tool/a.js', './tool'],
  ['a submodule', ['git submodule --quiet add $TOOL vendor'], 'cd vendor && npm test', './vendor'],
  [
    'a submodule that was taken out',
    [
      'git submodule --quiet add $TOOL vendor',
      'git submodule deinit -f vendor',
      'git submodule update --init',
    ],
    'make -C vendor',
    './vendor',
  ],
  ['a subtree', ['git subtree add -q --prefix=vendor/tool $TOOL main'], 'vendor/tool/a.js', './vendor/tool'],
  [
    'a pull from another address',
    ['git pull -q --no-rebase --allow-unrelated-histories -X ours $TOOL main'],
    'npm test',
    '.',
  ],
  [
    'a fetch from there',
    ['git fetch -q $TOOL main'],
    'git merge -q --allow-unrelated-histories FETCH_HEAD',
    '.',
  ],
  ['an archive', ['tar xzf $FROM/tool.tgz'], 'tool/run', './tool'],
  [
    'an archive in a folder of its own',
    ['mkdir -p x/y', 'cat $FROM/tool.tgz | tar xz -C x/y'],
    'cd x/y/tool && ./run',
    './x/y',
  ],
  ['an archive, by another name', ['tar xzf $FROM/tool.tgz', 'mv tool own'], 'bash own/run', './own'],
  ['an archive, as a copy', ['tar xzf $FROM/tool.tgz', 'cp tool/run run'], './run', './run'],
  ['an archive elsewhere', ['cd $FROM && tar xzf tool.tgz'], '$FROM/tool/run', '$FROM/tool'],
  ['an archive without a folder', ['tar xzf $FROM/loose.tgz'], 'npm test', '.'],
])('asks before programs run that came by %s', async (_, brings, runs, asks) => {
  const { step } = await openShop()
  expect(await step('npm test')).toBe('runs')
  for (const each of brings) expect(await step(each)).toBe('runs')
  expect(await step(runs)).toBe(`brought: ${asks}`)
})

test.runIf(hasPrograms('gh'))('asks before the programs of a stranger’s pull request run', async () => {
  const github = await openGitHub()
  const { project, office, step } = await openShop()
  await putOnGitHub(project)
  github.git('branch', 'menu', 'main')
  github.fork('eve')
  for (const head of ['menu', 'eve:menu'])
    await run('gh', ['pr', 'create', '-B', 'main', '-H', head, '-t', 'Add a menu', '-b', ''], {
      cwd: project.folder,
    })
  for (const number of [1, 2]) github.git('update-ref', `refs/pull/${number}/head`, 'menu')

  for (const own of ['gh pr checkout 1', 'npm test']) expect(await step(own)).toBe('runs')
  expect(await step('gh pr checkout 2 -b eve')).toBe('runs')
  expect(await step('npm test')).toBe('brought: pull request 2')
  office.act({ type: 'trust_folder', trusted: true })
  expect(await step('npm test')).toBe('runs')
  expect(await step('git fetch -q origin pull/1/head')).toBe('runs')
  expect(await step('npm test')).toBe('brought: pull request 1')
})

test('keeps the answer for a trusted folder into which other code was pulled, and all else there trusted', async () => {
  const { project, office, step } = await openShop()
  office.setSettings({ ...office.settings, worktreeSetup: 'npm ci' })
  await step('git pull -q --no-rebase --allow-unrelated-histories -X ours $TOOL main')
  expect(await step('npm test')).toBe('brought: .')
  expect(await runShell(project.folder, 'npm test')).toMatchObject({ ok: false })
  // They have said no, and say no again in the project's menu.
  office.act({ type: 'trust_folder', trusted: false })
  expect(await step('npm test')).toContain("hasn't said that they trust it")
  expect(office.settings.worktreeSetup).toBe('npm ci')

  office.act({ type: 'trust_folder', trusted: true })
  expect(await step('npm test')).toBe('runs')
  expect(await runShell(project.folder, 'npm test')).toMatchObject({ ok: true })
  expect(office.snapshot().folderTrust).toBeUndefined()
})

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
