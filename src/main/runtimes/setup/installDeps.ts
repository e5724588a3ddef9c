/** What installing a tool needs of this computer and the web. It stands apart so that the steps can be tried without. */
import { createHash } from 'node:crypto'
import { createWriteStream, mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as sleep } from 'node:timers/promises'
import { HOUR } from '../../../shared/basics/durations'
import { homeFolder } from '../../../shell/folders'
import { openDocument } from '../../../shell/open'
import { type ToolDeps, toolDeps } from '../detectTools'
import { findInDirs } from '../findProgram'
import { type CommandResult, runCommand } from '../runShell'

export type InstallDeps = ToolDeps & {
  /** Runs a program to its end. `onLine` gets each line that says something. */
  readonly spawn: (
    file: string,
    args: readonly string[],
    onLine?: (line: string) => void,
  ) => Promise<CommandResult>
  readonly fetchText: (url: string) => Promise<string>
  /** Gives the SHA-256 of what it wrote. */
  readonly download: (url: string, to: string, onPercent: (percent: number) => void) => Promise<string>
  readonly open: (file: string) => Promise<void>
  readonly sleep: (ms: number) => Promise<void>
  readonly tmpDir: () => string
  /** How long and how often to look for a tool that an installer's own window is installing. */
  readonly waitMs: number
  readonly pollMs: number
}

const BREW_FOLDERS = ['/opt/homebrew/bin', '/usr/local/bin']
const FETCH_MS = 20_000

export const installDeps: InstallDeps = {
  ...toolDeps,
  // What was just installed lies in these too, and an app that was started from the Dock may not have them on its PATH.
  which: command => toolDeps.which(command) ?? findInDirs(command, BREW_FOLDERS),
  spawn: (file, args, onLine) =>
    runCommand(
      homeFolder(),
      { file, args },
      {
        timeoutMs: HOUR,
        env: { ...process.env, HOMEBREW_NO_AUTO_UPDATE: '1', NONINTERACTIVE: '1' },
        onLine: line => line.trim() && onLine?.(line.trim()),
      },
    ),
  fetchText: async url => (await get(url, AbortSignal.timeout(FETCH_MS))).text(),
  download: async (url, to, onPercent) => {
    const { body, headers } = await get(url)
    const size = Number(headers.get('content-length'))
    const hash = createHash('sha256')
    async function* counted(): AsyncGenerator<Uint8Array> {
      let [loaded, told] = [0, -1]
      for await (const chunk of body ?? []) {
        hash.update(chunk)
        loaded += chunk.length
        const percent = size > 0 ? Math.min(100, Math.floor((loaded / size) * 100)) : told
        if (percent > told) onPercent((told = percent))
        yield chunk
      }
    }
    await pipeline(counted, createWriteStream(to))
    return hash.digest('hex')
  },
  open: openDocument,
  sleep,
  tmpDir: () => mkdtempSync(join(tmpdir(), 'mac-setup-')),
  waitMs: HOUR,
  pollMs: 4000,
}

const get = async (url: string, signal?: AbortSignal): Promise<Response> => {
  const response = await fetch(url, { signal })
  if (!response.ok) throw new Error(`Download failed: ${response.status} ${response.statusText}`)
  return response
}
