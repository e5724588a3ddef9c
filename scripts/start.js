#!/usr/bin/env node
/** `npm start`, and `halvo` where it is installed: gets the app ready and becomes its engine. */
import { fileURLToPath } from 'node:url'
import { endWithNpm } from './endWithNpm.js'
import { hasPackages } from './installed.js'
import { build, hideWithoutDisplay, setUp } from './prepare.js'
import { isRunning, markRunning } from './running.js'
import { stop } from './stop.js'

if (!hasPackages() && (await isRunning())) {
  stop(
    'Halvo is running, and new packages would take the old ones from under its agents. Quit it first, or have it restart from its window.',
  )
}
setUp()
build()
hideWithoutDisplay()
endWithNpm()
await markRunning()
process.setSourceMapsEnabled(true)
const engine = new URL('../out/main/index.js', import.meta.url)
// As if the engine had been started directly: some of its tasks it does in further processes of itself.
process.argv[1] = fileURLToPath(engine)
process.argv.push('--from-source')
await import(engine.href)
