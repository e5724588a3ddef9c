/** Claude Code on another computer. It talks over ssh's standard streams, so the app's tools stay in the app. */
import { isUnreached } from '../../shared/accounts/apiErrors'
import { PRODUCT_NAME } from '../../shared/app/brand'
import type { Runner } from '../../shared/app/projects'
import { messageOf } from '../../shared/basics/messageOf'
import { startClaudeCode } from './agentProcesses'
import { OLDEST_CLAUDE } from './claudeCode'
import type { Environment } from './installFolders'
import { quoteArg } from './platform'
import { ProgramFailure, runProgram } from './runProgram'
import { compareVersions, parseVersion } from './versions'

/** What starts Claude Code on a runner for an agent, in the place of `startClaudeCode`. */
export const sshSpawner =
  (runner: Runner, agent: string): typeof startClaudeCode =>
  ({ args, env, signal }, complain) => {
    const { command, preamble } = remoteCommand(runner, args, env, agent)
    const ssh = { command: 'ssh', args: sshArgs(runner, 'ServerAliveInterval=30', command) }
    let said = ''
    const child = startClaudeCode({ ...ssh, env: process.env, signal }, text => {
      console.error(`[ssh ${runner.host}]`, text.trim())
      said = explained(runner, text)
      complain?.(`${said}\n`)
    })
    // Over a connection that it shares with others, ssh loses that without a word.
    child.once('close', code => {
      const isLost = code === SSH_FAILED && child.stdout.readableDidRead && !isUnreached(said)
      if (isLost) complain?.(`Connection to ${runner.host} closed by remote host.\n`)
    })
    // A connection that fails says why on its error output.
    child.stdin.on('error', () => undefined).write(preamble)
    return child
  }

/** Any other code is that of the command there. */
const SSH_FAILED = 255

/** The variables of the agent SDK and of the connection. All others stay here. */
const FORWARD =
  /^(?:(?:CLAUDE|ANTHROPIC|AWS|CLOUD_ML|GOOGLE|AZURE|MCP|DISABLE|ENABLE|MAX)_|BASH_DEFAULT|BASH_MAX)\w*$/

/**
 * The command for the runner, and what to write to it first. Keys travel in that, since anybody on either computer
 * can read a command line.
 */
export const remoteCommand = (
  { folder }: Runner,
  args: readonly string[],
  env: Environment,
  agent = '',
): { readonly command: string; readonly preamble: string } => {
  const lines = Object.entries(env).flatMap(([name, value]) =>
    FORWARD.test(name) && value !== undefined && !value.includes('\n') ? `${name}=${value}\n` : [],
  )
  const takeVariables = 'while IFS= read -r line && [ -n "$line" ]; do export "$line"; done'
  return {
    command: inLoginShell(
      `${takeVariables}; ${END_EARLIER}; ${END_WITH_CONNECTION} cd ${q(folder)} && exec claude ${args.map(q).join(' ')}`,
    ),
    preamble: `${agent && `${AGENT}=${agent}\n`}${lines.join('')}\n`,
  }
}

/** By this variable a Claude Code there is known again. */
const AGENT = 'HALVO_AGENT'

/**
 * Without a connection, Claude Code and its commands work on there. So a lost one ends them, as soon as the runner notices
 * that; in a network that has just gone silent, this may be only when the agent's next turn begins.
 */
const END_WITH_CONNECTION =
  '(while kill -0 $PPID; do kill -0 $$ || exit; sleep 1; done; kill $$) >/dev/null 2>&1 </dev/null &'
// Each system takes one of the two ways to list processes with their variables.
const END_EARLIER = `[ -z "$${AGENT}" ] || { ps -AEww -o pid=,command= || ps axeww -o pid=,command=; } 2>/dev/null | awk -v own="${AGENT}=$${AGENT}" '/format stream-[j]son/ && index($0 " ", own " ") { print $1 }' | xargs kill 2>/dev/null`

const TEST_MS = 20_000

/** Gives the version line of the runner's Claude Code, or fails with why agents can't run there. */
export const testRunner = async (runner: Runner): Promise<string> => {
  const command = inLoginShell(`cd ${q(runner.folder)} && claude --version`)
  const ssh = { file: 'ssh', args: sshArgs(runner, 'ConnectTimeout=8', command) }
  const asked = runProgram(ssh, { env: process.env, limitMs: TEST_MS, endsWithApp: true })
  const line = await asked.catch((error: unknown) => {
    const said = error instanceof ProgramFailure ? error.stderr : messageOf(error)
    throw new Error(explained(runner, said) || `Couldn't reach ${runner.host}.`, { cause: error })
  })
  const version = parseVersion(line)
  if (version && compareVersions(version, OLDEST_CLAUDE) < 0) {
    throw new Error(
      `The Claude Code on ${runner.host} (${version}) is too old for ${PRODUCT_NAME}. Update it there to continue.`,
    )
  }
  return line.trim()
}

/** Nobody is there to type a password, and a host whose name begins with "-" must not be read as an option. */
const sshArgs = ({ host }: Runner, option: string, command: string): string[] => [
  '-T',
  ...['BatchMode=yes', option].flatMap(one => ['-o', one]),
  '--',
  host,
  command,
]

/** Which sets the runner's own PATH first. */
const inLoginShell = (script: string): string => `exec bash -lc ${q(script)}`

/** For the runner's shell, whichever system this computer has. */
const q = (text: string): string => quoteArg(text, 'linux')

/** A start-up file of the shell may miss a command or a file too, which says nothing of these two. */
const explained = ({ host, folder }: Runner, said: string): string => {
  if (/claude: (?:command )?not found/.test(said)) {
    return `Claude Code isn't installed on ${host}. Install it there; each run uses this app's connection.`
  }
  return /\bcd: .*No such file/.test(said) ? `${folder} doesn't exist on ${host}.` : said.trim()
}
