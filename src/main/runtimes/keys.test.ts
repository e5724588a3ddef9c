/*
 * Shows that keys don't reach where a project's commands could read them, using made-up values and
 * real child processes. A key goes from the environment through `takeKeys` and comes back only
 * through `withKeys`.
 */
import { expect, test } from 'vitest'
import { setEnvironment } from '../../../test/kit/cleanup'
import { temporaryProject } from '../../../test/kit/project'
import { startAgentProcess } from './agentProcesses'
import { takeKeys, withKeys, withKeysApart } from './keys'
import { runShell } from './runShell'

test('a project’s commands get no key, though the person’s shell sets it at each start', async () => {
  // `PERSONS` proves that the shell read this profile: without it, an empty key could just mean
  // that the file was skipped.
  const { folder } = await temporaryProject({
    git: false,
    files: { '.bash_profile': 'export ANTHROPIC_API_KEY=made-up PERSONS=own\n' },
  })
  setEnvironment({ HOME: folder, SHELL: '/bin/bash', ANTHROPIC_API_KEY: 'made-up' })
  takeKeys()
  expect(process.env.ANTHROPIC_API_KEY).toBeUndefined()
  expect(withKeys().ANTHROPIC_API_KEY).toBe('made-up')
  const { output } = await runShell(folder, 'echo "[$ANTHROPIC_API_KEY] [$PERSONS]"')
  expect(output.trim()).toBe('[] [own]')
})

test('Claude Code gets its keys by hand', async () => {
  const { env, secrets } = withKeysApart({ PATH: process.env.PATH, CLAUDE_CODE_OAUTH_TOKEN: 'made-up' })
  // The one handed-over token gets descriptor 3, so `cat` prints it first. `env` then lists the
  // environment, where a leftover would be a second match.
  const read = 'cat <&$CLAUDE_CODE_OAUTH_TOKEN_FILE_DESCRIPTOR; env'
  const child = startAgentProcess({ file: 'sh', args: ['-c', read] }, { cwd: undefined, env, secrets })
  const said = (await child.stdout.setEncoding('utf8').toArray()).join('')
  expect(said).toMatch(/^made-up/)
  expect(said.match(/made-up/g)).toHaveLength(1)
})
