/** `npm start`: gets the app ready and becomes its engine. */
import { build, setUp } from './prepare.js'

setUp()
build()
if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) {
  console.log('There is no display, so the window stays hidden.')
  process.env.HIDDEN_WINDOW = '1'
}
process.setSourceMapsEnabled(true)
await import(new URL('../out/main/index.js', import.meta.url).href)
