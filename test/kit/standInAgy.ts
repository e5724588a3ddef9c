/**
 * A program in the place of Google's `agy`. Like the real one, it keeps its sign-in in the profile that it is given.
 *
 *     const agy = await standInAgy({ version: '1.5.0' })
 *     agy.behave({ hangs: true })
 *     expect(agy.starts.at(-1)?.args).toEqual(['usage', '--json'])
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { replaceFile } from '../../src/main/files/replaceFile'
import { setEnvironment } from './cleanup'
import { temporaryFolder } from './project'

type Behaviour = {
  /** Without one it doesn't start. Its updater brings the usual one. */
  readonly version?: string | null
  /** The error with which it opens no session. */
  readonly refusal?: string
  /** It never ends, whatever it is asked but its version. */
  readonly hangs?: boolean
}

type Start = { readonly pid: number; readonly args: readonly string[]; readonly env: NodeJS.ProcessEnv }

export type StandInAgy = {
  readonly behave: (change: Behaviour) => void
  readonly starts: readonly Start[]
}

export const GOOGLE_LINK =
  'https://accounts.google.com/o/oauth2/auth?response_type=code&state=s1&redirect_uri=https%3A%2F%2Fantigravity.google%2Foauth-callback'

/** The only one that signs in. */
export const GOOGLE_CODE = '4/right-code'

/** Puts the program on this process's PATH until the test ends. */
export async function standInAgy(behaviour: Behaviour = {}): Promise<StandInAgy> {
  const folder = await temporaryFolder()
  const [file, log] = [join(folder, 'behaviour.json'), join(folder, 'starts')]
  const given = JSON.stringify({ file, log, link: GOOGLE_LINK, code: GOOGLE_CODE })
  writeFileSync(join(folder, 'agy'), `#!${process.execPath}\n(${perform.toString()})(${given})\n`, {
    mode: 0o755,
  })
  writeFileSync(file, JSON.stringify(behaviour))
  setEnvironment({ PATH: [folder, process.env.PATH].join(delimiter) })
  return {
    behave: change => replaceFile(file, JSON.stringify(change)),
    get starts() {
      const lines = existsSync(log) ? readFileSync(log, 'utf8').split('\n').slice(0, -1) : []
      return lines.map(line => JSON.parse(line))
    },
  }
}

/** Runs as the program, so it uses nothing from outside itself. */
function perform({
  file,
  log,
  link,
  code,
}: Readonly<Record<'file' | 'log' | 'link' | 'code', string>>): unknown {
  const fs = process.getBuiltinModule('node:fs')
  const lines = () => process.getBuiltinModule('node:readline').createInterface({ input: process.stdin })
  const { version = '1.5.30', refusal, hangs }: Behaviour = JSON.parse(fs.readFileSync(file, 'utf8'))
  const args = process.argv.slice(2)
  fs.appendFileSync(log, `${JSON.stringify({ pid: process.pid, args, env: process.env })}\n`)
  const token = `${process.env.GEMINI_HOME}/antigravity-acp/oauth_token.json`
  const isSignedIn = fs.existsSync(token)
  const fail = (why: string) => process.stderr.write(why, () => process.exit(1))

  if (args[0] === '--version') return version ? console.log(`agy ${version}`) : fail('Broken')
  if (hangs) return setInterval(() => undefined, 1000)
  if (args[0] === 'update') return fs.writeFileSync(file, '{}')
  if (args[0] === 'logout') return fs.rmSync(token, { force: true })
  if (args[0] === 'usage') {
    const buckets = [
      { id: 'gemini-5h', window: '5h', remaining_fraction: 0.9 },
      { id: 'gemini-weekly', window: 'weekly', remaining_fraction: 0.2, reset_time: '2099-01-01T12:00:00Z' },
    ]
    const usage = { status: 'SUCCESS', command: { data: { groups: [{ name: 'Gemini Models', buckets }] } } }
    return isSignedIn ? console.log(JSON.stringify(usage)) : fail('Please sign in first.')
  }
  if (args.includes('--login')) {
    const signIn = (): never => {
      fs.writeFileSync(token, '{}')
      process.exit(0)
    }
    if (process.stdin.isTTY) return signIn()
    console.log(`Open this link:\n${link}`)
    return lines().once('line', line => (line.includes(code) ? signIn() : fail('Wrong code')))
  }
  return lines().on('line', line => {
    const { id, method } = JSON.parse(line)
    const isRefused = method === 'session/new' && (refusal || !isSignedIn)
    const error = { code: -32_000, message: refusal ?? 'Who are you?' }
    console.log(JSON.stringify({ id, ...(isRefused ? { error } : { result: { sessionId: 'session' } }) }))
  })
}
