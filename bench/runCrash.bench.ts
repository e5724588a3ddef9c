/**
 * The app is killed at random moments of a developer's walk, alone or with all that it has started, and started again
 * until the walk is over: a kickoff with its sprint, then a run with a checkpoint, a card on Codex and a conflict, and a
 * promote. In every other walk the cards land by pull requests. Each start must find every card, do nothing twice, and
 * find nothing running that an earlier life left.
 */
import { type ChildProcess, execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { OfficeAction } from '../src/shared/channels/actions'
import type { Snapshot } from '../src/shared/channels/officeEvents'
import { isUnderWay } from '../src/shared/tasks/taskStates'
import { codexSettings, codexStep } from '../test/kit/codexModel'
import { GITHUB_REMOTE, startGitHub } from '../test/kit/githubServer'
import type { ReceivedRequest } from '../test/kit/modelRequest'
import { type Act, slowly, tool } from '../test/kit/modelScript'
import { startEngine, windowPage } from './app'
import { startModel } from './model'
import { detail, print, thorough } from './ratio'
import { planFor } from './runProject'

const KILLS = Number(process.env.KILLS ?? thorough(50, 3))
/** After so many kills a walk is left to finish, for this long at most. */
const KILLS_IN_ONE_WALK = 10
/** How many of the kills take all that the app has started along, as a power cut or the end of a session does. */
const WITH_CHILDREN = Number(process.env.WITH_CHILDREN ?? 0.5)
const LONGEST_LIFE_MS = 20_000
const LAST_LIFE_MS = 300_000
/** How long what a life has started may take to end once the app has started again. */
const LEFTOVERS_MS = 20_000

/** The cards of the kickoff and of the run. All but Codex's, whose sandbox has no rebase, write one file, so some conflict. */
const KICKOFF = ['Menu', 'Prices']
const RUN = { soup: 'ada', fish: 'ben', cake: 'cody', bread: 'ada' }
const TITLES = [...KICKOFF, ...Object.keys(RUN)]

const OVER = 'over'

/** In the environment of all that a life starts, and so found again in whatever it leaves. */
const LIFE = `WALK_LIFE_${process.pid}`
const LIVES = new RegExp(`${LIFE}=(\\d+)`)

const kickoff = {
  summary: 'Nothing is there yet.',
  members: [{ name: 'Dora', role: 'Cook', instructions: 'Cook.', why: 'Nobody cooks.' }],
  goal: 'Open',
  cards: KICKOFF.map(title => ({
    title,
    problem: `Nobody knows the ${title}.`,
    solution: `Write the ${title}.`,
    files: [`${title}.md`],
    doneWhen: 'It is there.',
    assignee: 'Dora',
    estimateUsd: 1,
    estimateMinutes: 10,
  })),
}

type Walk = {
  readonly folder: string
  readonly data: string
  /** The cards that were on the board before the latest kill, and those that were done. */
  readonly seen: Set<string>
  readonly done: Set<string>
}

const faults = new Set<string>()
const fault = (what: string): void => {
  if (!faults.has(what)) console.log(`${new Date().toISOString().slice(11, 19)} fault: ${what}`)
  faults.add(what)
}
let walk: Walk | undefined
const tally = { kills: 0, lives: 0 }

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const stopModel = await startModel(root, request => answerTo(request))
const codexHome = join(root, 'codex')
mkdirSync(codexHome)
writeFileSync(join(codexHome, 'config.toml'), codexSettings(process.env.ANTHROPIC_BASE_URL ?? ''))
Object.assign(process.env, {
  // Where `npm test` has put it.
  CHATGPT_PROGRAMS: join(process.cwd(), '.cache', 'programs', 'chatgpt'),
  CODEX_HOME: codexHome,
  HOME: join(root, 'home'),
  APP_VIEW_DEFAULT: 'developer',
  IS_SANDBOX: '1',
})
mkdirSync(join(root, 'home'))

const moments: Record<string, number> = {}
for (let number = 0; tally.kills < KILLS; number++) await oneWalk(number)
print(`Faults in ${tally.kills} kills of the app during a walk`, String(faults.size), 'none')
detail('Killed while', JSON.stringify(moments), '')
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })
process.exit()

