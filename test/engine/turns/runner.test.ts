/** Agents on another computer: the real Claude Code over a real ssh. */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { hasPrograms } from '../../../scripts/testPrograms.js'
import { plans } from '../../../src/main/accounts/plans'
import { saveUpload } from '../../../src/main/files/uploads'
import { endAgentProcesses } from '../../../src/main/runtimes/agentProcesses'
import { cloudLine } from '../../../src/main/runtimes/cloudSession'
import { remoteCommand, sshSpawner, testRunner } from '../../../src/main/runtimes/ssh'
import type { Runner } from '../../../src/shared/app/projects'
import { newId } from '../../../src/shared/basics/newId'
import { ON_BRANCHES } from '../../kit/branches'
import { isRunning } from '../../kit/isRunning'
import { idle, say } from '../../kit/lead'
import { hold, scriptedModel, tool } from '../../kit/model'
import { openOffice } from '../../kit/office'
import { temporaryProject } from '../../kit/project'
import { SSHD, sshRunner } from '../../kit/sshRunner'
import { openTeam } from '../../kit/team'

const ELSEWHERE = { host: 'build', folder: '/srv/shop' }

test('a key travels in the input, never on a command line', () => {
  // The preamble has one variable per line and ends at an empty line. A value with a line break
  // would add a variable of its own, here `PATH`, so `AWS_NOTE` is left out. `HOME` belongs to
  // this computer and stays here.
  const env = { ANTHROPIC_API_KEY: 'sk-secret', AWS_NOTE: 'one\nPATH=two', HOME: '/here' }
  const { command, preamble } = remoteCommand(ELSEWHERE, [], env)
  expect(preamble).toBe('ANTHROPIC_API_KEY=sk-secret\n\n')
  expect(command).not.toContain('sk-secret')
})

test("a card's text reaches a cloud session as one prompt", () => {
  // A shell function takes the place of the program and prints each argument with a `|` behind it,
  // so the output shows how the shell split the line.
  const script = `claude() { printf '%s|' "$@"; }; ${cloudLine('/', "--settings=x's\u0003\n$(id)")}`
  // There are two arguments in all. The space put in front keeps a text that begins with
  // `--settings` from being read as an option, the control character becomes a space, and `$(id)`
  // arrives as text without being run.
  expect(execFileSync('sh', ['-c', script], { encoding: 'utf8' })).toBe("--cloud| --settings=x's \n$(id)|")
})

test("with a runner, nothing goes to a plan that would work on this computer's folder", async () => {
  const { office } = await openOffice(await temporaryProject(), {
    runner: () => ELSEWHERE,
    plans: { ...plans, list: () => [{ runtime: 'codex' }] },
  })
  const lead = office.mustGet('lead')
  // A copy, so the office's own lead keeps its config. Codex is chosen and is the only plan
  // listed, yet the turn goes to claude, because codex would work in the folder here.
  const onDefault = { ...lead, config: { ...lead.config, runtime: 'codex' } }
  office.routeTurn(onDefault, { prompt: 'Hello', source: 'user' })
  expect(office.runtimeOf(onDefault)).toBe('claude')
})

test('files that are sent to an agent there go along whole, or it says that it lacks them', async () => {
  const { office } = await openOffice(await temporaryProject(), { runner: () => ELSEWHERE })
  const fileOf = (name: string, data: string) =>
    saveUpload(office.folder, { name, mime: '', data: btoa(data) })
  // The zero byte makes the second file something other than text, so it can't be put into the
  // prompt.
  const attachments = [fileOf('prices.csv', 'Soup,4'), fileOf('menu.docx', 'PK\0')]
  const item = { prompt: 'Look', source: 'user', attachments } as const
  const told = JSON.stringify(office.withContext(office.mustGet('lead'), item))
  // `JSON.stringify` writes a line break as a backslash and an `n`, which `String.raw` matches as
  // they stand.
  expect(told).toContain(String.raw`prices.csv:\n\nSoup,4`)
  expect(told).toContain("- menu.docx (unknown type; it didn't come along")
  // A path on this computer would lead nowhere on the other one.
  expect(told).not.toContain(office.dataDir)
})

