/** The codebase map and code navigation, against the least that each could take. */
import { createHash } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join, resolve } from 'node:path'
import { inBatches } from '../src/main/basics/inBatches'
import { renderMap } from '../src/main/code/map/renderMap'
import { updateCodemap } from '../src/main/code/map/updateCodemap'
import { CodeNav } from '../src/main/code/navigation/codeNav'
import { resolveTsServer, TS_SERVER } from '../src/main/code/navigation/tsServer'
import { LspClient } from '../src/main/code/servers/lspClient'
import { detail, print, ratio } from './ratio'

const scratch = realpathSync(mkdtempSync(join(tmpdir(), 'halvo-bench-')))

const pathsOf = (count: number): readonly string[] =>
  Array.from({ length: count }, (_, at) => `src/part${Math.floor(at / 10)}/file${at}.ts`)

const source = (at: number): string =>
  `/** Adds up the prices of shelf ${at}. */\n` +
  Array.from(
    { length: 12 },
    (_, n) =>
      `export const total${at}x${n} = (prices: number[]) => {\n  // In cents.\n  return \`\${prices.length}\`\n}\n`,
  ).join('')

const projectOf = (count: number): string => {
  const folder = join(scratch, String(count))
  for (const [at, path] of pathsOf(count).entries()) {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    writeFileSync(join(folder, path), source(at))
  }
  writeFileSync(join(folder, 'tsconfig.json'), '{}')
  return folder
}

const times = async (work: () => unknown): Promise<readonly number[]> => {
  const taken: number[] = []
  for (let round = 0; round < 3; round++) {
    const started = performance.now()
    await work()
    taken.push(performance.now() - started)
  }
  return taken
}

const large = projectOf(20_000)
const firstMap = async () => {
  rmSync(join(large, '.halvo'), { recursive: true, force: true })
  await updateCodemap(large, join(large, '.halvo'))
}
const hashAll = () =>
  inBatches(pathsOf(20_000), async path =>
    createHash('sha1')
      .update(await readFile(join(large, path)))
      .digest('hex'),
  )
print(
  'A first map of 20,000 files, against hashing them',
  ratio(await times(firstMap), await times(hashAll)),
  '2',
)

const rendering = (folders: number) => {
  const entries = new Map(
    pathsOf(folders * 10).map(path => [path, { purpose: 'Adds up the prices.', exports: ['total()'] }]),
  )
  return times(() => renderMap(entries))
}
detail(
  'Writing the map of 2,000 folders, against 200',
  ratio(await rendering(2000), await rendering(200)),
  '15',
)

const small = projectOf(1000)
symlinkSync(resolve('node_modules'), join(small, 'node_modules'))
const firstQuestion = async () => {
  const nav = new CodeNav(() => true)
  const answer = await nav.findDefinition(small, 'total500x1')
  if (!answer.startsWith('src/')) throw new Error(answer)
  void nav.stopAll()
}
const bareServer = async () => {
  const command = resolveTsServer(small, [])
  if (!command) throw new Error('TypeScript is not installed.')
  const client = new LspClient(TS_SERVER, command, small)
  await client.open('src/part0/file0.ts', 'typescript', source(0))
  await client.request('workspace/symbol', { query: 'total500x1' })
  void client.stop()
}
print(
  'A first question by name, against the bare server',
  ratio(await times(firstQuestion), await times(bareServer)),
  '1.5',
)

rmSync(scratch, { recursive: true, force: true, maxRetries: 10 })
