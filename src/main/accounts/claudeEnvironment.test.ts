/*
 * Checks which variables `claudeEnvironment` removes, sets and keeps for each connection method.
 * Most cases start from an environment where all methods have left traces, so a variable that
 * isn't cleared shows up. The last two cases start from an empty one and look at the person's
 * extra variables.
 */
import { expect, test } from 'vitest'
import type { ConnectionConfig } from '../../shared/accounts/connection'
import { claudeEnvironment } from './claudeEnvironment'

/** What somebody has who uses every way to Claude by turns. */
const own = {
  PATH: '/bin',
  ANTHROPIC_API_KEY: 'own',
  ANTHROPIC_AUTH_TOKEN: 'own',
  ANTHROPIC_AWS_WORKSPACE_ID: 'own',
  ANTHROPIC_FOUNDRY_RESOURCE: 'own',
  ANTHROPIC_VERTEX_PROJECT_ID: 'own',
  AWS_PROFILE: 'own',
  AWS_REGION: 'own',
  CLAUDE_CODE_OAUTH_TOKEN: 'own',
  CLAUDE_CODE_USE_ANTHROPIC_AWS: '1',
  CLAUDE_CODE_USE_BEDROCK: '1',
  CLAUDE_CODE_USE_FOUNDRY: '1',
  CLAUDE_CODE_USE_VERTEX: '1',
  CLOUD_ML_REGION: 'own',
}

/** What stays under every method. */
const common = { PATH: '/bin', CLAUDE_CODE_MAX_RETRIES: '5', AWS_PROFILE: 'own', AWS_REGION: 'own' }
/**
 * Not among the provider variables, so these survive unless a key is required and the method isn't
 * `claude`.
 */
const login = { ANTHROPIC_AUTH_TOKEN: 'own', CLAUDE_CODE_OAUTH_TOKEN: 'own' }

/** Every setting there is, as it stays in the file when the person changes the method. */
const settings = { region: ' r\n', profile: 'p', projectId: 'g', resource: 'f', workspaceId: 'w' }

// Each row lists only what the method itself sets. The region ` r\n` must come out as `r`, since
// values are trimmed.
test.each<[NonNullable<ConnectionConfig['method']>, Readonly<Record<string, string>>]>([
  ['claude', {}],
  ['apiKey', { ANTHROPIC_API_KEY: 'sk' }],
  ['bedrock', { CLAUDE_CODE_USE_BEDROCK: '1', AWS_REGION: 'r', AWS_PROFILE: 'p' }],
  ['vertex', { CLAUDE_CODE_USE_VERTEX: '1', CLOUD_ML_REGION: 'r', ANTHROPIC_VERTEX_PROJECT_ID: 'g' }],
  ['foundry', { CLAUDE_CODE_USE_FOUNDRY: '1', ANTHROPIC_FOUNDRY_RESOURCE: 'f' }],
  [
    'anthropicAws',
    {
      CLAUDE_CODE_USE_ANTHROPIC_AWS: '1',
      ANTHROPIC_AWS_WORKSPACE_ID: 'w',
      AWS_REGION: 'r',
      AWS_PROFILE: 'p',
    },
  ],
])('%s sets its own variables and leaves none of the others', (method, variables) => {
  const way = { config: { method, ...settings }, apiKey: 'sk' }
  const expected = { ...common, ...variables }
  // Compares the whole environment, so a setting meant for another method, such as `resource`
  // under `bedrock`, would fail here.
  expect(claudeEnvironment({ ...way, keyRequired: false }, own)).toEqual({ ...expected, ...login })
  // Where a key is required, no sign-in that lies on this computer may take its place.
  const withKeyOnly = method === 'claude' ? { ...expected, ...login } : expected
  expect(claudeEnvironment({ ...way, keyRequired: true }, own)).toEqual(withKeyOnly)
})

test('what isn’t set keeps the value of the app’s own environment, and a missing key fails where one is required', () => {
  const bedrock = claudeEnvironment(
    { config: { method: 'bedrock', region: '' }, apiKey: undefined, keyRequired: false },
    own,
  )
  // An empty region and an absent profile are both dropped before merging, so neither overwrites
  // the app's own value.
  expect(bedrock).toMatchObject({ AWS_REGION: 'own', AWS_PROFILE: 'own' })
  const way = { config: { method: 'apiKey' }, apiKey: undefined } as const
  // The app's own key is removed for every method, and an undefined one sets nothing, so the name
  // is gone altogether.
  expect(claudeEnvironment({ ...way, keyRequired: false }, own)).not.toHaveProperty('ANTHROPIC_API_KEY')
  // The fixed text fills the gap, so that Claude Code finds a key and doesn't go looking for a
  // sign-in.
  expect(claudeEnvironment({ ...way, keyRequired: true }, own)).toHaveProperty(
    'ANTHROPIC_API_KEY',
    'no-key-saved',
  )
})

test('a key or a gateway that the person has left for their plan pays for nothing any more', () => {
  const extraEnv =
    'ANTHROPIC_API_KEY=sk\nANTHROPIC_BASE_URL=https://gateway.example.com\nHTTPS_PROXY=http://proxy'
  const way = { config: { method: 'claude', extraEnv }, apiKey: 'sk', keyRequired: false } as const
  // Under `claude` the extra key and base address are filtered out as payer variables, and the
  // saved `sk` is never used. The proxy decides nothing about payment and stays.
  expect(claudeEnvironment(way, {})).toEqual({ CLAUDE_CODE_MAX_RETRIES: '5', HTTPS_PROXY: 'http://proxy' })
})

test('the person’s own variables win over everything', () => {
  // Each line tries one rule of the format: blanks around name and value go, one outer pair of
  // quotes goes (`""x"` leaves `"x`), the first `=` splits, `$HOME` isn't expanded, and lines with
  // `export` or without `=` are skipped.
  const extraEnv = [
    'ANTHROPIC_API_KEY=other',
    ' CLAUDE_CODE_MAX_RETRIES = 9 ',
    "A='two words'\r",
    'B=""x"',
    'C=$HOME=1',
    'D=',
    'export E=1',
    'no variable',
    'B2=1',
    'B2=2',
  ].join('\n')
  const way = { config: { method: 'apiKey', extraEnv }, apiKey: 'sk', keyRequired: false } as const
  // Extras are merged last, so `other` beats `sk` and 9 beats the default 5. Of two `B2` lines the
  // later wins, and an empty `D` stays, unlike an empty setting.
  expect(claudeEnvironment(way, {})).toEqual({
    ANTHROPIC_API_KEY: 'other',
    CLAUDE_CODE_MAX_RETRIES: '9',
    A: 'two words',
    B: '"x',
    C: '$HOME=1',
    D: '',
    B2: '2',
  })
})
