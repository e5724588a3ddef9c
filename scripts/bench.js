/**
 * `npm run bench`: runs the measures in bench/ one after the other, so that none disturbs another, and ends with a table
 * of what they found. Each is bundled as the engine is, since code that is loaded in another way also runs at another
 * speed. With arguments, only those whose file names contain one of them run, and print their details too.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { PROJECT } from './build/parts.js'
import { build, setUp } from './prepare.js'

setUp()
build()

const SUFFIX = '.bench.ts'
const wanted = process.argv.slice(2)
const names = readdirSync(join(PROJECT, 'bench'))
  .filter(file => file.endsWith(SUFFIX))
  .map(file => basename(file, SUFFIX))
  .filter(name => !wanted.length || wanted.some(word => name.includes(word)))
  .toSorted()

const vite = await import('vite')
const { nodeBundle } = await import('./build/bundles.js')
await vite.build(
  nodeBundle(
    Object.fromEntries(names.map(name => [name, join(PROJECT, 'bench', name + SUFFIX)])),
    'out/bench',
  ),
)

const table = []
for (const name of names) {
  if (!wanted.length) console.log(name)
  const { status, stdout } = spawnSync(
    process.execPath,
    ['--enable-source-maps', join(PROJECT, 'out/bench', `${name}.js`)],
    {
      stdio: ['inherit', wanted.length ? 'inherit' : 'pipe', 'inherit'],
      encoding: 'utf8',
      env: { ...process.env, BENCH_DETAILS: wanted.length ? '1' : '' },
    },
  )
  table.push(stdout ?? '')
  if (status !== 0) {
    process.exitCode = 1
    table.push(`${name} failed\n`)
  }
}
if (!wanted.length) console.log(`\n${table.join('')}`)
