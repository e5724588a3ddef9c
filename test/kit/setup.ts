/**
 * Runs before every test file and gives its process a home of its own. No test reads or changes the settings, the
 * git configuration or the accounts of whoever runs it.
 */
import { mkdtemp, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import { silenceExpectedWarnings } from '../../src/main/runtimes/sdkWarnings'
import { atFileEnd, setEnvironment } from './cleanup'
import { PATIENCE_MS } from '../../scripts/testPatience.js'

/** Variables that lead git to another repository or an agent's program to an account; hooks and shells set them. */
const LEADS_ELSEWHERE = /^(GIT_|XDG_\w+_HOME|ANTHROPIC_|CLAUDE|CODEX_|OPENCODE_|OPENAI_|ACP_BIN_DIRS)/

const home = await mkdtemp(join(tmpdir(), 'home-'))
// Whose work the commits of a project are that the kit makes.
await writeFile(join(home, '.gitconfig'), '[user]\n\temail = robin@example.com\n')

setEnvironment({
  ...Object.fromEntries(
    Object.keys(process.env)
      .filter(name => LEADS_ELSEWHERE.test(name))
      .map(name => [name, undefined]),
  ),
  HOME: home,
  GIT_CONFIG_NOSYSTEM: '1',
  // ChatGPT isn't installed, whatever this checkout has.
  CHATGPT_PROGRAMS: join(tmpdir(), 'no-chatgpt'),
})

const emitWarning: unknown = Reflect.get(process, 'emitWarning')
silenceExpectedWarnings()

// By themselves they give up after a second, which a busy machine can take for anything.
const { waitFor, waitUntil } = vi
const patient = (options: Parameters<typeof waitFor>[1] = {}) =>
  typeof options === 'number' ? options : { timeout: PATIENCE_MS, ...options }
vi.waitFor = (look, options) => waitFor(look, patient(options))
vi.waitUntil = (look, options) => waitUntil(look, patient(options))

// The next file runs in the same process.
atFileEnd(() => {
  Reflect.set(process, 'emitWarning', emitWarning)
  Object.assign(vi, { waitFor, waitUntil })
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})
