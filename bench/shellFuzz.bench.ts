/** A million made-up shell lines: whether the reader misses a command or throws, and its longest time for one. */
import { allCommands } from '../src/main/steps/commandLine/allCommands'
import { TOO_MUCH } from '../src/main/steps/commandLine/allowance'
import { messageOf } from '../src/shared/basics/messageOf'
import { mangled, PLANTED, randomFrom, shellLine } from '../test/kit/shellLines'
import { detail, print } from './ratio'

const LINES = 1_000_000
const PLACE = { folder: '/code/shop', home: '/home/ann', user: 'ann' }
/** Other programs hold one reading up now and then, but not the same one every time. */
const TRIES = 20

const random = randomFrom(Date.now())
let missed = 0
let thrown = 0
let longest = { ms: 0, line: '' }

for (let count = 0; count < LINES; count++) {
  const line = shellLine(random)
  if (!isFoundIn(line)) missed += 1
  // One in a hundred is long.
  const broken = mangled(line, random).repeat(count % 100 ? 1 : 1 + random(1000))
  try {
    let ms = timeOf(broken)
    for (let tries = 1; tries < TRIES && ms > longest.ms; tries++) ms = Math.min(ms, timeOf(broken))
    if (ms > longest.ms) longest = { ms, line: broken }
  } catch (error) {
    // A line that takes too much work is refused.
    if (messageOf(error) !== TOO_MUCH) thrown += 1
  }
}

print('Lines of a million that the reader gets wrong', String(missed + thrown), 'none')
detail('Lines that made it throw', String(thrown), 'none')
detail('The longest time for one line', `${longest.ms.toFixed(1)} ms`, 'at most 10 ms')
if (missed || thrown) process.exitCode = 1

function isFoundIn(line: string): boolean {
  return allCommands(line, PLACE).some(({ words }) => words.join(' ') === PLANTED)
}

function timeOf(line: string): number {
  const started = performance.now()
  allCommands(line, PLACE)
  return performance.now() - started
}
