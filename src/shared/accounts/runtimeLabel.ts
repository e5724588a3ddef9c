import { RUNTIME_NAMES } from './accounts'

/** What an agent runs on, as people read it: a known program, or the one its own command line names. */
export const runtimeLabel = (runtime = '', command = ''): string => {
  const id = runtime.trim()
  if (!id) return RUNTIME_NAMES.claude
  if (!/^(?:custom|acp)$/i.test(id))
    return new Map<string, string>(Object.entries(RUNTIME_NAMES)).get(id) ?? id
  const [, double, single, plain] = /^\s*(?:"([^"]*)"|'([^']*)'|(\S+))/.exec(command) ?? []
  return (double ?? single ?? plain)?.split('/').at(-1) || 'Custom runtime'
}