test('a card that has a checkout here is finished in it', async () => {
  const model = await scriptedModel()
  // Read through a callback, so the test can switch to a runner while the card is half done.
  let runner: Runner | undefined
  const team = await openTeam({ runner: () => runner })
  team.set({ ...ON_BRANCHES, reviewMode: 'off' })
  const write = (dish: string) => tool('Bash', { command: `echo ${dish} >> menu.txt` })
  // Holds the model's answer after the first command, so `Soup` is already in the checkout when
  // the agent is stopped.
  const half = hold()
  model.on(/Do menu\./, write('Soup'), half)
  model.on(/\[Task update\]/, 'Good.')
  team.start('menu')
  await half.reached
  runner = ELSEWHERE
  team.office.stop('ada')
  await team.taskIs('menu', 'failed')
  await team.idle()

  model.on(/Do menu\./, write('Fish'), 'The menu has both.')
  team.office.act({ type: 'task_retry', taskId: team.taskOf('menu').id })
  await expect.poll(() => team.cardOf('menu').column).toBe('done')
  // `Soup` was written before the switch and `Fish` after it. Both lines land on `dev` only if the
  // retry went on in the same checkout instead of beginning elsewhere.
  const landed = execFileSync('git', ['show', 'dev:menu.txt'], { cwd: team.office.folder, encoding: 'utf8' })
  expect(landed).toBe('Soup\nFish\n')
  await team.idle()
})

/** A project of its own, since an agent ends its earlier program there: that of other tests on this computer stays. */
const workingOn = (runner: Runner) => ({ runner: () => runner, projectId: newId() })

