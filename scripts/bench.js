/**
 * `npm run bench`: runs the measures in bench/ one after the other, so that none disturbs another, and ends with a table
 * of what they found. Each is bundled as the engine is, since code that is loaded in another way also runs at another
 * speed. With arguments, only those whose file names contain one of them run, and print their details too.
 */
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { PROJECT } from './build/parts.js'
import { build, setUpForTests } from './prepare.js'

// Some measure programs that only tests need else.
setUpForTests()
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

/** A line of the table, see bench/ratio.ts. What a measured app says meanwhile is none. */
const LINE = /\(aim: .*\)$/

/** How many lines a measure that fails still gets to say. */
const LAST_WORDS = 20

/** Among all others, one that takes this long hangs. */
const LONGEST_MS = 600_000

const table = []
for (const name of names) {
  const since = Date.now()
  const { status, stdout } = spawnSync(
    process.execPath,
    ['--enable-source-maps', join(PROJECT, 'out/bench', `${name}.js`)],
    {
      stdio: ['inherit', wanted.length ? 'inherit' : 'pipe', 'inherit'],
      encoding: 'utf8',
      ...(!wanted.length && { timeout: LONGEST_MS }),
      env: { ...process.env, BENCH_DETAILS: wanted.length ? '1' : '' },
    },
  )
  const lines = stdout?.split('\n') ?? []
  table.push(...lines.filter(line => LINE.test(line)))
  if (!wanted.length) console.log(`${name}: ${Math.round((Date.now() - since) / 1000)} s`)
  if (status === 0) continue
  process.exitCode = 1
  if (!wanted.length) console.log(lines.slice(-LAST_WORDS).join('\n'))
  table.push(`${name} failed`)
}
if (!wanted.length) console.log(`\n${table.join('\n')}`)
