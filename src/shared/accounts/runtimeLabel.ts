import { RUNTIME_NAMES } from './accounts'

/** What an agent runs on, as people read it: a known program, or the one its own command line names. */
export const runtimeLabel = (runtime = '', command = ''): string => {
  const id = runtime.trim()
  if (!id) return RUNTIME_NAMES.claude
  if (!/^(?:custom|acp)$/i.test(id))
    return new Map<string, string>(Object.entries(RUNTIME_NAMES)).get(id) ?? id
  return commandWords(command)[0]?.split('/').at(-1) || 'Custom runtime'
}

/** The words of an agent's own command line. No shell reads it: quotes keep blanks, and nothing escapes. */
export const commandWords = (command: string): readonly string[] =>
  [...command.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map(
    ([plain, double, single]) => double ?? single ?? plain,
  )
