/**
 * What differs between macOS, Windows and Linux where the app starts and ends programs. Every function takes
 * the platform, and where needed the environment, so that one machine can test all three.
 */
import { execFile, spawn } from 'node:child_process'
import type { ChildProcess } from 'node:child_process'
import { userInfo } from 'node:os'
import { setTimeout as pause } from 'node:timers/promises'

type Platform = NodeJS.Platform
type Environment = NodeJS.ProcessEnv

/** How a program is started: pass it on as `spawn(file, args, { ...inOwnGroup(start) })`. */
export type ProgramStart = {
  readonly file: string
  readonly args: readonly string[]
  /** The arguments are quoted for Windows already and must reach the program as they are. */
  readonly verbatim?: boolean
}

/** This system and processor, as packages with a program for each name them. */
export const PACKAGE_SYSTEM = `${process.platform}-${process.arch}`

/**
 * When a file came to be on this computer, as far as no program can set that time. Elsewhere than on Linux the time of its
 * making can be set, and what counts in its place is when the system last noted anything new about the file.
 */
export const cameAt = (
  { birthtimeMs, ctimeMs }: { readonly birthtimeMs: number; readonly ctimeMs: number },
  platform: Platform = process.platform,
): number => (platform === 'linux' && birthtimeMs) || ctimeMs

/** The shell that the terminal pane runs. `recorded` is the one the system has on record for this person. */
export const loginShell = (
  platform: Platform = process.platform,
  env: Environment = process.env,
  recorded: string | null = recordedShell(),
): ProgramStart => {
  if (platform === 'win32') return { file: 'powershell.exe', args: ['-NoLogo'] }
  const usual = platform === 'darwin' ? '/bin/zsh' : '/bin/bash'
  return { file: recorded || env.SHELL || usual, args: ['-l'] }
}

/** Runs a command line the way the person would type it. */
export const commandShell = (
  line: string,
  platform: Platform = process.platform,
  env: Environment = process.env,
): ProgramStart => {
  if (platform === 'win32') return interpreterStart(line, env)
  const usual = platform === 'darwin' ? '/bin/zsh' : '/bin/sh'
  return { file: env.SHELL || usual, args: ['-lc', line] }
}

/**
 * Runs a program that was found on the PATH, without a shell where that is possible: Windows doesn't start
 * ".cmd" and ".bat" files by themselves, and many launchers that package managers install are such files.
 */
export const programCommand = (
  program: string,
  args: readonly string[],
  platform: Platform = process.platform,
  env: Environment = process.env,
): ProgramStart => {
  if (platform !== 'win32' || !/\.(cmd|bat)$/i.test(program)) return { file: program, args }
  return interpreterStart([program, ...args].map(text => quoteArg(text, platform)).join(' '), env)
}

/** Quotes a text as one argument of a command line for `commandShell`. */
export const quoteArg = (text: string, platform: Platform = process.platform): string =>
  platform === 'win32' ? `"${text.replaceAll('"', '""')}"` : `'${text.replaceAll("'", "'\\''")}'`

/** A command line that runs another one in a folder, and not at all when that isn't there. */
export const inFolder = (folder: string, line: string, platform: Platform = process.platform): string =>
  `cd ${platform === 'win32' ? '/d ' : ''}${quoteArg(folder, platform)} && ${line}`

/**
 * The options that start a program as the leader of a process group of its own, so that `endGroup` reaches all
 * it starts, and without a console window.
 */
export const inOwnGroup = (start?: ProgramStart, platform: Platform = process.platform) => ({
  // On Windows this would open a console, and a tree is ended there without a group.
  detached: platform !== 'win32',
  windowsHide: true,
  windowsVerbatimArguments: start?.verbatim,
})

/** Ends a child; on Windows also what it started, since there the child is often only the interpreter. */
export const endProcess = (child: ChildProcess, platform: Platform = process.platform): void => {
  if (platform === 'win32' && isRunning(child)) void endTree(child)
  else child.kill()
}

/** A child, as far as ending it takes. */
type Ending = Pick<ChildProcess, 'pid' | 'exitCode' | 'signalCode' | 'kill'>

const GRACE_MS = 3000
const LOOK_EVERY_MS = 50

/**
 * Ends a running child that was started with `inOwnGroup` and all that it started: asks them, and kills who is
 * still there after a grace. Completes when they are gone. A child that leads no group is ended alone, and one
 * that has already exited is let be, because its id may belong to others by now.
 */
export const endGroup = async (
  child: Ending,
  platform: Platform = process.platform,
  grace = GRACE_MS,
): Promise<void> => {
  if (!isRunning(child)) return
  if (platform === 'win32') return endTree(child)
  signalGroup(child, 'SIGTERM')
  for (let waited = 0; signalGroup(child, 0); waited += LOOK_EVERY_MS) {
    if (waited >= grace) {
      signalGroup(child, 'SIGKILL')
      return
    }
    await pause(LOOK_EVERY_MS)
  }
}

