/** What stands on the app's command line, behind the program and its script. */
const given = process.argv.slice(2)

/** Makes this process the adapter between agents and Codex; it opens no window. */
export const CODEX_ACP_SWITCH = '--codex-acp'

export const commandLine: readonly string[] = given

export const hasSwitch = (name: string): boolean =>
  given.some(word => word === name || word.startsWith(`${name}=`))

/** The value of `--name=value`, or nothing. */
export const switchValue = (name: string): string | undefined =>
  given.find(word => word.startsWith(`${name}=`))?.slice(name.length + 1) || undefined
