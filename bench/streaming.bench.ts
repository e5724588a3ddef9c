/** How smooth the window stays while eight agents write 100 words a second each. */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { endEngine } from '../test/kit/engine'
import { startEngine, windowPage } from './app'
import { print } from './ratio'
import { allWrite, hireWriters, startWritingModel, timeFrames, withinAFrame } from './writers'

const folder = await mkdtemp(join(tmpdir(), 'halvo-bench-'))
const project = { id: 'bench', name: 'Bench', folder: join(folder, 'project') }
await hireWriters(project.folder)
const userData = join(folder, 'data')
await mkdir(userData)
await writeFile(join(userData, 'projects.json'), JSON.stringify([project]))

/**
 * The model must listen before the engine starts, as its port is only known then and reaches the
 * engine through the environment.
 */
const model = await startWritingModel(folder)
const engine = startEngine([`--user-data-dir=${userData}`], { ...model.env, APP_VIEW_DEFAULT: 'developer' })
const page = await windowPage(userData, engine)
// Local storage belongs to the page's origin, so it can only be filled once the page is open. The
// reload lets the app start again with these values.
await page.evaluate(() => localStorage.setItem('halvo:lastProject', 'bench'))
await page.evaluate(() => localStorage.setItem('halvo:views', '{"bench":"chat"}'))
await page.reload()
await page.waitForSelector('.composer textarea')
// Both measurements must fall into the time the agents write, which is at least 40 seconds.
// Watching frames takes 10, and 200 key presses take about 10 more at most when frames are kept.
await allWrite(page, project.id)
print('Frames kept while eight agents write', withinAFrame(await timeFrames(page, 10_000)), '95 %')
print(
  'Key presses shown by the next frame meanwhile',
  withinAFrame(await page.evaluate(pressKeys, 200)),
  '95 %',
)
await endEngine(engine)
model.end()
await rm(folder, { recursive: true, force: true, maxRetries: 10 })

/** Types into the composer, and times each letter until the frame that shows it begins. */
async function pressKeys(count: number): Promise<number[]> {
  // This function is sent to the page as text and runs there, so it can use nothing from this
  // module.
  document.querySelector<HTMLElement>('.composer textarea')?.focus()
  const took: number[] = []
  for (let key = 0; key < count; key++) {
    // A pause of 20 to 40 ms puts the presses at varying points of a frame. Without it, each would
    // come right after a frame began.
    await new Promise(resolve => setTimeout(resolve, 20 + Math.random() * 20))
    const pressed = performance.now()
    // Unlike setting the field's value, this raises the input event that typing raises, so the
    // app's own handling is timed too.
    document.execCommand('insertText', false, 'a')
    await new Promise(requestAnimationFrame)
    took.push(performance.now() - pressed)
  }
  return took
}
