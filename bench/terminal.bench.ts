/** How long 10 MB take to print in the terminal, against a pseudo-terminal that somebody only reads. */
import { spawn } from '@lydell/node-pty'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { print, ratio } from './ratio'

const ROUNDS = 3

/** The terminal answers where its cursor is once it has taken in all that came before. */
const ASK = '\u001B[6n'
/**
 * The terminal's answer ends in `R`, so `read` holds the round open until all the output has been
 * taken in, and not just sent. Nanoseconds are divided by 1000, so the file gets one line of
 * microseconds for each round. The `.done` file comes last, so that nobody reads the times before
 * all rounds are in.
 */
const SCRIPT = `for round in $(seq ${ROUNDS}); do
  began=$(date +%s%N)
  cat large.txt
  printf '${ASK}'
  IFS= read -rsd R
  echo $((($(date +%s%N) - began) / 1000)) >> "$1"
done
touch "$1.done"
`

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const project = { id: 'bench', name: 'Bench', folder: join(folder, 'project') }
const userData = join(folder, 'data')
await Promise.all([mkdir(project.folder), mkdir(userData)])
const line = (at: number): string =>
  `${String(at).padStart(7)} src/part${at % 90}/file.ts: checked and built\n`
/**
 * A line has at least 45 characters, so 250,000 of them make over 11 million, enough for the cut
 * at 10 million. The text is plain ASCII, so characters and bytes are the same number.
 */
const lines = Array.from({ length: 250_000 }, (_, at) => line(at)).join('')
await writeFile(join(project.folder, 'large.txt'), lines.slice(0, 10_000_000))
await writeFile(join(project.folder, 'time.sh'), SCRIPT)
await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))

const timesIn = async (name: string): Promise<readonly number[]> => {
  const file = join(project.folder, name)
  // The `.done` file is empty. Read without an encoding it gives a buffer, which is truthy even
  // so. Read as text it would be an empty string, and the loop would never end.
  while (!(await readFile(`${file}.done`).catch(() => undefined))) await wait(20)
  return (await readFile(file, 'utf8')).trim().split('\n').map(Number)
}

const bare = spawn('bash', ['time.sh', 'bare'], { cwd: project.folder, cols: 80, rows: 40 })
// Nothing draws here, so the answer is made up: row 1, column 1. The script only looks for its
// closing `R`, and would wait forever without it.
bare.onData(text => {
  if (text.includes(ASK)) bare.write('\u001B[1;1R')
})
/**
 * The bare rounds are over before the engine starts, so the two do not compete for the computer.
 */
const least = await timesIn('bare')

const engine = startEngine([`--user-data-dir=${userData}`], { APP_VIEW_DEFAULT: 'developer' })
const page = await windowPage(userData, engine)
await page.evaluate(() => {
  localStorage.setItem('halvo:lastProject', 'bench')
  localStorage.setItem('halvo:views', '{"bench":"chat"}')
  localStorage.setItem('halvo:openPanes', '["terminal"]')
})
await page.reload()
// The click waits for the terminal to appear and gives it the focus, without which the typed
// command would go elsewhere.
await page.locator('.terminal-slot .xterm').click()
await page.keyboard.type('bash time.sh shown\n')
print('10 MB printed in the terminal, against a bare one', ratio(await timesIn('shown'), least), '2')

await endEngine(engine)
await rm(folder, { recursive: true, force: true, maxRetries: 10 })
