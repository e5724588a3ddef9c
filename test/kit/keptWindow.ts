/**
 * The hidden browser for the window, of a real app or of an engine that a test plays. It costs more to start than the
 * app's engine, so the tests of one process use theirs one after another, and each finds it as new.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { mkdtemp } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { vi } from 'vitest'
import { startChromium } from '../../src/shell/chromium'
import type { Session } from '../../src/shell/devtools'
import { findChromium } from '../../src/shell/findChromium'
import { firstPage } from '../../src/shell/openWindow'
import { WINDOW_HOST, WINDOW_ORIGIN } from '../../src/shell/windowServer'
import { atEnd } from './cleanup'
import { openDoor } from './door'

type KeptWindow = {
  /** In place of the browser: it leads to this one. */
  readonly program: string
  readonly session: Session
  /** Has the window's address lead to this port. */
  readonly leadTo: (port: number) => void
  /** Where a test's own driver reaches the browser. */
  readonly address: string
  readonly isOpen: () => boolean
}

const held = globalThis as { idleWindows?: KeptWindow[] }

/** Nobody uses these at the moment. The next test file finds them, though its modules are new. */
const idle = (held.idleWindows ??= [])

/**
 * For one window until the test ends. Its page finds in its local storage what it shall remember. Before an engine
 * starts, `leave` takes away what an earlier one has shown.
 */
export const keptWindow = async (remembered: Readonly<Record<string, string>>) => {
  const last = idle.pop()
  const kept = last?.isOpen() ? last : await startWindow()
  const { session, program, leadTo, address } = kept
  const leave = () => session.send('Page.navigate', { url: 'about:blank' })
  await session.send('Storage.clearDataForOrigin', { origin: WINDOW_ORIGIN, storageTypes: 'all' })
  // An app grants its page some.
  await session.send('Browser.resetPermissions')
  await session.send('Page.enable')
  const { identifier } = await session.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `if (origin === '${WINDOW_ORIGIN}' && !localStorage.length)
      Object.assign(localStorage, ${JSON.stringify(remembered)})`,
  })
  atEnd(async () => {
    if (!kept.isOpen()) return
    await leave()
    await session.send('Page.removeScriptToEvaluateOnNewDocument', { identifier })
    idle.push(kept)
  })
  return { env: { BROWSER_PATH: program }, leave, leadTo, address }
}

const startWindow = async (): Promise<KeptWindow> => {
  const folder = await mkdtemp(join(tmpdir(), 'window-'))
  const door = await openDoor(() => Number(readFileSync(join(folder, 'port'), 'utf8')))
  const { begun, closed } = await startChromium({
    profile: join(folder, 'profile'),
    hidden: true,
    args: [
      '--app=data:,',
      '--window-size=1400,900',
      `--host-resolver-rules=MAP ${WINDOW_HOST}:80 127.0.0.1:${door}`,
      '--test-type',
      '--remote-debugging-port=0',
    ],
    without: ['BackForwardCache', 'SpareRendererForSitePerProcess', 'StorageServiceOutOfProcess'],
    begin: firstPage,
  })
  let isOpen = true
  void closed.then(() => {
    isOpen = false
  })
  const program = join(folder, 'browser')
  const code = fileURLToPath(new URL('browserProgram.js', import.meta.url))
  // Only the window has an app's address. Other browsers are started as ever.
  writeFileSync(
    program,
    `#!/bin/sh
case "$*" in
*--app=*) exec '${process.execPath}' '${code}' '${folder}' "$@" ;;
*) exec '${findChromium()}' "$@" ;;
esac
`,
    { mode: 0o755 },
  )
  // The browser may write this down a moment after its first answer.
  const note = await vi.waitFor(() => readFileSync(join(folder, 'profile/DevToolsActivePort'), 'utf8'))
  const [port, path] = note.split('\n')
  return {
    program,
    session: begun.session,
    leadTo: port => writeFileSync(join(folder, 'port'), String(port)),
    address: `ws://127.0.0.1:${port}${path}`,
    isOpen: () => isOpen,
  }
}
