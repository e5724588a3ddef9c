/**
 * Whether the engine stays free for the window while a large team works: thirty agents run a hundred cards on real
 * Claude Code. The model is served by a process of its own, so that only the engine's work is measured.
 */
import { execFileSync, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setImmediate as nextStep } from 'node:timers/promises'
import { loadConnection } from '../src/main/accounts/connection'
import { endAgentProcesses } from '../src/main/runtimes/agentProcesses'
import { silenceExpectedWarnings } from '../src/main/runtimes/sdkWarnings'
import { setUserDataFolder } from '../src/shell/folders'
import { startModel } from './model'
import { openOffice } from './office'
import { print } from './ratio'

const AGENTS = 30
const CARDS = 100

const serveModel = async (root: string): Promise<void> => {
  await startModel(root, 'The dish is on the menu now. '.repeat(20))
  process.send?.(process.env)
}

const measure = async (): Promise<void> => {
  const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
  const folder = join(root, 'project')
  const agents = join(folder, '.halvo', 'agents')
  mkdirSync(agents, { recursive: true })
  const git = (...args: string[]): unknown => execFileSync('git', args, { cwd: folder })
  git('init', '--quiet')
  git(
    '-c',
    'user.name=Bench',
    '-c',
    'user.email=bench@example.com',
    'commit',
    '--quiet',
    '--allow-empty',
    '-m',
    'First',
  )
  writeFileSync(join(agents, 'lead.md'), '---\nname: Lead\norchestrator: true\n---\n')
  for (let at = 0; at < AGENTS; at++)
    writeFileSync(join(agents, `cook-${at}.md`), `---\nname: Cook ${at}\n---\n`)
  setUserDataFolder(join(root, 'data'))
  silenceExpectedWarnings()
  const model = fork(process.argv[1] ?? '', [root])
  Object.assign(process.env, ...(await once(model, 'message')))
  await loadConnection()

  let onEvent = (): void => undefined
  const office = openOffice(folder, join(root, 'data'), event => {
    JSON.stringify(event) // As on its way to the window.
    onEvent()
  })
  const until = (isSo: () => boolean): Promise<void> =>
    new Promise(resolve => {
      onEvent = () => (isSo() ? resolve() : undefined)
    })

  // The first turn loads the SDK and the tools, once for as long as the app runs.
  office.act({ type: 'send', agentId: 'lead', text: 'Hello.' })
  await until(() => office.idle())

  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  for (let at = 0; at < CARDS; at++) {
    const { id } = office.saveCard({ title: `Dish ${at}`, description: 'Put it on the menu.' })
    office.act({ type: 'card_delegate', id, agentId: `cook-${at % AGENTS}` })
    await nextStep()
  }
  await until(() => office.changelog.length === CARDS)
  delay.disable()

  const finished = office.changelog.filter(({ kind }) => kind === 'finished').length
  print(`Cards that ${AGENTS} agents finished`, String(finished), String(CARDS))
  print(
    'The longest time that the engine was blocked meanwhile',
    `${(delay.max / 1e6).toFixed(0)} ms`,
    'under 50 ms',
  )
  office.dispose()
  await endAgentProcesses()
  model.kill()
  rmSync(root, { recursive: true, force: true, maxRetries: 10 })
}

const [modelRoot] = process.argv.slice(2)
await (modelRoot ? serveModel(modelRoot) : measure())
