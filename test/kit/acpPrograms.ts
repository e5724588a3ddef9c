/**
 * The real Codex and the real OpenCode, asking a scripted model.
 *
 *     const model = await scriptedModel()
 *     const { command, edit, call } = await onCodex(model)
 *     model.replies(command('ls'), call('workspace', 'board_list'), 'Two files, no cards.')
 *
 * What this process starts from then on finds the program; `env` is the same for an app.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { largeProgram } from '../../scripts/largePrograms.js'
import { PACKAGE_SYSTEM } from '../../src/main/runtimes/platform'
import { setEnvironment } from './cleanup'
import { codexPatch, codexSettings, codexStep } from './codexModel'
import { type ScriptedModel, tool } from './model'
import type { Act } from './modelScript'
import { temporaryFolder } from './project'

export type AcpProgram = {
  readonly env: Readonly<Record<string, string>>
  readonly command: (line: string) => Act
  /** Replaces one whole line of a file. */
  readonly edit: (file: string, line: string, replacement: string) => Act
  /** Calls a tool of one of the app's servers. */
  readonly call: (server: string, name: string, input?: object) => Act
}

/** `provider` adds lines to the settings of the model's service, such as `requires_openai_auth = true`. */
export async function onCodex(model: ScriptedModel, { provider = '' } = {}): Promise<AcpProgram> {
  const home = await temporaryFolder()
  writeFileSync(join(home, 'config.toml'), codexSettings(model.url) + provider)
  const env = { CHATGPT_PROGRAMS: largeProgram('chatgpt'), CODEX_HOME: home }
  setEnvironment(env)
  return {
    env,
    command: cmd => codexStep('exec_command', { cmd }),
    edit: (file, line, replacement) =>
      codexPatch(`*** Update File: ${file}`, '@@', `-${line}`, `+${replacement}`),
    call: (server, name, input = {}) => codexStep(`mcp__${server}__${name}`, input),
  }
}

/** Its one model costs $10 for a million tokens in and $100 for a million out: two cents for a usual answer. */
export async function onOpenCode(model: ScriptedModel): Promise<AcpProgram> {
  const home = await temporaryFolder()
  const bin = join(home, 'bin')
  mkdirSync(bin)
  const installed = join(largeProgram('opencode'), 'node_modules', `opencode-${PACKAGE_SYSTEM}`)
  symlinkSync(join(installed, 'bin', 'opencode'), join(bin, 'opencode'))
  const scripted = {
    npm: '@ai-sdk/openai',
    options: { baseURL: `${model.url}/v1`, apiKey: 'scripted' },
    models: { one: { cost: { input: 10, output: 100 }, limit: { context: 200_000, output: 8000 } } },
  }
  const settings = { model: 'scripted/one', enabled_providers: ['scripted'], provider: { scripted } }
  const env = {
    ACP_BIN_DIRS: bin,
    XDG_DATA_HOME: join(home, 'data'),
    OPENCODE_DISABLE_MODELS_FETCH: '1',
    OPENCODE_DISABLE_AUTOUPDATE: '1',
    OPENCODE_CONFIG_CONTENT: JSON.stringify(settings),
  }
  setEnvironment(env)
  return {
    env,
    command: command => tool('bash', { command, description: 'A command' }),
    edit: (filePath, oldString, newString) => tool('edit', { filePath, oldString, newString }),
    call: (server, name, input = {}) => tool(`${server}_${name}`, input),
  }
}

/** The command lines of all that runs on this computer. */
export const processes = (): string => execFileSync('ps', ['-Aww', '-o', 'args='], { encoding: 'utf8' })
