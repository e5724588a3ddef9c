/** Builds what changed. */
import { buildChanged } from './build/buildChanged.js'
import { stop } from './stop.js'

await buildChanged().catch(error => stop(error.message))
