/**
 * The program behind `standInClaude`. It speaks as the real Claude Code does, as far as the app listens, and behaves as
 * "behaviour.json" in its folder says, where it also keeps who is signed in.
 */
import { spawn } from 'node:child_process'
import { appendFileSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'

/** @typedef {import('./standInClaude').Behaviour} Behaviour */

const [folder = '', ...args] = process.argv.slice(2)
const file = join(folder, 'behaviour.json')

/** @returns {Behaviour} */
const behaviour = () => JSON.parse(readFileSync(file, 'utf8'))

/** @param {Behaviour} change */
const become = change => {
  // The file is written aside and then renamed, so another process that reads meanwhile gets the
  // old or the new one, never half. The process id keeps two writers off the same side file.
  const next = `${file}.${process.pid}`
  writeFileSync(next, JSON.stringify({ ...behaviour(), ...change }))
  renameSync(next, file)
}

/** @param {unknown} message */
const say = message => process.stdout.write(`${JSON.stringify(message)}\n`)

/** @param {string} what */
const hear = what => appendFileSync(join(folder, 'heard'), `${what}\n`)

/** @param {string} [complaint] */
const fail = complaint => {
  // Ends the program here, so callers need no return after it.
  if (complaint) process.stderr.write(`${complaint}\n`)
  process.exit(1)
}

const ACCOUNT = { email: 'ada@example.com', subscriptionType: 'max', tokenSource: 'claude.ai' }

const signIn = async () => {
  const { opens, prints = '', refusesSignIn } = behaviour()
  if (refusesSignIn) fail("Couldn't log in: no network")
  if (opens) spawn(process.env.BROWSER ?? '', [opens], { stdio: 'ignore' })
  process.stdout.write(prints)
  // A pasted code needs a "#" to count. It sets the same flag that another process can set in the
  // file, and the loop below waits for either.
  createInterface({ input: process.stdin }).on('line', code => {
    if (!code.includes('#')) fail("That doesn't look like the full code.")
    become({ signedInByBrowser: true })
  })
  while (!behaviour().signedInByBrowser) await pause(20)
  // Clears the flag too, so that the next sign-in waits again instead of passing at once.
  become({ account: ACCOUNT, confirmed: true, signedInByBrowser: false })
  // Needed because the open reader on stdin would keep the program alive.
  process.exit()
}

/**
 * What the agent SDK asks before and beside the conversation.
 *
 * @param {{ readonly subtype: string }} request
 */
const answer = ({ subtype }) => {
  const { account, confirmed } = behaviour()
  if (subtype === 'initialize')
    return { commands: [], models: [], account: account ?? { tokenSource: 'none' } }
  return { subscription_type: null, rate_limits_available: Boolean(confirmed), rate_limits: null }
}

const converse = () => {
  // Read once for the whole conversation, whereas `answer` reads the file anew for each request,
  // so a changed account shows at once.
  const { silent, cut, refusal } = behaviour()
  createInterface({ input: process.stdin }).on('line', line => {
    const { type, request_id, request } = JSON.parse(line)
    // Noted before any silence or cut, so a request that gets no answer still appears in "heard".
    hear(request?.subtype ?? type)
    if (silent === true || (silent === 'usage' && request?.subtype === 'get_usage')) return
    // Sends half a message without a line end, and exits only when it has been written out.
    if (cut) process.stdout.write('{"type":"control_resp', () => process.exit(1))
    else if (request) {
      say({
        type: 'control_response',
        response: { subtype: 'success', request_id, response: answer(request) },
      })
    } else if (type === 'user') {
      const reply = refusal ?? 'connected'
      const content = [{ type: 'text', text: reply }]
      const message = { id: 'm1', role: 'assistant', model: 'claude-haiku', content }
      say({ type: 'assistant', message, error: refusal, session_id: 's' })
      // A refusal keeps the subtype "success" and shows in `is_error`, with its text as the
      // result.
      say({ type: 'result', subtype: 'success', is_error: Boolean(refusal), result: reply, session_id: 's' })
    }
  })
}

/** @param {NonNullable<Behaviour['turnsBy']>} real */
const handOver = ({ program, key }) => {
  // The real program gets the key only while an account is signed in; otherwise it has just the
  // environment it would have anyway.
  const env = { ...process.env, ...(behaviour().account && { ANTHROPIC_API_KEY: key }) }
  const child = spawn(program, args, { env, stdio: 'inherit' })
  process.on('SIGTERM', () => child.kill())
  // The code is null when a signal ended the child, which is passed on as 1.
  child.on('exit', code => process.exit(code ?? 1))
}

hear(args.join(' '))
// Two words are compared, so "auth login" matches whatever follows it, but "update" only when it
// stands alone.
switch (args.slice(0, 2).join(' ')) {
  case '--version':
    if (!behaviour().version) fail('Segmentation fault')
    process.stdout.write(`${behaviour().version} (Claude Code)\n`)
    break
  case 'update':
    if (!behaviour().updatesTo) fail('Checking for updates…\nNo permission to write there.')
    become({ version: behaviour().updatesTo })
    break
  case 'auth logout':
    become({ account: null })
    break
  case 'auth login':
    await signIn()
    break
  default: {
    const { turnsBy } = behaviour()
    // Runs with this flag are answered here even when `turnsBy` is set; the others go to the real
    // program.
    if (turnsBy && !args.includes('--no-session-persistence')) handOver(turnsBy)
    else converse()
  }
}
