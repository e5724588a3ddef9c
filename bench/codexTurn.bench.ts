/** How long a turn of ten commands on Codex takes through the app, its hook included, beside the adapter alone. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setContextStore } from '../src/main/files/profile'
import { AcpAgent, launchFor } from '../src/main/runtimes/acp/startAgent'
import { endAgentProcesses } from '../src/main/runtimes/agentProcesses'
import { appFolder, setUserDataFolder } from '../src/shell/folders'
import { codexSettings, codexStep } from '../test/kit/codexModel'
import { slowly } from '../test/kit/modelScript'
import { startModel } from './model'
import { openChat } from './office'
import { print, ratio, thorough } from './ratio'

const TURNS = thorough(7, 2)
const COMMANDS = 10
const ASKED = 'Count to ten.'

const root = mkdtempSync(join(tmpdir(), 'halvo-bench-'))
const [folder, data] = [join(root, 'project'), join(root, 'data')]
mkdirSync(join(folder, '.halvo', 'agents'), { recursive: true })
writeFileSync(
  join(folder, '.halvo', 'agents', 'lead.md'),
  '---\nname: Lead\norchestrator: true\nruntime: codex\n---\nBe kind.\n',
)
setUserDataFolder(data)
setContextStore(data)

let ran = 0
const stopModel = await startModel(root, ({ text, calls }) => {
  const count = calls.length ? Number(/step (\d+)/.exec(text)?.[1]) : 0
  if (count) ran += 1
  const isOver = count === COMMANDS || Number.isNaN(count) || text.includes('very short title')
  return [
    isOver ? slowly('Ten.', { every: 0 }) : codexStep('exec_command', { cmd: `echo step ${count + 1}` }),
  ]
})
writeFileSync(join(root, 'config.toml'), codexSettings(process.env.ANTHROPIC_BASE_URL ?? ''))
process.env.CODEX_HOME = root
// Commands run in a login shell, and a profile that takes seconds would hide what is measured.
process.env.HOME = root
// Where `npm test` has put it.
process.env.CHATGPT_PROGRAMS = join(appFolder(), '.cache', 'programs', 'chatgpt')

const { office, ask } = openChat(folder, data)
const throughApp = (): Promise<void> => ask(ASKED)

const { launch } = launchFor('codex', undefined)
const adapter = new AcpAgent('Codex', launch.bin, launch.args, folder, launch.env)
await adapter.initialize()
const { sessionId } = await adapter.newSession(folder, [])

const timed = async (turn: () => Promise<unknown>): Promise<number> => {
  const [start, before] = [performance.now(), ran]
  await turn()
  if (ran - before !== COMMANDS) throw new Error(`The turn ran ${ran - before} commands.`)
  return performance.now() - start
}

const app: number[] = []
const bare: number[] = []
// By turns, so that a busy moment of the computer slows down both. The first of each begins its session.
for (let turn = 0; turn <= TURNS; turn++) {
  app.push(await timed(throughApp))
  bare.push(await timed(() => adapter.prompt(sessionId, ASKED)))
}
print(
  'Ten commands on Codex through the app, beside the adapter alone',
  ratio(app.slice(1), bare.slice(1)),
  'at most 2',
)
office.dispose()
office.mcpHost.stop()
await endAgentProcesses()
stopModel()
rmSync(root, { recursive: true, force: true, maxRetries: 10 })
