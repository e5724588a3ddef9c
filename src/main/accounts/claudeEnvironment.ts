/**
 * What a Claude Code finds in its environment. Each way of reaching Claude is switched on by variables of its own,
 * and whoever started the app may have set those of several, so all of them go before the chosen way sets its own.
 */
import type { ConnectionConfig, ConnectionMethod } from '../../shared/accounts/connection'
import { extraVariables } from '../../shared/accounts/extraVariables'
import type { Environment } from '../runtimes/installFolders'
import { withKeys } from '../runtimes/keys'

/** The variables that lead Claude Code to another provider. Amazon's region and profile serve other programs too. */
const PROVIDER_VARS: readonly string[] = [
  'ANTHROPIC_API_KEY',
  'CLAUDE_CODE_USE_BEDROCK',
  'CLAUDE_CODE_USE_VERTEX',
  'CLAUDE_CODE_USE_FOUNDRY',
  'CLAUDE_CODE_USE_ANTHROPIC_AWS',
  'ANTHROPIC_AWS_WORKSPACE_ID',
  'ANTHROPIC_VERTEX_PROJECT_ID',
  'CLOUD_ML_REGION',
  'ANTHROPIC_FOUNDRY_RESOURCE',
]

/** What leads to another payer than the person's plan when it is left over from an API key or a gateway. */
const PAYER_VARS: readonly string[] = [...PROVIDER_VARS, 'ANTHROPIC_AUTH_TOKEN', 'ANTHROPIC_BASE_URL']

/** The variables that carry a sign-in to Claude. */
const LOGIN_VARS: readonly string[] = ['CLAUDE_CODE_OAUTH_TOKEN', 'ANTHROPIC_AUTH_TOKEN']

type Way = {
  readonly config: ConnectionConfig
  readonly apiKey: string | undefined
  /** Nothing but an API key or a cloud account may be used. */
  readonly keyRequired: boolean
}

/** The environment for one way of reaching Claude, made from the app's own. */
export const claudeEnvironment = (
  { config, apiKey, keyRequired }: Way,
  own: Environment = withKeys(),
): Environment => {
  const { method = 'claude', extraEnv = '' } = config
  const removed = keyRequired && method !== 'claude' ? [...PROVIDER_VARS, ...LOGIN_VARS] : PROVIDER_VARS
  // Without any key, Claude Code would look for a sign-in on this computer.
  const key = apiKey ?? (keyRequired ? 'no-key-saved' : undefined)
  const extra = extraVariables(extraEnv).filter(([name]) => method !== 'claude' || !PAYER_VARS.includes(name))
  return {
    CLAUDE_CODE_MAX_RETRIES: '5',
    ...Object.fromEntries(Object.entries(own).filter(([name]) => !removed.includes(name))),
    ...onlySet(OWN_VARS[method](config, key)),
    ...Object.fromEntries(extra),
  }
}

/** What each way sets. */
const OWN_VARS: Readonly<
  Record<ConnectionMethod, (config: ConnectionConfig, key: string | undefined) => Environment>
> = {
  claude: () => ({}),
  apiKey: (_, key) => ({ ANTHROPIC_API_KEY: key }),
  bedrock: ({ region, profile }) => ({
    CLAUDE_CODE_USE_BEDROCK: '1',
    AWS_REGION: region,
    AWS_PROFILE: profile,
  }),
  vertex: ({ region, projectId }) => ({
    CLAUDE_CODE_USE_VERTEX: '1',
    CLOUD_ML_REGION: region,
    ANTHROPIC_VERTEX_PROJECT_ID: projectId,
  }),
  foundry: ({ resource }) => ({ CLAUDE_CODE_USE_FOUNDRY: '1', ANTHROPIC_FOUNDRY_RESOURCE: resource }),
  anthropicAws: ({ workspaceId, region, profile }) => ({
    CLAUDE_CODE_USE_ANTHROPIC_AWS: '1',
    ANTHROPIC_AWS_WORKSPACE_ID: workspaceId,
    AWS_REGION: region,
    AWS_PROFILE: profile,
  }),
}

/** A setting left empty keeps what the app's own environment says. One that was pasted may bring blanks along. */
const onlySet = (variables: Environment): Environment =>
  Object.fromEntries(
    Object.entries(variables).flatMap(([name, value = '']) => (value.trim() ? [[name, value.trim()]] : [])),
  )