async function oneWalk(number: number): Promise<void> {
  const own = join(root, String(number))
  walk = { folder: join(own, 'project'), data: join(own, 'data'), seen: new Set(), done: new Set() }
  makeProject(walk)
  const github = number % 2 ? undefined : await startGitHub(own)
  if (github) {
    for (const [name, value] of Object.entries(github.env)) {
      if (value === undefined) delete process.env[name]
      else process.env[name] = value
    }
    git(walk.folder, 'remote', 'add', 'origin', GITHUB_REMOTE)
    git(walk.folder, 'push', '-q', '-u', 'origin', 'main')
  }
  for (let life = 0; ; life++) {
    const isLast = life >= KILLS_IN_ONE_WALK || tally.kills >= KILLS
    if ((await live(walk, isLast)) || isLast) break
  }
  const landed = git(walk.folder, 'log', '--format=%s', github ? 'origin/dev' : 'main').split('\n')
  for (const title of TITLES) {
    const times = landed.filter(subject => subject.replace(/ \(#\d+\)$/, '') === title).length
    if (times !== 1) fault(`${title} landed ${times} times in walk ${number}`)
  }
  github?.stop()
}

/** Starts the app and uses it as the person would, until it is killed. Gives whether the walk is over. */
async function live(walk: Walk, isLast: boolean): Promise<boolean> {
  const life = String((tally.lives += 1))
  const engine = startEngine([`--user-data-dir=${walk.data}`], { [LIFE]: life })
  const exit = once(engine, 'exit')
  for (;;) {
    const visit = visitWindow(walk, engine)
    // Some kills come while the app starts.
    if (isLast || Math.random() < 0.8) {
      await Promise.race([visit.opened, visit.ended])
      await checkLeftovers(life)
    }
    await Promise.race([
      visit.ended,
      wait(isLast ? LAST_LIFE_MS : Math.random() * LONGEST_LIFE_MS, undefined, { ref: false }),
    ])
    const doing = visit.stop()
    if (process.env.BENCH_DETAILS) console.log(new Date().toISOString().slice(11, 19), tally.lives, doing)
    if (isLast && doing !== OVER) fault(`stuck: ${doing}`)
    const browser = doing !== OVER && !isLast && Math.random() < 0.2 && browserOf(engine.pid)
    const isWhole = doing !== OVER && !browser && Math.random() < WITH_CHILDREN
    if (doing !== OVER) {
      const how = browser ? `${doing}, its browser` : isWhole ? `${doing}, with all it had started` : doing
      tally.kills += 1
      moments[how] = (moments[how] ?? 0) + 1
    }
    if (browser) {
      // The engine brings its window back.
      process.kill(browser, 'SIGKILL')
      await visit.ended
      continue
    }
    if (isWhole) killAllOf(life)
    engine.kill(doing === OVER ? 'SIGTERM' : 'SIGKILL')
    await Promise.all([exit, visit.ended])
    if (doing === OVER) await checkLeftovers()
    return doing === OVER
  }
}

/** Does what the person would, in the app's window, until it is stopped or the walk is over. */
function visitWindow(walk: Walk, engine: ChildProcess) {
  const state = { doing: 'starting', isStopped: false }
  let open = (): void => undefined
  const opened = new Promise<void>(resolve => (open = resolve))
  const goOn = async (): Promise<void> => {
    const page = await windowPage(walk.data, {
      get exitCode() {
        return engine.signalCode === null ? engine.exitCode : NaN
      },
    })
    await page.waitForSelector('.app')
    state.doing = 'opening'
    open()
    for (let first = true; !state.isStopped; await wait(200)) {
      const office = await page.evaluate(async () => (await app.getSnapshot()).offices.bench)
      if (state.isStopped || !office) continue
      if (first) checkBoard(walk, office)
      first = false
      checkWork(office)
      state.doing = whatNow(office)
      const next = nextStep(office)
      if (next === 'promote') {
        // An earlier life may have been killed just after it.
        await page.evaluate(
          async () => (await app.promoteInfo('bench')).commits.length && (await app.promote('bench')),
        )
        state.doing = OVER
        break
      }
      for (const action of next) await page.evaluate(sent => app.act('bench', sent), action)
      remember(walk, office, () => !state.isStopped)
    }
    await page.browser().disconnect()
  }
  const ended = goOn().catch((error: unknown) => {
    if (!state.isStopped)
      fault(`the app couldn't be used while ${state.doing}: ${String(error).slice(0, 300)}`)
  })
  return {
    opened,
    ended,
    /** Gives what was going on. */
    stop: (): string => {
      state.isStopped = true
      return state.doing
    },
  }
}

/** What the person does next: nothing, as long as the agents can go on by themselves. */
function nextStep(office: Snapshot): readonly OfficeAction[] | 'promote' {
  const { agents, board, autopilot, permissions, proposals, sprints } = office
  if (office.folderTrust) return [{ type: 'trust_folder', trusted: true }]
  const lead = agents.find(({ orchestrator }) => orchestrator)
  const asks = permissions.map(({ id }) => ({ type: 'permission_decision', id, allow: true }) as const)
  const answers = board.flatMap(({ id, needsInput }) =>
    needsInput ? ({ type: 'card_answer', id, answer: 'Carry on' } as const) : [],
  )
  if (asks.length || answers.length) return [...asks, ...answers]
  const [sprint] = sprints
  if (!sprint) {
    const kickoff = proposals.findLast(({ plan }) => plan)
    if (kickoff?.status === 'proposed') {
      return [
        { type: 'proposal_decision', proposalId: kickoff.id, approve: true, start: true, selected: [0] },
      ]
    }
    if (lead?.status !== 'idle') return []
    return [{ type: 'kickoff', goal: 'Open', profile: { parts: [], extras: [] }, writeAgentsMd: false }]
  }
  if (sprint.status === 'planning') return [{ type: 'sprint_start', id: sprint.id }]
  if (board.some(card => card.sprintId === sprint.id && card.column !== 'done')) return []
  const missing = Object.entries(RUN).filter(([id]) => !board.some(card => card.id === id))
  if (missing.length) {
    return missing.map(([id, assignee]) => ({
      type: 'card_save',
      card: {
        id,
        title: id,
        assignee,
        difficulty: 'hard',
        description: `## Problem\n\nLacks ${id}.\n\n## Solution\n\nMake ${id}.\n\n## Done when\n\n- ${id} stands\n\n## Touches\n\n- ${id}.md`,
      },
    }))
  }
  if (board.every(({ column }) => column === 'done')) return 'promote'
  switch (autopilot.status) {
    case 'idle':
    case 'finished':
      return board.some(({ column }) => column === 'todo') ? [{ type: 'autopilot_start' }] : []
    case 'awaiting':
      return [{ type: 'autopilot_cap', usd: 50 }, { type: 'autopilot_run' }]
    case 'checkpoint':
      return [{ type: 'autopilot_continue' }]
    case 'paused':
      return [{ type: 'autopilot_resume' }]
    default:
      return (autopilot.blockers ?? []).flatMap(({ id, kind }) =>
        kind === 'failed' ? ({ type: 'autopilot_fix', blockerId: id, fix: 'try-again' } as const) : [],
      )
  }
}

function whatNow({ sprints, board, autopilot }: Snapshot): string {
  if (!sprints.length) return 'kicking off'
  if (board.some(({ merging, review }) => merging || review?.verdict === 'running')) return 'reviewing'
  if (board.some(({ column }) => column === 'review')) return 'landing'
  return autopilot.status === 'idle' ? 'in the sprint' : `the run is ${autopilot.status}`
}

/** What is on the board for longer than a save takes has to be there after a kill. */
function remember({ seen, done }: Walk, { board }: Snapshot, lives: () => boolean): void {
  setTimeout(() => {
    if (!lives()) return
    for (const { title, column } of board) {
      seen.add(title)
      if (column === 'done') done.add(title)
    }
  }, 500).unref()
}

function checkBoard({ seen }: Walk, { board }: Snapshot): void {
  for (const title of seen) if (!board.some(card => card.title === title)) fault(`the card ${title} was lost`)
  for (const { title } of board) {
    if (board.filter(card => card.title === title).length > 1) fault(`the card ${title} is there twice`)
  }
}

function checkWork({ tasks }: Snapshot): void {
  const live = tasks.filter(isUnderWay).map(({ title }) => title)
  if (new Set(live).size < live.length) fault(`two live tasks among ${live.join(', ')}`)
}

/** What earlier lives started ends by itself once nobody listens to it, or is ended by the next start. */
async function checkLeftovers(life?: string): Promise<void> {
  for (const since = Date.now(); ; await wait(200)) {
    const left = processesOf(other => other !== life)
    if (!left.length) return
    if (Date.now() - since < LEFTOVERS_MS) continue
    fault(`left running: ${left.map(({ line }) => line.slice(0, 200)).join(' | ')}`)
    for (const { pid } of left) process.kill(pid, 'SIGKILL')
    return
  }
}

/** All at once; what one of them was just starting goes right after. */
function killAllOf(life: string): void {
  for (;;) {
    const all = processesOf(other => other === life)
    if (!all.length) return
    for (const { pid } of all) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {
        // It ended with the others.
      }
    }
  }
}

/** What some lives of the app have started, the app included. Only Linux shows others' environments. */
function processesOf(
  isWanted: (life: string) => boolean,
): readonly { readonly pid: number; readonly line: string }[] {
  if (!existsSync('/proc/self/environ')) return []
  return readdirSync('/proc').flatMap(name => {
    const pid = Number(name)
    if (!pid) return []
    try {
      const life = LIVES.exec(readFileSync(`/proc/${name}/environ`, 'utf8'))?.[1]
      if (life === undefined || !isWanted(life)) return []
      return { pid, line: `${life} ${readFileSync(`/proc/${name}/cmdline`, 'utf8').replaceAll('\0', ' ')}` }
    } catch {
      return []
    }
  })
}

function browserOf(engine: number | undefined): number | undefined {
  const children = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' }).split('\n')
  const found = children.find(line => {
    const [, parent] = line.trim().split(/\s+/)
    return Number(parent) === engine && line.includes('--remote-debugging-p')
  })
  return found === undefined ? undefined : Number(found.trim().split(/\s+/)[0])
}

/** What each agent does follows from what it was asked and told, so it goes on after a kill too. */
function answerTo({ text, tools, calls, body }: ReceivedRequest): readonly Act[] {
  const talk = JSON.stringify(body.messages)
  const planning = 'mcp__autopilot__autopilot_plan'
  if (tools.includes(planning)) {
    return [tool(planning, planFor(Object.keys(RUN).filter(id => text.includes(`- ${id}:`))))]
  }
  if (text.includes('Review this finished card')) return [slowly('It does what it says.\nVERDICT: PASS')]
  const title = talk
    .match(/New task from \w+: (\w+)/g)
    ?.at(-1)
    ?.split(' ')
    .at(-1)
  if (title) {
    const isCodex = title === 'cake'
    // Codex tells of a call that a kill cut off together with the word to go on.
    const isWritten = isCodex ? !text.includes('app restart') : text.includes('End your turn')
    if (calls.length && isWritten) return [slowly(`${title} is written.`)]
    if (calls.length && !isCodex) {
      return [slowly('Now I finish it. '), tool('mcp__workspace__finish_card', { status: 'done' })]
    }
    if (text.startsWith('New task from') && !text.includes('## Merge conflict') && walk?.done.has(title)) {
      fault(`${title} ran again after it was done`)
    }
    const write = text.includes('## Merge conflict')
      ? 'git rebase --abort; git rebase dev || { git checkout --theirs . && git add -A && GIT_EDITOR=true git rebase --continue; }'
      : isCodex
        ? `echo ${title} > ${title}.md`
        : `echo ${title} > ${title}.md; echo ${title} > latest.md`
    return [
      slowly('I write it down. '),
      isCodex ? codexStep('exec_command', { cmd: write }) : tool('Bash', { command: write }),
    ]
  }
  const isCutOff = text.includes('app restart') && !talk.includes('Proposed a team')
  if (text.includes('Kick off this project') || isCutOff) {
    return [slowly('I look at the folder. '), tool('mcp__office__propose_kickoff', kickoff)]
  }
  return [slowly('Noted.', { every: 0 })]
}

function makeProject({ folder, data }: Walk): void {
  const team = join(folder, '.halvo', 'agents')
  mkdirSync(team, { recursive: true })
  mkdirSync(data, { recursive: true })
  const agents = {
    lead: 'orchestrator: true',
    ada: 'role: Writer',
    ben: 'role: Builder',
    cody: 'role: Baker\nruntime: codex',
    rita: 'role: Code review',
  }
  for (const [id, line] of Object.entries(agents)) {
    writeFileSync(join(team, `${id}.md`), `---\nname: ${id}\n${line}\n---\n`)
  }
  const settings = {
    isolation: 'worktree',
    workBranch: 'dev',
    reviewMode: 'agent',
    autoApproveTasks: true,
    parallel: 'manual',
    maxParallel: 3,
    defaults: { permissionMode: 'bypassPermissions' },
  }
  writeFileSync(join(folder, '.halvo', 'settings.json'), JSON.stringify(settings))
  writeFileSync(join(folder, 'latest.md'), 'Nothing\n')
  git(folder, 'init', '-q', '-b', 'main')
  git(folder, 'config', 'user.name', 'Bench')
  git(folder, 'config', 'user.email', 'bench@example.com')
  git(folder, 'add', 'latest.md')
  git(folder, 'commit', '-q', '-m', 'First')
  writeFileSync(join(data, 'projects.json'), JSON.stringify([{ id: 'bench', name: 'Bench', folder }]))
}

function git(cwd: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd, encoding: 'utf8' })
}
