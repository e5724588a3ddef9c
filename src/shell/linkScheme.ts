/**
 * Tells the system that this app opens `halvo://` links. On Linux the same entry puts the app among the others and
 * gives its window a name and an icon. macOS takes all this from an app bundle and from nothing else.
 */
import { execFile } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { PRODUCT_ID, PRODUCT_NAME } from '../shared/app/brand'
import { appFolder, givenUserDataFolder } from './folders'
import { WINDOW_CLASS } from './openWindow'

const run = promisify(execFile)

/** Changes nothing where the app is registered as it stands. Without it the app works, only its links don't. */
export const registerLinkScheme = async (): Promise<void> => {
  // The system's links and menu stay with the app that the person uses, not with one that they try or develop beside it.
  if (givenUserDataFolder() !== undefined || process.env.WINDOW_DEV_URL) return
  const start = [process.execPath, join(appFolder(), 'scripts', 'start.js')]
  try {
    if (process.platform === 'linux') await writeDesktopEntry(start)
    if (process.platform === 'win32') await writeRegistry(start)
  } catch (error) {
    console.error(`Couldn't register ${PRODUCT_ID} links`, error)
  }
}

const writeDesktopEntry = async (start: readonly string[]): Promise<void> => {
  const name = `${PRODUCT_ID}.desktop`
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'applications')
  const entry = desktopEntry(start, join(appFolder(), 'out', 'window', 'icon.svg'))
  if (read(join(folder, name)) === entry) return
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, name), entry)
  await run('xdg-mime', ['default', name, `x-scheme-handler/${PRODUCT_ID}`])
}

export const desktopEntry = (start: readonly string[], icon: string): string => `[Desktop Entry]
Type=Application
Name=${PRODUCT_NAME}
Comment=A team of AI agents for your project
Exec=${value([...start.map(argument), '%u'].join(' '))}
Icon=${value(icon)}
StartupWMClass=${WINDOW_CLASS}
MimeType=x-scheme-handler/${PRODUCT_ID};
Categories=Development;
`

/** Quoted only where it must be: the plainest of the programs that read entries understand no quotes. */
const argument = (text: string): string => {
  const literal = text.replaceAll('%', '%%')
  return /[\s"'\\<>~|&;$*?#()`]/.test(text) ? `"${literal.replaceAll(/["`$\\]/g, '\\$&')}"` : literal
}

const value = (text: string): string => text.replaceAll('\\', '\\\\').replaceAll('\n', '\\n')

const read = (file: string): string | undefined => {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return undefined // The first start.
  }
}

const writeRegistry = async (start: readonly string[]): Promise<void> => {
  const scheme = `HKCU\\Software\\Classes\\${PRODUCT_ID}`
  const command = [...start, '%1'].map(word => `"${word}"`).join(' ')
  const reg = (...words: readonly string[]) => run('reg.exe', words, { windowsHide: true })
  const known = await reg('query', `${scheme}\\shell\\open\\command`, '/ve').catch(() => undefined)
  if (known?.stdout.includes(command)) return
  await reg('add', scheme, '/ve', '/d', `URL:${PRODUCT_NAME}`, '/f')
  await reg('add', scheme, '/v', 'URL Protocol', '/d', '', '/f')
  await reg('add', `${scheme}\\shell\\open\\command`, '/ve', '/d', command, '/f')
}
