/** Which version a program is. */
import type { Environment } from './installFolders'
import { programCommand } from './platform'
import { runProgram } from './runProgram'

/** Nothing when the program doesn't start or says nothing of a version. */
export const programVersion = (
  program: string,
  env: Environment,
  limitMs: number,
): Promise<string | undefined> =>
  runProgram(programCommand(program, ['--version']), { env, limitMs, endsWithApp: true }).then(
    parseVersion,
    () => undefined,
  )

/** The first version number in a program's output, such as "2.1.267 (Claude Code)". */
export const parseVersion = (output: string): string | undefined => /\d+\.\d+\.\d+/.exec(output)?.[0]

/** Below zero when the first version is the older one, zero when they are the same. */
export const compareVersions = (one: string, other: string): number => {
  const [ones = [], others = []] = [one, other].map(version => version.split('.').map(Number))
  for (let at = 0; at < Math.max(ones.length, others.length); at += 1) {
    const difference = (ones[at] ?? 0) - (others[at] ?? 0)
    if (difference) return Math.sign(difference)
  }
  return 0
}
