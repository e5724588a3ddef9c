/**
 * A program in the place of the Claude Code that a person installed. It isn't signed in unless it is told so, and it
 * can behave badly.
 *
 *     const claude = await standInClaude({ account: { email: 'ada@example.com' } })
 *     claude.behave({ silent: true })                        // from now on it never answers
 *     expect(claude.heard).toContain('auth logout')
 */
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { AccountInfo } from '@anthropic-ai/claude-agent-sdk'
import { setEnvironment } from './cleanup'
import { temporaryFolder } from './project'

export type Behaviour = {
  /** Without one it doesn't start. */
  readonly version?: string | null
  /** What its updater brings; it fails without. */
  readonly updatesTo?: string
  /** Who is signed in. */
  readonly account?: AccountInfo | null
  /** The service knows the sign-in and tells the plan's limits. */
  readonly confirmed?: boolean
  /** It starts and says nothing; or it says who is signed in and nothing of limits. */
  readonly silent?: boolean | 'usage'
  /** It ends in the middle of its first answer. */
  readonly cut?: boolean
  /** How a request to the model fails; otherwise "connected" is the reply. */
  readonly refusal?: string
  /** What its sign-in shows: a link that it opens, and text that it prints. */
  readonly opens?: string | null
  readonly prints?: string
  /** The person has signed in on the page. */
  readonly signedInByBrowser?: boolean
  /** It ends before any of that. */
  readonly refusesSignIn?: boolean
  /** An agent's turn goes to a real Claude Code, which gets the key only while somebody is signed in. */
  readonly turnsBy?: { readonly program: string; readonly key: string }
}

export type StandInClaude = {
  readonly program: string
  readonly behave: (change: Behaviour) => void
  /** What it was started with and then asked for, such as "auth logout" or "initialize". */
  readonly heard: readonly string[]
}

export const OPENED_LINK = 'https://claude.com/cai/oauth/authorize?code=true&state=1'
export const PRINTED_LINK = 'https://claude.ai/oauth/authorize?z-1'

const USUAL: Behaviour = {
  version: '2.1.300',
  opens: OPENED_LINK,
  prints: `Opening browser to sign in…\nIf the browser didn't open, visit:\n${PRINTED_LINK}\nPaste code here if prompted > `,
}

/** Puts the program on this process's PATH until the test ends. */
export async function standInClaude(behaviour: Behaviour = {}): Promise<StandInClaude> {
  const claude = await uninstalledClaude(behaviour)
  setEnvironment({ PATH: [dirname(claude.program), process.env.PATH].join(delimiter) })
  return claude
}

/** The program in a place where nobody looks for it. */
export async function uninstalledClaude(behaviour: Behaviour = {}): Promise<StandInClaude> {
  const folder = await temporaryFolder()
  const [file, heard] = [join(folder, 'behaviour.json'), join(folder, 'heard')]
  const program = writeStandIn(folder)
  const behave = (change: Behaviour): void => {
    const before: Behaviour = existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : USUAL
    // A program that is running looks at the file, and must not find it half written.
    writeFileSync(`${file}.next`, JSON.stringify({ ...before, ...change }))
    renameSync(`${file}.next`, file)
  }
  behave(behaviour)
  return {
    program,
    behave,
    get heard() {
      return existsSync(heard) ? readFileSync(heard, 'utf8').trim().split('\n') : []
    },
  }
}

function writeStandIn(folder: string): string {
  const program = join(folder, 'bin', 'claude')
  const code = fileURLToPath(new URL('claudeProgram.js', import.meta.url))
  mkdirSync(join(folder, 'bin'))
  writeFileSync(program, `#!/bin/sh\nexec '${process.execPath}' '${code}' '${folder}' "$@"\n`, {
    mode: 0o755,
  })
  return program
}
