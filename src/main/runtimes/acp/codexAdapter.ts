/** The app's own Codex, and the adapter through which agents talk to it. */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { PACKAGED } from '../../../shared/app/build'
import { isRecord, isText, own } from '../../../shared/basics/shapes'
import { CODEX_ACP_SWITCH } from '../../../shell/commandLine'
import { resourcesFolder } from '../../../shell/folders'
import { PACKAGE_SYSTEM } from '../platform'
import { parseVersion } from '../versions'
import type { Launch } from './protocol'

/** What Codex calls each system that it is built for. */
const TARGETS: Readonly<Record<string, string>> = {
  'darwin-arm64': 'aarch64-apple-darwin',
  'darwin-x64': 'x86_64-apple-darwin',
  'linux-arm64': 'aarch64-unknown-linux-musl',
  'linux-x64': 'x86_64-unknown-linux-musl',
  'win32-arm64': 'aarch64-pc-windows-msvc',
  'win32-x64': 'x86_64-pc-windows-msvc',
}

const ADAPTER = join('@agentclientprotocol', 'codex-acp')
const ENTRY = join(ADAPTER, 'dist', 'index.js')

/** How long the adapter gets to wind down once nobody talks to it any more. */
const WIND_DOWN_MS = 1500

/** The package that names both programs, and in which they are installed when the person asks for ChatGPT. */
export const chatgptFolder = (): string =>
  process.env.CHATGPT_PROGRAMS || join(resourcesFolder(), 'programs', 'chatgpt')

/** The folder that holds both; nothing until they are installed. */
const modulesRoot = (): string | undefined => {
  const root = join(chatgptFolder(), 'node_modules')
  return existsSync(join(root, ENTRY)) ? root : undefined
}

const adapterEntry = (): string | undefined => inModules(ENTRY)

/** That of Codex itself, which people know, and not of the adapter. */
const codexVersion = (): string | undefined => {
  try {
    const file = inModules('@openai', `codex-${PACKAGE_SYSTEM}`, 'package.json') ?? ''
    const manifest: unknown = JSON.parse(readFileSync(file, 'utf8'))
    return isRecord(manifest) && isText(manifest.version) ? parseVersion(manifest.version) : undefined
  } catch {
    return undefined // It runs without it.
  }
}

/** The Codex that came with the adapter; never one on the PATH. */
export const ownCodex = (system: string = PACKAGE_SYSTEM): string | undefined => {
  const target = own(TARGETS, system)
  const name = system.startsWith('win32') ? 'codex.exe' : 'codex'
  return target && inModules('@openai', `codex-${system}`, 'vendor', target, 'bin', name)
}

/** How the adapter is started, on the engine's own Node; nothing when it or its Codex is missing. */
export const codexAdapterLaunch = (packaged: boolean = PACKAGED): Launch | undefined => {
  const [entry, codex] = [adapterEntry(), ownCodex()]
  if (!entry || !codex) return undefined
  return {
    bin: process.execPath,
    args: packaged ? [...process.argv.slice(1, 2), CODEX_ACP_SWITCH] : [entry],
    env: { CODEX_PATH: codex },
    version: codexVersion(),
  }
}

/** Makes this process the adapter, on its own standard input and output. */
export const runCodexAdapter = async (exit: (code: number) => void): Promise<void> => {
  const entry = adapterEntry()
  if (!entry) return exit(1)
  // The adapter leaves it to others to end the process.
  process.stdin.once('end', () => setTimeout(() => exit(0), WIND_DOWN_MS))
  await import(/* @vite-ignore */ pathToFileURL(entry).href)
}

const inModules = (...names: readonly string[]): string | undefined => {
  const root = modulesRoot()
  const file = root && join(root, ...names)
  return file && existsSync(file) ? file : undefined
}
