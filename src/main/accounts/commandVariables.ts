/**
 * What agents' commands don't find in their environment: the keys that Claude Code itself runs on. Claude Code has a
 * switch of its own that takes them away, but it doesn't start with that where no sandbox is installed, and then takes
 * the sign-ins of other programs away too, and the permission modes.
 */
import { join } from 'node:path'
import { dataDir } from '../files/dataDir'
import { readText, writeText } from '../files/store'
import type { Environment } from '../runtimes/installFolders'
import { CLOSE_KEYS } from '../runtimes/keys'
import { quoteArg } from '../runtimes/platform'

/** An environment for a Claude Code on this computer, which runs these lines before each command of its agents. */
export const withClosedKeys = (env: Environment): Environment =>
  runningFirst(env, 'CLAUDE_ENV_FILE', 'before-commands.sh')

/** The same for a program that may run on the keys and knows no such file. Bash reads one by itself. */
export const withKeysClosedToBash = (env: Environment): Environment =>
  runningFirst(env, 'BASH_ENV', 'before-bash.sh')

const runningFirst = (env: Environment, variable: string, name: string): Environment => {
  const file = join(dataDir(), name)
  const { [variable]: persons } = env
  const own = persons && persons !== file ? quoteArg(persons, 'linux') : undefined
  const lines = `${own ? `[ ! -r ${own} ] || . ${own}\n` : ''}${CLOSE_KEYS}\n`
  if (readText(file) !== lines) writeText(file, lines)
  return { ...env, [variable]: file }
}
