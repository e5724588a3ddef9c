/** The app that a measure starts, and its window. It ends with the measure, also with one that takes too long and is cut off. */
import type { ChildProcess } from 'node:child_process'
import type { Page } from 'puppeteer-core'
import * as kit from '../test/kit/engine'

const engines = new Set<ChildProcess>()
let page: Page | undefined

export const startEngine: typeof kit.startEngine = (...args) => {
  const engine = kit.startEngine(...args)
  engines.add(engine)
  engine.once('exit', () => engines.delete(engine))
  return engine
}

export const windowPage: typeof kit.windowPage = async (...args) => (page = await kit.windowPage(...args))

process.once('exit', () => engines.forEach(engine => engine.kill()))

/** What the window shows tells what the measure waited for: mostly something lies in the way. */
process.once('SIGTERM', () => {
  const end = (shown: unknown): never => {
    // Nobody hears its usual output any more.
    console.error(`Cut off. It waited for a window that showed: ${String(shown).replaceAll(/\s+/g, ' ')}`)
    process.exit(1)
  }
  setTimeout(end, 5000, 'nothing, and gave no answer')
  void page?.evaluate(() => document.body.innerText).then(end, end)
})
