#!/usr/bin/env node
/** `npm start`, and `halvo` where it is installed: gets the app ready and becomes its engine. */
import { fileURLToPath } from 'node:url'
import { endWithNpm } from './endWithNpm.js'
import { build, hideWithoutDisplay, setUp } from './prepare.js'

setUp()
build()
hideWithoutDisplay()
endWithNpm()
process.setSourceMapsEnabled(true)
const engine = new URL('../out/main/index.js', import.meta.url)
// As if the engine had been started directly: some of its tasks it does in further processes of itself.
process.argv[1] = fileURLToPath(engine)
process.argv.push('--from-source')
await import(engine.href)