// Skipped on a computer that lacks the programs for an ssh server.
describe.runIf(hasPrograms(SSHD))('over ssh', () => {
  test('an agent works in the folder there, asks, is stopped, and says when the folder is gone', async () => {
    const model = await scriptedModel()
    const { runner } = await sshRunner()
    const opened = await openOffice(await temporaryProject(), workingOn(runner))
    const { office, events } = opened
    const chat = () => JSON.stringify(office.chatOf('lead').list)
    // Collects the requests since the office was opened, so the count given to `allow` runs on: 1
    // for the write, 2 for the command.
    const requests = () => events.flatMap(event => (event.type === 'permission' ? event.request : []))
    const allow = async (count: number): Promise<void> => {
      await expect.poll(() => requests().length).toBe(count)
      office.act({ type: 'permission_decision', id: requests().at(-1)?.id ?? '', allow: true })
    }
    // In this mode the agent asks before it writes or runs a command, which the calls of `allow`
    // wait for.
    office.act({ type: 'set_permission_mode', agentId: 'lead', mode: 'default' })

    const menu = join(runner.folder, 'menu.txt')
    model.replies(tool('Write', { file_path: menu, content: 'Soup' }), 'Written.')
    say(opened, 'Write the menu')
    await allow(1)
    expect(office.sceneOf(office.mustGet('lead')).folder).toBe(runner.folder)
    await idle(opened)
    expect(readFileSync(menu, 'utf8')).toBe('Soup')
    expect(chat()).toContain('Written.')
    expect(office.state.turns).toEqual([])

    const pid = join(runner.folder, 'pid')
    // The shell writes its process id to another name and then renames the file, so the test never
    // reads a half-written one. `exec` lets `sleep` keep that id, so `isRunning` looks at the long
    // command itself.
    model.replies(
      tool('Bash', { command: "sh -c 'echo $$ > pid.new; mv pid.new pid; exec sleep 600'" }),
      'Never said.',
    )
    say(opened, 'Wait')
    await allow(2)
    await expect.poll(() => existsSync(pid)).toBe(true)
    office.act({ type: 'stop', agentId: 'lead' })
    await idle(opened)
    // Stopping must reach the command on the other side, not just the connection on this one.
    await expect.poll(() => isRunning(readFileSync(pid, 'utf8').trim())).toBe(false)

    rmSync(runner.folder, { recursive: true })
    say(opened, 'Still there?')
    await expect.poll(chat).toContain(`${runner.folder} doesn't exist on build.`)
  })

  test('a command there ends with a connection that is lost', async () => {
    const model = await scriptedModel()
    const { runner } = await sshRunner()
    const opened = await openOffice(await temporaryProject(), workingOn(runner))
    const { office } = opened
    const lead = office.mustGet('lead')
    office.act({ type: 'set_permission_mode', agentId: 'lead', mode: 'default' })
    const pid = join(runner.folder, 'pid')
    model.replies(tool('Bash', { command: "sh -c 'echo $$ > pid.new; mv pid.new pid; exec sleep 600'" }))
    say(opened, 'Wait')
    await expect.poll(() => office.snapshot().permissions).toHaveLength(1)
    office.decidePermission(office.snapshot().permissions[0]?.id ?? '', { allow: true })
    await expect.poll(() => existsSync(pid)).toBe(true)
    // SIGKILL gives the local end of the connection no chance to pass on a stop, so the command
    // there has to end because of the loss alone.
    process.kill(lead.turn?.run?.pid ?? 0, 'SIGKILL')
    await expect.poll(() => isRunning(readFileSync(pid, 'utf8').trim())).toBe(false)
  })

  test('a card whose connection is lost without a word goes on by itself', async () => {
    const model = await scriptedModel()
    // At this log level ssh prints no error when the connection breaks, so the office has to tell
    // the loss without its help.
    const { runner } = await sshRunner({ logLevel: 'QUIET' })
    const team = await openTeam(workingOn(runner))
    team.set({ reviewMode: 'off' })
    // The command's shell runs in Claude Code, and that in the connection's own server.
    model.on(/Do menu\./, tool('Bash', { command: 'kill -9 $(ps -o ppid= -p $PPID)' }))
    model.on(/continue where you left off/, 'There is soup.')
    model.on(/\[Task update\]/, 'Good.')
    team.start('menu')
    await team.taskIs('menu', 'done')
    // One note about the loss, and the card was done without a `task_retry` from the test.
    expect(team.notesOf('ada')).toEqual([expect.stringContaining("build doesn't answer.")])
    await team.idle()
  })

  test('an agent that begins there ends its own earlier program, whose connection has gone silent', async () => {
    const { runner, claude } = await sshRunner()
    const { projectId } = workingOn(runner)
    // Removed first because `mode` applies only to a file that is newly created; without it the
    // script might not be executable.
    rmSync(claude)
    // The third argument is the `name` from `args` below, so each run leaves its process id in a
    // file of its own.
    writeFileSync(claude, '#!/bin/sh\necho $$ > "$3"\nsleep 600\n', { mode: 0o755 })
    const start = async (name: string, agent: string): Promise<() => boolean> => {
      // Nothing aborts this signal, so a program that ends was ended by a later start.
      const { signal } = new AbortController()
      const args = ['--output-format', 'stream-json', name]
      sshSpawner(runner, `${projectId}/${agent}`)({ command: '', args, env: {}, signal })
      const file = join(runner.folder, name)
      const pid = (): string => (existsSync(file) ? readFileSync(file, 'utf8').trim() : '')
      await expect.poll(pid).toBeTruthy()
      return () => isRunning(pid())
    }
    // Each start is awaited until its id is written, so `second` begins while `first` runs. Only
    // these two share the key of project and agent; `other` belongs to ben and must live on.
    const runs = [await start('first', 'ada'), await start('other', 'ben'), await start('second', 'ada')]
    await expect.poll(() => runs.map(each => each())).toEqual([false, true, true])
    // Two programs are still asleep at this point and would otherwise outlast the test.
    await endAgentProcesses()
  })

  test('a test says what a runner lacks', async () => {
    const { runner, claude } = await sshRunner()
    expect(await testRunner(runner)).toContain('Claude Code')
    await expect(testRunner({ ...runner, folder: '/no/where' })).rejects.toThrow(
      "/no/where doesn't exist on build.",
    )
    // `-V` is an option of ssh that prints its version and succeeds. The error about the hostname
    // shows that it was taken as a host instead.
    await expect(testRunner({ ...runner, host: '-V' })).rejects.toThrow(/hostname/i)
    rmSync(claude)
    writeFileSync(claude, '#!/bin/sh\necho "2.1.279 (Claude Code)"\n', { mode: 0o755 })
    await expect(testRunner(runner)).rejects.toThrow('The Claude Code on build (2.1.279) is too old')
    rmSync(claude)
    await expect(testRunner(runner)).rejects.toThrow("Claude Code isn't installed on build.")
  })
})
