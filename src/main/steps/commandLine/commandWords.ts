/** What a simple command really runs: programs that only start another one are passed over. */

/** A word that sets a variable. */
export const isAssignment = (word: string): boolean => /^\w+\+?=/.test(word)

/**
 * A command's words from its program on, without the variables set before it and without what only starts it, such
 * as `env`, `timeout 60` or `xargs -n 20`. Nothing is left of a command that runs no program.
 */
export const commandWords = (words: readonly string[]): readonly string[] => launchOf(words).words

/** The folders that `env -C` goes to before the program starts, each from the one before. */
export const foldersEntered = (words: readonly string[]): readonly string[] => launchOf(words).folders

/** Whether the program stays hidden behind more texts of `env -S` than are taken apart. */
export const isTooTangled = (words: readonly string[]): boolean =>
  programName(commandWords(words)[0]) === 'env'

type Launch = { readonly words: readonly string[]; readonly folders: readonly string[] }

/** Every check asks, and taking texts apart is work. */
const launches = new WeakMap<readonly string[], Launch>()

const launchOf = (given: readonly string[]): Launch => {
  const known = launches.get(given)
  if (known) return known
  const folders: string[] = []
  let words = given
  let at = 0
  let splits = 0
  const from = (left: readonly string[]): Launch => {
    const launch = { words: left, folders }
    if (splits) launches.set(given, launch)
    return launch
  }
  for (;;) {
    while (isAssignment(words[at] ?? '')) at += 1
    const name = programName(words[at])
    const launcher = LAUNCHERS.get(name)
    if (!launcher) return from(words.slice(at))
    at += 1
    let folder: string | undefined
    for (let option = words[at]; option?.startsWith('-'); option = words[at]) {
      // "command -v node" only asks where a program is.
      if (launcher.asks?.test(option)) return from(['which', ...words.slice(at + 1)])
      const takesNext = launcher.takesNext?.test(option)
      at += takesNext ? 2 : 1
      if (name !== 'env') continue
      const value = takesNext ? (words[at - 1] ?? '') : option.replace(/^(?:-[0iv]*[CS]|--[a-z-]+=)/, '')
      if (/^(?:-[0iv]*C|--c)/.test(option)) folder = value
      if (!/^(?:-[0iv]*S|--s)/.test(option)) continue
      splits += 1
      if (splits > MOST_SPLITS || value.length > LONGEST_SPLIT) return from(['env'])
      words = [...splitByEnv(value), ...words.slice(at)]
      at = 0
    }
    if (folder !== undefined) folders.push(folder)
    while (isAssignment(words[at] ?? '')) at += 1
    at += launcher.before ?? 0
  }
}

const MOST_SPLITS = 3
const LONGEST_SPLIT = 4096

/** The words that `env -S` makes of a text. It knows quotes, and takes "\_" for a blank. */
const splitByEnv = (text: string): readonly string[] =>
  (text.match(/\\c[^]*|#[^]*|\\_|(?:'[^']*'?|"[^"]*"?|\\[^_c]|[^\s'"\\])+/g) ?? [])
    .filter(word => !/^(?:#|\\[_c])/.test(word))
    .map(word =>
      word.replaceAll(/'([^']*)'?|"([^"]*)"?|\\([^])/g, (_, single?: string, double?: string, escaped = '') =>
        String(single ?? double?.replaceAll('\\_', ' ') ?? escaped),
      ),
    )

/** A program's name without its folder. */
export const programName = (word = ''): string => {
  const end = word.slice(-LONGEST_NAME - 1)
  return end.slice(end.lastIndexOf('/') + 1)
}

/** The names of shells. */
export const SHELLS = /^(?:ba|z|da|k|a|fi)?sh$/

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
  // It takes any beginning of a long option's name.
  ['env', { takesNext: /^(?:-[0iv]*[auCPS]|--[acsu][a-z0-]*)$/ }],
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
  ['flock', { takesNext: /^(?:-[wE]|--(?:wait|timeout|conflict-exit-code))$/, before: 1 }],
  ['watch', { takesNext: /^(?:-n|--interval)$/ }],
  ['busybox', {}],
  ['caffeinate', { takesNext: /^-[dimsu]*[tw]$/ }],
  ['noglob', {}],
  ['unbuffer', {}],
  ['cross-env', {}],
  ['xvfb-run', { takesNext: /^-[a-z]*[efnps]$/ }],
  ['systemd-run', { takesNext: /^(?:-[pEu]|--(?:property|setenv|unit))$/ }],
  ['arch', {}],
])
