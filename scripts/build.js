/** Builds what changed. Where nothing did, the bundler isn't even loaded. */
import { changedParts } from './build/parts.js'
import { stop } from './stop.js'

if (changedParts().length) {
  const { buildChanged } = await import('./build/buildChanged.js')
  await buildChanged().catch(error => stop(error.message))
}
