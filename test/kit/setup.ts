/**
 * Runs before every test file and gives its process a home and a temporary folder of its own. No test reads
 * the settings, the git configuration or the accounts of whoever runs it, and nothing it leaves behind lasts.
 */
import { mkdir, mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { atEnd, setEnvironment } from './cleanup'

/** Variables that lead git to another repository or Claude Code to an account; hooks and shells set them. */
const LEADS_ELSEWHERE = /^(GIT_|XDG_|ANTHROPIC_|CLAUDE)/

const folder = await mkdtemp(join(await realpath(tmpdir()), 'halvo-'))
// Programs that were just told to end may still be writing.
atEnd(() => rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 50 }))

const home = join(folder, 'home')
await mkdir(home)
setEnvironment({
  ...Object.fromEntries(
    Object.keys(process.env)
      .filter(name => LEADS_ELSEWHERE.test(name))
      .map(name => [name, undefined]),
  ),
  HOME: home,
  TMPDIR: folder,
  GIT_CONFIG_NOSYSTEM: '1',
})