/** Interrupts a group as Ctrl+C would, and waits a moment for its leader to tidy up. Windows has no such signal. */
export const interruptGroup = async (child: Ending): Promise<void> => {
  if (process.platform === 'win32' || !isRunning(child)) return
  signalGroup(child, 'SIGINT')
  for (let waited = 0; isRunning(child) && waited < GRACE_MS; waited += LOOK_EVERY_MS)
    await pause(LOOK_EVERY_MS)
}

/** Whether a child that was started with `inOwnGroup`, or anything it started, runs. Windows knows only of the child. */
export const groupRuns = (child: Ending): boolean =>
  isRunning(child) || (process.platform !== 'win32' && child.pid !== undefined && signalGroup(child, 0))

/** The ways to open a terminal window that runs a command line and stays open, in the order to try. */
export const terminalLaunch = (
  line: string,
  platform: Platform = process.platform,
): readonly ProgramStart[] => {
  if (platform === 'darwin') {
    const script = `tell application "Terminal" to do script "${line.replaceAll(/["\\]/g, '\\$&')}"`
    return [{ file: 'osascript', args: ['-e', script, '-e', 'tell application "Terminal" to activate'] }]
  }
  if (platform === 'win32') {
    // The line passes through two interpreters; the carets take it through the first one unread.
    const unread = interpreterLine(line).replaceAll(/["^&|<>()%]/g, '^$&')
    return [{ file: 'cmd.exe', args: ['/d', '/c', 'start', '""', 'cmd.exe', '/k', unread], verbatim: true }]
  }
  const shell = ['sh', '-c', `${line}; exec "\${SHELL:-/bin/sh}"`]
  return [
    { file: 'x-terminal-emulator', args: ['-e', ...shell] },
    { file: 'gnome-terminal', args: ['--', ...shell] },
    { file: 'konsole', args: ['-e', ...shell] },
    { file: 'xterm', args: ['-e', ...shell] },
  ]
}

/** Opens a terminal window that runs a command line. Nothing waits for its end. */
export const openInTerminal = async (line: string, platform: Platform = process.platform): Promise<void> => {
  for (const start of terminalLaunch(line, platform)) if (await opens(start, platform)) return
  throw new Error(`No terminal program was found. Run this in one yourself:\n${line}`)
}

/** Copies a folder without using room or time for it, on a system that has a way to. */
export const cloneCommand = (from: string, to: string): ProgramStart | undefined =>
  process.platform === 'darwin' ? { file: 'cp', args: ['-c', '-R', from, to] } : undefined

/** Writes a zip file; run it in the folder that holds the entries. */
export const zipCommand = (
  zip: string,
  entries: readonly string[],
  platform: Platform = process.platform,
): ProgramStart =>
  platform === 'win32'
    ? { file: 'tar.exe', args: ['-a', '-c', '-f', zip, ...entries] }
    : { file: 'zip', args: ['-qr', zip, ...entries] }

/** Takes the entries that match a pattern out of a zip file; the programs refuse those that leave the folder. */
export const unzipCommand = (
  zip: string,
  pattern: string,
  folder: string,
  platform: Platform = process.platform,
): ProgramStart =>
  platform === 'win32'
    ? { file: 'tar.exe', args: ['-x', '-f', zip, '-C', folder, pattern] }
    : { file: 'unzip', args: ['-qq', '-o', zip, pattern, '-d', folder] }

const recordedShell = () => {
  try {
    return userInfo().shell
  } catch {
    // A person without a record, as in some containers.
    return null
  }
}

/** Runs a line in the Windows command interpreter. */
const interpreterStart = (line: string, env: Environment): ProgramStart => ({
  file: env.ComSpec || 'cmd.exe',
  args: ['/d', '/s', '/c', interpreterLine(line)],
  verbatim: true,
})

/** The interpreter takes the first and the last quote off a line that begins with one, so such a line gets a pair more. */
const interpreterLine = (line: string) => (/^\s*"/.test(line) ? `"${line}"` : line)

const isRunning = (child: Ending) =>
  child.pid !== undefined && child.exitCode === null && child.signalCode === null

const endTree = (child: Ending): Promise<void> =>
  new Promise(resolve => {
    execFile('taskkill', ['/pid', String(child.pid), '/t', '/f'], { windowsHide: true }, error => {
      if (error) child.kill()
      resolve()
    })
  })

/** Signals the group that a child leads, or the child alone when it leads none; 0 only asks whether any is there. */
const signalGroup = (child: Ending, signal: NodeJS.Signals | 0): boolean => {
  try {
    return process.kill(-Number(child.pid), signal)
  } catch {
    return child.kill(signal)
  }
}

/** Starts a program in a window of its own, and gives whether there is one. */
const opens = (start: ProgramStart, platform: Platform): Promise<boolean> => {
  const options = { ...inOwnGroup(start, platform), windowsHide: false, stdio: 'ignore' } as const
  const child = spawn(start.file, start.args, options)
  child.unref()
  return new Promise(resolve => {
    child.once('spawn', () => resolve(true)).once('error', () => resolve(false))
  })
}
