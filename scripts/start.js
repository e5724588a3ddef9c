#!/usr/bin/env node
/** `npm start`, and `halvo` where it is installed: gets the app ready and becomes its engine. */
import { spawnSync } from 'node:child_process'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { endWithNpm } from './endWithNpm.js'
import { hasPackages } from './installed.js'
import { hideWithoutDisplay, setUpAndBuild } from './prepare.js'
import { isRunning, markRunning } from './running.js'

const engine = fileURLToPath(new URL('../out/main/index.js', import.meta.url))

if ((await isRunning()) && !hasPackages()) {
  console.log('Halvo is running, so the new packages wait until it has ended.')
  // Its window offers to restart into the new code. One that is ending takes nothing over, but is waited for.
  const words = [engine, ...process.argv.slice(2), '--only-hand-over']
  if (spawnSync(process.execPath, words, { stdio: 'inherit' }).status === 0) process.exit()
}
// One that keeps its data elsewhere may run on.
if (!(await isRunning()) || hasPackages()) setUpAndBuild()
hideWithoutDisplay()
endWithNpm()
await markRunning()
process.setSourceMapsEnabled(true)
// As if the engine had been started directly: some of its tasks it does in further processes of itself.
process.argv[1] = engine
process.argv.push('--from-source')
await import(pathToFileURL(engine).href)
