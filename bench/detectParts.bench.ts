/** Finding the parts of a large folder, against only listing its files and reading its manifests. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { detectParts } from '../src/main/agents/detection/detectParts'
import { listFiles } from '../src/main/agents/detection/listing'
import { inBatches } from '../src/main/basics/inBatches'
import { print, ratio } from './ratio'

const PACKAGES = 500
const folder = mkdtempSync(join(tmpdir(), 'halvo-bench-'))

for (let at = 0; at < PACKAGES; at++) {
  const own = join(folder, 'packages', `part${at}`)
  mkdirSync(join(own, 'src'), { recursive: true })
  writeFileSync(
    join(own, 'package.json'),
    JSON.stringify({ dependencies: { [at % 2 ? 'vue' : 'koa']: '1' } }),
  )
  for (let file = 0; file < 15; file++) writeFileSync(join(own, 'src', `file${file}.ts`), '')
}

const listAndRead = async (): Promise<readonly unknown[]> => {
  const manifests = (await listFiles(folder, 4, 8000)).filter(path => path.endsWith('package.json'))
  return inBatches(manifests, path => readFile(join(folder, path), 'utf8'))
}

const timeOf = async (work: () => Promise<readonly unknown[]>): Promise<number> => {
  const started = performance.now()
  if ((await work()).length !== PACKAGES) throw new Error('Not every package was found.')
  return performance.now() - started
}

const measured: number[] = []
const least: number[] = []
for (let round = 0; round < 9; round++) {
  measured.push(await timeOf(() => detectParts(folder)))
  least.push(await timeOf(listAndRead))
}
print('The parts of 8,000 files, against listing and reading', ratio(measured, least), '2')

rmSync(folder, { recursive: true, force: true })
