/** All that it takes to start an agent's program. It is loaded when the first one starts. */
import { withKeysClosedToBash } from '../../accounts/commandVariables'
import type { Environment } from '../installFolders'
import { ownKeys } from '../keys'
import { acpRuntime, resolveAcp, RETIRED_RUNTIMES } from './catalogue'
import { type HookJudge, openStepHook } from './codexHook'
import { openCodeEnvironment } from './openCodeEnvironment'
import type { Launch } from './protocol'

export { AcpAgent } from './acpAgent'

/** How a runtime is started and what it is called. It fails with what the person can do when it can't be started. */
export const launchFor = (
  runtime: string,
  command: string | undefined,
): { readonly name: string; readonly launch: Launch } => {
  const retired = RETIRED_RUNTIMES.get(runtime)
  if (retired) throw new Error(retired)
  const { name = runtime, install = `Check the command: ${command ?? ''}` } = acpRuntime(runtime) ?? {}
  const launch = resolveAcp(runtime, command)
  if (!launch) throw new Error(`${name} isn't installed here. ${install}`)
  return { name, launch }
}

const CODEX_SETTINGS = {
  // By itself it begins a turn without the tools of a server that needs more than a moment to answer.
  mcp_optional_startup_grace_ms: 15_000,
  // Its hook hears nothing of what it types into a terminal, and that may be a shell.
  'features.unified_exec_tty': false,
  // With a goal it prompts itself on and on after the turn, where nobody sees it and Stop doesn't reach it.
  'features.goals': false,
}

const OPENCODE_ASKS = {
  read: 'ask',
  edit: 'ask',
  bash: 'ask',
  webfetch: 'ask',
  'browser_*': 'ask',
  // What a helper of its own asks never gets to the app, and the turn would wait for ever.
  task: 'deny',
}

/**
 * By themselves these programs take most steps unasked. This environment has them tell the app first. A runtime
 * that isn't known gets that of all, since its command line may start any of them.
 */
export const guardsFor = async (
  runtime: string,
  { isTrusted, judge }: { readonly isTrusted: boolean; readonly judge: HookJudge },
): Promise<{ readonly env: Environment; readonly close: () => void }> => {
  const mayBe = (id: string): boolean => runtime === id || !acpRuntime(runtime)
  const hook = mayBe('codex') ? await openStepHook(judge) : undefined
  return {
    env: {
      ...(hook && { ...hook.env, CODEX_CONFIG: JSON.stringify({ ...CODEX_SETTINGS, ...hook.settings }) }),
      // It may run on any of the keys, and gives its commands all that it has.
      ...(mayBe('goose') && withKeysClosedToBash({ ...ownKeys(), BASH_ENV: process.env.BASH_ENV })),
      ...(mayBe('opencode') && {
        ...openCodeEnvironment(),
        OPENCODE_PERMISSION: JSON.stringify(OPENCODE_ASKS),
      }),
      // Without that it loads no tool servers.
      ...(mayBe('gemini') && isTrusted && { GEMINI_CLI_TRUST_WORKSPACE: 'true' }),
    },
    close: () => hook?.close(),
  }
}
