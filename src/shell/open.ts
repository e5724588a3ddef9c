/** Hands addresses, files and folders to the system's own programs. */
import { spawn } from 'node:child_process'
import { dirname } from 'node:path'

/** What may leave the app. An address of any other kind could start a program on this computer. */
const OUTSIDE = new Set(['http:', 'https:', 'mailto:'])

/** Opens an address in the person's default browser or mail program. Any other kind does nothing. */
export const openAddress = (address: string): void => {
  if (!URL.canParse(address)) return
  const url = new URL(address)
  if (OUTSIDE.has(url.protocol)) open(url.href)
}

/** Opens a file or folder in its default program. */
export const openPath = (path: string): void => open(path)

/** Shows a file in the system's file manager; some only open its folder. */
export const showInFolder = (path: string): void => {
  if (process.platform === 'darwin') run('open', ['-R', path])
  else if (process.platform === 'win32') run('explorer.exe', [`/select,${path}`])
  else open(dirname(path))
}

/** What is opened is always one argument, and no shell reads it. */
const open = (what: string): void => {
  if (process.platform === 'darwin') run('open', [what])
  else if (process.platform === 'win32') run('rundll32.exe', ['url.dll,FileProtocolHandler', what])
  else run('xdg-open', [what])
}

const run = (program: string, args: readonly string[]): void => {
  const child = spawn(program, args, { stdio: 'ignore', detached: true })
  child.once('error', error => console.error(`Couldn't start ${program}`, error))
  child.unref()
}
