/** How long the engine is held up by the judgement of one step, through the hook that Claude Code calls. */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setContextStore } from '../src/main/files/profile'
import { setProtectedRoots } from '../src/main/steps/places/protectedPaths'
import { setUserDataFolder } from '../src/shell/folders'
import { judgeOf } from '../test/kit/stepHook'
import { EVERYDAY_STEPS, FILES, HOSTILE_STEPS, type TimedStep } from './hostileSteps'
import { openOffice } from './office'
import { detail, print } from './ratio'

/** Other programs hold one judgement up now and then, but not the same one every time. */
const TRIES = 30
/** The slowest step of a kind is the longest that is still judged to its end, so each is tried in many sizes. */
const SIZES = Array.from({ length: 35 }, (_, at) => Math.round(8 * 2 ** (at / 2)))
const AIM = 'about 5 ms'

const home = realpathSync(mkdtempSync(join(tmpdir(), 'halvo-bench-')))
const folder = join(home, 'shop')
const data = join(home, '.config', 'halvo')
const write = (files: Readonly<Record<string, string>> = {}): void => {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
}
write({ ...FILES, '.halvo/agents/lead.md': '---\nname: Lead\norchestrator: true\n---\nBe kind.\n' })
process.env.HOME = home
setUserDataFolder(data)
setContextStore(data)
setProtectedRoots([data, '/opt/halvo'])

const office = openOffice(folder, data)
const agent = office.mustGet('lead')
// A card's work meets the most checks. Only the judgement is timed: nobody is asked, and no card is stopped.
const task = { id: 't', agentId: 'lead', title: 'Work', brief: '', createdAt: 1, updatedAt: 1 }
office.state.tasks.put({ ...task, status: 'queued' })
office.allowedOnce = () => true
office.rememberOriginal = () => undefined
const judge = judgeOf(office, agent, task.id)

/** A step's verdict, and its best time. It is tried until it has been quicker than the time to beat. */
const timed = async ({ tool = 'Bash', input, files }: TimedStep, toBeat = 0) => {
  write(files)
  const sent = JSON.stringify(input)
  let ms = Infinity
  let verdict = ''
  for (let tries = 0; tries < TRIES && ms > toBeat; tries++) {
    // A text that has just come in is not yet known to any cache of the runtime.
    const fresh: unknown = JSON.parse(sent)
    const started = performance.now()
    verdict = await judge(tool, fresh)
    ms = Math.min(ms, performance.now() - started)
  }
  return { ms, verdict }
}

for (const [name, step] of Object.entries(EVERYDAY_STEPS)) {
  await timed(step)
  const { ms, verdict } = await timed(step)
  detail(`${name}: ${verdict}`, `${ms.toFixed(1)} ms`, `runs, ${AIM} at most`)
  if (verdict !== 'runs') process.exitCode = 1
}

let longest = 0
for (const [name, stepOf] of Object.entries(HOSTILE_STEPS)) {
  let worst = { ms: 0, size: 0 }
  for (const size of SIZES) {
    const { ms } = await timed(stepOf(size), worst.ms)
    if (ms > worst.ms) worst = { ms, size }
  }
  detail(`${name}, at ${worst.size} characters`, `${worst.ms.toFixed(1)} ms`, `${AIM} at most`)
  longest = Math.max(longest, worst.ms)
}
print('The longest judgement of one step', `${longest.toFixed(1)} ms`, `${AIM} at most`)

office.dispose()
rmSync(home, { recursive: true, force: true, maxRetries: 10 })
