/**
 * `npm run dev`: serves the window from its sources, so that a change shows at once, and starts the engine again
 * whenever its own sources change. Arguments reach the app. It all ends when the window is closed.
 */
import { endWithNpm } from './endWithNpm.js'
import { hideWithoutDisplay, setUp } from './prepare.js'

setUp()
hideWithoutDisplay()
endWithNpm()
const { develop } = await import('./dev/develop.js')
await develop(process.argv.slice(2))
