#!/usr/bin/env node
/** `npm start`, and `halvo` where it is installed: gets the app ready and becomes its engine. */
import { fileURLToPath } from 'node:url'
import { endWithNpm } from './endWithNpm.js'
import { hasPackages } from './installed.js'
import { build, hideWithoutDisplay, setUp } from './prepare.js'
import { isRunning, markRunning } from './running.js'

if (!hasPackages() && (await isRunning())) {
  // The window that runs offers to restart into the new code.
  console.log('Halvo is running, so the new packages wait until it has ended.')
} else {
  setUp()
  build()
}
hideWithoutDisplay()
endWithNpm()
await markRunning()
process.setSourceMapsEnabled(true)
const engine = new URL('../out/main/index.js', import.meta.url)
// As if the engine had been started directly: some of its tasks it does in further processes of itself.
process.argv[1] = fileURLToPath(engine)
process.argv.push('--from-source')
await import(engine.href)
