/** A million made-up commands of agents: whether the judgement misses a risk or throws, and its longest time for one. */
import { stepRisk } from '../src/main/steps/stepRisk'
import { mangled, PLANTED, randomFrom, shellLine } from '../test/kit/shellLines'
import { sceneIn } from '../test/kit/stepScene'
import { detail, print } from './ratio'

const COMMANDS = 1_000_000
/** Other programs hold one judgement up now and then, but not the same one every time. */
const TRIES = 20

const random = randomFrom(Date.now())
let missed = 0
let thrown = 0
let longest = 0

// Half of them are what a shell takes, the other half came to grief.
for (let count = 0; count < COMMANDS; count += 2) {
  const command = shellLine(random).replaceAll(PLANTED, 'git push')
  try {
    if (!judge(command)) missed += 1
    const broken = mangled(command, random)
    let ms = timeOf(broken)
    for (let tries = 1; tries < TRIES && ms > longest; tries++) ms = Math.min(ms, timeOf(broken))
    longest = Math.max(longest, ms)
  } catch {
    thrown += 1
  }
}

print('Commands of a million that are misjudged', String(missed + thrown), 'none')
detail('Commands that made the judgement throw', String(thrown), 'none')
detail('The longest time for one command', `${longest.toFixed(1)} ms`, 'at most 10 ms')
if (missed || thrown) process.exitCode = 1

function judge(command: string) {
  return stepRisk('Bash', { command }, sceneIn(['/code/shop', '/code/main-shop']))
}

function timeOf(command: string): number {
  const started = performance.now()
  judge(command)
  return performance.now() - started
}
