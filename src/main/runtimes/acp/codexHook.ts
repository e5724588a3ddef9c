/**
 * How the app hears of each step of Codex before it runs. Codex starts a hook for it, which passes the step on to a
 * port on this computer, with a secret, and gets back why the step mustn't run, if there is a reason.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer, type Socket } from 'node:net'
import { join } from 'node:path'
import { userDataFolder } from '../../../shell/folders'
import { keepAs } from '../../files/replaceFile'
import type { Environment } from '../installFolders'
import { quoteArg } from '../platform'

/** Gives why a step is refused; nothing lets it run. `gone` fires when Codex no longer waits for the answer. */
export type HookJudge = (step: unknown, gone: AbortSignal) => Promise<string | undefined>

/** How long the hook may take, in seconds: it waits for the person. */
const HOOK_SECONDS = 86_400
const UNCHECKED = "This step couldn't be checked, so it didn't run."

/** Codex heeds only exit code 2 with a reason. After any other failure of a hook the step would run. */
const NODE_SCRIPT = `// Has the app judge a step of Codex. Written by the app.
const [port, secret] = process.env.HALVO_STEP_HOOK.split(' ')
let answer = ''
const socket = require('node:net').connect(Number(port), '127.0.0.1').setEncoding('utf8')
socket.write(secret + JSON.stringify(JSON.parse(require('node:fs').readFileSync(0, 'utf8'))) + '\\n')
socket.on('data', text => (answer += text)).on('error', () => undefined)
socket.on('close', () => {
  if (answer === 'allow') return
  process.exitCode = 2
  process.stderr.write(answer.slice('refuse '.length) || ${JSON.stringify(UNCHECKED)})
})
`

/** The same for where there is a Bash, which starts in a tenth of the time. Codex tells a step in one line. */
const BASH_SCRIPT = `# Has the app judge a step of Codex. Written by the app.
answer=$(exec 2>/dev/null && exec 3<>"/dev/tcp/127.0.0.1/\${HALVO_STEP_HOOK% *}" &&
  printf '%s%s\\n' "\${HALVO_STEP_HOOK#* }" "$(cat)" >&3 && cat <&3)
[ "$answer" = allow ] && exit 0
why=\${answer#refuse }
[ -n "$why" ] || why=${JSON.stringify(UNCHECKED)}
printf %s "$why" >&2
exit 2
`

const BASH = '/bin/bash'

type StepHook = {
  /** What Codex is to be started with. Its settings end up on a command line, so the secret isn't in those. */
  readonly settings: object
  /** The command line in them. */
  readonly command: string
  readonly env: Environment
  readonly close: () => void
}

/** Listens for one Codex. */
export const openStepHook = async (judge: HookJudge, hasBash = existsSync(BASH)): Promise<StepHook> => {
  const script = join(userDataFolder(), hasBash ? 'codex-hook.sh' : 'codex-hook.cjs')
  keepAs(script, hasBash ? BASH_SCRIPT : NODE_SCRIPT)
  const secret = randomBytes(24).toString('hex')
  const sockets = new Set<Socket>()
  const server = createServer(socket => {
    sockets.add(socket.once('close', () => sockets.delete(socket)))
    serve(socket, secret, judge)
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const address = server.address()
  const port = typeof address === 'object' ? address?.port : undefined

  // With -p, Bash reads nothing of the person's before the script.
  const words = hasBash ? [BASH, '-p', script] : [process.execPath, script]
  const command = `${words.map(word => quoteArg(word)).join(' ')} || exit 2`
  const hooks = {
    PreToolUse: [{ matcher: '.*', hooks: [{ type: 'command', command, timeout: HOOK_SECONDS }] }],
  }
  return {
    command,
    settings: { bypass_hook_trust: true, hooks },
    env: { HALVO_STEP_HOOK: `${port} ${secret}` },
    close: () => {
      server.close()
      for (const socket of sockets) socket.destroy()
    },
  }
}

const serve = (socket: Socket, secret: string, judge: HookJudge): void => {
  const gone = new AbortController()
  const answer = async (line: string): Promise<void> => {
    try {
      const why = await judge(JSON.parse(line), gone.signal)
      socket.end(why === undefined ? 'allow' : `refuse ${why}`)
    } catch (error) {
      console.error("A step of Codex couldn't be checked", error)
      socket.destroy()
    }
  }
  let head = ''
  const pieces: string[] = []
  const take = (piece: string): void => {
    pieces.push(piece)
    head += piece.slice(0, secret.length - head.length)
    if (head.length < secret.length) return
    if (head !== secret) return void socket.destroy()
    if (!piece.endsWith('\n')) return
    socket.off('data', take)
    void answer(pieces.join('').slice(secret.length))
  }
  socket.setEncoding('utf8').on('data', take)
  // A hook that was ended is gone, as "close" tells.
  socket.on('error', () => undefined).once('close', () => gone.abort())
}
