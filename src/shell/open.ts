/** Hands addresses, files and folders to the system's own programs. */
import { type ChildProcess, execFile, spawn } from 'node:child_process'
import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { PRODUCT_NAME } from '../shared/app/brand'

/** What may leave the app. An address of any other kind could start a program on this computer. */
const OUTSIDE = new Set(['http:', 'https:', 'mailto:'])

/** Opens an address in the person's default browser or mail program. Any other kind does nothing. */
export const openAddress = (address: string): void => {
  if (!URL.canParse(address)) return
  const url = new URL(address)
  if (OUTSIDE.has(url.protocol)) open(url.href)
}

/** Opens a file or folder in its default program. What the system would run instead is only shown where it lies. */
export const openPath = (path: string): void => {
  // Only macOS runs folders; elsewhere one may well be called "shop.com".
  const isPlainFolder =
    process.platform !== 'darwin' && statSync(path, { throwIfNoEntry: false })?.isDirectory()
  if (runsWhenOpened(path) && !isPlainFolder) showInFolder(path)
  else open(path)
}

/** Whether opening a file starts it. Scripts are among them on Windows, and agents write many. */
export const runsWhenOpened = (path: string, platform: NodeJS.Platform = process.platform): boolean =>
  (platform === 'win32' ? RUN_ON_WINDOWS : platform === 'darwin' ? RUN_ON_MACOS : RUN_ELSEWHERE).test(path)

const RUN_ON_WINDOWS =
  /\.(?:exe|com|scr|pif|bat|cmd|ps1|vb[es]?|jse?|ws[fh]?|hta|ms[cip]|cpl|lnk|url|reg|jar|pyw?|rb|pl|sh|application|appref-ms)[. ]*$/i
const RUN_ON_MACOS = /\.(?:app|command|tool|terminal|workflow|action|m?pkg|jar|fileloc|inetloc)\/?$/i
const RUN_ELSEWHERE = /\.(?:desktop|appimage|jar|run)$/i

/** An opener that finds no program says so at once. One that does may stay for as long as that runs. */
const OPENER_FAILS_MS = 2000

/** The same, for somebody who waits to hear when no program takes the file. */
export const openDocument = (path: string): Promise<void> =>
  new Promise((resolve, reject) => {
    const fail = (): void => reject(new Error('No program here opens this kind of file.'))
    open(path)
      .once('error', fail)
      .once('exit', code => (code ? fail() : resolve()))
    setTimeout(resolve, OPENER_FAILS_MS).unref()
  })

/** Marks a file as a browser marks a download, so that macOS checks it before anything runs it. */
export const markAsDownloaded = async (path: string): Promise<void> => {
  if (process.platform !== 'darwin') return
  const mark = `0081;${Math.floor(Date.now() / 1000).toString(16)};${PRODUCT_NAME};`
  await promisify(execFile)('/usr/bin/xattr', ['-w', 'com.apple.quarantine', mark, path])
}

/** Shows a file in the system's file manager; some only open its folder. */
export const showInFolder = (path: string): void => {
  if (process.platform === 'darwin') run('open', ['-R', path])
  else if (process.platform === 'win32') run('explorer.exe', [`/select,${path}`])
  else open(dirname(path))
}

/** What is opened is always one argument, and no shell reads it. */
const open = (what: string): ChildProcess => {
  if (process.platform === 'darwin') return run('open', [what])
  return process.platform === 'win32'
    ? run('rundll32.exe', ['url.dll,FileProtocolHandler', what])
    : run('xdg-open', [what])
}

const run = (program: string, args: readonly string[]): ChildProcess => {
  const child = spawn(program, args, { stdio: 'ignore', detached: true })
  child.once('error', error => console.error(`Couldn't start ${program}`, error))
  child.unref()
  return child
}
