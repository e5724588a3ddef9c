/**
 * Claude Code's own sign-in. It runs unchanged, and the app sees neither password nor token: it stands in for the
 * browser once, to learn the link, and passes a code that the person pastes on to the program.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable } from 'node:stream'
import { PRODUCT_ID } from '../../shared/app/brand'
import type { SignInLink } from '../../shared/channels/connection'
import type { Environment } from './installFolders'
import { endGroup, inOwnGroup, quoteArg } from './platform'
import { linkTo, LOGIN_TIMEOUT_MS, mayGoUnheard, type SignInSession } from './signIn'

const MAX_CODE = 4096

export const startClaudeLogin = (program: string, env: Environment): SignInSession => {
  const folder = mkdtempSync(join(tmpdir(), `${PRODUCT_ID}-claude-login-`))
  const child = spawn(program, ['auth', 'login', '--claudeai'], {
    ...inOwnGroup(),
    cwd: folder,
    env: { ...env, BROWSER: standInBrowser(folder) },
    stdio: 'pipe',
  })
  child.stderr.resume()
  child.stdin.on('error', () => undefined) // It ended while a code was on its way; `done` tells of that.
  const cancel = (): Promise<void> => endGroup(child)
  const limit = setTimeout(() => void cancel(), LOGIN_TIMEOUT_MS)
  const over = new AbortController()
  const exit = once(child, 'exit').finally(() => {
    clearTimeout(limit)
    over.abort()
    rmSync(folder, { recursive: true, force: true })
  })

  const link = Promise.race([
    shownLink(folder, child.stdout, over.signal),
    exit.then(
      () => Promise.reject(new Error('Claude Code stopped before it showed a sign-in link.')),
      () => Promise.reject(new Error("Claude Code couldn't start.")),
    ),
  ])
  const done = exit.then(([code]) => {
    if (code !== 0) throw new Error("Claude Code couldn't finish signing in. Start sign-in again.")
  })

  let codeSent = false
  const submitCode = (pasted: string): void => {
    const code = pasted.trim()
    if (codeSent) throw new Error('A code was already sent. Start sign-in again to retry.')
    if (!code || code.length > MAX_CODE || /\s/.test(code)) {
      throw new Error('Paste the code the sign-in page shows, then try again.')
    }
    if (over.signal.aborted) throw new Error('Sign-in already ended. Start it again.')
    codeSent = true
    child.stdin.write(`${code}\n`)
  }
  return mayGoUnheard({ link, done, submitCode, cancel })
}

/** The file that holds the link once it was opened. */
const openedFile = (folder: string) => join(folder, 'url')

/** A program that writes down the link that it shall open. The rename lets the file appear whole. */
const standInBrowser = (folder: string): string => {
  // Windows opens links without it, so there only the printed link counts.
  if (process.platform === 'win32') return 'true'
  const browser = join(folder, 'browser')
  const [partial, opened] = [join(folder, 'url.partial'), openedFile(folder)].map(file => quoteArg(file))
  const script = `#!/bin/sh\nprintf '%s\\n' "$1" > ${partial} && mv ${partial} ${opened}\n`
  writeFileSync(browser, script, { mode: 0o700 })
  return browser
}

const LOOK_EVERY_MS = 150
const SECOND_LINK_MS = 1500

/**
 * Claude Code opens one link and prints another, whose page shows a code. Gives both, or the only one that there is
 * some time after it.
 */
const shownLink = (folder: string, output: Readable, over: AbortSignal): Promise<SignInLink> =>
  new Promise(resolve => {
    let opened: string | undefined
    let printed: string | undefined
    let second: NodeJS.Timeout | undefined
    const give = (): void => {
      const url = opened ?? printed
      if (url) resolve({ url, codeUrl: printed })
    }
    const look = (): void => {
      if (opened && printed) give()
      else if (opened || printed) second ??= setTimeout(give, SECOND_LINK_MS)
    }
    createInterface({ input: output }).on('line', line => {
      printed ??= claudeSignInUrl(/https:\/\/\S+/.exec(line)?.[0] ?? '')
      look()
    })
    const watch = setInterval(() => {
      opened ??= claudeSignInUrl(readOpened(folder))
      look()
    }, LOOK_EVERY_MS)
    over.addEventListener('abort', () => {
      clearInterval(watch)
      clearTimeout(second)
    })
  })

const readOpened = (folder: string) => {
  try {
    return readFileSync(openedFile(folder), 'utf8')
  } catch {
    return '' // It hasn't opened the link yet.
  }
}

/** Where Claude's sign-in pages are, subdomains included. */
const SIGN_IN_HOSTS: readonly string[] = ['claude.ai', 'claude.com', 'anthropic.com']

/** A link, if it may be opened for Claude's sign-in. */
export const claudeSignInUrl = (text: string): string | undefined => linkTo(SIGN_IN_HOSTS, text)
