/** Starts the person's own Chromium with a pipe that leads to it. Nothing outside this folder knows of it. */
import { execFileSync, spawn } from 'node:child_process'
import { readFileSync, readlinkSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { linkBrowser, type BrowserLink, type Session } from './devtools'
import { findChromium } from './findChromium'
import { changePreferences, neverOfferPasswords, type Change } from './preferences'

/** A cold start on a busy old computer takes its time. */
const START_MS = 120_000

const RETRY_MS = 500

/** How long an earlier browser of the same profile may take to end by itself. */
const LEFTOVER_MS = 3000

/** What no browser of ours needs. */
const WITHOUT = [
  'Translate',
  'MediaRouter',
  'OptimizationHints',
  'AutofillServerCommunication',
  // With its background fetches the browser compiles our scripts anew at every start, past the code it has kept.
  'BackgroundResourceFetch',
  // Two pages behind an address bar that nobody sees, which cost as much to start as one of ours.
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
]

const HEADLESS = '--headless=new'

/** Of a browser that nobody sees or hears: nothing moves, and it draws without a process of its own for that. */
const UNSEEN = [
  HEADLESS,
  '--mute-audio',
  '--hide-scrollbars',
  '--force-prefers-reduced-motion',
  '--in-process-gpu',
]

/** What every browser the app starts has in common; each caller adds what its own needs. */
const COMMON = [
  '--remote-debugging-pipe',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-component-update',
  '--disable-background-networking',
  '--disable-breakpad',
  '--disable-search-engine-choice-screen',
]

type ChromiumStart<Begun> = {
  /** The folder with what this browser keeps: local storage, sign-ins, caches. */
  readonly profile: string
  readonly hidden: boolean
  readonly args: readonly string[]
  /** Further features that it does without. */
  readonly without?: readonly string[]
  /** Further changes of its settings. */
  readonly preferences?: readonly Change[]
  /** What it is told first. These orders wait for it while it starts, and their answers say that it has. */
  readonly begin: (browser: Session) => Promise<Begun>
}

export type Chromium<Begun = unknown> = BrowserLink & {
  readonly begun: Begun
  /** How its process ended. */
  readonly ended: Promise<ChromiumEnd>
}
type ChromiumEnd = readonly [code: number | null, signal: NodeJS.Signals | null]

export const startChromium = async <Begun>({
  profile,
  hidden,
  args,
  without = [],
  preferences = [],
  begin,
}: ChromiumStart<Begun>): Promise<Chromium<Begun>> => {
  const executablePath = findChromium()
  if (!executablePath) {
    throw new Error('Halvo needs Chrome, Edge or Chromium. Install one, or name it in BROWSER_PATH.')
  }
  await leftoverGone(profile)
  changePreferences(profile, [neverOfferPasswords, ...preferences])
  const words = [
    ...COMMON,
    `--disable-features=${[...WITHOUT, ...without].join()}`,
    `--user-data-dir=${profile}`,
    ...(hidden ? UNSEEN : []),
    // Chromium refuses to start as root with its sandbox on.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...args,
  ]
  const start = (): Promise<Chromium<Begun>> => launch(executablePath, words, begin)
  // One that ends at once was killed, or it handed over to an earlier one that was about to end.
  return await start().catch(() => wait(RETRY_MS).then(start))
}

const launch = async <Begun>(
  program: string,
  args: readonly string[],
  begin: ChromiumStart<Begun>['begin'],
): Promise<Chromium<Begun>> => {
  const child = spawn(program, args, {
    env: readingUtf8(process.env),
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
    // The engine decides how the app ends, not a Ctrl+C that reaches all programs of a terminal.
    detached: process.platform !== 'win32',
  })
  const ended = new Promise<ChromiumEnd>(resolve => {
    child.once('exit', (code, signal) => resolve([code, signal]))
    child.once('error', () => resolve([null, null]))
  })
  const { browser, closed } = linkBrowser(child.stdio[3] as Writable, child.stdio[4] as Readable)
  const tooLate = new AbortController()
  try {
    const begun = await Promise.race([
      begin(browser),
      ended.then(([code, signal]): never => {
        throw new Error(`The browser ended with ${signal ?? `code ${code}`}.${displayHint(args)}`)
      }),
      wait(START_MS, undefined, { signal: tooLate.signal }).then((): never => {
        throw new Error("The browser doesn't answer.")
      }),
    ])
    return { browser, closed, ended, begun }
  } catch (error) {
    child.kill('SIGKILL')
    throw error
  } finally {
    tooLate.abort()
  }
}

/** A window needs a display, and the browser says nothing of one that isn't there. */
const displayHint = (args: readonly string[]): string => {
  const { DISPLAY, WAYLAND_DISPLAY } = process.env
  if (process.platform !== 'linux' || args.includes(HEADLESS) || WAYLAND_DISPLAY || !DISPLAY) return ''
  return ` Is there a display “${DISPLAY}”, as DISPLAY says? With HIDDEN_WINDOW=1 the app needs none.`
}

/**
 * Over ssh or in a container there may be no locale. On Linux the browser then can't read a path with an umlaut, and its
 * pages hang as soon as they store something under it.
 */
const readingUtf8 = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv => {
  const { LC_ALL, LC_CTYPE, LANG } = env
  if (process.platform !== 'linux' || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || '')) return env
  // The first would go before the second.
  return { ...env, LC_ALL: undefined, LC_CTYPE: 'C.UTF-8' }
}

/**
 * A browser started on a profile in use would only hand over to the one that has it. Chromium ends when its
 * pipe does, so after a killed engine this takes a moment; one that hangs is ended.
 */
const leftoverGone = async (profile: string): Promise<void> => {
  const since = Date.now()
  for (let owner = ownerOf(profile); owner !== undefined; owner = ownerOf(profile)) {
    if (Date.now() - since > LEFTOVER_MS) process.kill(owner, 'SIGKILL')
    await wait(50)
  }
  // A killed browser leaves its lock. Once this computer's name has changed, it would seem to be another one's.
  rmSync(lockOf(profile), { force: true })
}

/** The living browser that holds a profile. */
const ownerOf = (profile: string): number | undefined => {
  try {
    const owner = Number(/-(\d+)$/.exec(readlinkSync(lockOf(profile)))?.[1])
    process.kill(owner, 0)
    // The number of a browser that is long gone may be another program's by now.
    return commandOf(owner).includes(profile) ? owner : undefined
  } catch {
    return undefined
  }
}

/** A link that leads nowhere but is named after who holds the profile: "host-process". */
const lockOf = (profile: string): string => join(profile, 'SingletonLock')

const commandOf = (id: number): string =>
  process.platform === 'linux'
    ? readFileSync(`/proc/${id}/cmdline`, 'utf8')
    : execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(id)], { encoding: 'utf8' })
