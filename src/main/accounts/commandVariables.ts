/**
 * What agents' commands don't find in their environment: the keys that Claude Code itself runs on. Claude Code has a
 * switch of its own that takes them away, but it doesn't start with that where no sandbox is installed, and then takes
 * the sign-ins of other programs away too, and the permission modes.
 */
import { join } from 'node:path'
import { dataDir } from '../files/dataDir'
import { readText, writeText } from '../files/store'
import type { Environment } from '../runtimes/installFolders'
import { quoteArg } from '../runtimes/platform'

const KEYS =
  'ANTHROPIC_API_KEY ANTHROPIC_AUTH_TOKEN ANTHROPIC_CUSTOM_HEADERS ANTHROPIC_FOUNDRY_API_KEY ANTHROPIC_AWS_API_KEY AWS_BEARER_TOKEN_BEDROCK CLAUDE_CODE_OAUTH_TOKEN'

/** An environment for a Claude Code on this computer, which runs these lines before each command of its agents. */
export const withClosedKeys = (env: Environment): Environment => {
  const file = join(dataDir(), 'before-commands.sh')
  const { CLAUDE_ENV_FILE: persons } = env
  const own = persons && persons !== file ? quoteArg(persons, 'linux') : undefined
  const lines = `${own ? `[ ! -r ${own} ] || . ${own}\n` : ''}unset ${KEYS}\n`
  if (readText(file) !== lines) writeText(file, lines)
  return { ...env, CLAUDE_ENV_FILE: file }
}
