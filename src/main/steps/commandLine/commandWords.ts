/** What a simple command really runs: programs that only start another one are passed over. */

/** A word that sets a variable. */
export const isAssignment = (word: string): boolean => /^\w+\+?=/.test(word)

/**
 * A command's words from its program on, without the variables set before it and without what only starts it, such
 * as `env`, `timeout 60` or `xargs -n 20`. Nothing is left of a command that runs no program.
 */
export const commandWords = (words: readonly string[]): readonly string[] => {
  let at = 0
  for (;;) {
    while (isAssignment(words[at] ?? '')) at += 1
    const launcher = LAUNCHERS.get(programName(words[at]))
    if (!launcher) return words.slice(at)
    at += 1
    for (let option = words[at]; option?.startsWith('-'); option = words[at]) {
      // "command -v node" only asks where a program is.
      if (launcher.asks?.test(option)) return ['which', ...words.slice(at + 1)]
      at += launcher.takesNext?.test(option) ? 2 : 1
    }
    while (isAssignment(words[at] ?? '')) at += 1
    at += launcher.before ?? 0
  }
}

/** A program's name without its folder. */
export const programName = (word = ''): string => {
  const end = word.slice(-LONGEST_NAME - 1)
  return end.slice(end.lastIndexOf('/') + 1)
}

/** No file has a longer name. */
const LONGEST_NAME = 255

type Launcher = {
  /** Options whose value is the next word. */
  readonly takesNext?: RegExp
  /** How many words of its own stand before the program. */
  readonly before?: number
  /** Options with which it starts nothing. */
  readonly asks?: RegExp
}

const TIMEOUT: Launcher = { takesNext: /^(?:-[ks]|--kill-after|--signal)$/, before: 1 }

const LAUNCHERS: ReadonlyMap<string, Launcher> = new Map<string, Launcher>([
  ['env', { takesNext: /^(?:-[0iv]*[uCP]|--unset|--chdir)$/ }],
  ['nohup', {}],
  ['time', { takesNext: /^(?:-[apqvl]*[fo]|--format|--output)$/ }],
  ['command', { asks: /^-p?[vV]$/ }],
  ['builtin', {}],
  ['exec', { takesNext: /^-[cl]*a$/ }],
  [
    'xargs',
    {
      takesNext:
        /^(?:-[0oprtx]*[EILPRSJadns]|--(?:arg-file|delimiter|max-(?:lines|args|procs|chars)|process-slot-var))$/,
    },
  ],
  ['nice', { takesNext: /^(?:-n|--adjustment)$/ }],
  ['ionice', { takesNext: /^(?:-[cn]|--class(?:data)?)$/ }],
  ['timeout', TIMEOUT],
  ['gtimeout', TIMEOUT],
  ['stdbuf', { takesNext: /^(?:-[ioe]|--(?:input|output|error))$/ }],
  ['setsid', {}],
  ['caffeinate', { takesNext: /^-[dimsu]*[tw]$/ }],
  ['noglob', {}],
  ['arch', {}],
])
