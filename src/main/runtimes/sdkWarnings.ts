/**
 * At every turn the agent SDK warns that tools which are allowed outright never reach the permission callback.
 * Every step is judged by a hook before that, so the warning would only fill the log.
 */
const EXPECTED = 'CLAUDE_SDK_CAN_USE_TOOL_SHADOWED'

export const silenceExpectedWarnings = (): void => {
  const emit = process.emitWarning.bind(process) as (...args: unknown[]) => void
  process.emitWarning = (...args: unknown[]): void => {
    const [, options, code] = args
    const given = typeof options === 'object' && options && 'code' in options ? options.code : code
    if (given !== EXPECTED) emit(...args)
  }
}
