/**
 * A run is killed at random moments of its planning and its work, and opened again until it has finished. In every other
 * run each card has a branch, which is reviewed and lands.
 */
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { loadConnection } from '../src/main/accounts/connection'
import { silenceExpectedWarnings } from '../src/main/runtimes/sdkWarnings'
import { isUnderWay } from '../src/shared/tasks/taskStates'
import { setUserDataFolder } from '../src/shell/folders'
import type { ReceivedRequest } from '../test/kit/modelRequest'
import { type Act, slowly, tool } from '../test/kit/modelScript'
import { startModel } from './model'
import { openOffice } from './office'
import { print } from './ratio'
import { makeProject, planAndFinish, workCards, workUnattended } from './runProject'

const RUNS = 6
const CARDS = 8
const LONGEST_LIFE_MS = 4000
/** After so many kills a run is left to finish, for this long at most. */
const KILLS = 10
const LAST_LIFE_MS = 120_000
const FAULT = 'fault: '

const [, program = '', task, folder = '', where] = process.argv
if (task === 'work') await work()
else await killAgainAndAgain()

/** Does what the person would: presses Go, or Retry. Prints what is wrong, and ends when the run has. */
async function work(): Promise<never> {
  silenceExpectedWarnings()
  process.env['HOME'] = folder
  setUserDataFolder(join(folder, 'data'))
  await loadConnection()
  const office = openOffice(join(folder, 'project'), join(folder, 'data'))
  const onBranches = where === 'branches'
  workUnattended(office, onBranches ? { isolation: 'worktree', workBranch: 'dev', reviewMode: 'agent' } : {})
  console.log(`opened ${office.state.autopilot.status}`)
  if (onBranches && office.board.idsIn('review').length) console.log('opened in review')
  if (office.state.autopilot.status === 'planning') console.log(`${FAULT}still planning`)
  for (; ; await wait(10)) {
    const { status, summary } = office.state.autopilot
    const live = office.state.tasks.list.filter(isUnderWay).map(({ title }) => title)
    if (new Set(live).size < live.length) console.log(`${FAULT}two live tasks among ${live.join(', ')}`)
    if (status === 'idle') office.act({ type: 'autopilot_start', run: true })
    if (status === 'awaiting') office.act({ type: 'autopilot_run' })
    if (status !== 'finished' && status !== 'waiting') continue
    if (summary?.done.length !== CARDS) console.log(FAULT + JSON.stringify(summary))
    else if (onBranches) {
      const landed = git(office.folder, 'ls-tree', '--name-only', 'dev').match(/^work\d+\.md$/gm) ?? []
      if (landed.length !== CARDS) console.log(`${FAULT}only ${landed.join(', ')} landed`)
    }
    office.dispose()
    process.exit()
  }
}

async function killAgainAndAgain(): Promise<void> {
  const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
  const stopModel = await startModel(root, writeAndPass)
  const lines: string[] = []
  let kills = 0
  for (let run = 0; run < RUNS; run++) {
    const own = join(root, String(run))
    makeProject(join(own, 'project'), workCards(CARDS))
    const place = run % 2 ? 'folder' : 'branches'
    if (place === 'branches') addReviewerAndGit(join(own, 'project'))
    for (let life = 0; ; life++) {
      const office = spawn(process.execPath, [program, 'work', own, place], {
        stdio: ['ignore', 'pipe', 'inherit'],
      })
      office.stdout.on('data', (text: Buffer) => lines.push(...String(text).split('\n')))
      const end = once(office, 'exit')
      await once(office.stdout, 'data')
      const ms = life < KILLS ? Math.random() * LONGEST_LIFE_MS : LAST_LIFE_MS
      const hasEnded = await Promise.race([end, wait(ms, undefined, { ref: false })])
      if (hasEnded) break
      office.kill('SIGKILL')
      await end
      kills += 1
      if (life < KILLS) continue
      lines.push(`${FAULT}run ${run} never finished`)
      break
    }
  }
  const faults = new Set(lines.filter(line => line.startsWith(FAULT)))
  for (const fault of faults) console.log(fault)
  const inPlanning = lines.filter(line => line === 'opened idle').length - RUNS
  const inReview = lines.filter(line => line === 'opened in review').length
  const when = `${inPlanning} while planning, ${inReview} in a review or landing`
  print(`Faults of ${RUNS} runs in ${kills} kills, ${when}`, String(faults.size), 'none')
  stopModel()
  rmSync(root, { recursive: true, force: true, maxRetries: 10 })
}

/** Each card writes its file before it finishes, and passes its review. */
function writeAndPass(request: ReceivedRequest): readonly Act[] {
  if (request.text.includes('Review this finished card')) return [slowly('VERDICT: PASS', { every: 0 })]
  const [, checkout, id] =
    /orking directory: ([^\s\\"]+\/(work\d+)-work\d+)/.exec(JSON.stringify(request.body)) ?? []
  const writes =
    checkout && !request.calls.length
      ? [tool('Write', { file_path: `${checkout}/${id}.md`, content: id })]
      : []
  return [...writes, ...planAndFinish(request)]
}

function addReviewerAndGit(project: string): void {
  writeFileSync(join(project, '.halvo', 'agents', 'rita.md'), '---\nname: rita\nrole: Code review\n---\n')
  git(project, 'init', '-q', '-b', 'dev')
  git(project, 'config', 'user.name', 'Bench')
  git(project, 'config', 'user.email', 'bench@example.com')
  git(project, 'commit', '-q', '--allow-empty', '-m', 'First')
}

function git(cwd: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd, encoding: 'utf8' })
}
