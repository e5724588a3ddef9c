import { exec } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { fileURLToPath } from 'node:url'

/** What the tests can't do without. */
export const BUILD = { build: 'node scripts/build.js' }

/** The tests install an older compiler too, and npm gives the command's name to whichever came last. */
const TSC = 'node node_modules/typescript/bin/tsc'

/** Everything that is checked beside the tests, all at the same time. */
export const CHECKS = {
  formatting: 'prettier --check . --cache --cache-location .cache/prettier',
  'lint and layers': 'oxlint --type-aware',
  "the engine's types": `${TSC} -p .`,
  "the window's types": `${TSC} -p src/window`,
  "the tests' types": `${TSC} -p test`,
  ...BUILD,
}

const PROJECT = fileURLToPath(new URL('..', import.meta.url))
const PATH = join(PROJECT, 'node_modules', '.bin') + delimiter + process.env.PATH

/**
 * Runs a check, says whether it passed, and gives what it had to say if not.
 *
 * @param {string} name
 * @param {string} command
 * @returns {Promise<string | undefined>}
 */
export const runCheck = (name, command) =>
  new Promise(resolve => {
    const started = performance.now()
    exec(
      command,
      { cwd: PROJECT, env: { ...process.env, PATH }, maxBuffer: 2 ** 26 },
      (error, out, errors) => {
        const seconds = ((performance.now() - started) / 1000).toFixed(1)
        console.log(`${error ? '✗' : '✓'} ${name} (${seconds} s)`)
        resolve(error ? `✗ ${name}\n${out + errors || error.message}` : undefined)
      },
    )
  })
