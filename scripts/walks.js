/**
 * `npm run walks [NAME] [cores]`: plays the walks of test/walks/ on with new seeds, on all cores unless told otherwise, until
 * it is stopped or one breaks a promise. Then it prints the shortest way there.
 */
import { spawn } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { PROJECT } from './build/parts.js'
import { setUpForTests } from './prepare.js'
import { stop } from './stop.js'

const FOLDER = 'test/walks'
const SUFFIX = '.test.ts'
const SAY_EVERY_MS = 60_000

const args = process.argv.slice(2)
const names = readdirSync(join(PROJECT, FOLDER))
  .filter(file => file.endsWith(SUFFIX))
  .map(file => basename(file, SUFFIX))
const wanted = args.filter(arg => !Number(arg))
const unknown = wanted.find(name => !names.includes(name))
if (unknown) stop(`There is no walk “${unknown}”. There are: ${names.join(', ')}.`)
const cores = args.map(Number).find(Boolean) ?? availableParallelism()
const played = wanted.length ? wanted : names

setUpForTests()
const vitest = fileURLToPath(new URL('../node_modules/vitest/vitest.mjs', import.meta.url))

/**
 * What each process has last said of itself, by its number.
 *
 * @type {Map<number, { name: string, steps: number, minutes: number, met: Record<string, number> }>}
 */
const progress = new Map()

const players = Array.from({ length: cores }, (_, core) => {
  const name = played[core % played.length] ?? ''
  const player = spawn(process.execPath, [vitest, 'run', `${FOLDER}/${name}${SUFFIX}`, '--silent=false'], {
    cwd: PROJECT,
    env: { ...process.env, WALK_ON: '1', NO_COLOR: '1' },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let said = ''
  for (const stream of [player.stdout, player.stderr]) {
    stream.setEncoding('utf8').on('data', text => {
      said += text
      for (const [, line = ''] of said.matchAll(/^walked (.*)$/gm))
        progress.set(core, { name, ...JSON.parse(line) })
      said = said.replaceAll(/^(?:walked .*|.*stdout.*|\s*)\n/gm, '')
    })
  }
  player.on('exit', code => {
    if (!players.includes(player) || process.exitCode !== undefined) return
    process.exitCode = code || 1
    tell()
    console.log(said)
    for (const other of players) other.kill()
  })
  return player
})

const tell = () => {
  for (const name of played) {
    const theirs = [...progress.values()].filter(each => each.name === name)
    const steps = theirs.reduce((sum, each) => sum + each.steps, 0)
    const minutes = theirs.reduce((sum, each) => sum + each.minutes, 0)
    if (minutes) console.log(`${name}: ${steps} steps, ${Math.round(steps / minutes)} a minute on each core`)
    const met = new Set(theirs.flatMap(each => Object.keys(each.met)))
    if (met.size) console.log(`  Known faults that it met: ${[...met].toSorted().join(', ')}`)
  }
}
setInterval(tell, SAY_EVERY_MS).unref()
process.once('SIGINT', () => {
  process.exitCode = 0
  tell()
})
